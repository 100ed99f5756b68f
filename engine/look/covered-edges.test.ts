/*
 * Paints small pages with PagePainter and measures how much green shows at chosen points. Frames
 * are green, the boxes in front are mostly red and the canvas is blue, so a low value means that
 * the frame's colour is hidden and a high one that it is visible. The first table checks edges
 * that must be covered, and the tests after it check cases where covering them would hide or tint
 * something that should be seen.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import { encodeMessage } from '../../src/shared/schema/index.ts'
import { loadFromBytes } from '../doc/message.ts'
import { EngineInstance } from '../instance.ts'
import { PagePainter, pageToCanvasMatrix } from '../paint/page-painter.ts'
import {
  createTestEngine,
  createTestRecords,
  type Drawn,
  solidPaint,
  startPaintingInNode,
} from './fixture.ts'
import { addEncodedImage } from './images.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
  const surface = kit.MakeSurface(50, 20)!
  surface.getCanvas().clear(kit.RED)
  // The hash is the byte 0x4e repeated, which is 78, so photo(78) shows this red image and
  // photo(80) the transparent one below. No image is added for 79, which therefore stays unloaded.
  addEncodedImage('4e'.repeat(20), surface.makeImageSnapshot().encodeToBytes()!)
  surface.getCanvas().clear(kit.TRANSPARENT)
  addEncodedImage('50'.repeat(20), surface.makeImageSnapshot().encodeToBytes()!)
  surface.dispose()
})

const [RED, GREEN] = [solidPaint(1, 0, 0), solidPaint(0, 1, 0)]
const REGION = { x: 0, y: 0, width: 120, height: 120 }

const box = (x: number, y: number, w: number, h: number, fields: Drawn = {}): Drawn => ({
  x,
  y,
  w,
  h,
  fillPaints: [RED],
  ...fields,
})
const frame = (x: number, y: number, w: number, h: number, fields: Drawn, ...children: Drawn[]): Drawn =>
  box(x, y, w, h, { type: 'FRAME', fillPaints: [], ...fields, children })
/** Creates a green frame, which will be painted on a blue page. */
const screen = (fields: Drawn, ...children: Drawn[]) =>
  frame(10, 11, 100, 90, { fillPaints: [GREEN], ...fields }, ...children)

/**
 * Paints a page and returns a function that reads how green a point is, from 0 to 255. The greenest of the neighbouring
 * pixels counts. `paintWithout`: indexes of children of the first frame that aren't painted.
 */
function painted(layers: Drawn[], scale: number, without: readonly number[] = []) {
  const it = createTestEngine(kit, layers)
  const side = Math.ceil(REGION.width * scale)
  const surface = kit.MakeSurface(side, side)!
  const canvas = surface.getCanvas()
  canvas.clear(kit.BLUE)
  const painter = new PagePainter(it)
  const page = it.page!
  const paint = () => painter.paint(canvas, page, REGION, pageToCanvasMatrix(scale, REGION))
  const out = without.map((at) => page.nodes[0]!.nodes[at]!)
  if (out.length) painter.paintWithout(out, paint)
  else paint()
  surface.flush()
  // The pixels are copied out here, so the returned function still works after the surface is
  // deleted.
  const pixels = canvas.readPixels(0, 0, {
    width: side,
    height: side,
    colorType: kit.ColorType.RGBA_8888,
    alphaType: kit.AlphaType.Opaque,
    colorSpace: kit.ColorSpace.SRGB,
  })!
  painter.destroy()
  surface.delete()
  return (x: number, y: number) => {
    const [left, top] = [Math.floor(x * scale), Math.floor(y * scale)]
    const around = [-1, 0, 1].flatMap((down) => [-1, 0, 1].map((right) => [left + right, top + down]))
    // An edge rarely falls on a whole pixel, so the neighbours are read too. At scale 0.5, the
    // point (50, 11) is in row 5, and rows 4 to 6 are searched. Points must be at least one pixel
    // away from the border of the surface.
    return Math.max(...around.map(([px, py]) => pixels[(py! * side + px!) * 4 + 1] as number))
  }
}

/**
 * Only the top corners are round, so the sheet can still cover the frame's bottom edge. At y = 50
 * in the frame, its covered area begins at 50 + 1 + 12 = 63, below the bends.
 */
const SHEET: Drawn = {
  rectangleCornerRadiiIndependent: true,
  rectangleTopLeftCornerRadius: 12,
  rectangleTopRightCornerRadius: 12,
  rectangleBottomLeftCornerRadius: 0,
  rectangleBottomRightCornerRadius: 0,
}
const HEADER = box(0, 0, 100, 20)
const photo = (byte: number, thumbHash?: Uint8Array): Drawn => ({
  fillPaints: [{ type: 'IMAGE', image: { hash: new Uint8Array(20).fill(byte) }, thumbHash }],
})
const OPAQUE = new Uint8Array(5)
const LIST = box(0, 15, 100, 200, { fillPaints: [solidPaint(0, 0.8, 0)] })
/**
 * These are page coordinates on the edges of the frame, which spans 10 to 110 across and 11 to 101
 * down. LEFT and RIGHT are 10 below its top, within the header's height of 20.
 */
const [TOP, BOTTOM, LEFT, RIGHT] = [
  [50, 11],
  [50, 101],
  [10, 21],
  [110, 21],
] as const

