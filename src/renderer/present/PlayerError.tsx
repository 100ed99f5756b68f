import { useAccount } from '../account/use-account.ts'
import { isWebApp } from '../boot/web-version.ts'
import { Button, useT } from '../design/index.ts'

/**
 * Shown instead of a prototype that can't be opened. In the web app, users who aren't logged in also get a "Log in"
 * button, because the prototype may be open only to invited people.
 */
export function PlayerError({ error }: { error: string }) {
  const t = useT()
  const { state, run } = useAccount()
  const isOut = isWebApp() && state && !state.user
  return (
    <div className="present-message" role="status">
      <p>{isOut && state.wentIdle ? t('You were logged out because you were inactive.') : error}</p>
      {isOut && (
        <Button variant="primary" onClick={() => void run('log-in')}>
          {t('Log in')}
        </Button>
      )}
    </div>
  )
}
