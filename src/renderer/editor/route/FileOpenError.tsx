import type { ReactNode } from 'react'
import { useAccount } from '../../account/use-account.ts'
import { isWebApp } from '../../boot/web-version.ts'
import { Button, EmptyState, useT } from '../../design/index.ts'

interface Props {
  error: string
  canRetry: boolean
  children?: ReactNode
}

/** Shown instead of a file that couldn't be opened, with buttons to log in, try again or go back. */
export function FileOpenError({ error, canRetry, children }: Props) {
  const t = useT()
  const { state, run } = useAccount()
  const isOut = isWebApp() && !!state && !state.user
  // after an automatic logout say only that, because the file itself is fine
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
