/*
 * Chooses between the account's security settings and login prompts, depending on whether the
 * account state holds a user. The user's id is part of each section's key, so switching accounts
 * remounts the sections and discards the state they held for the previous user. Connected apps are
 * rendered in both cases, logged in or not.
 */
import { useAccount } from '../account/use-account.ts'
import { useT } from '../design/index.ts'
import { AccessTokens } from './AccessTokens.tsx'
import { ConnectedApps } from './ConnectedApps.tsx'
import { LoginRequired } from './LoginRequired.tsx'
import { PasswordSection } from './PasswordSection.tsx'
import { Sessions } from './Sessions.tsx'

export function SecurityTab() {
  const t = useT()
  const { state } = useAccount()
  const user = state?.user
  return (
    <div data-settings-security="">
      {user ? (
        <>
          <PasswordSection key={`password ${user.id}`} />
          <Sessions key={`sessions ${user.id}`} />
          <AccessTokens key={`tokens ${user.id}`} />
        </>
      ) : (
        <>
          <LoginRequired title={t('Password')} text={t('Log in to change your password.')} />
          <LoginRequired title={t('Sessions')} text={t('Log in to see where your account is logged in.')} />
          <LoginRequired
            title={t('Personal access tokens')}
            text={t('Log in to generate personal access tokens.')}
          />
        </>
      )}
      <ConnectedApps />
    </div>
  )
}
