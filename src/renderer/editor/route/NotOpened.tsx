import type { ReactNode } from 'react'
import { useAccount } from '../../account/use-account.ts'
import { isWebApp } from '../../boot/web.ts'
import { Button, EmptyState, useT } from '../../design/index.ts'

interface Props {
  error: string
  canRetry: boolean
  children?: ReactNode
}

/** In place of a file that doesn't open, with what may open it. */
export function NotOpened({ error, canRetry, children }: Props) {
  const t = useT()
  const { state, run } = useAccount()
  const isOut = isWebApp() && !!state && !state.user
  // whoever was away too long hears of that alone: the file is as open to them as before
  const title =
    isOut && state.wentIdle
      ? t('You were logged out because you were inactive.')
      : t('The file could not be opened: {error}', { error })
  return (
    <div className="editor-status" role="status">
      <EmptyState size="page" icon="24.file" title={title}>
        {isOut && (
          <Button variant="primary" onClick={() => void run('log-in')}>
            {t('Log in')}
          </Button>
        )}
        {canRetry && !(isOut && state.wentIdle) && (
          <Button onClick={() => location.reload()}>{t('Try again')}</Button>
        )}
        {isWebApp() && state?.user && (
          <Button onClick={() => location.assign(location.pathname)}>{t('Back to files')}</Button>
        )}
        {children}
      </EmptyState>
    </div>
  )
}
