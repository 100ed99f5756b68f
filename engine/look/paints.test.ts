/*
 * Checks how fills, strokes, shadows and patterns look by rendering small documents with the real
 * graphics library and inspecting the result. Some tests read one pixel through `pixelOf`, which
 * paints just the first layer of its document. Others render a PNG of a layer and compare it with
 * one of a simpler document that must look identical, so no stored pictures are needed. The tests
 * share one `kit`, and anything cached while one paints can still be there for the next.
 */
import { expect, test } from 'vitest'
import type { Paint } from '../../src/shared/schema/index.ts'
import { hooks } from '../parts.ts'
import { startTextInNode } from '../text/fixture.ts'
import {
  createTestDocument,
  createTestPaintSettings,
  type Drawn,
  renderPng,
  solidPaint,
  startPaintingInNode,
} from './fixture.ts'
import { addEncodedImage } from './images.ts'

const kit = await startPaintingInNode()
await startTextInNode()

test.each<[string, Paint]>([
  ['no image', { type: 'IMAGE' }],
  ['no pattern layer', { type: 'PATTERN' }],
  ['a deleted pattern layer', { type: 'PATTERN', sourceNodeId: { sessionID: 9, localID: 9 } }],
])('a paint with %s is marked as missing on the canvas, and invisible in exports', (_, paint) => {
  // Index 3 is alpha. With `leaves` false the opaque placeholder gives 255; with `leaves` true its
  // shader is null, nothing is painted and alpha stays 0.
  expect([false, true].map((leaves) => pixelOf({ fillPaints: [paint] }, leaves)[3])).toEqual([255, 0])
})

test('the colour of an inner stroke isn’t visible through the transparent fill of a star', () => {
  // The half-transparent fill would let red beneath it show through, so a leaking stroke changes
  // the pixel.
  const star: Drawn = { type: 'STAR', fillPaints: [solidPaint(0, 1, 0, 0.5)] }
  const lined: Drawn = {
    ...star,
    strokePaints: [solidPaint(1, 0, 0)],
    strokeAlign: 'INSIDE',
    strokeWeight: 2,
  }
  expect(pixelOf(lined)).toEqual(pixelOf(star))
})

test('a gradient across a line extends over the line’s whole width', () => {
  // Red equals the position in the gradient, so the pixel's red value tells how far along it lies.
  const stops = [0, 1].map((position) => ({ position, color: { r: position, g: 0, b: 0, a: 1 } }))
  // Swaps the axes, so that the gradient runs down instead of along the line. A line of weight 200
  // spans y from -100 to 100, and y = 50 lies at (50 + 100) / 200 = 0.75.
  const down = { m00: 0, m01: 1, m02: 0, m10: -1, m11: 0, m12: 1 }
  const strokePaints: Paint[] = [{ type: 'GRADIENT_LINEAR', stops, transform: down }]
  // the pixel is half-way between the middle of the line and its edge
  const [red] = pixelOf({ type: 'LINE', w: 100, h: 0, strokeWeight: 200, strokePaints })
  expect(red! / 255).toBeCloseTo(0.75, 1)
})

test('the background isn’t visible between characters and the stroke around them', () => {
  const text: Drawn = {
    type: 'TEXT',
    fontSize: 40,
    textData: { characters: 'Wax' },
    fillPaints: [solidPaint(1, 1, 1)],
  }
  // An outside stroke of 4 and a centred one of 8 both reach 4 beyond the characters. The centred
  // one also overlaps the fill, so it can't leave a gap where the red background shows.
  const lined = (strokeAlign: 'OUTSIDE' | 'CENTER', strokeWeight: number) => {
    const line = { strokeAlign, strokeWeight, strokePaints: [solidPaint(1, 1, 1)] }
    return renderPng(
      kit,
      createTestDocument([{ fillPaints: [solidPaint(1, 0, 0)] }, { ...text, ...line }]),
      100,
      100,
    )
  }
  expect(lined('OUTSIDE', 4)).toEqual(lined('CENTER', 8))
})

test('a dash with square ends rounds the first corner of a box like the other corners', () => {
  const line: Drawn = { strokePaints: [solidPaint(0, 0, 0)], strokeWeight: 20, strokeAlign: 'INSIDE' }
  const dashes: Drawn = { dashPattern: [10, 5], strokeCap: 'SQUARE', strokeJoin: 'ROUND' }
  // Without a fill, only the stroke can colour pixel (1, 1). A rounded corner leaves it empty,
  // while a square dash end would cover it.
  expect(pixelOf({ ...line, ...dashes, w: 92, h: 100, fillPaints: [] }, true, [], 1)[3]).toBe(0)
})

