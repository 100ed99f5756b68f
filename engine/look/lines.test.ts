/*
 * Paints one layer at a time into an offscreen CanvasKit surface and checks its stroke by the
 * pixels that come out. `inkOf` does the painting for almost all tests and returns the painted
 * node, the covered points and a lookup of alpha values. Tests then compare these with areas
 * worked out by hand, with the hit test in `hooks`, with the painted bounds, or with the stroke as
 * a path. Pixels are in page coordinates, while hit tests, bounds and paths use the layer's own,
 * so many tests subtract the layer's position.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, test } from 'vitest'
import { encodeNetwork, type Segment } from '../../src/shared/look/network.ts'
import { contoursOf, pointOnCurve } from '../geom/contour.ts'
import { createInsideTest } from '../geom/path-operations.ts'
import { hooks } from '../hooks.ts'
import {
  createTestDocument,
  createTestPaintSettings,
  type Drawn,
  solidPaint,
  startPaintingInNode,
} from './fixture.ts'
import { outlineOf } from './outline.ts'
import { paintedBoundsOf } from './painted-bounds.ts'
import { strokeAreaOf } from './stroke.ts'

/**
 * Set only once `beforeAll` has run. The tables of `test.each` are evaluated earlier, so they must
 * not use it.
 */
let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const SIZE = 200

/** Paints a single layer on an empty page. Returns the centres of all pixels that it covers. */
function inkOf(layer: Drawn, blobs: Uint8Array[], scale = 1) {
  // A layer's `vectorNetworkBlob` is an index into `blobs`, so a drawing with index 0 needs its
  // network as the first item.
  const node = createTestDocument([layer], blobs).pages[0].nodes[0]
  const surface = kit.MakeSurface(SIZE * scale, SIZE * scale)!
  const canvas = surface.getCanvas()
  canvas.clear(kit.TRANSPARENT)
  canvas.scale(scale, scale)
  createTestPaintSettings(kit, scale).child(canvas, node)
  const pixels = canvas.readPixels(0, 0, surface.imageInfo())!
  surface.dispose()
  // Takes page units at any scale and reads the last of the pixel's four bytes. At scale 2, the
  // point (10.5, 3.5) is column 21 of row 7, so its alpha is at (7 * 400 + 21) * 4 + 3 = 11287.
  const alphaAt = (x: number, y: number) =>
    pixels[(Math.floor(y * scale) * SIZE * scale + Math.floor(x * scale)) * 4 + 3]
  // One sample is taken per square unit, so at scale 1 the number of points approximates the
  // painted area. The threshold of 200 drops pixels at the edge that are covered only in part.
  const points: [number, number][] = []
  for (let y = 0.5; y < SIZE; y++)
    for (let x = 0.5; x < SIZE; x++) if (alphaAt(x, y) > 200) points.push([x, y])
  return { node, points, alphaAt }
}

/**
 * Handles are offsets from their own end of the segment, so zeros mean that the segment is
 * straight.
 */
const STRAIGHT = { ax: 0, ay: 0, bx: 0, by: 0, style: 0 }
/**
 * Without regions the network has no area to fill, which leaves only the stroke to be measured.
 */
const networkOf = (points: [number, number][], segments: Omit<Segment, 'style'>[]) =>
  encodeNetwork({
    vertices: points.map(([x, y]) => ({ x, y, style: 0 })),
    segments: segments.map((each) => ({ ...each, style: 0 })),
    regions: [],
  })
/**
 * Only the right end has a handle. It lies at (120 - 40, 60 - 90) = (80, -30), so the curve leaves
 * the left end towards that point.
 */
const bow = networkOf(
  [
    [0, 60],
    [120, 60],
  ],
  [{ a: 0, b: 1, ax: 0, ay: 0, bx: -40, by: -90 }],
)
const level = networkOf(
  [
    [0, 0],
    [100, 0],
  ],
  [{ ...STRAIGHT, a: 0, b: 1 }],
)
const line: Drawn = {
  type: 'LINE',
  x: 50,
  y: 100,
  w: 100,
  h: 0,
  strokePaints: [solidPaint(0, 0, 0)],
  strokeWeight: 20,
}
/**
 * The size matches the networks `bow` and `roof`, which span 120 units across, so their
 * coordinates count as the layer's own. Tests have to add `vectorData` themselves.
 */
const curve: Drawn = { ...line, type: 'VECTOR', x: 40, y: 80, w: 120, h: 60, strokeAlign: 'CENTER' }

