import { Banner, Button, Spinner, useT } from '../design/index.ts'

/** Shows a spinner while data is loading, or the error with a button to retry. */
export function LoadingOrError({ error, onRetry }: { error: string | null; onRetry: () => void }) {
  const t = useT()
  if (error === null) return <Spinner />
  return (
    <>
      <Banner tone="danger">{error}</Banner>
      <div className="settings-actions">
        <Button onClick={onRetry}>{t('Try again')}</Button>
      </div>
    </>
  )
}
