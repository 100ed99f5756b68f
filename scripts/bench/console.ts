// Measures the admin console with a list of 10,000 people: the CPU time for each frame while the list scrolls, and how
// long it takes until "Select all" and sorting are visible.
import { launchWebBuild } from '../../e2e/browser.ts'
import { buildAll } from '../build.mjs'
import { median } from './_large-editor.ts'

const [PEOPLE, ROUNDS, FRAMES] = [10_000, 5, 100]
/** Distance to scroll in each frame, in pixels, as after a strong turn of the mouse wheel. */
const STEP = 400
const [FRAME_MS, PRESS_MS] = [16, 100]

await buildAll()
const web = await launchWebBuild()
try {
  const page = await web.open(`admin&area=people&people=${PEOPLE}`)
  await page.locator('[data-row="0"]').waitFor()
  const cdp = await page.context().newCDPSession(page)
  // measure CPU time, which doesn't include waiting for a core on a busy machine
  await cdp.send('Performance.enable', { timeDomain: 'threadTicks' })
  const taskMs = async () => {
    const { metrics } = await cdp.send('Performance.getMetrics')
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000
  }
  const frames: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const before = await taskMs()
    await page.evaluate(
      async ([frames, step]) => {
        let list = document.querySelector('[data-row]')!
        while (list.scrollHeight <= list.clientHeight || getComputedStyle(list).overflowY === 'visible')
          list = list.parentElement!
        for (let i = 0; i < frames; i++) {
          list.scrollTop += step
          await new Promise(requestAnimationFrame)
        }
      },
      [FRAMES, STEP] as const,
    )
    frames.push(((await taskMs()) - before) / FRAMES)
  }
  const print = (name: string, ms: number, limit: number) =>
    console.log(`console.${name} ${ms.toFixed(1)} of ${limit} ms`)
  print('scroll', median(frames), FRAME_MS)

  /** Clicks an element, and returns the time until the result is painted, in ms. */
  const press = (selector: string) =>
    page.evaluate(async (selector) => {
      const start = performance.now()
      document.querySelector<HTMLElement>(selector)!.click()
      await new Promise(requestAnimationFrame)
      await new Promise(requestAnimationFrame)
      return performance.now() - start
    }, selector)
  const times = async (selector: string) => {
    const all: number[] = []
    for (let i = 0; i < ROUNDS * 2; i++) all.push(await press(selector))
    return median(all)
  }
  const head = '.admin-table-head'
  print('select', await times(`${head} input`), PRESS_MS)
  print('sort', await times(`${head} button`), PRESS_MS)
} finally {
  await web.stop()
}
process.exit(0)
