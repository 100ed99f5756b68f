/** The page's queue of short messages. */
import { timing } from '../../../shared/design/tokens.ts'
import type { IconName } from '../icons/icons.ts'

export interface ToastOptions {
  /** Already translated. */
  message: string
  kind?: 'default' | 'success' | 'error'
  action?: { label: string; onAction: () => void }
  keepOnAction?: boolean
  icon?: IconName
  spinner?: boolean
  /** From 0 to 1. */
  progress?: number
  /** In ms; 0 or less, or infinity, until it is closed. */
  duration?: number
  /** Keeps the duration while other toasts wait. */
  timeoutType?: 'exact'
  /** In ms, before the toast joins the queue. */
  delay?: number
  onDismiss?: () => void
}

export interface QueuedToast extends ToastOptions {
  id: number
  kind: NonNullable<ToastOptions['kind']>
  /** How many equal toasts it stands for. */
  count: number
}

export interface ToastSnapshot {
  toast: QueuedToast | null
  queued: number
  /** When it came on show as it is now. */
  since: number
}

/** A toast that others wait behind still shows this long, in ms: long enough to be read. */
const SHORTEST = 1000

let queue: readonly QueuedToast[] = []
let snapshot: ToastSnapshot = { toast: null, queued: 0, since: 0 }
let lastId = 0
const delayed = new Map<number, { timer: ReturnType<typeof setTimeout>; toast: QueuedToast }>()
const listeners = new Set<() => void>()

function setQueue(next: readonly QueuedToast[]): void {
  queue = next
  // one that stays until it is closed would keep all later news back: it makes room for them and returns
  const toast = queue.find((each) => Number.isFinite(toastDuration(each))) ?? queue.at(-1)
  const since = toast === snapshot.toast ? snapshot.since : Date.now()
  snapshot = toast
    ? { toast, queued: queue.length - queue.indexOf(toast), since }
    : { toast: null, queued: 0, since }
  for (const listener of [...listeners]) listener()
}

// merging two toasts with an "Undo" each would lose one of them
const canMerge = (toast: ToastOptions) => !toast.action && !toast.onDismiss && toast.progress === undefined

/** Queues a toast and answers its id. */
export function showToast(options: ToastOptions): number {
  const kind = options.kind ?? 'default'
  const same = queue.find(
    (toast) =>
      toast.message === options.message && toast.kind === kind && canMerge(toast) && canMerge(options),
  )
  if (same) {
    setQueue(queue.map((toast) => (toast === same ? { ...toast, count: toast.count + 1 } : toast)))
    return same.id
  }
  const id = ++lastId
  const toast: QueuedToast = { ...options, kind, id, count: 1 }
  if (!options.delay || options.delay <= 0) {
    setQueue([...queue, toast])
    return id
  }
  const timer = setTimeout(() => {
    const waiting = delayed.get(id)
    delayed.delete(id)
    if (waiting) setQueue([...queue, waiting.toast])
  }, options.delay)
  delayed.set(id, { timer, toast })
  return id
}

/** Takes a toast away, also one that still waits for its delay. */
export function dismissToast(id: number): void {
  clearTimeout(delayed.get(id)?.timer)
  delayed.delete(id)
  if (queue.some((toast) => toast.id === id)) setQueue(queue.filter((toast) => toast.id !== id))
}

export function updateToast(id: number, fields: Partial<ToastOptions>): void {
  const waiting = delayed.get(id)
  if (waiting) waiting.toast = { ...waiting.toast, ...fields }
  else if (queue.some((toast) => toast.id === id))
    setQueue(queue.map((toast) => (toast.id === id ? { ...toast, ...fields } : toast)))
}

export const currentToast = (): QueuedToast | null => snapshot.toast
export const toastSnapshot = (): ToastSnapshot => snapshot
export function onToasts(listener: () => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

/** How long a toast shows, in ms, while `queued` toasts (itself included) are in the queue. */
export function toastDuration(toast: ToastOptions, queued = 1): number {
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
  if (toast.timeoutType === 'exact' || queued <= 1) return own
  return Math.max(Math.min(own, SHORTEST), own * 0.5 ** (queued - 1))
}

/**
 * How long the toast on show still stays, in ms. The time that it has had counts: else a row of quick ones would hold
 * the latest back, each by a time of its own.
 */
export function toastLeft({ toast, queued, since }: ToastSnapshot, from = since): number {
  return toast ? Math.max(0, Math.max(since, from) + toastDuration(toast, queued) - Date.now()) : 0
}
