/** The page's queue of toasts: short messages that appear one at a time. */
import { timing } from '../../../shared/design/tokens.ts'
import type { IconName } from '../icons/icons.ts'

export interface ToastOptions {
  /** The text to show, already translated. */
  message: string
  kind?: 'default' | 'success' | 'error'
  action?: { label: string; onAction: () => void }
  keepOnAction?: boolean
  icon?: IconName
  spinner?: boolean
  /** Progress from 0 to 1, which the toast shows as a bar. */
  progress?: number
  /** How long to show the toast, in ms. With 0, a negative number or infinity, it stays until it is closed. */
  duration?: number
  /** Toasts are normally shown for a shorter time while others wait. `exact` prevents that. */
  timeoutType?: 'exact'
  /** How long to wait before the toast joins the queue, in ms. */
  delay?: number
  onDismiss?: () => void
}

export interface QueuedToast extends ToastOptions {
  id: number
  kind: NonNullable<ToastOptions['kind']>
  /** How many identical toasts this one represents. */
  count: number
}

export interface ToastSnapshot {
  toast: QueuedToast | null
  queued: number
  /** When the current toast appeared or last changed, as a timestamp in ms. */
  since: number
}

/** Minimum time for which a toast is shown while others wait, in ms. It is long enough to read the toast. */
const MIN_QUEUED_MS = 1000

let queue: readonly QueuedToast[] = []
let snapshot: ToastSnapshot = { toast: null, queued: 0, since: 0 }
let lastId = 0
const delayed = new Map<number, { timer: ReturnType<typeof setTimeout>; toast: QueuedToast }>()
const listeners = new Set<() => void>()

function setQueueAndNotify(next: readonly QueuedToast[]): void {
  queue = next
  // A toast that stays until it is closed would hold back all later ones, so temporary ones are shown first.
  const toast = queue.find((each) => Number.isFinite(toastDuration(each))) ?? queue.at(-1)
  const since = toast === snapshot.toast ? snapshot.since : Date.now()
  snapshot = toast
    ? { toast, queued: queue.length - queue.indexOf(toast), since }
    : { toast: null, queued: 0, since }
  for (const listener of [...listeners]) listener()
}

// Toasts with an action are never merged. Two toasts with an "Undo" button, for example, undo different things.
const canMerge = (toast: ToastOptions) => !toast.action && !toast.onDismiss && toast.progress === undefined

/** Adds a toast to the queue and returns its id. An identical toast in the queue is counted up instead. */
export function showToast(options: ToastOptions): number {
  const kind = options.kind ?? 'default'
  const same = queue.find(
    (toast) =>
      toast.message === options.message && toast.kind === kind && canMerge(toast) && canMerge(options),
  )
  if (same) {
    setQueueAndNotify(queue.map((toast) => (toast === same ? { ...toast, count: toast.count + 1 } : toast)))
    return same.id
  }
  const id = ++lastId
  const toast: QueuedToast = { ...options, kind, id, count: 1 }
  if (!options.delay || options.delay <= 0) {
    setQueueAndNotify([...queue, toast])
    return id
  }
  const timer = setTimeout(() => {
    const waiting = delayed.get(id)
    delayed.delete(id)
    if (waiting) setQueueAndNotify([...queue, waiting.toast])
  }, options.delay)
  delayed.set(id, { timer, toast })
  return id
}

/** Removes a toast, even if it is still waiting for its delay. */
export function dismissToast(id: number): void {
  clearTimeout(delayed.get(id)?.timer)
  delayed.delete(id)
  if (queue.some((toast) => toast.id === id)) setQueueAndNotify(queue.filter((toast) => toast.id !== id))
}

export function updateToast(id: number, fields: Partial<ToastOptions>): void {
  const waiting = delayed.get(id)
  if (waiting) waiting.toast = { ...waiting.toast, ...fields }
  else if (queue.some((toast) => toast.id === id))
    setQueueAndNotify(queue.map((toast) => (toast.id === id ? { ...toast, ...fields } : toast)))
}

export const currentToast = (): QueuedToast | null => snapshot.toast
export const getToastSnapshot = (): ToastSnapshot => snapshot
export function subscribeToToasts(listener: () => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

/**
 * Returns how long a toast is shown, in ms. The more toasts are waiting, the shorter it is. `queuedCount` includes the
 * toast itself.
 */
export function toastDuration(toast: ToastOptions, queuedCount = 1): number {
  const own =
    toast.duration ??
    (toast.kind === 'error'
      ? Number.POSITIVE_INFINITY
      : toast.action
        ? timing.toastAction
        : toast.message.length > 25
          ? timing.toastLong
          : timing.toast)
  if (own <= 0) return Number.POSITIVE_INFINITY
  if (toast.timeoutType === 'exact' || queuedCount <= 1) return own
  return Math.max(Math.min(own, MIN_QUEUED_MS), own * 0.5 ** (queuedCount - 1))
}

/**
 * Returns how much longer the current toast is shown, in ms. Its time doesn't start again when more toasts are added,
 * so the latest one soon appears.
 */
export function remainingToastTime({ toast, queued, since }: ToastSnapshot, from = since): number {
  return toast ? Math.max(0, Math.max(since, from) + toastDuration(toast, queued) - Date.now()) : 0
}
