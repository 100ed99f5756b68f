import { KAPPA, type PathData, Pen } from '../../src/shared/look/path.ts'
import type { Corners } from './shapes.ts'

/** Distances from the top clockwise. */
export type Sides = readonly [top: number, right: number, bottom: number, left: number]

/** A box whose corners may be elliptic: what remains of a round box once its sides moved by unlike amounts. */
export interface RoundBox {
  x0: number
  y0: number
  x1: number
  y1: number
  /** From the top left clockwise, x and y in turn */
  radii: number[]
}

/** An ellipse moved inwards by some distance. */
export function movedOval(w: number, h: number, by: number): RoundBox {
  const [rx, ry] = [Math.max(0, w / 2 - by), Math.max(0, h / 2 - by)]
  return {
    x0: w / 2 - rx,
    y0: h / 2 - ry,
    x1: w / 2 + rx,
    y1: h / 2 + ry,
    radii: [rx, ry, rx, ry, rx, ry, rx, ry],
  }
}

/** The box with its sides moved inwards (outwards below 0). Square corners stay square. */
export function movedBox(w: number, h: number, corners: Corners, by: Sides): RoundBox {
  const [top, right, bottom, left] = by
  // A box thinner than its borders closes in its middle instead of turning inside out.
  const x0 = Math.min(left, Math.max(w / 2, left - Math.max(0, left + right - w)))
  const y0 = Math.min(top, Math.max(h / 2, top - Math.max(0, top + bottom - h)))
  const x1 = Math.max(x0, w - right)
  const y1 = Math.max(y0, h - bottom)
  // A corner that one of its sides has eaten up is square.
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

/** The drawing library's form: the box, then both radii of each corner. */
export const rrectOf = (b: RoundBox): Float32Array => Float32Array.of(b.x0, b.y0, b.x1, b.y1, ...b.radii)

export function roundBoxPath(b: RoundBox, pen = new Pen()): Pen {
  const places = [
    [b.x0, b.y0, 0, 1, 1, 0],
    [b.x1, b.y0, -1, 0, 0, 1],
    [b.x1, b.y1, 0, -1, -1, 0],
    [b.x0, b.y1, 1, 0, 0, -1],
  ] as const
  places.forEach(([x, y, ax, ay, bx, by], i) => {
    const rx = b.radii[i * 2]
    const ry = b.radii[i * 2 + 1]
    // Along the edge we come from, and along the next one.
    const from = ax !== 0 ? rx : ry
    const to = bx !== 0 ? rx : ry
    const sx = x + ax * from
    const sy = y + ay * from
    if (i === 0) pen.move(sx, sy)
    else pen.line(sx, sy)
    if (rx <= 0 || ry <= 0) return
    const ex = x + bx * to
    const ey = y + by * to
    pen.cubic(
      sx + (x - sx) * KAPPA,
      sy + (y - sy) * KAPPA,
      ex + (x - ex) * KAPPA,
      ey + (y - ey) * KAPPA,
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