/** Paints a layer and returns the colour of the pixel at (`at`, `at`). */
function pixelOf(drawn: Drawn, leaves = true, others: Drawn[] = [], at = 50): number[] {
  // The other layers are never painted here. They are in the document so that a pattern can find
  // its source among them.
  const [layer] = createTestDocument([drawn, ...others]).pages[0].children
  const surface = kit.MakeSurface(100, 100)!
  const canvas = surface.getCanvas()
  hooks.paint(canvas, layer, { ...createTestPaintSettings(kit), leaves })
  const pixel = canvas.readPixels(at, at, { ...surface.imageInfo(), width: 1, height: 1 })!
  surface.dispose()
  return [...pixel]
}

test('the background isn’t visible between a gradient and its shadow', () => {
  const color = { r: 0, g: 0, b: 1, a: 1 }
  // Both stops have the same blue, so the gradient must look exactly like the solid fill it is
  // compared with.
  const stops = [0, 1].map((position) => ({ position, color }))
  const shadow = {
    type: 'DROP_SHADOW',
    radius: 8,
    offset: { x: 6, y: 6 },
    color: { ...color, b: 0 },
  } as const
  const cast = (fill: Paint) =>
    renderPng(
      kit,
      createTestDocument([{ type: 'ELLIPSE', w: 60, h: 60, fillPaints: [fill], effects: [shadow] }]),
      100,
      100,
    )
  expect(cast({ type: 'GRADIENT_LINEAR', stops })).toEqual(cast(solidPaint(0, 0, 1)))
})

test('shadows are still drawn after one with an infinite radius', () => {
  const cast = (radius: number) => {
    // Moves the shadow to y 40–80, just below the layer, so the pixel at (50, 50) shows the shadow
    // alone.
    const offset = { x: 0, y: 40 }
    const color = { r: 0, g: 0, b: 0, a: 1 }
    const effects = [{ type: 'DROP_SHADOW', radius, offset, color } as const]
    return pixelOf({ w: 60, h: 40, fillPaints: [solidPaint(1, 0, 0)], effects })[3]
  }
  const before = cast(1)
  expect(before).toBeGreaterThan(0)
  cast(Number.POSITIVE_INFINITY)
  // more different radii than the cache for blurs can contain
  for (let radius = 2; radius < 220; radius++) cast(radius)
  // The loop used 218 other radii, so this also checks that a blur is still right after the cache
  // has overflowed.
  expect(cast(1)).toBe(before)
})

test('an image with transparent parts casts the shadow of its visible parts', () => {
  // Twenty bytes of 77 are "4d" twenty times in hex, the key under which the image is added below.
  // Both must change together.
  const hash = new Uint8Array(20).fill(77)
  const surface = kit.MakeSurface(60, 40)!
  // Fills just the left half, x 0–30, so the pixel at x = 50 belongs to the transparent half.
  surface.getCanvas().drawRect4f(0, 0, 30, 40, new kit.Paint())
  addEncodedImage('4d'.repeat(20), surface.makeImageSnapshot().encodeToBytes()!)
  surface.dispose()
  const thumbHash = Uint8Array.of(0, 0, 0x80, 0, 0)
  const effects = [{ type: 'DROP_SHADOW', radius: 0, offset: { x: 0, y: 40 } } as const]
  const cast = (paint: Paint) => pixelOf({ w: 60, h: 40, fillPaints: [paint], effects })[3]
  const picture = { type: 'IMAGE', image: { hash }, originalImageWidth: 60, originalImageHeight: 40 } as const
  // the pixel is in the shadow of the image's transparent half
  expect([cast({ ...picture, thumbHash }), cast(picture)]).toEqual([0, 64])
})

