import { execFileSync } from 'node:child_process'
import type { CanvasKit } from 'canvaskit-wasm'
import { build } from 'esbuild'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { pngOf } from '../engine/export/images.ts'
import { EngineInstance } from '../engine/instance.ts'
import { createExampleSheet, SHEET_PICTURE } from '../engine/look/example-sheet.ts'
import { createTestRecords, type Drawn, solidPaint, startPaintingInNode } from '../engine/look/fixture.ts'
import { addEncodedImage } from '../engine/look/images.ts'
import { hooks } from '../engine/parts.ts'
import { needs } from '../scripts/needs.ts'
import { PAINTS_DOCUMENT } from '../src/renderer/editor/samples/paints.ts'
import type * as pipeline from '../src/shared/export/render-export.ts'
import { createLocalFigCopy, prepareFigImport } from '../src/shared/interchange/index.ts'
import {
  decodeMessage,
  encodeMessage,
  guidKey,
  type Message,
  messageToStoredForm,
  type NodeChange,
  type Paint,
} from '../src/shared/schema/index.ts'
import { sha1Hex } from '../src/store/interchange.ts'
import { waitUntil } from './application.ts'
import { blockDifferences, type Picture } from './image-difference.ts'
import { captureLayer, captureSvg, saveAndDecodePng } from './shots.ts'
import { setUpWebBuild } from './web.ts'

// A design must look the same on the canvas at 100 % and in every exported format. Importing its SVG export must give
// equivalent layers.

const web = setUpWebBuild()
const sheet = createExampleSheet()
let kit: CanvasKit
let picture: Uint8Array

beforeAll(async () => {
  kit = await startPaintingInNode()
  const { hash, width, height } = SHEET_PICTURE
  const pixels = new Uint8ClampedArray(width * height * 4)
  // an asymmetric test image that gets transparent towards the bottom
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++)
      pixels.set(
        [x, y * 1.5, Math.hypot(x - 90, y - 60) < 40 ? 255 : 40, Math.min(255, 500 - y * 2.5)],
        (y * width + x) * 4,
      )
  picture = pngOf({ pixels, width, height })
  addEncodedImage(hash, picture)
})

interface Design {
  message: Message
  /** The id of the frame that contains the design. */
  frame: string
}

function createSheet(children: Drawn[]): Design {
  const { width: w, height: h, blobs } = sheet
  const frame: Drawn = {
    guid: { sessionID: 1, localID: 5 },
    type: 'FRAME',
    w,
    h,
    fillPaints: [solidPaint(1, 1, 1)],
    children,
  }
  const message: Message = {
    type: 'NODE_CHANGES',
    nodeChanges: createTestRecords([frame]),
    blobs: blobs.map((bytes) => ({ bytes })),
  }
  return { message, frame: '1:5' }
}

/** Exports a design with an engine without a canvas, in this process. */
function exportDesign(
  { message, frame }: Design,
  imageType: 'PNG' | 'SVG' | 'PDF',
  settings = {},
): Uint8Array {
  const engine = new EngineInstance({ sessionID: 1, theme: 'LIGHT', wire: 'kiwi' }, kit)
  engine.doc.load(message.nodeChanges ?? [], message.blobs?.map(({ bytes }) => bytes!) ?? [])
  engine.resetAfterLoad(null)
  const answer = hooks.calls.exportNodes?.(engine, [frame], { imageType, ...settings })
  if (answer?.status !== 'ok') throw new Error(`${imageType}: ${JSON.stringify(answer)}`)
  return 'pixels' in answer ? pngOf(answer.pixels) : answer.bytes
}

const svgOf = (design: Design, settings = {}) =>
  new TextDecoder().decode(exportDesign(design, 'SVG', settings))

function runPdfTool(tool: string, pdf: Uint8Array, ...args: string[]): Buffer {
  needs(tool)
  return execFileSync(tool, args, { input: pdf, maxBuffer: 100_000_000 })
}

const AT_72 = ['-r', '72', '-png', '-singlefile', '-']

