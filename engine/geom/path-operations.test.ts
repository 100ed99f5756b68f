/*
 * Checks joining, cutting, stroking, dashing and measuring of paths against results that follow
 * from plain geometry. Shapes come from a builder or the shape helpers, go through one or two
 * operations, and are then judged by the areas and number of their contours or by single points
 * inside and outside. Tests that draw or combine areas first await a kit and pass it to each
 * operation, while those for dashes, curve lengths and winding work without one. No result is
 * carried from one test to another.
 */
import { expect, it } from 'vitest'
import { formatSvgPath, PathBuilder, type PathData, transformPath } from '../../src/shared/look/path-data.ts'
import { random } from '../fixture.ts'
import { startPaintingInNode } from '../look/fixture.ts'
import { contoursOf, curveLength, pointOnCurve, signedArea, windsOnce } from './contour.ts'
import { dashedPath } from './path-length.ts'
import {
  combinePaths,
  createInsideTest,
  isInsidePath,
  outlineOfStroke,
  toNativePathForStroking,
  unitePaths,
} from './path-operations.ts'
import { boxPath, ellipsePath } from './shapes.ts'
import { strokeCoversPoints } from './stroke-coverage.ts'

const at = (path: PathData, x: number, y: number) =>
  transformPath(path, { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })

// The lake leaves out columns 10 to 14 and rows 4 to 19, which is 5 × 16 = 80 of the 900 cells.
// Each other cell adds a box and a circle within it, whose curved edges must vanish in the union.
it('joins hundreds of neighbouring areas, and keeps the hole between them', async () => {
  const kit = await startPaintingInNode()
  const places = Array.from({ length: 30 * 30 }, (_, i) => [i % 30, Math.floor(i / 30)])
  const isLake = (x: number, y: number) => x > 9 && x < 15 && y > 3 && y < 20
  const regions = places.flatMap(([x, y]) =>
    isLake(x, y)
      ? []
      : [at(boxPath(10, 10, [0, 0, 0, 0]), x * 10, y * 10), at(ellipsePath(9, 9), x * 10, y * 10)],
  )
  const contours = contoursOf(unitePaths(kit, regions)!)
  // One outer edge of 300 × 300 and one hole of 80 × 100 may remain, so a leftover seam or circle
  // would show as a further number. The areas are taken without sign, as a hole may run the other
  // way. Without a comparator, sort compares as text, which puts 8000 before 90000 here too.
  expect(contours.map((contour) => Math.round(Math.abs(signedArea(contour)))).sort()).toEqual([8000, 90_000])
})

it('a thin line inside the edge of a curved shape does not cover its middle', async () => {
  const kit = await startPaintingInNode()
  for (const size of [83.5, 98.5, 164.5]) {
    const [w, h] = [size, size / 2]
    const shape = new PathBuilder()
      .moveTo(0, 0)
      .cubicTo(w * 0.3, h * 0.2, w * 0.6, -h * 0.2, w, 0)
      .cubicTo(w, h * 0.3, w, h * 0.6, w, h)
      .cubicTo(w * 0.6, h * 1.2, w * 0.3, h * 0.8, 0, h)
      .cubicTo(0, h * 0.6, 0, h * 0.3, 0, 0)
      .close()
      .path()
    // The line reaches 1 to either side of the edge, so cutting it with the shape leaves a rim
    // about 1 wide. The left side is straight at x = 0, so x = 0.5 lies in that rim.
    const band = outlineOfStroke(kit, shape, { width: 2 }, 4)
    const inside = combinePaths(kit, band, shape, 'INTERSECT')!
    expect([isInsidePath(inside, w / 2, h / 2), isInsidePath(inside, 0.5, h / 2)]).toEqual([false, true])
  }
})

it('a wide line with narrow bends has no tiny pieces, which CanvasKit would take hours to join', async () => {
  const kit = await startPaintingInNode()
  const bend = new PathBuilder().moveTo(8500, 5600).cubicTo(3500, 2400, 9800, 7200, 2200, 800).path()
  const area = outlineOfStroke(kit, bend, { width: 2100 }, 4)
  expect(area.verbs.length).toBeLessThan(200)
  // Halfway along, the curve passes (6325, 4400), about 917 from this point, which is less than
  // half the width, 1050. The point must therefore be covered, however few pieces the outline has.
  expect(isInsidePath(area, 5500, 4000)).toBe(true)
})

