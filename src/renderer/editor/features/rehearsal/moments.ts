import { isShown, whenIdle, whenShown } from '../../session/idle.ts'

const SLICE_MS = 6
/** Short, as some pages are hardly ever called idle: whoever has a hand on the page isn't disturbed anyway. */
const SLICE_DEADLINE_MS = 10
const FIELD_PAUSE_MS = 1000
const HAND_PAUSE_MS = 300
const HANDS = ['keydown', 'pointerdown', 'pointermove', 'wheel']

/**
 * For work that nobody asked for. What it returns resolves when the page has a few ms to spare and nobody has a hand
 * on it, and fails once `ended`, which it is as soon as `budget` ms of the page's thread are spent.
 */
export function spareMoments(isBusy: () => boolean, budget: number, ended: AbortController) {
  const { signal } = ended
  let until = 0
  let restsFrom = 0
  let spent = 0
  /** When the work that runs now began. */
  let began: number | null = null
  const onHand = ({ type, target }: Event) => {
    // somebody who steps through a field's values looks at each
    const steps = type === 'keydown' && target instanceof HTMLInputElement
    restsFrom = performance.now() + (steps ? FIELD_PAUSE_MS : HAND_PAUSE_MS)
  }
  for (const type of HANDS) addEventListener(type, onHand, { capture: true, passive: true, signal })

  return () =>
    new Promise<void>((done, fail) => {
      const now = performance.now()
      if (began !== null) spent += now - began
      began = null
      if (spent > budget) ended.abort()
      if (signal.aborted) return fail(signal.reason)
      const go = () => {
        if (signal.aborted) return fail(signal.reason)
        if (!isShown()) return whenShown(go, signal)
        const pause = isBusy() ? HAND_PAUSE_MS : restsFrom - performance.now()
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