async function emptyEditor(): Promise<Page> {
  const permissions = ['clipboard-read', 'clipboard-write']
  const page = await web.open('editor&doc=empty', { viewport: { width: 1400, height: 1600 }, permissions })
  await page.waitForFunction(() => window.__quorixEditor)
  return page
}

async function editorWith({ message }: Design): Promise<Page> {
  const page = await emptyEditor()
  await page.evaluate(
    async ([bytes, hash, png]) => {
      const { engine } = window.__quorixEditor!
      await engine.addImageBytes(hash, Uint8Array.from(png))
      engine.loadKiwi(Uint8Array.from(bytes))
    },
    [[...encodeMessage(message)], SHEET_PICTURE.hash, [...picture]] as const,
  )
  return page
}

/**
 * The allowed difference of a block of 4 × 4 pixels, for different antialiasing. An edge that is off by one pixel gives
 * 0.25.
 */
const SMOOTHING = 0.1
/**
 * The allowed difference for dashed curves in browsers. They measure dashes in screen pixels, so some start a fraction
 * of a pixel later.
 */
const BROWSER_DASHES = 0.13
/** The allowed difference for PDF files that `pdftoppm` draws, because its antialiasing is coarser. */
const POPPLER_SMOOTHING = 0.15

/** Returns how much more a certain layer may differ in a comparison, considering its children too. */
type Allowance = (layer: Drawn) => number

const containsLayer = (layer: Drawn, found: (layer: Drawn) => unknown): boolean =>
  !!found(layer) || !!layer.children?.some((child) => containsLayer(child, found))

/**
 * Ignores differences of the `waves` shader. It is animated on the canvas, but shows only its first frame everywhere
 * else.
 */
const allowAnimation: Allowance = ({ fillPaints }) =>
  fillPaints?.[0]?.customEffectId?.assetRef?.key === 'waves' ? 1 : 0

/**
 * Allows more difference for effects that vector files contain as images of a higher resolution. Hard edges in these
 * images fall between pixels.
 */
const allowRasterized: Allowance = (layer) =>
  containsLayer(
    layer,
    (l) =>
      l.effects?.some(({ type }) => type === 'GRAIN' || type === 'CUSTOM') ||
      (l !== layer && l.fillPaints?.[0]?.type === 'GRADIENT_ANGULAR'),
  )
    ? 0.25
    : 0

/**
 * Allows for faults of `pdftoppm`: it draws two blend modes wrongly and positions characters at whole pixels.
 * `pdftocairo` draws the same file correctly.
 */
const allowPdfToolFaults: Allowance = (layer) => {
  if (containsLayer(layer, ({ blendMode }) => blendMode === 'HUE' || blendMode === 'SATURATION')) return 1
  return Math.max(allowRasterized(layer), layer.type === 'TEXT' ? 0.3 : 0)
}

/** Ignores differences of brush strokes, which other programs don't support. */
const allowBrushes: Allowance = ({ strokeBrush }) => (strokeBrush ? 1 : 0)

/**
 * Returns the cells of the test sheet, of 120 × 120 px each, in which two images differ too much. The key is
 * "column,row", the value the difference.
 */
function differingCells(
  a: Picture,
  b: Picture,
  most = SMOOTHING,
  allowed?: Allowance,
): Record<string, number> {
  expect([b.width, b.height]).toEqual([a.width, a.height])
  const cellOf = (x = 0, y = 0) => `${Math.floor((x - 4) / 120)},${Math.floor((y - 4) / 120)}`
  const more = new Map(sheet.layers.map((layer) => [cellOf(layer.x, layer.y), allowed?.(layer) ?? 0]))
  const cells: Record<string, number> = {}
  for (const { x, y, by } of blockDifferences(a, b)) {
    const cell = cellOf(x, y)
    if (by > Math.max(most, more.get(cell) ?? 0))
      cells[cell] = Math.max(cells[cell] ?? 0, Math.round(by * 100) / 100)
  }
  return cells
}