/**
 * Ascent and descent are multiples of the stroke weight, one for each side of the line. The stroke
 * is (0.5 + 1) * 10 = 15 wide at its start and (1 + 1) * 10 = 20 at its end.
 */
const wedge: Drawn = {
  ...curve,
  strokeWeight: 10,
  variableWidthPoints: [
    { position: 0, ascent: 0.5, descent: 1 },
    { position: 1, ascent: 1, descent: 1 },
  ],
}

// The expected areas are those of both ends together. A round end is half a disc, π / 8 times the
// width squared, and a square end is half a square. With widths of 15 and 20 that gives about 245
// and 312.5.
test.each([
  ['ROUND', (Math.PI / 8) * (15 ** 2 + 20 ** 2)],
  ['SQUARE', (15 ** 2 + 20 ** 2) / 2],
] as const)('a stroke of varying width has %s ends, as wide as the stroke is there', (strokeCap, area) => {
  const drawn = { ...wedge, vectorData: { vectorNetworkBlob: 0 } }
  const areaOf = (layer: Drawn) => inkOf(layer, [bow]).points.length
  // Subtracting the same stroke without caps leaves only the area of the two ends.
  const ends = areaOf({ ...drawn, strokeCap }) - areaOf(drawn)
  expect(Math.abs(ends - area)).toBeLessThan(area / 10)
})

/**
 * The two lines meet at a right angle, which keeps the area of the corner easy to work out.
 */
const roof = networkOf(
  [
    [0, 60],
    [60, 0],
    [120, 60],
  ],
  [
    { ...STRAIGHT, a: 0, b: 1 },
    { ...STRAIGHT, a: 1, b: 2 },
  ],
)

// These are the areas that a corner has beyond a bevelled one. The stroke reaches 20 to each side,
// so the bevel is a triangle of 200. A mitre fills the square of 400, which is 200 more, and a
// round corner fills a quarter disc of about 314, which is 114 more.
test.each([
  ['MITER', 20 ** 2 / 2],
  ['ROUND', (20 ** 2 * (Math.PI - 2)) / 4],
] as const)('a stroke of varying width has %s corners', (strokeJoin, area) => {
  const variableWidthPoints = [0, 1].map((position) => ({ position, ascent: 1, descent: 1 }))
  const drawn = { ...curve, variableWidthPoints, vectorData: { vectorNetworkBlob: 0 } }
  const areaOf = (layer: Drawn) => inkOf(layer, [roof]).points.length
  const corner = areaOf({ ...drawn, strokeJoin }) - areaOf({ ...drawn, strokeJoin: 'BEVEL' })
  expect(Math.abs(corner - area)).toBeLessThan(area / 10)
})

