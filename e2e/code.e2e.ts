import { readFileSync } from 'node:fs'
import type { CanvasKit } from 'canvaskit-wasm'

import { beforeAll, expect, it } from 'vitest'
import { EngineInstance } from '../engine/instance.ts'
import { type Drawn, recordsOf, solid, startLookInNode } from '../engine/look/fixture.ts'
import { addEncoded } from '../engine/look/pictures.ts'
import { pngOf } from '../engine/out/images.ts'
import { hooks } from '../engine/parts.ts'
import { ViewerDoc, type ViewerEngine } from '../src/renderer/editor/inspect/viewer-doc.ts'
import { cssText } from '../src/shared/dev/code.ts'
import { rotation } from '../src/shared/geometry/matrix.ts'
import type { Paint } from '../src/shared/schema/index.ts'
import { UPRIGHT } from './faces.ts'
import { blockDifferences } from './ink.ts'
import { pictureOf } from './shots.ts'
import { webBuild } from './web.ts'

// The CSS that developers copy, put into a blank page, must look like the design.

const web = webBuild()
let kit: CanvasKit
const PHOTO = { hash: 'ab'.repeat(20), width: 80, height: 60 }
let photo: Uint8Array
beforeAll(async () => {
  kit = await startLookInNode()
  const { width, height } = PHOTO
  const pixels = new Uint8ClampedArray(width * height * 4)
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++)
      pixels.set([x * 3, y * 4, Math.hypot(x - 30, y - 20) < 14 ? 255 : 40, 255], (y * width + x) * 4)
  photo = pngOf({ pixels, width, height })
  addEncoded(PHOTO.hash, photo)
})

const color = (r: number, g: number, b: number, a = 1) => ({ r, g, b, a })
const blue = [solid(0.2, 0.5, 1)]
const ink = [solid(0.1, 0.1, 0.2)]
const stops = [
  { color: color(1, 0, 0), position: 0 },
  { color: color(1, 1, 0), position: 0.5 },
  { color: color(0, 0, 1), position: 1 },
]
const gradient = (
  type: Paint['type'],
  transform = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
): Paint => ({
  type,
  stops,
  transform,
})
const slanted = { m00: 0.6, m01: 0.5, m02: -0.1, m10: -0.5, m11: 0.7, m12: 0.4 }
const picture = (imageScaleMode: Paint['imageScaleMode'], more: Partial<Paint> = {}): Paint => ({
  type: 'IMAGE',
  image: { hash: Uint8Array.from(Buffer.from(PHOTO.hash, 'hex')) },
  originalImageWidth: PHOTO.width,
  originalImageHeight: PHOTO.height,
  imageScaleMode,
  ...more,
})
const shadow = (more = {}) => ({
  type: 'DROP_SHADOW' as const,
  offset: { x: 3, y: 5 },
  radius: 8,
  color: color(0, 0, 0, 0.5),
  visible: true,
  ...more,
})
const text = (characters: string, more: Drawn = {}): Drawn => ({
  type: 'TEXT',
  textData: { characters },
  fontName: { family: 'Inter', style: 'Regular', postscript: '' },
  fontSize: 14,
  fillPaints: ink,
  textAutoResize: 'HEIGHT',
  ...more,
})
const frame = (children: Drawn[], more: Drawn = {}): Drawn => ({
  type: 'FRAME',
  fillPaints: blue,
  children,
  ...more,
})
const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
const flow = (stackMode: 'HORIZONTAL' | 'VERTICAL', children: Drawn[], more: Drawn = {}): Drawn =>
  frame(children, {
    stackMode,
    stackSpacing: 6,
    stackHorizontalPadding: 8,
    stackVerticalPadding: 8,
    stackPaddingRight: 8,
    stackPaddingBottom: 8,
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: 'FIXED',
    ...more,
  })
const box = (w: number, h: number, more: Drawn = {}): Drawn => ({
  w,
  h,
  fillPaints: [solid(1, 0.6, 0.2)],
  ...more,
})

