import { createCancelledError } from '../../shared/ai/errors.ts'
import type { View } from '../platform/types.ts'

/** The AI runs that pages have started. Pages can cancel them, and they end when their page closes. */
export class TrackedRuns {
  readonly #runs = new Map<string, AbortController>()
  readonly #followed = new WeakSet<View>()

  /** Registers a run of a page. Call `end` after the run, so that its id can be used again. */
  register(view: View, runId: string): { signal: AbortSignal; end(): void } {
    const key = `${view.id}:${runId}`
    if (this.#runs.has(key)) throw new Error(`ai: run ${runId} is already running`)
    const controller = new AbortController()
    this.#runs.set(key, controller)
    if (!this.#followed.has(view)) {
      this.#followed.add(view)
      // cancel a page's runs when it is reloaded or closed, because no page knows them any more
      for (const end of ['destroyed', 'gone', 'navigated'] as const) view.on(end, () => this.cancelAll(view))
    }
    return {
      signal: controller.signal,
      end: () => {
        if (this.#runs.get(key) === controller) this.#runs.delete(key)
      },
    }
  }

  cancel(view: View, runId: string): void {
    this.#runs.get(`${view.id}:${runId}`)?.abort(createCancelledError())
  }

  /** Cancels all runs of a page. Without a page, it cancels those of all pages. */
  cancelAll(view?: View): void {
    for (const [key, controller] of this.#runs)
      if (!view || key.startsWith(`${view.id}:`)) controller.abort(createCancelledError())
  }
}
