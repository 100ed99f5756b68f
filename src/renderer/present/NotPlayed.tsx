import { useAccount } from '../account/use-account.ts'
import { isWebApp } from '../boot/web.ts'
import { Button, useT } from '../design/index.ts'

/** In place of a prototype that doesn't play. Somebody invited by name may only have to say who they are. */
export function NotPlayed({ error }: { error: string }) {
  const t = useT()
  const { state, run } = useAccount()
  return (
    <div className="present-message" role="status">
      <p>{error}</p>
      {isWebApp() && state && !state.user && (
        <Button variant="primary" onClick={() => void run('log-in')}>
          {t('Log in')}
        </Button>
      )}
    </div>
  )
}
