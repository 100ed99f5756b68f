/*
 * Checks the geometry of vector networks on small shapes whose areas, distances and counts can be
 * worked out by hand. Shape paths are turned into networks, then edited, split into faces or
 * converted back into paths, and the results are compared by signed area, bounds or number of
 * parts. Some edits change their argument and others return a new network, so the order of calls
 * matters within a test. The last cases cover outlines and curve fitting without a network.
 */
import { describe, expect, it } from 'vitest'
import { decodeNetwork, encodeNetwork, type VectorNetwork } from '../../src/shared/look/network.ts'
import {
  decodePath,
  encodePath,
  formatSvgPath,
  parseAbsoluteSvgPath,
  pathBounds,
} from '../../src/shared/look/path-data.ts'
import { combineNetworks, networkFromPath } from '../vector/network.ts'
import { contoursOf, pointOnCurve, signedArea, unitTangentAt } from './contour.ts'
import { fitCurves } from './fit-curves.ts'
import {
  nearestPointOnNetwork,
  removeSegments,
  removeVertexAndJoin,
  removeVerticesWithSegments,
  splitSegment,
} from './network-edits.ts'
import { findFaces, splitSegmentsAtCrossings } from './network-faces.ts'
import { regionPaths, unbranchedLines } from './network-lines.ts'
import { boxPath, ellipsePath, polygonOrStarPath, roundedPath } from './shapes.ts'

/**
 * Path points alternate between x and y, so even positions are shifted by `x` and odd ones by `y`.
 */
const square = (x: number, y: number, side: number): VectorNetwork =>
  networkFromPath({
    ...boxPath(side, side, [0, 0, 0, 0]),
    points: boxPath(side, side, [0, 0, 0, 0]).points.map((v, i) => v + (i % 2 ? y : x)),
  })
const sharp = { radiusOf: () => 0 }
/**
 * Areas are signed, so a loop that runs the other way lowers the sum.
 */
const areaOf = (net: VectorNetwork) =>
  regionPaths(net, sharp).reduce(
    (sum, r) => sum + contoursOf(r.path).reduce((s, c) => s + signedArea(c), 0),
    0,
  )

describe('stored paths', () => {
  it('keep every number, and are rejected if bytes are missing', () => {
    const net = square(0, 0, 90)
    const bytes = encodeNetwork(net)
    expect(bytes.length).toBe(200)
    expect(decodeNetwork(bytes)).toEqual(net)
    expect(decodeNetwork(bytes.slice(0, 199))).toBeNull()
    const path = ellipsePath(30, 20)
    expect(decodePath(encodePath(path))).toEqual(path)
    expect(decodePath(encodePath(path).slice(0, -1))).toBeNull()
    expect(formatSvgPath(parseAbsoluteSvgPath(formatSvgPath(path)) ?? path)).toBe(formatSvgPath(path))
  })

  it('draw their valid segments if others have invalid indexes', () => {
    const net = square(0, 0, 10)
    // This becomes segment 4, and its vertex 99 doesn't exist. The region below therefore can't
    // form a chain and adds no path, while the square still gives one area and one line.
    net.segments.push({ a: 99, b: 0, ax: 0, ay: 0, bx: 0, by: 0, style: 0 })
    net.regions.push({ evenOdd: false, style: 0, loops: [[4, 77]] })
    expect(regionPaths(net, sharp)).toHaveLength(1)
    expect(unbranchedLines(net)).toHaveLength(1)
  })
})

describe('strokes of a network', () => {
  it('continue as straight as possible where paths meet', () => {
    // a cross: two lines that share a vertex
    const at = (x: number, y: number) => ({ x, y, style: 0 })
    const line = (a: number, b: number) => ({ a, b, ax: 0, ay: 0, bx: 0, by: 0, style: 0 })
    // Segments 0 and 1 leave the centre in exactly opposite directions (straightness 1). The other
    // two are slightly bent (about 0.994), so they stay separate, which makes three lines.
    const net = {
      vertices: [at(0, 0), at(-9, 0), at(9, 0), at(0, -9), at(1, 9)],
      segments: [line(1, 0), line(0, 2), line(3, 0), line(4, 0)],
      regions: [],
    }
    const chains = unbranchedLines(net).map((c) => c.vertices)
    expect(chains).toContainEqual([1, 0, 2])
    expect(chains).toHaveLength(3)
  })
})