describe.each([
  ['the sheet', createSheet(sheet.layers)],
  ['the sample', { message: messageToStoredForm(PAINTS_DOCUMENT), frame: '3:1' }],
])('%s', (name, design) => {
  const onSheet = (allowed: Allowance) => (name === 'the sheet' ? allowed : undefined)
  let png: Uint8Array
  let headless: Picture
  beforeAll(() => {
    png = exportDesign(design, 'PNG')
    headless = saveAndDecodePng(`${name} png`, png)
  })

  it('exports identical PNG files twice', () => {
    expect(Buffer.from(exportDesign(design, 'PNG')).equals(png)).toBe(true)
  })

  it('looks the same on the canvas', async () => {
    const page = await editorWith(design)
    const shot = await captureLayer(page, design.frame)
    await page.close()
    expect(
      differingCells(headless, saveAndDecodePng(`${name} canvas`, shot), SMOOTHING, onSheet(allowAnimation)),
    ).toEqual({})
  })

  it('looks the same after conversion to a copy for other programs and back', async () => {
    const nodeChanges = design.message.nodeChanges!.map((node) => ({ phase: 'CREATED' as const, ...node }))
    const { bytes } = await createLocalFigCopy({
      message: encodeMessage({ ...design.message, nodeChanges }),
      meta: { name, thumbnail: null },
      thumbnail: null,
      blobRefs: [SHEET_PICTURE.hash],
      blob: async () => picture,
      now: 0,
    })
    const read = await prepareFigImport(bytes, { name, sessionID: 2 ** 21 + 1 }, sha1Hex)
    for (const [hash, image] of read.images) addEncodedImage(hash, image)
    const message = decodeMessage(read.message)
    const isTop = ({ parentIndex, type }: NodeChange) => type === 'FRAME' && parentIndex?.guid.sessionID === 0
    const { guid } = message.nodeChanges!.find(isTop)!
    const shot = saveAndDecodePng(`${name} fig`, exportDesign({ message, frame: guidKey(guid!) }, 'PNG'))
    expect(differingCells(headless, shot, 0, onSheet(allowBrushes))).toEqual({})
  })

  it.each([
    ['svg', {}],
    ['svg with names and cut strokes', { svgIDMode: 'ALWAYS', svgForceStrokeMasks: true }],
  ])('looks the same as %s in a browser', async (kind, settings) => {
    const { width, height } = headless
    const shot = await captureSvg(web.browser, svgOf(design, settings), { width, height })
    const seen = saveAndDecodePng(`${name} ${kind}`, shot)
    expect(differingCells(headless, seen, BROWSER_DASHES, onSheet(allowRasterized))).toEqual({})
  })

  it.each([
    ['pdftoppm', [], allowPdfToolFaults],
    ['pdftocairo', ['-'], allowRasterized],
  ])('looks the same as PDF by %s', (tool, out, allowed) => {
    const shot = runPdfTool(tool, exportDesign(design, 'PDF'), ...AT_72, ...out)
    expect(
      differingCells(
        headless,
        saveAndDecodePng(`${name} ${tool}`, shot),
        POPPLER_SMOOTHING,
        onSheet(allowed),
      ),
    ).toEqual({})
  })
})

it('makes the texts of a PDF searchable, whatever their fill is', () => {
  const text = runPdfTool('pdftotext', exportDesign(createSheet(sheet.layers), 'PDF'), '-', '-').toString()
  for (const word of ['Hello', 'Ångström', 'Ag', 'Misty']) expect(text).toContain(word)
})

it('makes the words of a PDF searchable and copies them correctly', () => {
  const [words] = sheet.layers.filter(({ type }) => type === 'TEXT')
  const small = { styleID: 1, fontSize: 9 }
  const bold = { styleID: 1, fontName: { family: 'Inter', style: 'Bold', postscript: '' } }
  const shown: Record<string, Drawn> = {
    // the font replaces these two characters by one arrow glyph, but the PDF must still contain both characters
    'Next ->': { textData: { characters: 'Next ->' } },
    'H2O here': {
      textData: { characters: 'H2O here', characterStyleIDs: [0, 1], styleOverrideTable: [small] },
    },
    'halfbold words': {
      textData: {
        characters: 'halfbold words',
        characterStyleIDs: [0, 0, 0, 0, 1, 1, 1, 1],
        styleOverrideTable: [bold],
      },
    },
    'STRASSE 5': { textCase: 'UPPER', textData: { characters: 'Straße 5' } },
    'Round a heart': {
      type: 'TEXT_PATH',
      vectorData: { vectorNetworkBlob: 0 },
      textData: { characters: 'Round a heart' },
    },
  }
  const read = Object.values(shown).map((text) => {
    const design = createSheet([{ ...words, ...text, w: 400, fontSize: 24 }])
    return runPdfTool('pdftotext', exportDesign(design, 'PDF'), '-', '-').toString().trim()
  })
  expect(read).toEqual(Object.keys(shown))
})

