import { currentToast, dismissToast, showToast, subscribeToToasts } from '../../../design/overlay/toasts.ts'
import type { Ops, PluginRun } from './run.ts'

type Reason = 'timeout' | 'dismiss' | 'action_button_click'
interface NoticeRequest {
  /** In ms. Infinity is passed as a text, because a plugin can only pass finite numbers to the host. */
  timeout?: number | 'Infinity' | null
  error?: boolean | null
  button?: string | null
}

const TIMEOUT_MS = 3000
const LEAST_TIMEOUT_MS = 100
/** Maximum number of notices that a plugin can show at the same time. A further notice replaces an older one. */
const MAX_NOTICES = 10
const MOST_CHARACTERS = 1000

function noticeDuration({ timeout, error }: NoticeRequest): number {
  if (timeout === 'Infinity') return Number.POSITIVE_INFINITY
  if (typeof timeout === 'number') return Math.max(timeout, LEAST_TIMEOUT_MS)
  return error ? Number.POSITIVE_INFINITY : TIMEOUT_MS
}

interface Notice {
  toast: number
  /** How long the notice is visible, in ms. */
  duration: number
  timer?: ReturnType<typeof setTimeout>
}

/**
 * Returns the operations with which a plugin shows notices to the user. After `end`, notices stay visible for their
 * remaining time.
 */
export function createNoticeOps(run: Pick<PluginRun, 'queueVmCall'>): { ops: Ops; end(): void } {
  const notices = new Map<number, Notice>()
  let lastId = 0

  function dequeue(id: number, reason: Reason) {
    const notice = notices.get(id)
    if (!notice) return
    clearTimeout(notice.timer)
    notices.delete(id)
    // equal notices share one toast, which stays until the last of them has ended
    if (![...notices.values()].some(({ toast }) => toast === notice.toast)) dismissToast(notice.toast)
    void run.queueVmCall('__noticeGone', id, reason)
  }

  /**
   * Starts the timeout of the notice that is visible now. The timeouts of other notices start later, because these wait
   * until the visible one has disappeared.
   */
  function time() {
    const shown = currentToast()?.id
    for (const [id, notice] of notices)
      if (notice.toast === shown && Number.isFinite(notice.duration))
        notice.timer ??= setTimeout(() => dequeue(id, 'timeout'), notice.duration)
  }
  const off = subscribeToToasts(time)

  const ops: Ops = {
    'notice.show': (message: string, asked: NoticeRequest) => {
      const id = ++lastId
      if (notices.size >= MAX_NOTICES) {
        // remove a notice that isn't visible, if there is one
        const [oldest] = [...notices].find(([, { toast }]) => toast !== currentToast()?.id) ?? notices.keys()
        dequeue(oldest as number, 'dismiss')
      }
      const duration = noticeDuration(asked)
      const press = async () => {
        if ((await run.queueVmCall('__noticeAction', id)) !== 'keep') dequeue(id, 'action_button_click')
      }
      const toast = showToast({
        message: String(message).slice(0, MOST_CHARACTERS),
        kind: asked.error ? 'error' : 'default',
        duration,
        timeoutType: 'exact',
        ...(duration > TIMEOUT_MS && { onDismiss: () => dequeue(id, 'dismiss') }),
        ...(typeof asked.button === 'string' && {
          action: { label: asked.button.slice(0, MOST_CHARACTERS), onAction: () => void press() },
          keepOnAction: true,
        }),
      })
      notices.set(id, { toast, duration })
      time()
      return id
    },
    'notice.cancel': (id: number) => dequeue(id, 'dismiss'),
  }
  const end = () => {
    off()
    for (const { timer } of notices.values()) clearTimeout(timer)
  }
  return { ops, end }
}