const LAYERS: Record<string, Drawn> = {
  plain: { fillPaints: blue },
  'round corners': { fillPaints: blue, cornerRadius: 20 },
  'own corners': {
    fillPaints: blue,
    rectangleCornerRadiiIndependent: true,
    rectangleTopLeftCornerRadius: 40,
    rectangleBottomRightCornerRadius: 20,
  },
  ellipse: { type: 'ELLIPSE', fillPaints: blue },
  'two fills': { fillPaints: [solid(1, 0, 0), solid(0, 0, 1, 0.4)] },
  linear: { fillPaints: [gradient('GRADIENT_LINEAR')] },
  'linear, slanted': { h: 60, fillPaints: [gradient('GRADIENT_LINEAR', slanted)] },
  radial: { fillPaints: [gradient('GRADIENT_RADIAL')] },
  'radial, wide': { h: 50, fillPaints: [gradient('GRADIENT_RADIAL')] },
  angular: { fillPaints: [gradient('GRADIENT_ANGULAR')] },
  'gradient over colour': { fillPaints: [solid(0, 0.5, 0), gradient('GRADIENT_LINEAR')] },
  'picture, filling': { fillPaints: [picture('FILL')] },
  'picture, whole': { fillPaints: [picture('FIT')] },
  'picture, tiled': { fillPaints: [picture('TILE', { scale: 0.5 })] },
  'picture, cropped': {
    fillPaints: [
      picture('STRETCH', { transform: { m00: 0.5, m01: 0, m02: 0.2, m10: 0, m11: 0.5, m12: 0.1 } }),
    ],
  },
  'inner stroke': {
    fillPaints: blue,
    strokePaints: ink,
    strokeWeight: 6,
    strokeAlign: 'INSIDE',
    cornerRadius: 12,
  },
  'outer stroke': { fillPaints: blue, strokePaints: ink, strokeWeight: 6, strokeAlign: 'OUTSIDE' },
  'centred stroke': { fillPaints: blue, strokePaints: ink, strokeWeight: 6, strokeAlign: 'CENTER' },
  'own sides': {
    fillPaints: blue,
    strokePaints: ink,
    strokeAlign: 'INSIDE',
    borderStrokeWeightsIndependent: true,
    borderTopWeight: 2,
    borderRightWeight: 8,
    borderBottomWeight: 12,
    borderLeftWeight: 0,
  },
  shadow: { fillPaints: blue, effects: [shadow()] },
  'shadow, spread': { fillPaints: blue, cornerRadius: 10, effects: [shadow({ spread: 4 })] },
  'inner shadow': { fillPaints: blue, effects: [shadow({ type: 'INNER_SHADOW' })] },
  blurred: { fillPaints: blue, effects: [{ type: 'FOREGROUND_BLUR', radius: 8, visible: true }] },
  'see-through': { fillPaints: blue, opacity: 0.4 },
  multiplied: { fillPaints: blue, blendMode: 'MULTIPLY' },
  turned: { w: 60, h: 40, fillPaints: blue, transform: { ...rotation(0.5), m02: 20, m12: 40 } },
  mirrored: {
    fillPaints: [gradient('GRADIENT_LINEAR')],
    transform: { m00: -1, m01: 0, m02: 90, m10: 0, m11: 1, m12: 0 },
  },
  clipped: frame([box(60, 60, { x: 50, y: 50, cornerRadius: 10 })], { cornerRadius: 16 }),
  unclipped: frame([box(40, 40, { x: 70, y: 30 })], { frameMaskDisabled: true }),
  'turned in a frame': frame([box(50, 30, { transform: { ...rotation(-0.4), m02: 20, m12: 30 } })]),
  row: flow('HORIZONTAL', [box(20, 20), box(20, 40), box(20, 30)], { stackCounterAlignItems: 'CENTER' }),
  'column, spread': flow('VERTICAL', [box(30, 15), box(40, 15), box(50, 15)], {
    stackPrimaryAlignItems: 'SPACE_BETWEEN',
    stackCounterAlignItems: 'MAX',
  }),
  'row that fills': flow('HORIZONTAL', [
    box(20, 20, { stackChildPrimaryGrow: 1, stackChildAlignSelf: 'STRETCH' }),
    box(20, 30),
  ]),
  wrapped: flow('HORIZONTAL', [box(30, 20), box(30, 20), box(30, 20)], {
    stackWrap: 'WRAP',
    stackCounterSpacing: 4,
  }),
  'hugging, in a column': flow('VERTICAL', [
    flow('HORIZONTAL', [box(10, 10), box(20, 10)], {
      stackPrimarySizing: HUG,
      stackCounterSizing: HUG,
      fillPaints: ink,
    }),
  ]),
  'bordered row': flow('HORIZONTAL', [box(20, 20), box(20, 20)], {
    strokePaints: ink,
    strokeWeight: 4,
    strokeAlign: 'INSIDE',
  }),
  words: text('Plan a trip to the north'),
  'words in the middle': text('Light on the river', {
    textAlignHorizontal: 'CENTER',
    fontName: { family: 'Inter', style: 'Bold', postscript: '' },
    lineHeight: { value: 150, units: 'PERCENT' },
  }),
  'spaced capitals': text('Paper cloud', {
    textCase: 'UPPER',
    letterSpacing: { value: 10, units: 'PERCENT' },
    textDecoration: 'UNDERLINE',
  }),
  'words in colours': text('Stone', { fontSize: 32, fillPaints: [gradient('GRADIENT_LINEAR')] }),
}

