// Compares the engine's canvas with two other libraries, on a page with 50,000 layers. Before that, measures the engine
// alone on another page of this size, and prints the results next to the engine's goals.
import { readFileSync } from 'node:fs'
import { chromium } from 'playwright-core'
import type { LargePageCosts, measureMemoryOfTenPages } from '../../e2e/large-page.ts'
import { encodeMessage } from '../../src/shared/schema/index.ts'
import { generateDocument } from '../generate-document.ts'
import { STEPS, type Times } from './_canvas-steps.ts'
import { createMixedPageDocument } from './_mixed-page.ts'
import { buildAndServePage } from './_served-page.ts'

const COUNT = 50_000

/**
 * The order matters: the results are later unpacked as engine, konva, pixi. Each name is also
 * passed to `window.begin` in the page.
 */
const NAMES = ['engine', 'konva', 'pixi'] as const
type Name = (typeof NAMES)[number]
/**
 * An odd number, so that `ROUNDS >> 1` is the index of the true middle: 3 gives index 1.
 */
const ROUNDS = 3
/** Duration of a frame on a display with 60 Hz, in ms. Users don't notice times that are shorter than this. */
const FRAME = 1000 / 60

/** Measures one library in a new browser, so that the memory of the others isn't included. */
async function measureInBrowser(pageUrl: string, benchName: Name): Promise<Times & { memory: number }> {
  const own = await chromium.launch({
    executablePath: process.env.MIRELO_BROWSER,
    args: ['--disable-frame-rate-limit', '--disable-gpu-vsync'],
  })
  try {
    const page = await own.newPage({ viewport: { width: 1400, height: 900 } })
    page.on('pageerror', (error) => console.error(error))
    const session = await page.context().newCDPSession(page)
    const system = await own.newBrowserCDPSession()
    // Garbage is collected first, so that only memory still in use counts. The sum covers all
    // processes of this browser, because a library's memory isn't only in the process of its page.
    const weigh = async () => {
      await session.send('HeapProfiler.collectGarbage')
      const { processInfo } = await system.send('SystemInfo.getProcessInfo')
      return processInfo.reduce((sum, { id }) => sum + privateMemoryMB(id), 0)
    }
    await page.goto(pageUrl)
    await page.waitForFunction('window.begin')
    // The baseline is taken when the page is loaded but no library has begun, so the browser and
    // the page itself cancel out in the difference.
    const before = await weigh()
    await page.evaluate(`window.begin('${benchName}')`)
    // Must be read before `window.use()`, otherwise the memory that the measured steps need would
    // be added.
    const memory = (await weigh()) - before
    return { ...((await page.evaluate('window.use()')) as Times), memory }
  } finally {
    await own.close()
  }
}

/** Returns a process's private memory in MB, which is the memory that it doesn't share with other processes. */
function privateMemoryMB(id: number): number {
  // Works only on Linux, and only while the process is running.
  const rollup = readFileSync(`/proc/${id}/smaps_rollup`, 'utf8')
  // Adds up all lines that start with `Private_`. The values are in kB, so lines with 2048 and
  // 1024 give 3 MB.
  return [...rollup.matchAll(/^Private_\w+: +(\d+)/gm)].reduce((sum, [, kB]) => sum + Number(kB), 0) / 1024
}

