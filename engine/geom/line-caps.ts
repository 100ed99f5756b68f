import type { CanvasKit } from 'canvaskit-wasm'
import { joinPaths, PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'
import { strokeWidthsAt, type WidthPoint } from '../../src/shared/look/stroke-width-profile.ts'
import { appendContour, type Contour, contoursOf } from './contour.ts'
import { curvesBetweenLengths, measureContour, pointAtLength } from './path-length.ts'
import { type LineStyle, outlineOfStroke, unitePaths } from './path-operations.ts'
import { ellipsePath } from './shapes.ts'
import { outlineOfVariableWidthStroke } from './variable-width.ts'

interface CapPair {
  start: string
  end: string
}

/** Width of the shapes at the ends of lines, such as arrowheads and circles, as a multiple of the line's width. */
const CAP_WIDTH_RATIO = 4

/**
 * The furthest that a shape at the end of a line reaches, measured from the line's end to the tip of an arrow's arm. As
 * a multiple of the line's width.
 */
export const CAP_REACH = Math.hypot(CAP_WIDTH_RATIO, 0.5)

/**
 * Returns a line together with its ends. If both ends are the same plain cap, `path` stays a line, to be drawn in the
 * style `line`. Otherwise `path` is the area of the line and its end shapes, and `line` is null. As a single area, a
 * translucent line shows no overlaps with its ends.
 */
export function lineWithCaps(
  kit: CanvasKit,
  path: PathData,
  style: LineStyle,
  capsOf: (contour: number) => CapPair,
): { path: PathData; line: LineStyle | null } {
  const contours = contoursOf(path)
  const caps = contours.map((c, i) => (c.closed ? null : capsOf(i)))
  const kinds = new Set(caps.flatMap((c) => (c ? [c.start, c.end] : [])))
  const [only] = kinds
  if (kinds.size === 0) return { path, line: { ...style, cap: 'NONE' } }
  if (kinds.size === 1 && (only === 'NONE' || only === 'ROUND' || only === 'SQUARE')) {
    return { path, line: { ...style, cap: only } }
  }
  const lines = new PathBuilder()
  const ends: PathData[] = []
  contours.forEach((contour, i) => {
    const cap = caps[i]
    const r = measureContour(contour)
    if (!cap || r.length === 0) return appendContour(lines, contour)
    const from = Math.min(lineShorteningFor(cap.start, style.width), r.length / 2)
    const to = r.length - Math.min(lineShorteningFor(cap.end, style.width), r.length / 2)
    const first = pointAtLength(r, 0)
    const last = pointAtLength(r, r.length)
    ends.push(
      ...capShape(kit, cap.start, first.x, first.y, -first.dx, -first.dy, style),
      ...capShape(kit, cap.end, last.x, last.y, last.dx, last.dy, style),
    )
    const curves = curvesBetweenLengths(r, from, to)
    appendContour(lines, { curves, closed: false, x: curves[0].x0, y: curves[0].y0 })
  })
  const dashCap = style.cap === 'ROUND' || style.cap === 'SQUARE' ? style.cap : 'NONE'
  const body = outlineOfStroke(kit, lines.path(), { ...style, cap: style.dash ? dashCap : 'NONE' }, 4)
  return { path: unitePaths(kit, [body, ...ends]) ?? joinPaths([body, ...ends]), line: null }
}

/**
 * Returns the area of a line with varying width, including its ends. Round and square ends are as wide as the line is
 * there. Other end shapes depend on the line's nominal width.
 */
export function variableWidthLineWithCaps(
  kit: CanvasKit,
  contour: Contour,
  style: LineStyle,
  points: readonly WidthPoint[],
  caps: CapPair,
): PathData {
  const r = measureContour(contour)
  if (contour.closed || r.length === 0) return outlineOfVariableWidthStroke(contour, style, points)
  const capAt = (cap: string, position: 0 | 1) => {
    const { x, y, dx, dy } = pointAtLength(r, position * r.length)
    const out = position ? 1 : -1
    if (cap !== 'ROUND' && cap !== 'SQUARE') return capShape(kit, cap, x, y, dx * out, dy * out, style)
    const { ascent, descent } = strokeWidthsAt(points, position)
    const aside = ((ascent - descent) / 2) * style.width
    const width = (ascent + descent) * style.width
    return capShape(kit, cap, x + dy * aside, y - dx * aside, dx * out, dy * out, { ...style, width })
  }
  const left = [lineShorteningFor(caps.start, style.width), lineShorteningFor(caps.end, style.width)] as const
  const parts = [
    outlineOfVariableWidthStroke(contour, style, points, left),
    ...capAt(caps.start, 0),
    ...capAt(caps.end, 1),
  ]
  return parts.length === 1 ? parts[0] : (unitePaths(kit, parts) ?? joinPaths(parts))
}

/**
 * Returns by how much a line is shortened at an end, so that it doesn't stick out of the arrowhead or other shape drawn
 * there.
 */
function lineShorteningFor(cap: string, weight: number): number {
  if (cap === 'TRIANGLE') return weight * 2
  if (cap === 'ARROW') return weight / 2
  return cap === 'CIRCLE' || cap === 'DIAMOND' ? weight : 0
}

/** Returns the shape for the end of a line at (x, y) that points in the direction (dx, dy). */
function capShape(
  kit: CanvasKit,
  cap: string,
  x: number,
  y: number,
  dx: number,
  dy: number,
  style: LineStyle,
): PathData[] {
  const w = style.width
  const half = (CAP_WIDTH_RATIO / 2) * w
  const at = (along: number, across: number): [number, number] => [
    x + dx * along - dy * across,
    y + dy * along + dx * across,
  ]
  const shape = (...points: [number, number][]) => {
    const pen = new PathBuilder()
    points.forEach((p, i) => {
      if (i) pen.lineTo(...at(...p))
      else pen.moveTo(...at(...p))
    })
    return pen
  }
  const circle = (r: number) =>
    new PathBuilder()
      .addPath(ellipsePath(r * 2, r * 2), { m00: 1, m01: 0, m02: x - r, m10: 0, m11: 1, m12: y - r })
      .path()
  switch (cap) {
    case 'ROUND':
      return [circle(w / 2)]
    case 'SQUARE':
      return [
        shape([-0.01 * w, -w / 2], [w / 2, -w / 2], [w / 2, w / 2], [-0.01 * w, w / 2])
          .close()
          .path(),
      ]
    case 'ARROW': {
      const arm = (CAP_WIDTH_RATIO * w) / Math.SQRT2
      const arms = shape([-arm, -arm], [0, 0], [-arm, arm]).path()
      return [outlineOfStroke(kit, arms, { width: w, join: style.join, miterLimit: 4 }, 4)]
    }
    case 'TRIANGLE':
      return [
        shape([-half * Math.sqrt(3), -half], [0, 0], [-half * Math.sqrt(3), half])
          .close()
          .path(),
      ]
    case 'CIRCLE':
      return [circle(half)]
    case 'DIAMOND':
      return [shape([-half, 0], [0, -half], [half, 0], [0, half]).close().path()]
    case 'BAR':
      return [
        shape([-w / 2, -half], [w / 2, -half], [w / 2, half], [-w / 2, half])
          .close()
          .path(),
      ]
    default:
      return []
  }
}
