/*
 * Checks hit testing, painting of damaged data and the geometry that is added when a document is
 * encoded. The layers are described with the helpers of the fixture, and the engine's functions
 * are called through the shared hooks. Points are in the units of the layer, whose size is 100 by
 * 100 unless a row says otherwise.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, it } from 'vitest'
import { encodeNetwork } from '../../src/shared/look/network.ts'
import { decodePath, pathBounds } from '../../src/shared/look/path-data.ts'
import { random } from '../fixture.ts'
import { hooks } from '../parts.ts'
import {
  createTestDocument,
  createTestEngine,
  type Drawn,
  solidPaint,
  startPaintingInNode,
} from './fixture.ts'

let kit: CanvasKit
// The table of layers below is built while tests are collected, before this runs, so its rows
// can't use the kit.
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const fill = [solidPaint(1, 0, 0)]
/**
 * A straight line along y = 100, as its handles are zero. Text set on it stands above, so a point
 * at y = 85 hits letters of size 20 and one at y = 40 doesn't.
 */
const level = encodeNetwork({
  vertices: [
    { x: 0, y: 100, style: 0 },
    { x: 100, y: 100, style: 0 },
  ],
  segments: [{ a: 0, b: 1, ax: 0, ay: 0, bx: 0, by: 0, style: 0 }],
  regions: [],
})
const stroke = { strokePaints: fill, strokeWeight: 10 }
/**
 * The offset is the gap between copies, not their distance from start to start: boxes 100 wide
 * begin at 0, 120 and 240. So x = 250 is in the third copy and x = 110 is in the first gap.
 */
const repeated: Drawn = {
  type: 'TRANSFORM',
  transformModifiers: [{ type: 'REPEAT', count: 3, offset: { x: 20, y: 0 } }],
  children: [{ fillPaints: fill }],
}

// Each row has a layer, a point that must hit and one that must miss. The ring's angle of 7 is
// more than a full turn (about 6.28), and its hole has a radius of 25, so a point 40 from the
// centre hits.
describe('a point hits', () => {
  it.each([
    ['a circle only where it is round', { type: 'ELLIPSE', fillPaints: fill }, [50, 50], [5, 5]],
    [
      'a ring beside its hole',
      { type: 'ELLIPSE', fillPaints: fill, arcData: { startingAngle: 0, endingAngle: 7, innerRadius: 0.5 } },
      [10, 50],
      [50, 50],
    ],
    ['an unfilled box only on its stroke', { ...stroke }, [5, 50], [50, 50]],
    ['an outer stroke outside', { ...stroke, strokeAlign: 'OUTSIDE' }, [-8, 50], [50, 50]],
    [
      'the outer stroke of a filled box too',
      { ...stroke, fillPaints: fill, strokeAlign: 'OUTSIDE' },
      [-8, 50],
      [-14, 50],
    ],
    ['a thin line nearby', { type: 'LINE', h: 0, strokePaints: fill, strokeWeight: 1 }, [50, 1.5], [50, 6]],
    [
      'the letters on a path, however thin it is',
      { type: 'TEXT_PATH', vectorData: { vectorNetworkBlob: 0 }, fillPaints: fill, fontSize: 20 },
      [50, 85],
      [50, 40],
    ],
    ['a filled box up to its edge', { fillPaints: fill }, [99.5, 50], [101.5, 50]],
    ['a filled circle up to its edge', { type: 'ELLIPSE', fillPaints: fill }, [99, 50], [101.5, 50]],
    ['a frame up to its edge', { type: 'FRAME', fillPaints: fill }, [50, 1], [50, -1.5]],
    ['a box as thin as a line nearby', { fillPaints: fill, h: 1 }, [50, -1], [50, -3]],
    ['a repeated box in its copies', repeated, [250, 50], [110, 50]],
    [
      'a boolean operation in the copies of a repeated shape',
      { type: 'BOOLEAN_OPERATION', fillPaints: fill, children: [repeated, { type: 'ELLIPSE', y: 50 }] },
      [250, 50],
      [110, 50],
    ],
    ['a star, but not between its points', { type: 'STAR', fillPaints: fill }, [50, 50], [20, 10]],
  ] as [string, Drawn, [number, number], [number, number]][])('%s', (_name, layer, on, off) => {
    const node = createTestDocument([layer], [level]).pages[0].nodes[0]
    expect(hooks.isPointOnLayer(node, ...on, 2)).toBe(true)
    expect(hooks.isPointOnLayer(node, ...off, 2)).toBe(false)
  })
})

