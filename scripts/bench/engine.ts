// The engine's canvas beside two libraries for many objects on a canvas: the same 50,000 rectangles in one browser.
// Before that, what a page of 50,000 mixed layers costs, beside the limits that the engine is built for.
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { build } from 'vite'
import type { LargePageCosts, playTenPages } from '../../e2e/large-page.ts'
import { encodeMessage, keysBetween, type Message, type NodeChange } from '../../src/shared/schema/index.ts'
import { generateDocument } from '../generate-document.ts'
import { packagePatches } from '../package-patches.ts'
import { serve } from '../serve.mjs'
import { root } from '../setup.mjs'
import type { Times } from './_engine-page.ts'

const COUNT = 50_000
const COLUMNS = 250

const rects = Array.from({ length: COUNT }, (_, i) => ({
  x: (i % COLUMNS) * 44,
  y: Math.floor(i / COLUMNS) * 34,
  w: 36,
  h: 26,
  color: ((i * 2654435761) >>> 8) & 0xffffff,
}))

/** The same rectangles as a stored document. */
function documentOf(): Message {
  const page = { sessionID: 0, localID: 1 }
  const keys = keysBetween('!', '~', COUNT)
  const nodeChanges: NodeChange[] = [
    { guid: { sessionID: 0, localID: 0 }, phase: 'CREATED', type: 'DOCUMENT', name: 'Document' },
    {
      guid: page,
      phase: 'CREATED',
      type: 'CANVAS',
      name: 'Page 1',
      parentIndex: { guid: { sessionID: 0, localID: 0 }, position: '!' },
    },
  ]
  for (const [i, { x, y, w, h, color }] of rects.entries())
    nodeChanges.push({
      guid: { sessionID: 2 ** 20 + 1, localID: i + 1 },
      phase: 'CREATED',
      type: 'ROUNDED_RECTANGLE',
      name: `Rectangle ${i + 1}`,
      parentIndex: { guid: page, position: keys[i]! },
      size: { x: w, y: h },
      transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
      fillPaints: [
        {
          type: 'SOLID',
          color: { r: (color >> 16) / 255, g: ((color >> 8) & 255) / 255, b: (color & 255) / 255, a: 1 },
        },
      ],
    })
  return { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: [] }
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
  await writeFile(join(source, 'rects.json'), JSON.stringify(rects))
  await writeFile(join(source, 'screens.bin'), encodeMessage(generateDocument({ layers: COUNT })))
  await writeFile(join(source, 'pages.bin'), encodeMessage(generateDocument({ layers: 8800, pages: 11 })))
  const server = await serve(source)
  const page = await browser.newPage({ viewport: { width: 1400, height: 900 } })
  page.on('pageerror', (error) => console.error(error))
  await page.goto(server.address)
  await page.waitForFunction('window.run')
  printTargets(await page.evaluate('window.targets()'))
  await page.reload()
  await page.waitForFunction('window.run')
  const times = (await page.evaluate('window.run()')) as Record<'engine' | 'konva' | 'pixi', Times>
  await server.stop()
  for (const step of ['open', 'pan', 'zoom', 'drag'] as const) {
    const { engine, konva, pixi } = times
    print(`engine.${step}`, engine[step] / Math.min(konva[step], pixi[step]), 'ratio')
    print(`engine.${step}.time`, engine[step], 'ms')
    print(`engine.${step}.konva`, konva[step], 'ms')
    print(`engine.${step}.pixi`, pixi[step], 'ms')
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
