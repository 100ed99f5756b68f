// Measures for how long a page is blocked, so that it can't respond to input.
import type { Frame } from 'playwright-core'

/**
 * Starts measuring, with a task that repeats every few ms. The returned function returns the longest time so far
 * between two runs of this task, in ms.
 */
export async function startMeasuringPauses(page: Frame): Promise<() => Promise<number>> {
  await page.evaluate(() => {
    const seen = { longest: 0, at: performance.now() }
    Object.assign(window, { pauses: seen })
    const channel = new MessageChannel()
    channel.port1.onmessage = () => {
      if ((window as unknown as { pauses: unknown }).pauses !== seen) return
      const now = performance.now()
      seen.longest = Math.max(seen.longest, now - seen.at)
      seen.at = now
      setTimeout(() => channel.port2.postMessage(0), 4)
    }
    channel.port2.postMessage(0)
  })
  return () => page.evaluate(() => (window as unknown as { pauses: { longest: number } }).pauses.longest)
}
