import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import type { Effect, Paint } from '../../src/shared/schema/index.ts'
import { createTestEngine, type Drawn, solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { PagePainter, pageToCanvasMatrix } from './page-painter.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const SIDE = 40
const FAR = 1 / 20
/** How many times larger the expected image is painted. At that size the painters draw every detail. */
const NEARER = 10

/** Returns the page in `SIDE` × `SIDE` pixels. Each is the average of `times` × `times` painted pixels. */
function picture(layers: Drawn[], times: number, inMemory = false) {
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
  const renew = () => new Int32Array(memory.toTypedArray().buffer, memory.byteOffset, width * width)
  const room = inMemory ? { renew, width, left: 0, top: 0, right: width, bottom: width } : null
  const region = { x: 0, y: 0, width: SIDE / FAR, height: SIDE / FAR }
  const painter = new PagePainter(it)
  painter.paint(
    surface.getCanvas(),
    it.page!,
    region,
    pageToCanvasMatrix(FAR * times, region),
    0,
    Number.POSITIVE_INFINITY,
    room,
  )
  const means = new Float64Array(SIDE * SIDE * 4)
  for (const [at, value] of memory.toTypedArray().entries()) {
    const [x, y] = [(at >> 2) % width, Math.floor((at >> 2) / width)]
    means[(Math.floor(y / times) * SIDE + Math.floor(x / times)) * 4 + (at & 3)] += value / times ** 2
  }
  const { drawnCount } = painter
  painter.destroy()
  surface.delete()
  kit.Free(memory)
  return { means, drawn: drawnCount }
}

const [RED, BLUE, BLACK] = [solidPaint(1, 0, 0), solidPaint(0, 0, 1), solidPaint(0, 0, 0)]
const GRADIENT: Paint = {
  type: 'GRADIENT_LINEAR',
  stops: [RED, BLUE].map(({ color }, position) => ({ color: color!, position })),
}
const shadow = (radius: number): Effect => ({
  type: 'DROP_SHADOW',
  radius,
  offset: { x: 0, y: 40 },
  color: { r: 0, g: 0, b: 0, a: 0.6 },
})
const frame = (fields: Drawn, ...children: Drawn[]): Drawn => ({
  type: 'FRAME',
  x: 100,
  y: 100,
  w: 400,
  h: 400,
  fillPaints: [solidPaint(0.9, 0.9, 0.6)],
  children,
  ...fields,
})
/** A layer that extends beyond its frame. */
const out = (fields: Drawn = {}): Drawn => ({ x: 200, y: 200, w: 400, h: 400, fillPaints: [RED], ...fields })
const stroked = (strokeAlign: 'INSIDE' | 'OUTSIDE', strokeWeight: number) => ({
  strokePaints: [BLACK],
  strokeWeight,
  strokeAlign,
})

// the optional number is how many layers are drawn one by one; a layer simplified with all its children counts as one
test.each<[string, Drawn, number?]>([
  [
    'frames that cut off',
    frame({ cornerRadius: 8 }, frame({ w: 500, h: 240, fillPaints: [BLUE] }, out())),
    1,
  ],
  ['a frame that does not', frame({ frameMaskDisabled: true }, out(), out({ visible: false, x: 0 })), 1],
  ['a group with a fill that never shows', frame({ resizeToFit: true }, out()), 1],
  [
    'thin strokes',
    frame(stroked('OUTSIDE', 10), out({ w: 100, h: 100, fillPaints: [], ...stroked('INSIDE', 10) })),
    1,
  ],
  [
    'a line',
    frame({}, { type: 'LINE', x: 40, y: 210, w: 300, h: 0, strokePaints: [BLACK], strokeWeight: 10 }),
    1,
  ],
  ['a hard shadow', frame({ effects: [shadow(4)] }, out()), 1],
  [
    'a gradient, and a paint that blends',
    frame({}, out({ fillPaints: [GRADIENT, { ...RED, blendMode: 'MULTIPLY' }] })),
    1,
  ],
  ['a see-through box', frame({}, out({ opacity: 0.5 })), 1],
  ['an ellipse that is cut off', frame({}, out({ type: 'ELLIPSE' })), 2],
  [
    'a turned box',
    frame({}, out({ transform: { m00: 0.8, m01: -0.6, m02: 300, m10: 0.6, m11: 0.8, m12: 0 } })),
    2,
  ],
  ['round corners', frame({ cornerRadius: 120 }, out())],
  ['a wide stroke', frame({ ...stroked('INSIDE', 60), dashPattern: [100, 100] }, out())],
  ['a soft shadow', frame({ effects: [shadow(100)] }, out())],
  [
    'the shadow of what lies in a frame',
    frame({ fillPaints: [], effects: [shadow(4)] }, out({ w: 100, h: 100 })),
  ],
  ['a see-through frame', frame({ opacity: 0.5 }, out())],
  [
    'specks that blend, in a frame and on the page',
    frame(
      { resizeToFit: true, fillPaints: [] },
      out({ w: 350, h: 350, fillPaints: [BLACK] }),
      ...[0, 30, 60, 90, 120].flatMap((x) => [
        out({ x: 200 + x, w: 30, h: 30, fillPaints: [{ ...solidPaint(0, 1, 0), blendMode: 'DARKEN' }] }),
        out({ x: 200 + x, y: 230, w: 30, h: 30, fillPaints: [solidPaint(0, 1, 0)], blendMode: 'MULTIPLY' }),
      ]),
    ),
  ],
  ['a mask', frame({}, out({ mask: true, w: 100, h: 100 }), out({ x: 0, y: 0, fillPaints: [BLUE] }))],
])('from far it looks as from near: %s', (_, layer, drawn) => {
  const near = picture([layer], NEARER).means
  for (const inMemory of [false, true]) {
    const far = picture([layer], 1, inMemory)
    const differences = far.means.map((mean, at) => Math.abs(mean - near[at]))
    expect(Math.max(...differences)).toBeLessThan(64)
    expect(differences.reduce((sum, each) => sum + each) / differences.length).toBeLessThan(0.5)
    if (drawn) expect(far.drawn).toBe(drawn)
  }
})
