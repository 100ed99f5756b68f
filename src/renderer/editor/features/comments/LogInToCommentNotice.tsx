import { useAccount } from '../../../account/use-account.ts'
import { Button, useT } from '../../../design/index.ts'
import { useCommentsView } from './hooks.ts'

/** Whether the user must log in before commenting in this file. */
export function useNeedsLogInToComment(): boolean {
  const { state, available } = useAccount()
  const { data } = useCommentsView()
  return available && data?.shared === true && state !== null && !state.user
}

/** A notice at the top of the comment field. The text that the user has written is kept while they log in. */
export function LogInToCommentNotice() {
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
