// Measures the layers panel in the real application, with a page of 10,000 layers that are all expanded.
import { waitUntil } from '../../e2e/application.ts'
import { type EditorBench, startLargeDocumentBench } from './_large-editor.ts'

const ROW = 32

/** Script time for one input, in ms. */
export interface InputCost {
  /** Time of all frames until the result is visible. */
  whole: number
  /** Time of the longest frame. */
  frame: number
  /** CPU time of the longest frame, which doesn't include waiting for a core. */
  cpu: number
}

/** Returns the costs of all inputs, grouped by their kind, such as "scroll" or "rename". */
export async function measureLayersPanel(): Promise<Map<string, InputCost[]>> {
  const bench = await startLargeDocumentBench(10_000)
  try {
    const kinds = new Map<string, InputCost[]>()
    for (const { name, ms, frameMs, frameCpuMs } of await bench.measure(() => operateLayersPanel(bench)))
      kinds.set(name, [...(kinds.get(name) ?? []), { whole: ms, frame: frameMs, cpu: frameCpuMs }])
    return kinds
  } finally {
    await bench.stop()
  }
}

async function operateLayersPanel({ app, editor, step }: EditorBench) {
  const { page } = editor
  const { mouse, keyboard } = app.window
  await page.evaluate(() => {
    const ed = window.__quorixEditor!
    ed.ui.set({ expanded: new Set(ed.engine.layerOutline()!.ids) })
  })
  await new Promise((done) => setTimeout(done, 2000))
  const list = (await page.locator('.layers').boundingBox())!
  const [x, y] = [list.x + 140, list.y + 120]
  const eye = list.x + list.width - 20
  const repeat = async (times: number, run: (i: number) => Promise<unknown>) => {
    for (let i = 0; i < times; i++) await run(i)
  }
  const shown = () => page.locator('.layers').innerHTML()
  /**
   * Measures an input, and checks that it has changed the list. An input that misses its target would otherwise look
   * fast.
   */
  const work = async (name: string, input: () => Promise<unknown>) => {
    const before = await shown()
    await step(name, input)
    await waitUntil(`the list after "${name}"`, async () => (await shown()) !== before)
  }
  await mouse.move(x, y)
  await repeat(60, () => work('scroll', () => mouse.wheel(0, 600)))
  await repeat(12, async (i) => {
    await mouse.move(x, y + (i % 8) * ROW)
    await work('select', () => mouse.down())
    await mouse.up()
  })
  const chevron = (await page
    .locator('.ds-list-row button[aria-expanded]')
    .evaluateAll(
      (all, y) =>
        all
          .map((each) => each.getBoundingClientRect().toJSON() as DOMRect)
          .find(({ top }) => top > y && top < y + 400),
      y,
    ))!
  const view = (await (await page.frameElement()).boundingBox())!
  await mouse.move(view.x + chevron.x + 8, view.y + chevron.y + 8)
  await repeat(10, async () => {
    await mouse.down()
    await work('expand', () => mouse.up())
  })
  await mouse.move(x, y)
  await mouse.down()
  await repeat(20, (i) => step('drag', () => mouse.move(x, y + 20 + i * 12)))
  await keyboard.press('Escape')
  await mouse.up()
  await mouse.move(eye, y)
  await mouse.down()
  await repeat(12, (i) => work('sweep', () => mouse.move(eye, y + (i + 1) * ROW)))
  await mouse.up()
  await repeat(8, async (i) => {
    await mouse.dblclick(x, y + (i % 8) * ROW)
    await keyboard.type('Name')
    await work('rename', () => keyboard.press('Enter'))
  })
  // click designs all over the page, so that the list has to scroll far each time
  const places = await page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const { x, y, zoom } = store.camera
    const designs = engine.readNode(store.page, { fields: [], childIds: true })!.childIds!.slice(-200)
    return Array.from({ length: 12 }, (_, i) => {
      const box = engine.pageBox([designs[(i * 67) % designs.length]!])!
      return [(box.x + box.width / 2) * zoom + x, (box.y + (box.height * (i + 1)) / 13) * zoom + y] as const
    })
  })
  for (const place of places) {
    await editor.moveTo(...place)
    await work('follow', async () => {
      await mouse.down()
      await mouse.up()
    })
  }
}
