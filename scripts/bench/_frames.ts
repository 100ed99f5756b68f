// The script time of single frames, from the browser's own trace. The page's metrics leave out what runs after an
// `await`, such as the whole of a paste.
import type { Browser, CDPSession, Frame } from 'playwright-core'

interface TraceEvent {
  name: string
  pid: number
  tid: number
  /** In µs, on the clock of the page's metrics. */
  ts: number
  dur?: number
  /** The part of `dur` in which the thread had a core. */
  tdur?: number
}

const SCRIPT = new Set(['FunctionCall', 'RunMicrotasks', 'EvaluateScript'])
/** A script may wait for these; the page's metrics don't count them as script either. */
const LAYOUT = new Set(['Layout', 'UpdateLayoutTree'])
const MARK = 'traced page'

/** For a stretch of time in µs: the script in ms of each of its frames, with what ran since the frame before. */
export type FrameTimes = (from: number, to: number) => { ms: number; cpuMs: number }[]

/** In µs, on the clock of the trace; the session has `Performance` enabled. */
export async function clockOf(cdp: CDPSession): Promise<number> {
  const { metrics } = await cdp.send('Performance.getMetrics')
  return (metrics.find(({ name }) => name === 'Timestamp')?.value ?? 0) * 1e6
}

/** Traces what the page does during `work`. */
export async function traceFrames(
  browser: Browser,
  page: Frame,
  work: () => Promise<unknown>,
): Promise<FrameTimes> {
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
