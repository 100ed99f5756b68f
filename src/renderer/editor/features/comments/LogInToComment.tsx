import { useAccount } from '../../../account/use-account.ts'
import { Button, useT } from '../../../design/index.ts'
import { useCommentsView } from './hooks.ts'

/** Whether comments of this file need an account that nobody is logged in to. */
export function useNeedsLogIn(): boolean {
  const { state, available } = useAccount()
  const { data } = useCommentsView()
  return available && data?.shared === true && state !== null && !state.user
}

/** Stands where somebody begins to write: what they have written is there when they come back. */
export function LogInToComment() {
  const t = useT()
  const { run } = useAccount()
  return (
    <div className="comment-log-in" role="status">
      <span>{t('Log in to comment in shared files')}</span>
      <Button variant="primary" onClick={() => void run('log-in')}>
        {t('Log in')}
      </Button>
    </div>
  )
}