it('computes the area of a long, curly line only once, not with each move of the pointer', () => {
  const chance = random(1)
  const vertices = Array.from({ length: 301 }, (_, i) => ({
    x: (i % 100) * 10,
    y: Math.floor(i / 100) * 30 + 12 * chance(),
    style: 0,
  }))
  // Because the first vertex is sliced off, the index `a` is that of the vertex before, which
  // gives 300 segments in one unbroken line.
  const segments = vertices.slice(1).map((_, a) => {
    const [ax, ay, bx, by] = [20 * chance() - 6, -20 * chance(), 6 - 20 * chance(), -20 * chance()]
    return { a, b: a + 1, ax, ay, bx, by, style: 0 }
  })
  const curls = encodeNetwork({ vertices, segments, regions: [] })
  const line: Drawn = { type: 'VECTOR', w: 1000, h: 120, strokePaints: fill, strokeWeight: 12 }
  const node = createTestDocument([{ ...line, vectorData: { vectorNetworkBlob: 0 } }], [curls]).pages[0]
    .nodes[0]
  // Both passes test the same 100 points on the same node. An earlier hit test on it would make
  // the first pass fast too, and the comparison would fail.
  const [first, again] = [1, 2].map(() => {
    const start = performance.now()
    for (let x = 0; x < 1000; x += 10) hooks.isPointOnLayer(node, x, 35, 2)
    return performance.now() - start
  })
  // Comparing the passes with each other avoids a fixed time limit: if the first takes 30 ms, the
  // second must take less than 10 ms.
  expect(again! * 3).toBeLessThan(first!)
})

it('draws nothing for a damaged path, and continues with the rest of the page', () => {
  const torn = encodeNetwork({ vertices: [{ x: 0, y: 0, style: 0 }], segments: [], regions: [] }).slice(0, 13)
  const vector: Drawn = { type: 'VECTOR', fillPaints: fill, ...stroke, vectorData: { vectorNetworkBlob: 0 } }
  const engine = createTestEngine(kit, [vector, { x: 50, fillPaints: fill }], [torn])
  // Each of the two pixels covers 50 by 100 units. The left one shows just the page's grey, as the
  // damaged layer draws nothing; the right one is red from the box at x = 50, which comes after
  // it. With four bytes per pixel, the second begins at index 4.
  const shot = hooks.calls.renderRegionPixels?.(engine, { x: 0, y: 0, w: 100, h: 100, width: 2, height: 1 })
  expect([...(shot?.pixels ?? [])].slice(0, 2)).toEqual([245, 245])
  expect([...(shot?.pixels ?? [])].slice(4, 7)).toEqual([255, 0, 0])
})

it('adds the shape of boolean operations to copies of the document for other devices', () => {
  const operands: Drawn[] = [{ fillPaints: fill }, { x: 50, w: 100, fillPaints: fill }]
  const engine = createTestEngine(kit, [
    { type: 'BOOLEAN_OPERATION', booleanOperation: 'SUBTRACT', w: 150, children: operands },
  ])
  const { nodeChanges, blobs } = engine.encode({ derived: true })
  // The geometry refers to its path by an index into the blobs of the same encoding. Subtracting
  // 50 to 150 from 0 to 100 leaves 0 to 50.
  const [geometry] = nodeChanges!.find(({ type }) => type === 'BOOLEAN_OPERATION')!.fillGeometry!
  const path = decodePath(blobs![geometry!.commandsBlob!]!.bytes!)
  expect(pathBounds(path!)).toEqual({ x0: 0, y0: 0, x1: 50, y1: 100 })
  // Encoding again without `derived` also shows that the first call left no geometry behind in the
  // document.
  expect(engine.encode().nodeChanges!.some((node) => node.fillGeometry)).toBe(false)
})
