// Measures the script time of single frames with the browser's trace. The page's own metrics don't include code that
// runs after an `await`, such as most of a paste.
import type { Browser, CDPSession, Frame } from 'playwright-core'

interface TraceEvent {
  name: string
  pid: number
  tid: number
  /** Start time in µs, on the same clock as the page's metrics. */
  ts: number
  dur?: number
  /** CPU time in µs: the part of `dur` in which the thread wasn't waiting for a core. */
  tdur?: number
}

const SCRIPT = new Set(['FunctionCall', 'RunMicrotasks', 'EvaluateScript'])
/**
 * Layout that runs while a script waits for it. Its time is subtracted from the script time, as in the page's own
 * metrics.
 */
const LAYOUT = new Set(['Layout', 'UpdateLayoutTree'])
const MARK = 'traced page'

/** Returns the script time of each frame between two times, in ms. `from` and `to` are in µs. */
export type GetFrameTimes = (from: number, to: number) => { ms: number; cpuMs: number }[]

/** Returns the current time in µs, on the clock of the trace. The session must have `Performance` enabled. */
export async function traceTime(cdp: CDPSession): Promise<number> {
  const { metrics } = await cdp.send('Performance.getMetrics')
  return (metrics.find(({ name }) => name === 'Timestamp')?.value ?? 0) * 1e6
}

/** Records a trace of the page while `work` runs. Returns a function that reads the times of its frames. */
export async function traceFrames(
  browser: Browser,
  page: Frame,
  work: () => Promise<unknown>,
): Promise<GetFrameTimes> {
  await browser.startTracing(undefined, { categories: ['devtools.timeline', 'v8.execute'] })
  await page.evaluate((text) => console.timeStamp(text), MARK)
  await work()
  const all: TraceEvent[] = JSON.parse(String(await browser.stopTracing())).traceEvents
  const own = all.find((event) => event.name === 'TimeStamp' && JSON.stringify(event).includes(MARK))
  if (!own) throw new Error('The page is not in the trace')
  const events = all.filter(({ pid, tid }) => pid === own.pid && tid === own.tid).sort((a, b) => a.ts - b.ts)
  return (from, to) => {
    let frame = { ms: 0, cpuMs: 0 }
    const frames = [frame]
    let [scriptEnd, layoutEnd] = [0, 0]
    for (const { name, ts, dur = 0, tdur = dur } of events) {
      if (ts < from || ts > to) continue
      if (SCRIPT.has(name) && ts >= scriptEnd) {
        frame.ms += dur / 1000
        frame.cpuMs += tdur / 1000
        scriptEnd = ts + dur
      } else if (LAYOUT.has(name) && ts < scriptEnd && ts >= layoutEnd) {
        frame.ms -= dur / 1000
        frame.cpuMs -= tdur / 1000
        layoutEnd = ts + dur
      } else if (name === 'Layerize' && ts >= scriptEnd) frames.push((frame = { ms: 0, cpuMs: 0 }))
    }
    return frames
  }
}
