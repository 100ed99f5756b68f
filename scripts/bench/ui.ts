// Measures controls of the design system in a browser. A long list of layers is compared with that of another library.
// The time for opening a long menu and the colour picker is printed as a share of a frame of 16 ms. Also measures
// switching between pages of a file browser with 3,000 files.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { type CDPSession, chromium, type Page } from 'playwright-core'
import { serve } from '../serve.mjs'
import { root } from '../setup.mjs'
import { measureNavigation } from './_home-navigation.ts'
import { measureLayersPanel } from './_layers-panel.ts'

const FRAME = 16
const folder = mkdtempSync(join(tmpdir(), 'mirelo-ui-'))
await build({
  entryPoints: [join(root, 'scripts/bench/_ui-page.tsx')],
  bundle: true,
  format: 'esm',
  minify: true,
  outdir: folder,
  jsx: 'automatic',
  target: 'es2023',
  loader: { '.woff2': 'file' },
  define: { 'process.env.NODE_ENV': '"production"', 'import.meta.env': '{}' },
  // both lists have to use the same copy of React
  alias: { react: join(root, 'node_modules/react'), 'react-dom': join(root, 'node_modules/react-dom') },
})
writeFileSync(
  join(folder, 'index.html'),
  '<!doctype html><meta charset="utf-8"><link rel="stylesheet" href="_ui-page.css"><div id="root"></div><script type="module" src="_ui-page.js"></script>',
)

const server = await serve(folder)
const browser = await chromium.launch({ executablePath: process.env.MIRELO_BROWSER })

async function openPage(query: string): Promise<{ page: Page; cdp: CDPSession }> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  await page.goto(`${server.address}?${query}`)
  await page.waitForSelector('#root > div > *')
  const cdp = await page.context().newCDPSession(page)
  await cdp.send('Performance.enable')
  return { page, cdp }
}

/** Returns the page's total script time since it was opened, in ms. */
async function scriptTime(cdp: CDPSession): Promise<number> {
  const { metrics } = await cdp.send('Performance.getMetrics')
  return (metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? 0) * 1000
}
/** Returns a percentile of the values. `part` is a fraction, so 0.5 gives the median. */
const percentile = (values: readonly number[], part: number) =>
  [...values].sort((a, b) => a - b)[Math.floor(values.length * part)] ?? 0
const median = (values: readonly number[]) => percentile(values, 0.5)

/**
 * Scrolls quickly through a list. Returns the script time for each frame in ms, and the maximum number of rows in the
 * page.
 */
async function measureScrolling(query: string): Promise<{ perFrame: number; rows: number }> {
  const { page, cdp } = await openPage(query)
  const run = (frames: number) =>
    page.evaluate(async (frames) => {
      const view = document.querySelector('.ds-scroll-viewport, .peer') as HTMLElement
      const content = view.firstElementChild as HTMLElement
      let most = 0
      for (let frame = 0; frame < frames; frame++) {
        // scroll by twenty rows
        view.scrollTop += 640
        await new Promise(requestAnimationFrame)
        most = Math.max(most, content.childElementCount)
      }
      return most
    }, frames)
  await run(100)
  const before = await scriptTime(cdp)
  const rows = await run(400)
  const perFrame = ((await scriptTime(cdp)) - before) / 400
  await page.close()
  return { perFrame, rows }
}

/** Clicks a button several times. Returns the median script time until the opened element is visible, in ms. */
async function measureOverlayOpening(buttonName: string, overlaySelector: string): Promise<number> {
  const { page, cdp } = await openPage('overlays')
  const times: number[] = []
  for (let round = 0; round < 25; round++) {
    const button = page.getByRole('button', { name: buttonName, exact: true })
    const before = await scriptTime(cdp)
    await button.evaluate(async (element: HTMLElement) => {
      element.click()
      await new Promise(requestAnimationFrame)
    })
    times.push((await scriptTime(cdp)) - before)
    await page.waitForSelector(overlaySelector)
    await button.evaluate((element: HTMLElement) => element.click())
    await page.waitForSelector(overlaySelector, { state: 'detached' })
  }
  await page.close()
  // leave out the first rounds, in which the browser still compiles code
  return median(times.slice(5))
}

const runs: Record<'plain' | 'layers' | 'peer', number[]> = { plain: [], layers: [], peer: [] }
let rows = 0
for (let round = 0; round < 5; round++)
  for (const name of ['plain', 'peer', 'layers'] as const) {
    const list = await measureScrolling(name)
    runs[name].push(list.perFrame)
    if (name === 'layers') rows = Math.max(rows, list.rows)
  }
const [plain, layers, peer] = [median(runs.plain), median(runs.layers), median(runs.peer)]
const print = (name: string, value: number, unit: string) =>
  console.log(`${name} ${value.toFixed(2)} ${unit}`)
// print two comparisons with the other library's list. In the first, both lists have the same simple rows. In the
// second, ours has real layer rows
print('ui.list', plain / peer, 'x')
print('ui.list.layers', layers / peer, 'x')
print('ui.list.frame', layers, 'ms')
print('ui.list.rows', rows, 'elements')
print('ui.menu', (await measureOverlayOpening('Menu', '[data-ds="Menu"]')) / FRAME, 'x')
print('ui.picker', (await measureOverlayOpening('Picker', '[data-ds="ColorPicker"]')) / FRAME, 'x')
print('ui.place', await measureNavigation(), 'ms')

await browser.close()
await server.stop()
rmSync(folder, { recursive: true })

const panel = await measureLayersPanel()
const kinds = [...panel].map(([name, costs]) => {
  const frames = costs.map(({ frame }) => frame)
  return {
    name,
    usual: median(frames),
    worst: Math.max(...frames),
    input: median(costs.map(({ whole }) => whole)),
  }
})
// print three results for each kind of input in the layers panel:
// - usual: the median of the longest frame of each input
// - input: the median of the total time of each input
// - worst: the longest frame of all
for (const figure of ['usual', 'input', 'worst'] as const) {
  for (const kind of kinds) print(`ui.layers.${kind.name}.${figure}`, kind[figure], 'ms')
  print(
    figure === 'worst' ? 'ui.layers' : `ui.layers.${figure}`,
    Math.max(...kinds.map((kind) => kind[figure])),
    'ms',
  )
}
print('ui.layers.cpu', Math.max(...[...panel.values()].flat().map(({ cpu }) => cpu)), 'ms')
