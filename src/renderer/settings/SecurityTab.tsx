import { useAccount } from '../account/use-account.ts'
import { useT } from '../design/index.ts'
import { ConnectedApps } from './ConnectedApps.tsx'
import { LogInFirst } from './LogInFirst.tsx'
import { Password } from './Password.tsx'
import { Sessions } from './Sessions.tsx'
import { Tokens } from './Tokens.tsx'

export function SecurityTab() {
  const t = useT()
  const { state } = useAccount()
  const user = state?.user
  return (
    <div data-settings-security="">
      {user ? (
        <>
          <Password key={`password ${user.id}`} />
          <Sessions key={`sessions ${user.id}`} />
          <Tokens key={`tokens ${user.id}`} />
        </>
      ) : (
        <>
          <LogInFirst title={t('Password')} text={t('Log in to change your password.')} />
          <LogInFirst title={t('Sessions')} text={t('Log in to see where your account is logged in.')} />
          <LogInFirst
            title={t('Personal access tokens')}
            text={t('Log in to generate personal access tokens.')}
          />
        </>
      )}
      <ConnectedApps />
    </div>
  )
}