it('exports the same files in a page, which provides the images and encodes the pixels', async () => {
  const design = createSheet(sheet.layers.filter(({ fillPaints }) => fillPaints?.[0]?.type === 'IMAGE'))
  const headless = saveAndDecodePng('pictures png', exportDesign(design, 'PNG'))
  const page = await editorWith(design)
  const entryPoints = ['src/shared/export/render-export.ts']
  const { outputFiles } = await build({
    entryPoints,
    bundle: true,
    globalName: 'pipeline',
    write: false,
  })
  await page.evaluate(`${outputFiles[0].text}; window.pipeline = pipeline`)
  const made = async (imageType: 'PNG' | 'JPEG' | 'SVG' | 'PDF') => {
    const file = await page.evaluate(
      async ([frame, type, png]) => {
        const { renderEngineExport } = (window as unknown as { pipeline: typeof pipeline }).pipeline
        const source = async () => Uint8Array.from(png)
        return renderEngineExport(window.__quorixEditor!.engine, source, [frame], { imageType: type })
      },
      [design.frame, imageType, [...picture]] as const,
    )
    if (!file.bytes) throw new Error(file.error)
    return Buffer.from(file.bytes)
  }
  const { width, height } = headless
  const shots = {
    png: await made('PNG'),
    jpeg: await made('JPEG'),
    svg: await captureSvg(web.browser, (await made('SVG')).toString(), { width, height }),
    pdf: runPdfTool('pdftoppm', await made('PDF'), ...AT_72),
  }
  await page.close()
  for (const [kind, shot] of Object.entries(shots))
    expect(
      differingCells(headless, saveAndDecodePng(`pictures from a page ${kind}`, shot), POPPLER_SMOOTHING),
      kind,
    ).toEqual({})
})

/** Whether an SVG export contains this mask as a clip path. Luminance masks can't be clip paths. */
const isClip = ({ mask, maskType }: Drawn) => mask && maskType !== 'LUMINANCE'

/** Returns a layer without what an SVG import drops: images, filters, blend modes, and masks that aren't clip paths. */
function withoutUnsupported(layer: Drawn): Drawn[] {
  const { effects = [], children = [] } = layer
  const isPicture = effects.some(
    (e) => ['NOISE', 'GRAIN', 'CUSTOM'].includes(e.type!) || e.blurOpType === 'PROGRESSIVE',
  )
  if (isPicture || (layer.mask && !isClip(layer))) return [{ ...layer, visible: false }]
  const paints = (list: Paint[] = []) =>
    list.flatMap((paint): Paint[] => {
      if (paint.type === 'GRADIENT_ANGULAR' || paint.type === 'GRADIENT_DIAMOND') return [paint]
      return ['SOLID', 'PATTERN'].includes(paint.type!) || paint.type!.startsWith('GRADIENT')
        ? [{ ...paint, blendMode: 'NORMAL' }]
        : []
    })
  const behind = effects.filter(({ type }) => type === 'BACKGROUND_BLUR' || type === 'GLASS')
  return [
    {
      ...layer,
      blendMode: 'PASS_THROUGH',
      effects: behind.map(({ radius }) => ({ type: 'BACKGROUND_BLUR', radius })),
      fillPaints: paints(layer.fillPaints),
      strokePaints: paints(layer.strokePaints),
      children: children.flatMap(withoutUnsupported),
    },
  ]
}