describe('edits', () => {
  it('keep the filled area when a point is added to a curve, and when it is removed', () => {
    const net = networkFromPath(ellipsePath(80, 60))
    const area = areaOf(net)
    // `splitSegment` changes `net` itself, so the area has to be measured before. Joining works on
    // a copy and fits a new curve, hence the tolerance of 1% below.
    const vertex = splitSegment(net, 1, 0.3)
    expect(areaOf(net)).toBeCloseTo(area, 0)
    expect(net.regions[0].loops[0]).toHaveLength(5)
    const healed = removeVertexAndJoin(net, vertex)
    expect(healed?.segments).toHaveLength(4)
    expect(Math.abs(areaOf(healed as VectorNetwork) / area - 1)).toBeLessThan(0.01)
  })

  it('drop only the regions that lose a segment', () => {
    const two = combineNetworks([{ net: square(0, 0, 10) }, { net: square(50, 0, 10) }])
    expect(removeSegments(two, new Set([1])).regions).toHaveLength(1)
    // `two` is still complete here, because `removeSegments` returned a new network. The second
    // square's segments 4 to 7 are renumbered to 0 to 3, also in its region.
    const left = removeVerticesWithSegments(two, new Set([0, 1, 2, 3]))
    expect([left.vertices.length, left.segments.length, left.regions[0].loops]).toEqual([
      4,
      4,
      [[0, 1, 2, 3]],
    ])
  })

  it('find the nearest point on a curve', () => {
    const net = networkFromPath(ellipsePath(100, 100))
    // The circle has its centre at (50, 50) and a radius of 50. The point is 60 away from the
    // centre, so 10 from the curve.
    const near = nearestPointOnNetwork(net, 50, 110)
    expect(near?.distance).toBeCloseTo(10, 1)
  })
})

describe('areas', () => {
  // Faces are found in the order in which the vertices are walked, so the areas are sorted before
  // they are compared.
  const areas = (net: VectorNetwork) =>
    findFaces(splitSegmentsAtCrossings(net))
      .map((f) => Math.round(f.area))
      .sort((a, b) => a - b)

  // The overlap is 50 × 50 = 2500, which leaves 7500 of each box. A hole isn't subtracted from a
  // face's area, so the outer box in the second row still counts 10000.
  it.each([
    ['two boxes that overlap', [square(0, 0, 100), square(50, 50, 100)], [2500, 7500, 7500]],
    ['a box in a box', [square(0, 0, 100), square(25, 25, 50)], [2500, 10000]],
    ['boxes side by side on one edge', [square(0, 0, 100), square(200, 0, 10)], [100, 10000]],
  ])('%s', (_name, nets, expected) => {
    expect(areas(combineNetworks(nets.map((net) => ({ net }))))).toEqual(expected)
  })

  it('are divided where curves cross', () => {
    const circle = networkFromPath(ellipsePath(100, 100))
    // The square covers the right half of the circle. The two halves add up to the whole circle,
    // and the rest of the square is about 40000 − 3927 = 36073.
    const [small, a, b] = areas(combineNetworks([{ net: circle }, { net: square(50, -10, 200) }]))
    expect(Math.abs(small + a - 50 * 50 * Math.PI)).toBeLessThan(6)
    expect(b).toBeGreaterThan(35_000)
  })

  it('have a hole where they contain another area', () => {
    const net = combineNetworks([{ net: square(0, 0, 100) }, { net: square(25, 25, 50) }])
    const outer = findFaces(net).find((f) => f.area > 9000)
    expect(outer?.loops).toHaveLength(2)
  })
})

describe('shapes', () => {
  it('stay within their boxes, with and without round corners', () => {
    expect(pathBounds(ellipsePath(80, 40))).toEqual({ x0: 0, y0: 0, x1: 80, y1: 40 })
    const triangle = pathBounds(polygonOrStarPath(100, 100, 3))
    // The lower corners lie half a radius below the centre: 50 + 25 = 75.
    expect(triangle?.y1).toBeCloseTo(75, 3)
    // A radius far larger than the box must not push the outline beyond it.
    const round = pathBounds(roundedPath(boxPath(100, 100, [0, 0, 0, 0]), 500))
    expect(round).toEqual({ x0: 0, y0: 0, x1: 100, y1: 100 })
  })

  it('keep a continuous direction in smoothed corners', () => {
    const curves = contoursOf(boxPath(200, 200, [40, 40, 40, 40], 0.6))[0].curves
    for (let i = 1; i < curves.length; i++) {
      const [ax, ay] = unitTangentAt(curves[i - 1], 1)
      const [bx, by] = unitTangentAt(curves[i], 0)
      // The cross product of two unit tangents is the sine of the angle between them, so it is
      // near 0 where the direction continues.
      expect(Math.abs(ax * by - ay * bx)).toBeLessThan(1e-3)
    }
  })
})

it('fits a drawn circle with few curves', () => {
  const points = Array.from({ length: 120 }, (_, i) => {
    // Dividing by 119 makes the last of the 120 points meet the first, which closes the circle.
    const a = (i / 119) * Math.PI * 2
    return [100 * Math.cos(a), 100 * Math.sin(a)] as const
  })
  const curves = fitCurves(points, 1)
  expect(curves.length).toBeLessThan(9)
  for (const c of curves) {
    for (const t of [0.25, 0.5, 0.75])
      expect(Math.abs(Math.hypot(...pointOnCurve(c, t)) - 100)).toBeLessThan(1.5)
  }
})

it('fits a curve that never runs backwards to the few points of a fast drag', () => {
  const points = [
    [0, 0],
    [50, 40],
    [100, 50],
    [150, 100],
  ] as const
  const along = fitCurves(points, 2).flatMap((c) =>
    [0, 0.2, 0.4, 0.6, 0.8, 1].map((t) => pointOnCurve(c, t)[0]),
  )
  // `toSorted` returns a copy, so this holds only if x never decreases along the curves. Equal
  // values where two curves meet are allowed.
  expect(along).toEqual(along.toSorted((a, b) => a - b))
})