describe('a stroke is hit exactly where it is painted, and stays within its layer’s bounds', () => {
  test.each([
    ['an arrow', { ...line, strokeCap: 'ARROW' }],
    ['a round end', { ...line, strokeCap: 'CIRCLE' }],
    ['a bent arrow', { ...curve, strokeWeight: 10, strokeCap: 'TRIANGLE' }],
    [
      'a line of varying width',
      {
        ...curve,
        strokeWeight: 10,
        variableWidthPoints: [
          { position: 0, ascent: 0, descent: 0 },
          { position: 1, ascent: 2, descent: 2 },
        ],
      },
    ],
    ['a wedge with an arrow', { ...wedge, strokeCap: 'ARROW' }],
    [
      'a wavy ring',
      {
        ...line,
        type: 'ELLIPSE',
        y: 50,
        h: 100,
        strokeWeight: 4,
        dynamicStrokeSettings: { frequency: 8, wiggle: 12, smoothen: 0.5 },
      },
    ],
    ['a star’s tips', { ...line, type: 'STAR', y: 50, h: 100, strokeWeight: 10, strokeAlign: 'OUTSIDE' }],
  ] as [string, Drawn][])('%s', (_, layer) => {
    const drawn = { ...layer, ...(layer.type === 'VECTOR' && { vectorData: { vectorNetworkBlob: 0 } }) }
    const { node, points, alphaAt } = inkOf(drawn, [bow])
    const [left, top] = [layer.x!, layer.y!]
    // Without enough painted points, the checks below would pass on an empty picture.
    expect(points.length).toBeGreaterThan(400)
    const missed = points.filter(([x, y]) => !hooks.isPointOnLayer(node, x - left, y - top, 1))
    // the inner side of a tight bend may overlap itself, which leaves a few points out
    expect(missed.length).toBeLessThan(points.length / 200)
    // The box is relative to the layer, like the points given to the hit test, so `left` and `top`
    // are subtracted here too.
    const box = paintedBoundsOf(node)
    const isOutside = ([x, y]: [number, number]) =>
      x - left < box.x || y - top < box.y || x - left > box.x + box.width || y - top > box.y + box.height
    expect(points.filter(isOutside)).toEqual([])
    // Collects points that are hit although nothing is painted near them. Looking up to 4 units
    // around each point forgives small differences at the edge. The loops stay more than 4 units
    // inside the page, so that `alphaAt` never reads beyond the surface.
    const bare: [number, number][] = []
    for (let y = 4.5; y < SIZE - 4; y += 3) {
      for (let x = 4.5; x < SIZE - 4; x += 3) {
        const near = [-4, -2, 0, 2, 4].some((dx) =>
          [-4, -2, 0, 2, 4].some((dy) => alphaAt(x + dx, y + dy) > 0),
        )
        if (!near && hooks.isPointOnLayer(node, x - left, y - top, 1)) bare.push([x, y])
      }
    }
    // for a wavy line or one of varying width, the unpainted parts along its middle are hit too
    if (!layer.dynamicStrokeSettings && !layer.variableWidthPoints) expect(bare).toEqual([])
  })

  test('a dashed line is also hit in its gaps', () => {
    // Dashes of 10 and gaps of 20 repeat every 30 units, so x = 20 lies in the middle of the first
    // gap. The stroke reaches 5 to each side: y = 4 is a hit and y = 8 is not.
    const dashed: Drawn = { ...line, strokeWeight: 10, dashPattern: [10, 20] }
    for (const strokeCap of ['NONE', 'ARROW'] as const) {
      const node = createTestDocument([{ ...dashed, strokeCap }], [level]).pages[0].nodes[0]
      expect(hooks.isPointOnLayer(node, 20, 4, 1)).toBe(true)
      expect(hooks.isPointOnLayer(node, 20, 8, 1)).toBe(false)
    }
  })
})

test('the stroke has no gap where curves meet at a point without handles', () => {
  // coordinates from a real drawing; hardly any others show the fault
  const points: [number, number][] = [
    [19.394853591918945, 5.984300136566162],
    [14.327254295349121, 31.849300384521484],
    [0.10335396975278854, 30.005300521850586],
    [17.44895362854004, 0],
  ]
  // Each row holds both handles of one curve as absolute positions, which the network below needs
  // as offsets from the ends. The second handle of the second curve and the first of the third
  // coincide with the third point, so their offsets are zero there.
  const handles = [
    [21.514352798461914, 14.010200500488281, 23.535755157470703, 27.67840003967285],
    [1.0184545516967773, 37.877201080322266, 0.10335396975278854, 30.005300521850586],
    [0.10335396975278854, 30.005300521850586, -2.4182472229003906, 22.649700164794922],
  ]
  const network = networkOf(
    points,
    handles.map(([ax, ay, bx, by], i) => ({
      a: i,
      b: i + 1,
      ax: ax - points[i][0],
      ay: ay - points[i][1],
      bx: bx - points[i + 1][0],
      by: by - points[i + 1][1],
    })),
  )
  const { alphaAt } = inkOf(
    { ...curve, x: 10, y: 10, w: 21, h: 34, strokeWeight: 2, vectorData: { vectorNetworkBlob: 0 } },
    [network],
    10,
  )
  // The joint without handles, moved by the layer's position. At 10 pixels per unit, steps of 0.2
  // look at every other pixel around it, within the stroke's half width of 1.
  const [x, y] = [10 + points[2][0], 10 + points[2][1]]
  for (let across = -0.8; across <= 0.8; across += 0.2)
    for (let along = -0.6; along <= 0.6; along += 0.2) expect(alphaAt(x + across, y + along)).toBe(255)
})