it('a line with hundreds of curls narrower than its width has a clean outline and no holes', async () => {
  const kit = await startPaintingInNode()
  const chance = random(1)
  const places = Array.from({ length: 500 }, (_, i) => {
    const [angle, away] = [(i / 250) * Math.PI, 200 + 6 * chance()]
    return [250 + away * Math.cos(angle), 250 + away * Math.sin(angle)] as const
  })
  // The line starts at the last place because the first curve, with i = 0, takes its start from
  // places.at(-1). The ring is thus complete before it is closed.
  const pen = new PathBuilder().moveTo(...places.at(-1)!)
  for (const [i, [x, y]] of places.entries()) {
    const [fromX, fromY] = places.at(i - 1)!
    // The second handle lies on the end point, so the curve has no direction of its own there and
    // must take it from the first handle.
    pen.cubicTo(fromX + 3 * chance(), fromY + 3 * chance(), x, y, x, y)
  }
  const line = pen.close().path()
  const area = outlineOfStroke(kit, line, { width: 2, join: 'ROUND' }, 16)
  const contours = contoursOf(area)
  // A ring without holes has just its outer and its inner edge.
  expect(contours.length).toBe(2)
  expect(area.verbs.length).toBeLessThan(4000)
  const edge = contoursOf(line).flatMap(({ curves }) =>
    curves.flatMap((c) => [0, 0.2, 0.4, 0.6, 0.8, 1].map((t) => pointOnCurve(c, t))),
  )
  const isInside = createInsideTest(area)
  for (let y = 40.5; y < 460; y += 5)
    for (let x = 40.5; x < 460; x += 5) {
      const away = Math.min(...edge.map(([ex, ey]) => Math.hypot(ex - x, ey - y)))
      // The line reaches 1 from its middle. Distances are measured to samples of the curves only,
      // so points within 0.2 of the edge are passed over. Comparing x and y too makes a failure
      // name the point.
      if (Math.abs(away - 1) > 0.2) expect([x, y, isInside(x, y)]).toEqual([x, y, away < 1])
    }
})

it('finds the same points inside a line as CanvasKit', async () => {
  const kit = await startPaintingInNode()
  const loops = new PathBuilder()
    .moveTo(5, 20)
    .cubicTo(90, -60, -50, 90, 60, 40)
    .lineTo(30, 5)
    .cubicTo(0, 90, 90, 90, 30, 30)
  // The open loops must come first, as the same builder is closed for the second round.
  for (const [i, join] of [kit.StrokeJoin.Round, kit.StrokeJoin.Miter].entries()) {
    const line = toNativePathForStroking(kit, (i ? loops.close() : loops).path())
    const stroked = line.makeStroked({ width: 9, cap: kit.StrokeCap.Round, join, precision: 4 })!
    // The odd fractions keep the points off the whole coordinates at which the curves start and
    // end.
    const points = Array.from(
      { length: 80 * 80 },
      (_, at) => [(at % 80) + 0.31, Math.floor(at / 80) + 0.17] as const,
    )
    const [covered, free] = [true, false].map((is) =>
      points.filter(([x, y]) => stroked.contains(x, y) === is),
    )
    expect(covered!.length).toBeGreaterThan(500)
    expect(strokeCoversPoints(kit, stroked.toCmds(), covered!)).toBe(true)
    // Free points are asked one at a time: together, a single uncovered one would make the answer
    // false and hide others wrongly taken as covered.
    expect(free!.filter((point) => strokeCoversPoints(kit, stroked.toCmds(), [point]))).toEqual([])
    // Native paths lie outside the reach of garbage collection, so both are deleted by hand in
    // each round.
    stroked.delete()
    line.delete()
  }
})

it('a shape that crosses itself keeps the area where it overlaps another one', async () => {
  const kit = await startPaintingInNode()
  const bow = new PathBuilder().moveTo(0, 0).lineTo(40, 40).lineTo(40, 0).lineTo(0, 40).close().path()
  const box = boxPath(30, 10, [0, 0, 0, 0])
  const joined = unitePaths(kit, [bow, at(box, 5, 15)])!
  // The two wings of the bow run opposite ways, so adding up windings would cancel one of them
  // where the box covers it. The spots at x = 7, 19 and 33 lie in both shapes, those at 2 and 38
  // in the bow alone, and the last above the crossing in neither.
  const spots = [
    [2, 20],
    [7, 20],
    [19, 20],
    [33, 20],
    [38, 20],
    [20, 5],
  ] as const
  expect(spots.map(([x, y]) => isInsidePath(joined, x, y))).toEqual([true, true, true, true, true, false])
})

