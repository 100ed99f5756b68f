/*
 * Offers a login button once the account's state is known and has no user, preceded by the reason
 * if inactivity ended the session.
 */
import { useAccount } from '../../account/use-account.ts'
import { Button, useT } from '../../design/index.ts'

/** The file may open for whoever logs in. */
export function LogInHere() {
  const t = useT()
  const { state, run } = useAccount()
  if (!state || state.user) return null
  return (
    <>
      {state.wentIdle && <p>{t('You were logged out because you were inactive.')}</p>}
      <Button variant="primary" onClick={() => void run('log-in')}>
        {t('Log in')}
      </Button>
    </>
  )
}
