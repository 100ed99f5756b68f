/*
 * Compares two ways of painting the same layers: the normal painters, and boxes written straight
 * into a surface's memory. `picture` renders a page either way and returns averaged channel
 * values, so that a written image can be held against a painted one that is many times finer.
 * Plain boxes must come out nearly alike, while layers that need clipping, turning or group
 * opacity must come out identical, because the painters then draw them in both runs. The last test
 * instead records which fields are read of a layer.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import type { DocNode } from '../doc/node.ts'
import { hooks } from '../hooks.ts'
import {
  createTestDocument,
  createTestEngine,
  createTestPaintSettings,
  type Drawn,
  solidPaint,
  startPaintingInNode,
} from '../look/fixture.ts'
import { PagePainter, pageToCanvasMatrix } from './page-painter.ts'
import { PlainBoxes } from './plain-boxes.ts'

/**
 * Assigned before the first test runs, but after the tables of `test.each` were built. The cases
 * therefore hold plain layer data and must not use the kit.
 */
let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const SIDE = 64
/** How many times larger the expected image is painted, so that rounding of partly covered pixels no longer matters. */
const TIMES = 8

/**
 * Returns a page's pixels, each the average of `times` × `times` painted ones. With `inMemory`, boxes are written into
 * memory instead of painted.
 */
function picture(layers: Drawn[], scale: number, times: number, inMemory = false): Float64Array {
  const it = createTestEngine(kit, layers)
  const width = SIDE * times
  const memory = kit.Malloc(Uint8Array, width * width * 4)
  const { AlphaType, ColorType, ColorSpace } = kit
  const info = {
    width,
    height: width,
    alphaType: AlphaType.Opaque,
    colorType: ColorType.RGBA_8888,
    colorSpace: ColorSpace.SRGB,
  }
  const surface = kit.MakeRasterDirectSurface(info, memory, width * 4)!
  surface.getCanvas().clear(kit.WHITE)
  // Makes a new view at each call, because a view from before is empty once the library's memory
  // has grown. One entry is a whole pixel, hence width × width without the factor 4.
  const renew = () => new Int32Array(memory.toTypedArray().buffer, memory.byteOffset, width * width)
  const room = inMemory ? { renew, width, left: 0, top: 0, right: width, bottom: width } : null
  const region = { x: 0, y: 0, width: SIDE / scale, height: SIDE / scale }
  const painter = new PagePainter(it)
  // Only the scale grows with `times`; the region stays the same. At 8 times, the 64 pixels become
  // 512 that show the same part of the page.
  const matrix = pageToCanvasMatrix(scale * times, region)
  painter.paint(surface.getCanvas(), it.page!, region, matrix, 0, Number.POSITIVE_INFINITY, room)
  const means = new Float64Array(SIDE * SIDE * 4)
  // The four channels are averaged separately: `at >> 2` is the pixel, `at & 3` its channel. With
  // `times` 8, painted pixels 0 to 7 across all add to pixel 0, each a 64th of its value.
  for (const [at, value] of memory.toTypedArray().entries()) {
    const [x, y] = [(at >> 2) % width, Math.floor((at >> 2) / width)]
    means[(Math.floor(y / times) * SIDE + Math.floor(x / times)) * 4 + (at & 3)]! += value / times ** 2
  }
  painter.destroy()
  surface.delete()
  // Comes after the surface is deleted, since that draws into this memory. The averages are in an
  // array of their own and outlive it.
  kit.Free(memory)
  return means
}

const [RED, BLUE, GREEN] = [solidPaint(1, 0, 0), solidPaint(0, 0, 1), solidPaint(0, 0.6, 0, 0.5)]
const TURNED = { m00: 0.8, m01: -0.6, m02: 20, m10: 0.6, m11: 0.8, m12: 5 }
const box = (x: number, y: number, w: number, h: number, fields: Drawn = {}): Drawn => ({
  type: 'ROUNDED_RECTANGLE',
  x,
  y,
  w,
  h,
  fillPaints: [RED],
  ...fields,
})
const frame = (fields: Drawn, ...children: Drawn[]): Drawn =>
  box(4, 4, 50, 40, { type: 'FRAME', fillPaints: [BLUE], ...fields, children })

