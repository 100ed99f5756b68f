/** Asks pages to save their unsaved changes. The main process never reads document data itself. */
import type { FlushReason } from '../../shared/bridge.ts'
import { t } from '../../shared/i18n/index.ts'
import type { View } from '../platform/types.ts'

export const FLUSH_TIMEOUT_MS = 10_000

export type FlushOutcome =
  { ok: true } | { ok: false; error: string; timeout?: false } | { ok: false; timeout: true; works: boolean }

interface PendingFlush {
  view: View
  settle: (outcome: FlushOutcome) => void
  /** Whether the page has saved all changes but still has to finish something else, such as an export. */
  works: boolean
}

const pending = new Map<number, PendingFlush>()
let requests = 0

/**
 * Asks a page to save. Resolves with the outcome, or with a timeout after `timeoutMs`, and never rejects. A page that
 * is still loading or whose process has ended has nothing to save.
 */
export function requestFlush(
  view: View,
  reason: FlushReason,
  timeoutMs = FLUSH_TIMEOUT_MS,
): Promise<FlushOutcome> {
  if (view.destroyed || view.state === 'gone' || view.state === 'loading')
    return Promise.resolve({ ok: true })
  const reqId = ++requests
  return new Promise((done) => {
    const settle = (outcome: FlushOutcome) => {
      if (!pending.delete(reqId)) return
      clearTimeout(timer)
      for (const remove of off) remove()
      done(outcome)
    }
    const timer = setTimeout(() => settle({ ok: false, timeout: true, works: request.works }), timeoutMs)
    // the page that was asked to save is gone, so there is nothing left to wait for
    const off = (['gone', 'destroyed', 'navigated'] as const).map((event) =>
      view.on(event, () => settle({ ok: true })),
    )
    const request: PendingFlush = { view, settle, works: false }
    pending.set(reqId, request)
    view.push('tab:flush', { reqId, reason })
  })
}

/** Handles a page's response to `requestFlush`. Responses from any other page are ignored. */
export function handleFlushResponse(
  sender: View,
  response: { reqId?: unknown; ok?: unknown; error?: unknown; works?: unknown },
) {
  const request = pending.get(Number(response?.reqId))
  if (request?.view !== sender) return
  if (response.works === true) {
    request.works = true
    return
  }
  if (response.ok === true) return request.settle({ ok: true })
  const error =
    typeof response.error === 'string' && response.error ? response.error : t('The file couldn’t be saved.')
  request.settle({ ok: false, error })
}
