// The engine's canvas beside two libraries for many objects on a canvas, each at its best: the same 50,000 mixed layers.
// Before that, what a page of 50,000 mixed layers costs, beside the limits that the engine is built for.
import { readFileSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { build } from 'vite'
import type { LargePageCosts, playTenPages } from '../../e2e/large-page.ts'
import { encodeMessage } from '../../src/shared/schema/index.ts'
import { generateDocument } from '../generate-document.ts'
import { packagePatches } from '../package-patches.ts'
import { serve } from '../serve.mjs'
import { root } from '../setup.mjs'
import { STEPS, type Times } from './_engine-steps.ts'
import { documentOf } from './_mixed-page.ts'

const COUNT = 50_000

const NAMES = ['engine', 'konva', 'pixi'] as const
type Name = (typeof NAMES)[number]
const ROUNDS = 3

/** A browser of its own for each: what one leaves behind would be weighed with the next. */
async function play(address: string, name: Name): Promise<Times & { memory: number }> {
  const own = await chromium.launch({ executablePath: process.env.MIRELO_BROWSER })
  try {
    const page = await own.newPage({ viewport: { width: 1400, height: 900 } })
    page.on('pageerror', (error) => console.error(error))
    const session = await page.context().newCDPSession(page)
    const system = await own.newBrowserCDPSession()
    const weigh = async () => {
      await session.send('HeapProfiler.collectGarbage')
      const { processInfo } = await system.send('SystemInfo.getProcessInfo')
      return processInfo.reduce((sum, { id }) => sum + privateMB(id), 0)
    }
    await page.goto(address)
    await page.waitForFunction('window.begin')
    const before = await weigh()
    await page.evaluate(`window.begin('${name}')`)
    const memory = (await weigh()) - before
    return { ...((await page.evaluate('window.use()')) as Times), memory }
  } finally {
    await own.close()
  }
}

/** What a process has for itself alone. */
function privateMB(id: number): number {
  const rollup = readFileSync(`/proc/${id}/smaps_rollup`, 'utf8')
  return [...rollup.matchAll(/^Private_\w+: +(\d+)/gm)].reduce((sum, [, kB]) => sum + Number(kB), 0) / 1024
}

const folder = await mkdtemp(join(tmpdir(), 'mirelo-bench-'))
const browser = await chromium.launch({ executablePath: process.env.MIRELO_BROWSER })
try {
  const source = join(folder, 'source')
  await build({
    root: join(root, 'scripts/bench'),
    configFile: false,
    plugins: packagePatches,
    logLevel: 'error',
    build: {
      outDir: source,
      emptyOutDir: true,
      target: 'es2023',
      assetsInlineLimit: 0,
      rollupOptions: {
        input: join(root, 'scripts/bench/_engine-page.ts'),
        output: { entryFileNames: 'page.js' },
        preserveEntrySignatures: false,
      },
    },
  })
  await writeFile(
    join(source, 'index.html'),
    '<!doctype html><body><script type="module" src="page.js"></script>',
  )
  await writeFile(join(source, 'document.bin'), encodeMessage(documentOf()))
  await writeFile(join(source, 'screens.bin'), encodeMessage(generateDocument({ layers: COUNT })))
  await writeFile(join(source, 'pages.bin'), encodeMessage(generateDocument({ layers: 8800, pages: 11 })))
  const server = await serve(source)
  const page = await browser.newPage({ viewport: { width: 1400, height: 900 } })
  page.on('pageerror', (error) => console.error(error))
  await page.goto(server.address)
  await page.waitForFunction('window.targets')
  printTargets(await page.evaluate('window.targets()'))
  await page.close()
  const rounds = new Map<Name, (Times & { memory: number })[]>(NAMES.map((name) => [name, []]))
  for (let round = 0; round < ROUNDS; round++)
    for (const name of NAMES) rounds.get(name)!.push(await play(server.address, name))
  await server.stop()
  const middle = (name: Name, step: keyof Times | 'memory') =>
    rounds
      .get(name)!
      .map((times) => times[step])
      .sort((a, b) => a - b)[ROUNDS >> 1]!
  for (const step of [...STEPS, 'memory'] as const) {
    const [engine, konva, pixi] = NAMES.map((name) => middle(name, step))
    const unit = step === 'memory' ? 'MB' : 'ms'
    print(`engine.${step}`, engine! / Math.min(konva!, pixi!), 'ratio')
    print(`engine.${step}.own`, engine!, unit)
    print(`engine.${step}.konva`, konva!, unit)
    print(`engine.${step}.pixi`, pixi!, unit)
  }
} finally {
  await browser.close()
  await rm(folder, { recursive: true, force: true })
}

function printTargets({
  large,
  pages,
}: {
  large: LargePageCosts
  pages: Awaited<ReturnType<typeof playTenPages>>
}) {
  const { pan, zoom, drag, fit, chrome, colour, firstFrame, thumbnails, dragAll } = large
  const count = (name: string, value: number, unit: string, most: number) =>
    console.log(`engine.large.${name} ${value} ${unit} (at most ${most})`)
  const time = (name: string, value: number, most?: number) =>
    print(`engine.large.${name}`, value, most ? `ms (at most ${most})` : 'ms')
  count('pan.painted', pan.layers, 'layers', 0)
  time('pan.script', pan.time, 1)
  count('zoom.painted', zoom.layers, 'layers', 0)
  time('zoom.sharp', zoom.sharpAfter, 1000)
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
  count('tenPages.left', pages.rounds[1]!.held.objects - pages.start.objects, 'objects', 0)
}

function print(name: string, value: number, unit: string) {
  console.log(`${name} ${value >= 100 ? Math.round(value) : value.toFixed(3)} ${unit}`)
}