const server = await buildAndServePage('_engine-page.ts', {
  'document.bin': encodeMessage(createMixedPageDocument()),
  'screens.bin': encodeMessage(generateDocument({ layers: COUNT })),
  'pages.bin': encodeMessage(generateDocument({ layers: 8800, pages: 11 })),
})
const browser = await chromium.launch({ executablePath: process.env.MIRELO_BROWSER })
try {
  const page = await browser.newPage({ viewport: { width: 1400, height: 900 } })
  page.on('pageerror', (error) => console.error(error))
  await page.goto(server.address)
  await page.waitForFunction('window.targets')
  printTargets(await page.evaluate('window.targets()'))
  // Closed before the rounds begin, so that this page doesn't compete with the measured browsers
  // for the processor.
  await page.close()
  const rounds = new Map<Name, (Times & { memory: number })[]>(NAMES.map((name) => [name, []]))
  // The libraries take turns within a round. A slow phase of the machine then affects all three,
  // and not all the rounds of one.
  for (let round = 0; round < ROUNDS; round++)
    for (const name of NAMES) rounds.get(name)!.push(await measureInBrowser(server.address, name))
  // Returns the median over the rounds for one step. `map` creates a new array, so sorting leaves
  // the order in `rounds` unchanged.
  const middle = (name: Name, step: keyof Times | 'memory') =>
    rounds
      .get(name)!
      .map((times) => times[step])
      .sort((a, b) => a - b)[ROUNDS >> 1]!
  for (const step of [...STEPS, 'memory'] as const) {
    const [engine, konva, pixi] = NAMES.map((name) => middle(name, step))
    const unit = (value: number) =>
      step === 'memory' ? 'MB' : `ms (${value > FRAME ? 'felt' : 'within a frame'})`
    // A ratio only matters if the engine or the faster of the other two needs more than a frame.
    // With 5 ms for the engine, 12 for Konva and 30 for Pixi, the larger of 5 and 12 is below
    // 16.7, so nobody feels it. With 20 ms for the engine it counts. Memory always counts.
    const isFelt = step === 'memory' || Math.max(engine!, Math.min(konva!, pixi!)) > FRAME
    // Compares with the better of the two others, so a value below 1 means that the engine beats
    // both.
    print(`engine.${step}`, engine! / Math.min(konva!, pixi!), `ratio${isFelt ? '' : ' (nobody feels it)'}`)
    print(`engine.${step}.own`, engine!, unit(engine!))
    print(`engine.${step}.konva`, konva!, unit(konva!))
    print(`engine.${step}.pixi`, pixi!, unit(pixi!))
  }
} finally {
  await browser.close()
  await server.stop()
}

/**
 * Prints each result beside its goal. The goals are only text here: a value above one doesn't stop
 * the run.
 */
function printTargets({
  large,
  pages,
}: {
  large: LargePageCosts
  pages: Awaited<ReturnType<typeof measureMemoryOfTenPages>>
}) {
  const { pan, zoom, drag, fit, chrome, colour, firstFrame, thumbnails, dragAll } = large
  const count = (name: string, value: number, unit: string, most: number) =>
    console.log(`engine.large.${name} ${value} ${unit} (at most ${most})`)
  // Without `most`, or with 0, no goal is printed. Goals of zero therefore go through `count`.
  const time = (name: string, value: number, most?: number) =>
    print(`engine.large.${name}`, value, most ? `ms (at most ${most})` : 'ms')
  count('pan.painted', pan.layers, 'layers', 0)
  time('pan.script', pan.time, 1)
  count('zoom.painted', zoom.layers, 'layers', 0)
  time('zoom.sharp', zoom.sharpAfter, 1000)
  // Here the goal isn't fixed but measured in the page along with the result, as for `refit.drawn`
  // below.
  count('drag.painted', drag.layers, 'layers', drag.meeting)
  count('drag.recorded', drag.chunks, 'chunks', 1)
  count('refit.drawn', fit.layers, 'draws', fit.tops)
  count('chrome.touched', chrome.tiles, 'tiles', 0)
  count('colour.recorded', colour.chunks, 'chunks', 1)
  count('colour.made', colour.outlines, 'outlines', 0)
  print('engine.large.first.covered', firstFrame.covered, 'of the finished picture')
  time('thumbnail', thumbnails.time, 2)
  count('thumbnail.touched', thumbnails.tiles, 'tiles', 0)
  time('dragAll.frame', dragAll.time)
  time('dragAll.worst', dragAll.worst)
  time('dragAll.catchUp', dragAll.catchingUp)
  // Compares the second round with the state at the start, so 0 means that no additional objects
  // are held by then.
  count('tenPages.left', pages.rounds[1]!.held.objects - pages.start.objects, 'objects', 0)
}

/**
 * Rounds to whole numbers from 100 on, and otherwise keeps three decimals: 250.6 becomes 251, and
 * 16.6667 becomes 16.667.
 */
function print(name: string, value: number, unit: string) {
  console.log(`${name} ${value >= 100 ? Math.round(value) : value.toFixed(3)} ${unit}`)
}
