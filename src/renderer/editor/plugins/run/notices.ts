import { dismissToast, showToast } from '../../../design/overlay/toasts.ts'
import type { Ops, PluginRun } from './run.ts'

type Reason = 'timeout' | 'dismiss' | 'action_button_click'
interface Asked {
  /** "Infinity" as a text: no number that isn't finite crosses. */
  timeout?: number | 'Infinity' | null
  error?: boolean | null
  button?: string | null
}

const TIMEOUT_MS = 3000
const LEAST_TIMEOUT_MS = 100

function timeOf({ timeout, error }: Asked): number {
  if (timeout === 'Infinity') return Number.POSITIVE_INFINITY
  if (typeof timeout === 'number') return Math.max(timeout, LEAST_TIMEOUT_MS)
  return error ? Number.POSITIVE_INFINITY : TIMEOUT_MS
}

/** What a plugin tells the person. `end` leaves its notices up for their own time. */
export function runNotices(run: Pick<PluginRun, 'enter'>): { ops: Ops; end(): void } {
  const notices = new Map<number, { toast: number; timer?: ReturnType<typeof setTimeout> }>()
  let lastId = 0

  function dequeue(id: number, reason: Reason) {
    const notice = notices.get(id)
    if (!notice) return
    clearTimeout(notice.timer)
    notices.delete(id)
    // equal notices share a toast
    if (![...notices.values()].some(({ toast }) => toast === notice.toast)) dismissToast(notice.toast)
    void run.enter('__noticeGone', id, reason)
  }

  const ops: Ops = {
    'notice.show': (message: string, asked: Asked) => {
      const id = ++lastId
      const duration = timeOf(asked)
      const finite = Number.isFinite(duration)
      const press = async () => {
        if ((await run.enter('__noticeAction', id)) !== 'keep') dequeue(id, 'action_button_click')
      }
      const toast = showToast({
        message,
        kind: asked.error ? 'error' : 'default',
        duration,
        timeoutType: 'exact',
        ...(duration > TIMEOUT_MS && { onDismiss: () => dequeue(id, 'dismiss') }),
        ...(typeof asked.button === 'string' && {
          action: { label: asked.button, onAction: () => void press() },
          keepOnAction: true,
        }),
      })
      notices.set(id, {
        toast,
        timer: finite ? setTimeout(() => dequeue(id, 'timeout'), duration) : undefined,
      })
      return id
    },
    'notice.cancel': (id: number) => dequeue(id, 'dismiss'),
  }
  const end = () => {
    for (const { timer } of notices.values()) clearTimeout(timer)
  }
  return { ops, end }
}