test.each<[string, ...Drawn[]]>([
  ['round corners', box(5, 6, 40, 30, { cornerRadius: 12 })],
  ['corners larger than their box', box(5, 6, 40, 20, { cornerRadius: 90 })],
  [
    'unlike corners',
    box(5, 6, 40, 30, {
      rectangleCornerRadiiIndependent: true,
      rectangleTopLeftCornerRadius: 14,
      rectangleTopRightCornerRadius: 0,
      rectangleBottomLeftCornerRadius: 5,
      rectangleBottomRightCornerRadius: 9,
    }),
  ],
  ['a circle seen through', box(5, 6, 40, 40, { type: 'ELLIPSE', fillPaints: [GREEN] })],
  ['a frame with boxes', frame({}, box(2, 3, 20, 20), box(15, 10, 20, 20, { fillPaints: [GREEN] }))],
  ['a frame without a fill', frame({ fillPaints: [] }, box(2, 3, 20, 20))],
  ['a hidden box in a frame', frame({}, box(2, 3, 20, 20, { visible: false }), box(9, 9, 9, 9))],
  [
    'a flow with its first layer on top',
    frame(
      { stackMode: 'HORIZONTAL', stackReverseZIndex: true },
      box(5, 5, 20, 20),
      box(15, 8, 20, 20, { fillPaints: [solidPaint(0, 1, 1)] }),
    ),
  ],
])('%s: written into memory as the painters paint it', (_, ...layers) => {
  for (const scale of [1, 1.3]) {
    const painted = picture(layers, scale, TIMES)
    const written = picture(layers, scale, 1, true)
    // The page starts out white, so without this check two empty pictures would pass as equal.
    expect(written.some((value) => value !== 255)).toBe(true)
    expect(Math.max(...written.map((value, i) => Math.abs(value - painted[i]!)))).toBeLessThan(16)
  }
})

test('layers below a bar don’t show through at the edge that the bar shares with its frame, also when written into memory', () => {
  const list = box(0, 15, 50, 25, { fillPaints: [BLUE] })
  // At 0.43 both sides of the frame are in the picture, at 4 × 0.43 = 1.72 and 54 × 0.43 = 23.22.
  // Both cut through a pixel, which is where blue could shine through.
  for (const scale of [0.43, 1.3]) {
    const written = picture([frame({}, list, box(0, 0, 50, 20))], scale, 1, true)
    // The bar ends at 4 + 20 = 24 on the page. Stopping at 23 leaves out its partly covered last
    // row: at 1.3 the rows 0 to 28 are checked, and the bar reaches to 31.2.
    const end = Math.floor(23 * scale)
    const red = written.filter((_, i) => i % 4 === 0)
    // White and the red bar both have 255 in this channel, so any lower value is blue from the
    // frame or the list.
    expect(Math.min(...red.subarray(0, end * SIDE))).toBe(255)
    expect(Math.min(...red.subarray(end * SIDE))).toBe(0)
  }
})

// Each case breaks one condition for plain boxes: 30 + 40 is wider than the frame's 50; a radius
// of 20 needs about 5.9 of distance from the edges, not 0; a half clear frame can't draw its
// children one by one; and a turned box isn't upright.
test.each<[string, ...Drawn[]]>([
  ['what a frame cuts off', frame({}, box(30, 10, 40, 20))],
  ['what a round corner cuts off', frame({ cornerRadius: 20 }, box(0, 0, 20, 20))],
  ['a frame seen through', frame({ opacity: 0.5 }, box(2, 3, 20, 20))],
  ['a turned box in a frame', frame({}, box(0, 0, 20, 20, { transform: TURNED }))],
])('%s is left to the painters', (_, ...layers) => {
  expect(picture(layers, 1.3, 1, true)).toEqual(picture(layers, 1.3, 1))
})

test.each(['FRAME', 'ROUNDED_RECTANGLE', 'ELLIPSE'] as const)(
  'whatever painters read of a %s, it isn’t drawn as a mere box before that was looked at',
  (type) => {
    const surface = kit.MakeSurface(100, 100)!
    const layer = () => {
      const [node] = createTestDocument([{ type, fillPaints: [solidPaint(1, 0, 0, 0.5)], opacity: 0.5 }])
        .pages[0]!.nodes
      node!.get('name')
      return node as DocNode
    }
    const painted = layer()
    const read = new Set<string>()
    const { get } = painted
    // Set on this one node, so other layers aren't recorded. `get` was taken off its object and
    // needs `call` to find its node again.
    painted.get = (field) => {
      read.add(field)
      return get.call(painted, field) as never
    }
    hooks.paint(surface.getCanvas(), painted, createTestPaintSettings(kit))

    // A second layer, because a node keeps the result of having been looked at and wouldn't have
    // its record read again.
    const box = layer()
    const whole = new Proxy(box.rec, {
      get(rec, field) {
        // What remains in the set at the end was read by the painters but never considered for the
        // mere box.
        read.delete(field as string)
        return rec[field as keyof typeof rec]
      },
    })
    Object.defineProperty(box, 'visibleRecord', { value: whole })
    expect(new PlainBoxes(kit).drawIfPlain(surface.getCanvas(), box)).toBe(true)
    surface.delete()
    // only partial ellipses, such as arcs, have corners
    expect([...read]).toEqual(type === 'ELLIPSE' ? ['cornerRadius'] : [])
  },
)