test.each<[string, readonly (readonly [number, number])[], ...Drawn[]]>([
  ['a header', [TOP, LEFT, RIGHT], screen({}, HEADER)],
  ['a header of a round frame', [TOP, LEFT, RIGHT], screen({ cornerRadius: 8 }, HEADER)],
  ['a tab bar over a long list', [BOTTOM], screen({}, LIST, box(0, 70, 100, 20))],
  ['a sheet with round corners', [BOTTOM], screen({}, box(0, 50, 100, 40, SHEET))],
  ['a bar in a container', [TOP, LEFT, RIGHT], screen({}, frame(0, 0, 100, 60, {}, HEADER))],
  ['a photo', [TOP, LEFT, RIGHT], screen({}, box(0, 0, 100, 40, photo(78, OPAQUE)))],
  ['a sidebar', [LEFT], screen({}, box(0, 0, 30, 90))],
])(
  'the colours behind %s aren’t visible at the edge that it shares with its frame',
  (_, places, ...layers) => {
    // Fractional scales put edges between pixels. At 1.33 the frame's top is at 14.63, so frame
    // and header each cover 0.37 of a pixel row. Painted one over the other, they would leave
    // about 0.37 × 0.63 × 255 ≈ 59 of green, well above the limit.
    for (const scale of [0.5, 0.77, 0.93, 1.1, 1.33, 1.54, 2.66]) {
      const greenAt = painted(layers, scale)
      for (const [x, y] of places) expect(greenAt(x, y), `${x}, ${y} at ${scale}`).toBeLessThan(16)
    }
  },
)

const MASK: Drawn = { type: 'ELLIPSE', mask: true }
const FROST: Drawn = { fillPaints: [], effects: [{ type: 'BACKGROUND_BLUR', radius: 8 }] }

// The points at x = 11 are 1 inside the frame's left edge, within the strip of 2 that an opaque,
// loaded image would cover. The point (12, 63) is outside the curve of the sheet's corner, about
// 14 from its centre with a radius of 12.
test.each<[string, readonly [number, number], Drawn, ...number[]]>([
  ['a bar that is painted separately', [50, 20], screen({}, HEADER), 0],
  ['an image that may be transparent', [11, 20], screen({}, box(0, 0, 100, 40, photo(80)))],
  ['a photo that is still loading', [11, 20], screen({}, box(0, 0, 100, 40, photo(79, OPAQUE)))],
  ['a semi-transparent bar', [50, 20], screen({}, box(0, 0, 100, 20, { opacity: 0.4 }))],
  ['a bar behind a mask', [20, 20], screen({}, box(40, 0, 20, 20, MASK), HEADER)],
  ['the round corners of a sheet', [12, 63], screen({}, box(0, 50, 100, 40, SHEET))],
])('%s: the frame’s colour is visible', (_, [x, y], layer, ...without) => {
  // The limit leaves room for the semi-transparent bar, through which 0.6 × 255 = 153 of green
  // remains.
  expect(painted([layer], 1.33, without)(x, y)).toBeGreaterThan(120)
})

test('content that a frame doesn’t clip is visible beyond the bar at the frame’s edge', () => {
  // The list reaches down to y = 226 on the page, so it must still be painted at 110, below the
  // frame's bottom edge at 101.
  const whole = screen({ frameMaskDisabled: true }, LIST, box(0, 70, 100, 20))
  expect(painted([whole], 1.33)(50, 110)).toBeGreaterThan(120)
})

test('frosted glass behind a bar shows the frame’s colour, not the bar’s', () => {
  // The header overlaps the top of the glass and ends at y = 31 on the page. The point read at 35
  // is close enough for the blur to pick up red if the frame were painted in the header's colour
  // there.
  const glass = box(20, 10, 60, 40, FROST)
  const [behind, alone] = [screen({}, glass, HEADER), screen({}, glass)].map((each) => painted([each], 1.33))
  expect(behind!(50, 35)).toBe(alone!(50, 35))
})

test('searching for glass behind a bar decodes none of the list’s rows', () => {
  const row = (i: number) =>
    frame(0, 90 * i, 100, 90, { fillPaints: [GREEN] }, frame(10, 10, 50, 50, {}, box(5, 5, 20, 20)))
  const rows = Array.from({ length: 100 }, (_, i) => row(i))
  const it = new EngineInstance({ sessionID: 1, theme: 'LIGHT', wire: 'kiwi' }, kit)
  const nodeChanges = createTestRecords([screen({ h: 9000 }, ...rows, HEADER)])
  // Loading from an encoded message lets the rows stay undecoded until something needs their
  // children. The header in front gives the search a covered edge, so it has to ask for each row
  // whether it contains glass.
  loadFromBytes(it.doc, encodeMessage({ type: 'NODE_CHANGES', nodeChanges }))
  it.resetAfterLoad(null)
  const painter = new PagePainter(it)
  const surface = kit.MakeSurface(120, 120)!
  painter.paint(surface.getCanvas(), it.page!, REGION, pageToCanvasMatrix(1, REGION))
  const unread = it.page!.nodes[0]!.nodes.filter(({ isUnopened }) => isUnopened)
  // Painting may open the few rows that are within the region of 120, so not all of them have to
  // remain unopened.
  expect(unread.length).toBeGreaterThan(90)
  painter.destroy()
  surface.delete()
})