test.each([
  ['apart', 0.5, 'RECTANGULAR'],
  ['over each other', -0.5, 'RECTANGULAR'],
  ['shifted by half', -0.25, 'HORIZONTAL_HEXAGONAL'],
  ['shifted by half the other way', -0.25, 'VERTICAL_HEXAGONAL'],
] as const)('a pattern with copies %s looks like separate layers', (_, gap, patternTileType) => {
  const motif: Drawn = {
    w: 40,
    h: 40,
    fillPaints: [solidPaint(1, 0, 0)],
    strokePaints: [solidPaint(0, 0, 1)],
    strokeAlign: 'OUTSIDE',
    strokeWeight: 4,
  }
  // Spacing is a fraction of the motif's size without its stroke: a gap of -0.25 gives a step of
  // 40 × 0.75 = 30.
  const step = 40 * (1 + gap)
  // Starts at negative rows and columns so that copies cover the picture's left and top edges too.
  // `& 1` also finds negative odd numbers: row -3 shifts by 15 when the step is 30.
  const children = [-3, -2, -1, 0, 1, 2, 3, 4, 5, 6].flatMap((row, _, all) =>
    all.map((column) => ({
      ...motif,
      x: column * step + (patternTileType === 'HORIZONTAL_HEXAGONAL' && row & 1 ? step / 2 : 0),
      y: row * step + (patternTileType === 'VERTICAL_HEXAGONAL' && column & 1 ? step / 2 : 0),
    })),
  )
  const sourceNodeId = { sessionID: 5, localID: 5 }
  const pattern = {
    type: 'PATTERN',
    sourceNodeId,
    patternTileType,
    patternSpacing: { x: gap, y: gap },
  } as const
  const drawn = (layers: Drawn[]) => renderPng(kit, createTestDocument(layers), 100, 100)
  // The source sits at x = 200, outside the 100-pixel picture, so only its copies are compared.
  expect(drawn([{ fillPaints: [pattern] }, { ...motif, guid: sourceNodeId, x: 200 }])).toEqual(
    drawn([{ type: 'FRAME', children }]),
  )
})

test('a pattern whose copies are larger than the screen is as sharp as the original layer', () => {
  // Stripes one pixel wide with gaps of one pixel, from x = 4 to 93. Any resampling of the copy
  // would blur them.
  const children = Array.from({ length: 45 }, (_, i) => ({
    x: 4 + i * 2,
    w: 1,
    fillPaints: [solidPaint(0, 0, 1)],
  }))
  const source: Drawn = { type: 'FRAME', w: 3000, h: 3000, fillPaints: [solidPaint(1, 1, 0)], children }
  const guid = { sessionID: 5, localID: 5 }
  const fillPaints = [{ type: 'PATTERN', sourceNodeId: guid, opacity: 0.5 } as const]
  const drawn = (layers: Drawn[]) => renderPng(kit, createTestDocument(layers), 100, 100)
  expect(drawn([{ fillPaints }, { ...source, guid, x: 200 }])).toEqual(drawn([{ ...source, opacity: 0.5 }]))
})

test.each([
  ['large ones', 2100.3, 'RECTANGULAR', 1],
  ['large ones from nearer', 2100.3, 'RECTANGULAR', 2.3],
  ['bricks', 20.3, 'HORIZONTAL_HEXAGONAL', 1],
  ['half drops', 20.3, 'VERTICAL_HEXAGONAL', 1.7],
] as const)('copies in a pattern have no seams between them: %s', (_, side, patternTileType, scale) => {
  const sourceNodeId = { sessionID: 5, localID: 5 }
  const fillPaints = [{ type: 'PATTERN', sourceNodeId, patternTileType } as const]
  const blue = [solidPaint(0, 0, 1)]
  const source: Drawn = {
    type: 'FRAME',
    guid: sourceNodeId,
    x: 9000,
    w: side,
    h: side + 0.4,
    fillPaints: blue,
  }
  // Places a seam in view: with a side of 2100.3, the first copy ends at x = -2050 + 2100.3 =
  // 50.3, in the middle of a pixel. There, two partly covered edges could let the background
  // through.
  const room = { x: -2050, y: -2050, w: 5000, h: 5000 }
  const drawn = (layers: Drawn[]) => renderPng(kit, createTestDocument(layers), 100, 100, scale)
  expect(drawn([{ ...room, fillPaints }, source])).toEqual(drawn([{ ...room, fillPaints: blue }]))
})

test('dots that touch in a brick pattern don’t merge', () => {
  const sourceNodeId = { sessionID: 5, localID: 5 }
  const dot: Drawn = { type: 'ELLIPSE', guid: sourceNodeId, w: 50, h: 80, fillPaints: [solidPaint(1, 0, 0)] }
  const dots = { type: 'PATTERN', sourceNodeId, patternTileType: 'HORIZONTAL_HEXAGONAL' } as const
  // two dots touch ten pixels above this one
  expect(pixelOf({ fillPaints: [dots] }, true, [dot])[3]).toBeLessThan(60)
})