test.each(['OUTSIDE', 'CENTER'] as const)(
  'text with a wide stroke %s has no spikes at its corners',
  (strokeAlign) => {
    const letters: Drawn = {
      type: 'TEXT',
      x: 30,
      y: 50,
      w: 160,
      h: 100,
      textData: { characters: 'AN' },
      fontSize: 80,
      fillPaints: [solidPaint(0, 0, 0)],
    }
    // The y of the highest covered pixel. A spike at the tip of a letter would raise it by more
    // than the stroke's reach.
    const topOf = (layer: Drawn) => Math.min(...inkOf(layer, []).points.map(([, y]) => y))
    const strokeWeight = 20
    const reach = strokeAlign === 'CENTER' ? strokeWeight / 2 : strokeWeight
    const stroked: Drawn = { ...letters, strokePaints: [solidPaint(0, 0, 0)], strokeWeight, strokeAlign }
    // The stroke is tried with and without a fill, but always measured against the plain filled
    // letters.
    for (const fillPaints of [letters.fillPaints, []])
      expect(Math.abs(topOf({ ...stroked, fillPaints }) - (topOf(letters) - reach))).toBeLessThan(2)
  },
)

test('no character extends beyond the layer’s painted bounds, even if its line is too low or it has its own size', () => {
  const text: Drawn = {
    type: 'TEXT',
    x: 20,
    y: 90,
    w: 160,
    h: 100,
    fontSize: 60,
    fillPaints: [solidPaint(0, 0, 0)],
  }
  // Both characters take style 1, so they are 60 high although the second layer below has a font
  // size of 8. Bounds based only on the layer's own size would be too small.
  const tall = {
    characters: 'Äg',
    characterStyleIDs: [1, 1],
    styleOverrideTable: [{ styleID: 1, fontSize: 60 }],
  }
  // A line and a box only 1 unit high make the characters stick out of the layer.
  const low = { lineHeight: { value: 1, units: 'PIXELS' as const }, h: 1 }
  for (const layer of [
    { ...text, ...low, textData: { characters: 'Äg' } },
    { ...text, ...low, fontSize: 8, textData: tall },
  ]) {
    const { node, points } = inkOf(layer, [])
    const box = paintedBoundsOf(node)
    expect(points.length).toBeGreaterThan(200)
    expect(points.filter(([, y]) => y < 90 + box.y || y > 90 + box.y + box.height)).toEqual([])
  }
})

test('a wavy line without handles at its ends has straight ends', () => {
  const { alphaAt } = inkOf(
    {
      ...curve,
      strokeWeight: 16,
      dynamicStrokeSettings: { frequency: 2, wiggle: 3, smoothen: 0.5 },
      vectorData: { vectorNetworkBlob: 0 },
    },
    [bow],
    2,
  )
  // the line starts in the direction of its only handle, and its end is cut off straight
  const [x, y] = [40, 140]
  // A unit vector from the start of the curve towards its handle, which is at (80, -30) while the
  // start is at (0, 60). Below, `(-dy, dx)` is the direction across the line. Samples stay within
  // 5 of the middle, well inside the half width of 8.
  const [dx, dy] = [80 / Math.hypot(80, 90), -90 / Math.hypot(80, 90)]
  for (let across = -5; across <= 5; across++)
    for (let along = 3; along <= 12; along++)
      expect(alphaAt(x + dx * along - dy * across, y + dy * along + dx * across)).toBe(255)
})

test.each([
  ['a dot', { type: 'ELLIPSE' }],
  ['a flat dot', { type: 'ELLIPSE', h: 14 }],
  ['a round box', { type: 'ROUNDED_RECTANGLE', cornerRadius: 8 }],
] as [string, Drawn][])('a stroke that is wider than %s leaves no hole in it', (_name, shape) => {
  // The stroke reaches 15 inwards, further than the middle of each shape, so it overlaps itself
  // there.
  const strokes: Drawn = { strokePaints: [solidPaint(0, 0, 0)], strokeWeight: 30, strokeAlign: 'CENTER' }
  const { alphaAt } = inkOf({ x: 90, y: 90, w: 20, h: 20, ...shape, ...strokes }, [])
  // The flat dot is 14 high, so its middle is at y = 97, and the other shapes have theirs at y =
  // 100. The stroke ends at x = 90 - 15 = 75, hence 76 is painted and 73 is not.
  expect([alphaAt(100, 97), alphaAt(100, 100), alphaAt(76, 97), alphaAt(73, 97)]).toEqual([255, 255, 255, 0])
})

