import { type MouseEvent, useEffect, useState, useSyncExternalStore } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { useT } from '../../boot/locale.ts'
import { Button, IconButton } from '../basic/Button.tsx'
import { Spinner } from '../basic/Spinner.tsx'
import { Icon } from '../icons/Icon.tsx'
import { Portal } from './portal.tsx'
import './Toast.css'
import {
  dismissToast,
  getToastSnapshot,
  remainingToastTime,
  subscribeToToasts,
  type ToastOptions,
  toastDuration,
} from './toasts.ts'

interface ToastProps
  extends Pick<ToastOptions, 'message' | 'kind' | 'icon' | 'spinner' | 'progress' | 'action'> {
  count?: number
  onClose?: () => void
  /** Renders the toast as an ordinary part of the page. */
  static?: boolean
}

export function Toast({
  message,
  kind,
  icon,
  spinner,
  progress,
  action,
  count = 1,
  onClose,
  ...rest
}: ToastProps) {
  const t = useT()
  const done = progress === undefined ? 0 : Math.min(1, Math.max(0, progress))
  return (
    <div
      data-ds="Toast"
      data-kind={kind}
      data-static={rest.static ? '' : undefined}
      data-theme="dark"
      data-theme-forced=""
      role={kind === 'error' ? 'alert' : 'status'}
      className="ds-toast"
    >
      {kind === 'success' && <Icon name="24.check" className="ds-toast-check" />}
      {icon && <Icon name={icon} size={24} />}
      {spinner && <Spinner size={24} tone="onbrand" />}
      <span className="ds-toast-message">{message}</span>
      {count > 1 && (
        <span className="ds-toast-count" data-toast-count={count}>
          {count}
        </span>
      )}
      {action && (
        <Button variant="ghost" onClick={action.onAction}>
          {action.label}
        </Button>
      )}
      {onClose && (
        <IconButton icon="24.close.small" label={t(STRINGS.dismiss)} tooltip={false} onClick={onClose} />
      )}
      {progress !== undefined && (
        <span
          role="progressbar"
          aria-label={message}
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={Math.round(done * 100)}
          className="ds-toast-progress"
        >
          <span style={{ width: `${done * 100}%` }} />
        </span>
      )}
    </div>
  )
}

/**
 * Keeps the focus where it was when the user presses a toast's button. Otherwise the next keys would go to the toast
 * and be lost, even after a dialog that the button opened.
 */
function keepFocusOnPress(event: MouseEvent) {
  if ((event.target as Element).closest('button')) event.preventDefault()
}

/**
 * Returns when the current toast was first painted, as a timestamp in ms, or infinity before that. Its display time
 * starts only then. Otherwise it could expire unseen, because the operation that it reports, such as importing a large
 * drawing, can block the page for a long time.
 */
function useFirstPaintTime(toastId: number | undefined): number {
  const [seen, setSeen] = useState({ id: toastId, at: 0 })
  useEffect(() => {
    if (toastId === undefined) return
    const see = () => setSeen({ id: toastId, at: Date.now() })
    // A hidden page paints nothing, so the toast would never expire and would hold back all later ones.
    if (document.hidden) return see()
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(see)
    })
    return () => cancelAnimationFrame(frame)
  }, [toastId])
  return seen.id === toastId ? seen.at : Number.POSITIVE_INFINITY
}

/** Shows the queued toasts one at a time. Every page has one `ToastHost` at its root. */
export function ToastHost() {
  const snapshot = useSyncExternalStore(subscribeToToasts, getToastSnapshot)
  const { toast } = snapshot
  const seenAt = useFirstPaintTime(toast?.id)
  /** When the pointer left the toast, as a timestamp in ms; infinity while it is over the toast. */
  const [leftAt, setLeftAt] = useState(0)

  useEffect(() => {
    const left = remainingToastTime(snapshot, Math.max(seenAt, leftAt))
    if (!snapshot.toast || left === Number.POSITIVE_INFINITY) return
    const { id } = snapshot.toast
    const timer = setTimeout(() => dismissToast(id), left)
    return () => clearTimeout(timer)
  }, [snapshot, seenAt, leftAt])

  // Browsers send no leave event when a toast disappears under the pointer, so reset `leftAt` for the next toast.
  const id = toast?.id
  useEffect(() => {
    if (id !== undefined) return () => setLeftAt(0)
  }, [id])

  if (!toast) return null
  const { action } = toast
  const lasts = toastDuration(toast) === Number.POSITIVE_INFINITY && toast.progress === undefined
  return (
    <Portal theme="dark">
      <div
        aria-live="polite"
        className="ds-toast-host"
        onMouseDown={keepFocusOnPress}
        onPointerEnter={() => setLeftAt(Number.POSITIVE_INFINITY)}
        onPointerLeave={() => setLeftAt(Date.now())}
      >
        <Toast
          key={toast.id}
          {...toast}
          action={
            action && {
              label: action.label,
              onAction: () => {
                action.onAction()
                if (!toast.keepOnAction) dismissToast(toast.id)
              },
            }
          }
          onClose={
            lasts || toast.onDismiss
              ? () => {
                  dismissToast(toast.id)
                  toast.onDismiss?.()
                }
              : undefined
          }
        />
      </div>
    </Portal>
  )
}
