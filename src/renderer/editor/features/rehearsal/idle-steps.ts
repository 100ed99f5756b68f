import { isPageVisible, whenIdle, whenPageVisible } from '../../session/scheduling.ts'

const SLICE_MS = 6
/**
 * Maximum time in ms to wait for an idle moment. It's short, because some pages hardly ever become idle, and the work
 * pauses during user input anyway.
 */
const SLICE_DEADLINE_MS = 10
const FIELD_PAUSE_MS = 1000
const INPUT_PAUSE_MS = 300
const INPUT_EVENTS = ['keydown', 'pointerdown', 'pointermove', 'wheel']

/**
 * Divides background work into short steps that don't disturb the user. Call the returned function before each step:
 * its promise resolves when the page is idle and there is no user input. The promise rejects once `abortController` is
 * aborted, which happens when the work has used `budgetMs` ms of the main thread.
 */
export function createIdleWaiter(isBusy: () => boolean, budgetMs: number, abortController: AbortController) {
  const { signal } = abortController
  let until = 0
  let restsFrom = 0
  let spent = 0
  /** When the current step of the work began, or null if none is running. */
  let began: number | null = null
  const onHand = ({ type, target }: Event) => {
    // users who change a field's value with the arrow keys look at each result, so pause for longer
    const steps = type === 'keydown' && target instanceof HTMLInputElement
    restsFrom = performance.now() + (steps ? FIELD_PAUSE_MS : INPUT_PAUSE_MS)
  }
  for (const type of INPUT_EVENTS) addEventListener(type, onHand, { capture: true, passive: true, signal })

  return () =>
    new Promise<void>((done, fail) => {
      const now = performance.now()
      if (began !== null) spent += now - began
      began = null
      if (spent > budgetMs) abortController.abort()
      if (signal.aborted) return fail(signal.reason)
      const go = () => {
        if (signal.aborted) return fail(signal.reason)
        if (!isPageVisible()) return whenPageVisible(go, signal)
        const pause = isBusy() ? INPUT_PAUSE_MS : restsFrom - performance.now()
        if (pause > 0) return void setTimeout(go, pause)
        began = performance.now()
        until = began + SLICE_MS
        done()
      }
      if (now < until && !isBusy()) {
        began = now
        done()
      } else whenIdle(go, SLICE_DEADLINE_MS)
    })
}
