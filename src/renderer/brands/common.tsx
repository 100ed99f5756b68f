/*
 * Shared building blocks for the brand pages: a top bar, a delete confirmation, a progress meter,
 * a titled section and a notice for missing records. They get their data and callbacks from the
 * parent; only the delete dialog has state of its own. The notice reuses the top bar, so its back
 * and close buttons behave as elsewhere.
 */
import { type ReactNode, useState } from 'react'
import { Button, Dialog, EmptyState, IconButton, showToast, useT } from '../design/index.ts'
import { errorText } from './brands-repository.ts'

/**
 * The back and close buttons appear only if their callbacks are given.
 */
export function TopBar({
  title,
  actions,
  onBack,
  onClose,
}: {
  title: ReactNode
  actions?: ReactNode
  onBack?: () => void
  onClose?: () => void
}) {
  const t = useT()
  return (
    <header className="brands-bar">
      {onBack && <IconButton icon="24.arrow.left" label={t('Back')} onClick={onBack} />}
      <div className="brands-title">{title}</div>
      {actions}
      {onClose && <IconButton icon="24.close" label={t('Close')} onClick={onClose} />}
    </header>
  )
}

/**
 * The dialog is always rendered open, so the parent has to stop rendering it when `onClose` is
 * called.
 */
export function ConfirmDeleteDialog({
  title,
  body,
  onClose,
  onConfirm,
}: {
  title: string
  body: string
  onClose: () => void
  onConfirm: () => Promise<void>
}) {
  const t = useT()
  // Disables Delete while `onConfirm` runs, so that a second click can't start it again. It is
  // never set back to false: if the dialog stayed mounted, Delete would remain disabled.
  const [busy, setBusy] = useState(false)
  const remove = async () => {
    setBusy(true)
    try {
      await onConfirm()
    } catch (error) {
      showToast({ kind: 'error', message: errorText(error) })
    }
    // Runs after a failure too. The error is then visible only in the toast, and the user has to
    // open the dialog again to retry.
    onClose()
  }
  return (
    <Dialog
      open
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button variant="destructive" disabled={busy} onClick={() => void remove()}>
            {t('Delete')}
          </Button>
        </>
      }
    >
      <p>{body}</p>
    </Dialog>
  )
}

/** Shows how many items are done, for example "Product photos 3/5". */
export const CompletionMeter = ({ label, n, of }: { label: string; n: number; of: number }) => (
  <div
    className="brands-meter"
    role="meter"
    aria-label={label}
    aria-valuemin={0}
    aria-valuemax={of}
    aria-valuenow={n}
    data-full={(of > 0 && n === of) || undefined}
  >
    <span>{label}</span>
    <span>
      {n}/{of}
    </span>
    <i style={{ '--part': `${of ? Math.round((n / of) * 100) : 0}%` } as React.CSSProperties} />
  </div>
)

export const Section = ({
  title,
  aside,
  children,
}: {
  title: string
  aside?: ReactNode
  children: ReactNode
}) => (
  <section className="brands-section" aria-label={title}>
    <h3>
      {title}
      {aside && <span className="brands-quiet">{aside}</span>}
    </h3>
    {children}
  </section>
)

/** Shown instead of a brand or product that has been deleted in the meantime. */
export function DeletedNotice({
  what,
  loading,
  onBack,
  onClose,
}: {
  what: 'brand' | 'product'
  /**
   * While this is true only the top bar is shown, because the record may still arrive.
   */
  loading: boolean
  onBack: () => void
  onClose?: () => void
}) {
  const t = useT()
  const title =
    what === 'brand'
      ? t("This brand isn't in the library any more")
      : t("This product isn't in the library any more")
  return (
    <>
      <TopBar title={<h2>{t('Brands')}</h2>} onBack={onBack} onClose={onClose} />
      {!loading && <EmptyState size="page" title={title} action={{ label: t('Back'), onClick: onBack }} />}
    </>
  )
}