// All three strokes reach 30 units outwards, the centred one with half of its 60. The distances in
// the test depend on that.
test.each([
  [{ strokeAlign: 'OUTSIDE', strokeWeight: 30 }],
  [{ strokeAlign: 'OUTSIDE', strokeWeight: 30, strokeJoin: 'BEVEL' }],
  [{ strokeAlign: 'CENTER', strokeWeight: 60, strokeJoin: 'ROUND' }],
] as [Drawn][])(
  'a wide stroke around a rounded star has no holes, on the canvas or as an outline: %j',
  (stroke) => {
    const star: Drawn = { type: 'STAR', starInnerScale: 0.2, cornerRadius: 9, x: 60, y: 70, w: 80, h: 60 }
    const { node, points } = inkOf({ ...star, strokePaints: [solidPaint(0, 0, 0)], ...stroke }, [])
    // Points along the star's edge, four per curve. The distance to the nearest one stands for the
    // distance to the edge, which is why the test leaves a margin of a few units.
    const edge = contoursOf(outlineOf(node).line).flatMap(({ curves }) =>
      curves.flatMap((c) => [0, 0.25, 0.5, 0.75].map((t) => pointOnCurve(c, t))),
    )
    const inked = new Set(points.map(String))
    const [isOutlined, isStar] = [
      createInsideTest(strokeAreaOf(node)),
      createInsideTest(outlineOf(node).fill),
    ]
    for (let y = 10.5; y < SIZE; y += 3)
      for (let x = 10.5; x < SIZE; x += 3) {
        const [lx, ly] = [x - 60, y - 70]
        const away = Math.min(...edge.map(([ex, ey]) => Math.hypot(ex - lx, ey - ly)))
        // points at the very edge of the star or the stroke may belong to either side
        if (away < 2 || (away > 27 && away < 33)) continue
        // A centred stroke also covers the inside of the star, while an outside stroke stops at
        // its edge.
        const isCovered = away < 30 && (stroke.strokeAlign === 'CENTER' || !isStar(lx, ly))
        // The coordinates are on both sides of the comparison so that a failure shows where it
        // happened.
        expect([x, y, inked.has(String([x, y])), isOutlined(lx, ly)]).toEqual([x, y, isCovered, isCovered])
      }
  },
)

test('the stroke around a small star has no hole when it is converted to an outline', () => {
  const star: Drawn = { type: 'STAR', count: 4, starInnerScale: 0.7, cornerRadius: 10, w: 40, h: 20 }
  const stroke: Drawn = { strokePaints: [solidPaint(0, 0, 0)], strokeWeight: 40, strokeAlign: 'CENTER' }
  const { node } = inkOf({ x: 80, y: 90, ...star, ...stroke }, [])
  // A hole would be a second contour.
  expect(contoursOf(strokeAreaOf(node)).length).toBe(1)
})

test('a stroke that is much wider than its flat ellipse has no thin gaps when zoomed in', () => {
  const dot: Drawn = { type: 'ELLIPSE', x: 85, y: 95, w: 30, h: 10, strokeAlign: 'CENTER' }
  const { alphaAt } = inkOf({ ...dot, strokePaints: [solidPaint(0, 0, 0)], strokeWeight: 60 }, [], 8)
  let faint = 0
  // Steps of 1/8 visit every device pixel at this scale. The stroke reaches 30 beyond the ellipse,
  // so the whole circle of radius 28 around its centre has to be painted.
  for (let y = 72; y < 128; y += 1 / 8)
    for (let x = 72; x < 128; x += 1 / 8)
      if (Math.hypot(x - 100, y - 100) < 28 && alphaAt(x, y) < 235) faint++
  // a few paler pixels are invisible
  expect(faint).toBeLessThan(12)
})

test('the parts of a wide stroke around a star have no thin gaps between them', () => {
  const star: Drawn = {
    type: 'STAR',
    count: 9,
    starInnerScale: 0.62,
    cornerRadius: 8,
    x: 30,
    y: 30,
    w: 140,
    h: 140,
  }
  const stroke: Drawn = { strokeAlign: 'OUTSIDE', strokeWeight: 17, strokePaints: [solidPaint(0, 0, 0)] }
  const { node, points, alphaAt } = inkOf({ ...star, ...stroke }, [])
  const isInked = createInsideTest(strokeAreaOf(node))
  // A point counts only if the stroke also covers its surroundings, 2 units each way. This leaves
  // out the smooth outer edges, where paler pixels are normal.
  const isDeep = (x: number, y: number) =>
    [-2, 0, 2].every((dx) => [-2, 0, 2].every((dy) => isInked(x - 30 + dx, y - 30 + dy)))
  const faint = points.filter(([x, y]) => alphaAt(x, y) < 255 && isDeep(x, y))
  // a few paler pixels are invisible
  expect(faint.length).toBeLessThan(12)
})
