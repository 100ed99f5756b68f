import { cancelled } from '../../shared/ai/errors.ts'
import type { View } from '../platform/types.ts'

/** Runs that pages have started, so that they can be cancelled, and end with their page. */
export class TrackedRuns {
  readonly #runs = new Map<string, AbortController>()
  readonly #followed = new WeakSet<View>()

  /** `end` frees the id. */
  track(view: View, runId: string): { signal: AbortSignal; end(): void } {
    const key = `${view.id}:${runId}`
    if (this.#runs.has(key)) throw new Error(`ai: run ${runId} is already running`)
    const controller = new AbortController()
    this.#runs.set(key, controller)
    if (!this.#followed.has(view)) {
      this.#followed.add(view)
      // a page that was reloaded is another one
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
    this.#runs.get(`${view.id}:${runId}`)?.abort(cancelled())
  }

  /** Without a view, everybody's. */
  cancelAll(view?: View): void {
    for (const [key, controller] of this.#runs)
      if (!view || key.startsWith(`${view.id}:`)) controller.abort(cancelled())
  }
}
