/*
 * Checks the tracer by drawing simple shapes into pixel buffers and comparing the traced curves
 * with the exact geometry. Most tests share a helper that samples points along the outline and
 * counts its curves, so they can limit both the error in pixels and the number of curves. The last
 * test builds its own buffer to cover transparency and the black and white mode.
 */
import { expect, test } from 'vitest'
import { contoursOf, pointOnCurve } from '../geom/contour.ts'
import { tracePixels } from './trace.ts'

const SIDE = 120
const OPTIONS = { mode: 'FULL_COLOR', colors: 4, grays: 4, threshold: 0.5 } as const

/**
 * Traces a black shape on a white background. `isIn` says which pixels are black. Returns points along the shape's
 * outline and the number of its curves.
 */
function outline(isIn: (x: number, y: number) => boolean) {
  const pixels = new Uint8ClampedArray(SIDE * SIDE * 4).fill(255)
  // Pixels are tested at their centres, hence the 0.5. Only red, green and blue are cleared, so
  // black pixels stay opaque.
  for (let i = 0; i < SIDE * SIDE; i++)
    if (isIn((i % SIDE) + 0.5, Math.floor(i / SIDE) + 0.5)) pixels.fill(0, i * 4, i * 4 + 3)
  const { layers } = tracePixels({ pixels, width: SIDE, height: SIDE }, OPTIONS)
  const { curves } = contoursOf(layers.find(({ color }) => color[0] < 128)!.path)[0]!
  // The end of a curve at t = 1 is left out, because the next curve starts there.
  const points = curves.flatMap((curve) => [0, 0.25, 0.5, 0.75].map((t) => pointOnCurve(curve, t)))
  return { points, count: curves.length }
}

test('a circle is traced as a smooth curve with few points', () => {
  const { points, count } = outline((x, y) => Math.hypot(x - 60, y - 58) < 43)
  const far = points.map(([x, y]) => Math.abs(Math.hypot(x - 60, y - 58) - 43))
  expect(Math.max(...far)).toBeLessThan(0.8)
  expect(count).toBeLessThan(20)
})

test('a ring stays round where it touches the edge of the image', () => {
  const { points, count } = outline((x, y) => Math.abs(Math.hypot(x - 60, y - 60) - 50) < 10)
  // The ring covers radii 40 to 60. Its outer circle reaches exactly from 0 to 120, the full side
  // of the image, and is the contour measured here.
  const far = points.map(([x, y]) => Math.abs(Math.hypot(x - 60, y - 60) - 60))
  expect(Math.max(...far)).toBeLessThan(0.8)
  expect(count).toBeLessThan(14)
})

test('sides stay straight and their corners sharp', () => {
  const corners = [
    [20, 100],
    [100, 100],
    [60, 10],
  ] as const
  // Half the width grows from 0 at y = 10 to 40 at y = 100, which gives the three corners above.
  const { points, count } = outline((x, y) => y < 100 && y > 10 && Math.abs(x - 60) < ((y - 10) * 40) / 90)
  for (const [x, y] of corners)
    expect(Math.min(...points.map((p) => Math.hypot(p[0] - x, p[1] - y)))).toBeLessThan(1.5)
  expect(count).toBeLessThan(12)
})

test('a shape that is cut off by the edge of the image reaches up to this edge', () => {
  const { points } = outline((x, y) => x + y < 90)
  for (const [x, y] of [
    [0, 0],
    [90, 0],
    [0, 90],
  ] as const)
    expect(Math.min(...points.map((p) => Math.hypot(p[0] - x, p[1] - y)))).toBeLessThan(1.6)
})

test('black and white areas become shapes, transparent ones don’t', () => {
  const pixels = new Uint8ClampedArray(60 * 20 * 4)
  // Columns 0 to 14 are dark and 15 to 39 light. The remaining 20 keep their zeros and so are
  // transparent.
  for (let i = 0; i < 60 * 20; i++)
    if (i % 60 < 40) pixels.set(i % 60 < 15 ? [30, 30, 60, 255] : [240, 220, 90, 255], i * 4)
  const { layers } = tracePixels({ pixels, width: 60, height: 20 }, { ...OPTIONS, mode: 'BLACK_WHITE' })
  // Coordinates alternate between x and y, so the even indexes give the rightmost x of a path.
  const most = (points: Iterable<number>) => Math.max(...[...points].filter((_, i) => i % 2 === 0))
  expect(layers.map(({ color, path }) => [color[0], Math.round(most(path.points))])).toEqual([
    [255, 40],
    [0, 15],
  ])
})