it('an outline with thousands of points keeps its shape when it is joined or cut', async () => {
  const kit = await startPaintingInNode()
  const pen = new PathBuilder().moveTo(200, 100)
  for (let i = 1; i < 6000; i++) {
    const [angle, radius] = [(i / 3000) * Math.PI, 100 + 0.01 * (i % 2)]
    pen.lineTo(100 + radius * Math.cos(angle), 100 + radius * Math.sin(angle))
  }
  const coast = pen.close().path()
  const [lake, sea] = [20, 300].map((r) => at(ellipsePath(2 * r, 2 * r), 100 - r, 100 - r))
  const areas = [
    combinePaths(kit, coast, lake!, 'INTERSECT'),
    combinePaths(kit, coast, lake!, 'SUBTRACT'),
    combinePaths(kit, sea!, coast, 'SUBTRACT'),
    unitePaths(kit, [coast, sea!]),
  ].map((area) => contoursOf(area!).map((contour) => Math.abs(signedArea(contour)) / Math.PI))
  // Divided by π, an area is the radius squared: 400 for the lake, 10,000 for the coast, 90,000
  // for the sea. Rounding to hundreds absorbs the coast's zigzag of 0.01.
  const sorted = areas.map((each) => each.map((area) => Math.round(area / 100) * 100).sort((a, b) => a - b))
  expect(sorted).toEqual([[400], [400, 10_000], [10_000, 90_000], [90_000]])
})

it('a dash at the end of a closed line continues around the first corner', () => {
  const corners = (closed: boolean, dash: number[]) => {
    const pen = new PathBuilder().moveTo(0, 0).lineTo(10, 0).lineTo(10, 10).lineTo(0, 10)
    const path = dashedPath((closed ? pen.close() : pen.lineTo(0, 0)).path(), dash)
    return formatSvgPath(path).match(/M[^M]+/g)
  }
  // The way round is 40 long and the pattern 6, so the seventh dash runs from 36 to 40, exactly up
  // to the start. Joined with the first, it goes from (0, 4) through the corner to (4, 0) and
  // comes last in the list.
  expect(corners(true, [4, 2])?.at(-1)).toBe('M0 4L0 0L4 0')
  expect(corners(false, [4, 2])?.[0]).toBe('M0 0L4 0')
  // after a gap at the end, the first and the last dash stay separate
  expect(corners(true, [4, 4])?.at(-1)).toBe('M0 8L0 4')
})

it('measures the exact length of a curve that bends back, so that dashes are where the canvas draws them', () => {
  const [{ curves }] = contoursOf(
    new PathBuilder().moveTo(0, 0).cubicTo(-90, 270, 400, -1120, 350, -800).path(),
  ) as [ReturnType<typeof contoursOf>[number]]
  const places = Array.from({ length: 2001 }, (_, i) => pointOnCurve(curves[0]!, i / 2000))
  // Adds up the straight steps to the given place; since slice drops the first place, places[i] is
  // the one before.
  const way = (to: number) =>
    places
      .slice(1, to + 1)
      .reduce((sum, [x, y], i) => sum + Math.hypot(x - places[i]![0], y - places[i]![1]), 0)
  for (const to of [300, 1000, 2000])
    expect(Math.abs(curveLength(curves[0]!, to / 2000) - way(to))).toBeLessThan(0.1)
})

/**
 * A row of points from x = 10 to 50,009 at one height, from which the jetty returns in a single
 * edge, so that it encloses nothing.
 */
const many = Array.from({ length: 50_000 }, (_, i) => `${i + 10},5`).join(' ')
// shapes that cross themselves are slow to join, so the many coastlines that only contain lines there and back must be
// recognised as simple
it.each([
  ['a coast with a rock that is a mere line', true, '0,0 9,0 9,5 14,5 9,5 9,9 0,9'],
  ['a jetty of many short lines', true, `0,0 9,0 9,5 ${many} 9,5 9,9 0,9`],
  ['an eight', false, '0,0 9,9 9,0 0,9'],
  ['an eight with a line that goes there and back', false, '0,0 9,9 14,9 9,9 9,0 0,9'],
  ['a deep bay', true, '0,0 9,0 9,9 6,2 5,9 4,2 0,9'],
  ['a shape with a loop either way', false, '6,5 0,1 8,5 7,10 5,5 10,7'],
])('%s goes around its inside once: %s', (_, isOnce, text) => {
  const points = text.split(' ').map((point) => point.split(',').map(Number) as [number, number])
  // The answer must not depend on the direction in which the contour runs, so each shape is also
  // tried backwards.
  for (const [first, ...others] of [points, points.toReversed()]) {
    const pen = new PathBuilder().moveTo(...first!)
    for (const point of others) pen.lineTo(...point)
    expect(contoursOf(pen.close().path()).map(windsOnce)).toEqual([isOnce])
  }
})
