import type { Engine } from '../../../../engine/index.ts'

const SHARP_POLL_MS = 200

/** Runs at the page's next idle moment, at the latest after `deadlineMs`. Returns what cancels it. */
export function whenIdle(run: () => void, deadlineMs: number): () => void {
  if (typeof requestIdleCallback === 'undefined') {
    const timer = setTimeout(run, 250)
    return () => clearTimeout(timer)
  }
  const request = requestIdleCallback(run, { timeout: deadlineMs })
  return () => cancelIdleCallback(request)
}

/** Not behind another tab. */
export const isShown = () => document.visibilityState === 'visible'

/** Runs once somebody looks at the page. */
export function whenShown(run: () => void, signal: AbortSignal): void {
  if (isShown()) return run()
  const look = () => {
    if (!isShown()) return
    document.removeEventListener('visibilitychange', look)
    run()
  }
  document.addEventListener('visibilitychange', look, { signal })
}

/** Runs once somebody looks at the page and nothing of its view is still to be painted. */
export function whenSharp(engine: Engine, run: () => void, signal: AbortSignal): void {
  const look = () => {
    if (signal.aborted) return
    if (!isShown() || engine.stats().unfinished) whenShown(wait, signal)
    else run()
  }
  const wait = () => void setTimeout(look, SHARP_POLL_MS)
  look()
}

/** Resolves in a task of its own, as soon as the page did what waits already. */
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
 * For long work beside what the hands do: to be awaited between its parts. Resolves at once until so many ms were spent,
 * then after the page did what waits.
 */
export function sliced(ms = 8): () => Promise<void> | undefined {
  let start = performance.now()
  return () => {
    if (performance.now() - start < ms) return undefined
    return nextTask().then(() => {
      start = performance.now()
    })
  }
}

/** A hidden page draws no frames: nobody waits for one longer than this. */
const MOST_FRAME_MS = 100

function atFrame(run: () => void): void {
  const go = () => {
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    run()
  }
  const timer = setTimeout(go, MOST_FRAME_MS)
  const frame = requestAnimationFrame(go)
}

/** Runs when what was drawn until now is on the screen. Cheaper than `nextFrame`, but a hidden page takes its time. */
export function afterFrame(run: () => void): void {
  atFrame(() => setTimeout(run))
}

/** Resolves when what was drawn until now is on the screen. */
export function nextFrame(): Promise<void> {
  return new Promise((resolve) => atFrame(() => void nextTask().then(resolve)))
}
