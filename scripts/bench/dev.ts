// Measures Dev Mode on a page with 50,000 layers: the script time for opening it, and for each layer that is selected
// or hovered.
import { waitUntil } from '../../e2e/application.ts'
import { median, startLargeDocumentBench } from './_large-editor.ts'

const CLICKS = 24

const bench = await startLargeDocumentBench(50_000)
const { app, editor, step, measure } = bench
const { page } = editor
const { mouse, keyboard } = app.window

/** Ids of layers to select. They have different types and are from all parts of the page. */
const layers = await page.evaluate((count) => {
  const { engine, store } = window.__quorixEditor!
  const all = engine.readNodes([store.page], { subtree: true, fields: ['type'] })
  const kinds = ['FRAME', 'TEXT', 'INSTANCE', 'ROUNDED_RECTANGLE', 'VECTOR']
  const of = kinds.map((kind) => all.filter(({ type }) => type === kind)).filter((each) => each.length > 0)
  return Array.from({ length: count }, (_, at) => {
    const alike = of[at % of.length]!
    return alike[(at * 977) % alike.length]!.guid
  })
}, CLICKS)

const select = (layer: string) =>
  page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref]), layer)
/** Waits until the panel shows a layer. Must be called after the measured step, because it runs script in the page. */
const waitForPanel = async (layer: string) => {
  const name = await page.evaluate((ref) => window.__quorixEditor!.engine.readNode(ref)!.name, layer)
  await waitUntil(
    `the panel of ${name}`,
    async () => (await page.locator('.dev-head h2').innerText()) === name,
  )
}

try {
  const box = (await page.locator('canvas').first().boundingBox())!
  const costs = await measure(async () => {
    await step('open', () => keyboard.press('Shift+D'))
    // wait, because the canvas has a new size and is painted again
    await new Promise((done) => setTimeout(done, 3000))
    for (const [at, layer] of layers.entries()) {
      await step(at === 0 ? 'inspect' : 'select', () => select(layer))
      await waitForPanel(layer)
    }
    for (let at = 0; at < CLICKS; at++)
      await step('hover', () => mouse.move(box.x + 300 + at * 20, box.y + 200 + at * 10))
  })
  const of = (name: string, part: 'cpuMs' | 'frameCpuMs' = 'cpuMs') =>
    costs.filter((cost) => cost.name === name).map((cost) => cost[part])
  if (process.env.VERBOSE) console.error(costs)
  for (const name of ['open', 'inspect', 'select', 'hover'])
    console.log(`dev.${name} ${median(of(name)).toFixed(2)} ms`)
  console.log(`dev.select.frame ${median(of('select', 'frameCpuMs')).toFixed(2)} ms`)
} finally {
  await bench.stop()
}
