import type { CDPSession, Page } from 'playwright-core'
import { startWebBuild } from '../../e2e/browser.ts'

const LAYERS = 1000
const STEPS = 40

/** A document of different rectangles, all selected, as in a drawing of many icons. */
const fill = (page: Page) =>
  page.evaluate((count) => {
    const { engine, store } = window.__quorixEditor!
    const nodeChanges = Array.from({ length: count }, (_, i) => ({
      guid: `9:${i + 1}`,
      phase: 'CREATED' as const,
      type: 'ROUNDED_RECTANGLE' as const,
      name: `Layer ${i}`,
      parentIndex: {
        guid: store.page,
        position: `a${String.fromCharCode(40 + (i % 80), 40 + Math.floor(i / 80))}`,
      },
      size: { x: 20 + (i % 7), y: 20 },
      transform: { m00: 1, m01: 0, m02: (i % 40) * 30, m10: 0, m11: 1, m12: Math.floor(i / 40) * 30 },
      cornerRadius: i % 5,
      fillPaints: [
        {
          type: 'SOLID' as const,
          color: { r: (i % 10) / 10, g: 0.4, b: 0.8, a: 1 },
          opacity: 1,
          visible: true,
        },
      ],
    }))
    engine.applyChanges({ nodeChanges } as never, 'user')
    engine.setSelection(nodeChanges.map(({ guid }) => guid))
    // the canvas has figures of its own
    engine.setPaused(true)
  }, LAYERS)

const scriptTime = async (cdp: CDPSession) => {
  const { metrics } = await cdp.send('Performance.getMetrics')
  return (metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? 0) * 1000
}
const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0

/**
 * Script in ms of one step of a number field over 1,000 selected layers, each with a value of its own: the slower
 * of dragging a field and of its arrow keys, from the hand's event until the panel shows it.
 */
export async function panelStep(field = 'X-position'): Promise<{ scrub: number; type: number }> {
  const web = await startWebBuild()
  try {
    const page = await web.open('editor&doc=empty')
    await page.waitForFunction(() => window.__quorixEditor)
    await fill(page)
    const input = page.getByLabel(field, { exact: true })
    await input.waitFor()
    const cdp = await page.context().newCDPSession(page)
    // the time the page's own thread worked, not what others took from it
    await cdp.send('Performance.enable', { timeDomain: 'threadTicks' })
    const settle = () =>
      page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))
    const each = async (step: (at: number) => Promise<unknown>) => {
      const times: number[] = []
      for (let at = 0; at < STEPS; at++) {
        await settle()
        const before = await scriptTime(cdp)
        await step(at)
        times.push((await scriptTime(cdp)) - before)
      }
      return median(times.slice(10))
    }

    const box = (await input.boundingBox())!
    const [x, y] = [box.x - 10, box.y + box.height / 2]
    await page.mouse.move(x, y)
    await page.mouse.down()
    await page.mouse.move(x + 6, y)
    const scrub = await each((at) => page.mouse.move(x + 10 + 4 * at, y))
    await page.mouse.up()
    await input.focus()
    const type = await each(() => page.keyboard.press('ArrowUp'))
    return { scrub, type }
  } finally {
    await web.stop()
  }
}
