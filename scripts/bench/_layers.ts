// The layers panel over a page of 10,000 layers, all open, in the real application.
import { type Bench, openLarge } from './_hands.ts'

/** Script in ms of every input, by the kind of work on the list; each up to the frame that shows it. */
export async function layersPanel(): Promise<Map<string, number[]>> {
  // `workOnLayers` returns nothing: the costs are read from `bench.steps` once all inputs are
  // done. The bench is stopped even if an input fails.
  const bench = await openLarge(10_000)
  try {
    await workOnLayers(bench)
    const kinds = new Map<string, number[]>()
    for (const { name, ms } of bench.steps) kinds.set(name, [...(kinds.get(name) ?? []), ms])
    return kinds
  } finally {
    await bench.stop()
  }
}

/**
 * Runs seven kinds of input in a fixed order. Only the calls inside `step` are handed over for
 * measuring; the pointer moves and releases around them just prepare the next one.
 */
export async function workOnLayers({ app, editor, step }: Bench) {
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
  await mouse.move(x, y)
  await repeat(60, () => step('scroll', () => mouse.wheel(0, 600)))
  await repeat(12, async (i) => {
    // Cycles through eight neighbouring rows, 32 apart, so the pointer stays near the top of the
    // list: round 11 uses row 3, at y + 96.
    await mouse.move(x, y + (i % 8) * 32)
    await step('select', () => mouse.down())
    await mouse.up()
  })
  await repeat(10, async () => {
    // Looked up again in every round, because the previous click may have changed the rows. `nth`
    // counts from zero, so this is the ninth match.
    const closed = page.locator('.ds-layer [aria-expanded]').nth(8)
    const at = (await closed.boundingBox())!
    await mouse.move(at.x + 8, at.y + 8)
    await mouse.down()
    await step('expand', () => mouse.up())
  })
  await mouse.move(x, y)
  await mouse.down()
  await repeat(20, (i) => step('drag', () => mouse.move(x, y + 20 + i * 12)))
  // Escape is pressed while the button is still down, ahead of the release that would otherwise
  // finish the drag.
  await keyboard.press('Escape')
  await mouse.up()
  await mouse.move(eye, y)
  await mouse.down()
  await repeat(12, (i) => step('sweep', () => mouse.move(eye, y + (i + 1) * 32)))
  await mouse.up()
  await repeat(8, async (i) => {
    await mouse.dblclick(x, y + (i % 8) * 32)
    await keyboard.type('Name')
    await step('rename', () => keyboard.press('Enter'))
  })
  await repeat(12, async (i) => {
    await editor.moveTo(450 + i * 30, 250 + i * 25)
    await step('follow', () => mouse.down())
    await mouse.up()
  })
}
