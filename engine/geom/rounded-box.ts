import { PathBuilder, type PathData, QUARTER_CIRCLE_HANDLE } from '../../src/shared/look/path-data.ts'
import type { Corners } from './shapes.ts'

/** A distance for each side of a box, clockwise from the top. */
export type Sides = readonly [top: number, right: number, bottom: number, left: number]

/**
 * A box whose corners can be elliptical, which happens when the sides of a rounded box are moved by different
 * distances.
 */
export interface RoundBox {
  x0: number
  y0: number
  x1: number
  y1: number
  /** The horizontal and the vertical radius of each corner, clockwise from the top left. */
  radii: number[]
}

/** Returns an ellipse whose outline is moved inwards by the distance `inset`, as a box with round corners. */
export function insetEllipse(w: number, h: number, inset: number): RoundBox {
  const [rx, ry] = [Math.max(0, w / 2 - inset), Math.max(0, h / 2 - inset)]
  return {
    x0: w / 2 - rx,
    y0: h / 2 - ry,
    x1: w / 2 + rx,
    y1: h / 2 + ry,
    radii: [rx, ry, rx, ry, rx, ry, rx, ry],
  }
}

/**
 * Returns a rounded box whose sides are moved inwards, or outwards for distances below 0. Square corners stay square.
 */
export function insetRoundedBox(w: number, h: number, corners: Corners, insets: Sides): RoundBox {
  const [top, right, bottom, left] = insets
  // If the borders are thicker than the box, its sides meet in the middle. Otherwise the box would be turned inside
  // out.
  const x0 = Math.min(left, Math.max(w / 2, left - Math.max(0, left + right - w)))
  const y0 = Math.min(top, Math.max(h / 2, top - Math.max(0, top + bottom - h)))
  const x1 = Math.max(x0, w - right)
  const y1 = Math.max(y0, h - bottom)
  // A corner becomes square if one of its sides is moved by more than the radius.
  const shrink = (r: number, dx: number, dy: number) => (r > Math.max(0, dx, dy) ? [r - dx, r - dy] : [0, 0])
  const [tl, tr, br, bl] = corners
  const radii = [
    shrink(tl, left, top),
    shrink(tr, right, top),
    shrink(br, right, bottom),
    shrink(bl, left, bottom),
  ]
  return { x0, y0, x1, y1, radii: radii.flat() }
}

/** Converts a box into CanvasKit's format: the four sides, then both radii of each corner. */
export const nativeRoundedBox = (b: RoundBox): Float32Array =>
  Float32Array.of(b.x0, b.y0, b.x1, b.y1, ...b.radii)

export function roundBoxPath(b: RoundBox, pen = new PathBuilder()): PathBuilder {
  const places = [
    [b.x0, b.y0, 0, 1, 1, 0],
    [b.x1, b.y0, -1, 0, 0, 1],
    [b.x1, b.y1, 0, -1, -1, 0],
    [b.x0, b.y1, 1, 0, 0, -1],
  ] as const
  places.forEach(([x, y, ax, ay, bx, by], i) => {
    const rx = b.radii[i * 2]
    const ry = b.radii[i * 2 + 1]
    // the corner's radii along the previous side and along the next one
    const from = ax !== 0 ? rx : ry
    const to = bx !== 0 ? rx : ry
    const sx = x + ax * from
    const sy = y + ay * from
    if (i === 0) pen.moveTo(sx, sy)
    else pen.lineTo(sx, sy)
    if (rx <= 0 || ry <= 0) return
    const ex = x + bx * to
    const ey = y + by * to
    pen.cubicTo(
      sx + (x - sx) * QUARTER_CIRCLE_HANDLE,
      sy + (y - sy) * QUARTER_CIRCLE_HANDLE,
      ex + (x - ex) * QUARTER_CIRCLE_HANDLE,
      ey + (y - ey) * QUARTER_CIRCLE_HANDLE,
      ex,
      ey,
    )
  })
  return pen.close()
}

export function ringPath(outer: RoundBox, inner: RoundBox): PathData {
  const pen = roundBoxPath(outer)
  if (inner.x1 > inner.x0 && inner.y1 > inner.y0) roundBoxPath(inner, pen)
  return pen.path(true)
}