describe('the sheet’s SVG, pasted back', () => {
  let page: Page
  let top: string
  let layers: (NodeChange & { guid: string })[]
  beforeAll(async () => {
    page = await emptyEditor()
    await page.evaluate(
      (svg) => navigator.clipboard.writeText(svg),
      svgOf(createSheet(sheet.layers), { svgIDMode: 'ALWAYS' }),
    )
    await page.mouse.click(700, 800)
    await page.keyboard.press('Control+v')
    top = await waitUntil('the pasted layers', () => page.evaluate(() => window.__quorixEditor!.selection[0]))
    layers = await page.evaluate(
      (ref) => window.__quorixEditor!.engine.readNodes([ref], { subtree: true }) as never,
      top,
    )
  })
  afterAll(() => page?.close())

  /** Returns the imported layer that corresponds to the first layer of the sheet for which `found` is true. */
  const back = (found: (layer: Drawn) => unknown) => {
    const name = sheet.layers.find(found)?.name
    return layers.find((layer) => name && layer.name === name)
  }
  const paintedBy = (type: string) => (layer: Drawn) => layer.fillPaints?.[0]?.type === type

  it('looks the same, except for unsupported features', async () => {
    const expected = saveAndDecodePng(
      'pasted expected',
      exportDesign(createSheet(sheet.layers.flatMap(withoutUnsupported)), 'PNG'),
    )
    expect(differingCells(expected, saveAndDecodePng('pasted', await captureLayer(page, top)))).toEqual({})
  })

  it('contains rectangles and ellipses as such, each with its stroke in one layer', () => {
    const size = { x: 90, y: 90 }
    expect(back((l) => l.cornerRadius === 20)).toMatchObject({
      type: 'ROUNDED_RECTANGLE',
      cornerRadius: 20,
      size,
    })
    expect(back((l) => l.type === 'ELLIPSE')).toMatchObject({ type: 'ELLIPSE', size })
    expect(back((l) => l.type === 'STAR')).toMatchObject({ type: 'VECTOR' })
    const stroked = { type: 'ROUNDED_RECTANGLE', fillPaints: [{}], strokePaints: [{}], strokeWeight: 8 }
    const aligned = (align: string) => back((l) => l.cornerRadius === 15 && l.strokeAlign === align)
    expect(aligned('CENTER')).toMatchObject({ ...stroked, size, cornerRadius: 15 })
    expect(aligned('INSIDE')).toMatchObject({ ...stroked, size: { x: 82, y: 82 }, cornerRadius: 11 })
    expect(aligned('OUTSIDE')).toMatchObject({ ...stroked, size: { x: 98, y: 98 }, cornerRadius: 19 })
    expect(back((l) => l.dashPattern?.[0] === 0)).toMatchObject({
      type: 'ELLIPSE',
      dashPattern: [0, 12],
      strokeCap: 'ROUND',
    })
  })

  it.each(['LINEAR', 'RADIAL', 'ANGULAR', 'DIAMOND'])('has the %s gradient with its stops', (kind) => {
    const found = paintedBy(`GRADIENT_${kind}`)
    const { type, stops } = sheet.layers.find(found)!.fillPaints![0]
    expect(back(found)).toMatchObject({ type: 'ROUNDED_RECTANGLE', fillPaints: [{ type, stops }] })
  })

  it('contains every clip path as a mask, and the background blur on its shape', () => {
    const clips = (layer: Drawn): number =>
      Number(
        (layer.type === 'FRAME' && !layer.resizeToFit) ||
          isClip(layer) ||
          // patterns are clipped, since their tiles extend beyond the layer
          paintedBy('PATTERN')(layer),
      ) + (layer.children ?? []).reduce((sum, child) => sum + clips(child), 0)
    const masks = layers.filter(({ mask }) => mask)
    expect(masks).toHaveLength(clips({ type: 'FRAME', children: sheet.layers }))
    expect(new Set(masks.map(({ maskType }) => maskType))).toEqual(new Set(['OUTLINE']))
    expect(layers.find(({ effects }) => effects?.length)).toMatchObject({
      type: 'ROUNDED_RECTANGLE',
      fillPaints: [{ type: 'SOLID' }],
      effects: [{ type: 'BACKGROUND_BLUR', radius: 12 }],
    })
  })
})
