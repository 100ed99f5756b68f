import { Banner, Button, Spinner, useT } from '../design/index.ts'

/** Stands where something isn't known yet, or couldn't be read. */
export function Waiting({ error, onRetry }: { error: string | null; onRetry: () => void }) {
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