const CELL = 120
const COLUMNS = 8
const entries = Object.entries(LAYERS)
const WIDTH = COLUMNS * CELL
const HEIGHT = Math.ceil(entries.length / COLUMNS) * CELL

it('looks like the design', async () => {
  const engine = new EngineInstance({ sessionID: 1, theme: 'LIGHT', wire: 'kiwi' }, kit)
  const cells = entries.map(
    ([name, layer], i): Drawn => ({
      type: 'FRAME',
      name,
      x: (i % COLUMNS) * CELL,
      y: Math.floor(i / COLUMNS) * CELL,
      w: CELL,
      h: CELL,
      fillPaints: [],
      frameMaskDisabled: true,
      children: [{ x: 15, y: 15, w: 90, h: 90, ...layer }],
    }),
  )
  const guid = { sessionID: 1, localID: 5 }
  const records = recordsOf([
    { guid, type: 'FRAME', w: WIDTH, h: HEIGHT, fillPaints: [solid(1, 1, 1)], children: cells },
  ])
  engine.doc.load(records, [])
  engine.loaded(null)
  const drawn = hooks.calls.exportNodes!(engine, ['1:5'], { imageType: 'PNG' })
  if (drawn.status !== 'ok' || !('pixels' in drawn)) throw new Error('Not drawn')

  const calls = Object.fromEntries(
    Object.entries(hooks.calls).map(([name, call]) => [
      name,
      (...args: unknown[]) => (call as Function)(engine, ...args),
    ]),
  ) as unknown as ViewerEngine
  const doc = new ViewerDoc(calls)
  const rules: string[] = []
  const markup = (id: string): string => {
    const input = doc.inspect(id)!
    const key = `l${id.replace(':', '-')}`
    rules.push(`.${key} { ${cssText(input)} }`)
    const words = input.node.textData?.characters ?? ''
    return `<div class="${key}">${words}${(doc.assetNode(id)?.children ?? []).map(markup).join('')}</div>`
  }
  const body = markup('1:5')
  const photoUrl = `data:image/png;base64,${Buffer.from(photo).toString('base64')}`
  const font = readFileSync(UPRIGHT).toString('base64')
  const html = `<!doctype html><style>@font-face { font-family: Inter; font-weight: 100 900; src: url(data:font/ttf;base64,${font}) }
body { margin: 0 } div { white-space: pre-wrap }
${rules.join('\n').replaceAll(/url\([^)]*\) lightgray/g, `url(${photoUrl})`)}</style>${body}`
  const page = await web.browser.newPage({ viewport: { width: WIDTH, height: HEIGHT } })
  await page.setContent(html)
  await page.evaluate(() => document.fonts.ready)
  const shown = pictureOf('code in a browser', await page.screenshot())
  await page.close()
  const expected = pictureOf('code expected', pngOf(drawn.pixels))
  const wrong: Record<string, number> = {}
  for (const { x, y, by } of blockDifferences(expected, shown)) {
    const name = entries[Math.floor(y / CELL) * COLUMNS + Math.floor(x / CELL)]?.[0] ?? 'nothing'
    // the browser smooths letters another way; an edge a pixel aside is 0.25
    if (by > 0.2) wrong[name] = Math.max(wrong[name] ?? 0, Math.round(by * 100) / 100)
  }
  expect(wrong).toEqual({})
})
