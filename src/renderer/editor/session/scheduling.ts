import type { Engine } from '../../../../engine/index.ts'

/** How often `whenViewPainted` checks whether the view is painted, in ms. */
const PAINTED_POLL_MS = 200

/** Runs a function when the browser is idle, at the latest after `deadlineMs`. Returns a function that cancels it. */
export function whenIdle(run: () => void, deadlineMs: number): () => void {
  if (typeof requestIdleCallback === 'undefined') {
    const timer = setTimeout(run, 250)
    return () => clearTimeout(timer)
  }
  const request = requestIdleCallback(run, { timeout: deadlineMs })
  return () => cancelIdleCallback(request)
}

/** Whether the page is visible, not hidden behind another tab. */
export const isPageVisible = () => document.visibilityState === 'visible'

/** Runs a function as soon as the page is visible. */
export function whenPageVisible(run: () => void, signal: AbortSignal): void {
  if (isPageVisible()) return run()
  const look = () => {
    if (!isPageVisible()) return
    document.removeEventListener('visibilitychange', look)
    run()
  }
  document.addEventListener('visibilitychange', look, { signal })
}

/** Runs a function when the page is visible and the engine has painted all of its view. */
export function whenViewPainted(engine: Engine, run: () => void, signal: AbortSignal): void {
  const look = () => {
    if (signal.aborted) return
    if (!isPageVisible() || engine.stats().unfinished) whenPageVisible(wait, signal)
    else run()
  }
  const wait = () => void setTimeout(look, PAINTED_POLL_MS)
  look()
}

/** Resolves in a new task. Input and other tasks that are already waiting run first. */
export function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}

/**
 * Keeps the page responsive during long work. Returns a function that is to be awaited between the parts of the work:
 * whenever `intervalMs` have passed, it lets other tasks run.
 */
export function createYielder(intervalMs = 8): () => Promise<void> | undefined {
  let start = performance.now()
  return () => {
    if (performance.now() - start < intervalMs) return undefined
    return nextTask().then(() => {
      start = performance.now()
    })
  }
}

/** Longest wait for an animation frame, in ms. Hidden pages don't get any. */
const MAX_FRAME_WAIT_MS = 100

/** Runs a function in the next animation frame, or after `MAX_FRAME_WAIT_MS` in a hidden page. */
function runInNextFrame(run: () => void): void {
  const go = () => {
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    run()
  }
  const timer = setTimeout(go, MAX_FRAME_WAIT_MS)
  const frame = requestAnimationFrame(go)
}

/**
 * Runs a function when everything drawn so far is on the screen. Cheaper than `nextFrame`, but can take longer in a
 * hidden page, where browsers slow down timers.
 */
export function afterFrame(run: () => void): void {
  runInNextFrame(() => setTimeout(run))
}

/** Resolves when everything drawn so far is on the screen. */
export function nextFrame(): Promise<void> {
  return new Promise((resolve) => runInNextFrame(() => void nextTask().then(resolve)))
}
