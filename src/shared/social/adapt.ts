import type { Matrix } from '../geometry/matrix.ts'
import type { Insets } from './catalogue.ts'

/** Lays a post out anew for a format of another size. */

/** So much of a post's width or height makes a layer one that covers it. */
export const COVER = 0.9
/** A layer whose middle is so close to the post's, as a share of that, stays there. */
const CENTERED = 0.05

export interface LayerBox {
  id: string
  x: number
  y: number
  w: number
  h: number
}
export interface AdaptStep {
  id: string
  scale: number
  x: number
  y: number
  /** Of layers that are stretched. */
  w?: number
  h?: number
}
interface Size {
  w: number
  h: number
}

/** How far from an edge a layer stands that stood `d` away, when the edge's safe band gets another depth. */
export function fromEdge(d: number, oldBand: number, newBand: number, s: number): number {
  if (d >= oldBand) return newBand + (d - oldBand) * s
  if (newBand >= oldBand) return newBand
  return oldBand > 0 ? (d / oldBand) * newBand : d * s
}

interface Axis {
  /** The post's length before and after. */
  from: number
  to: number
  /** Its safe bands at the start and at the end, before and after. */
  old: readonly [number, number]
  now: readonly [number, number]
  scale: number
}

const within = (at: number, size: number, [low, high]: readonly [number, number], length: number) =>
  at >= low - 0.5 && at + size <= length - high + 0.5

/** The layer keeps to the edge that is nearer to it, or to the middle. */
function place(at: number, size: number, newSize: number, { from, to, old, now, scale }: Axis): number {
  const end = from - at - size
  const off = at + size / 2 - from / 2
  const next =
    Math.abs(off) <= CENTERED * from
      ? (to - newSize) / 2 + off * scale
      : at <= end
        ? fromEdge(at, old[0], now[0], scale)
        : to - fromEdge(end, old[1], now[1], scale) - newSize
  // what was whole stays whole, and what could be read can be
  for (const [before, after] of [
    [old, now],
    [
      [0, 0],
      [0, 0],
    ],
  ] as const) {
    if (!within(at, size, before, from) || newSize > to - after[0] - after[1]) continue
    return Math.min(to - after[1] - newSize, Math.max(after[0], next))
  }
  return next
}

export function planAdapt(
  layers: readonly LayerBox[],
  from: Size,
  to: Size,
  safeFrom: Insets,
  safeTo: Insets,
): AdaptStep[] {
  const sx = to.w / Math.max(1, from.w)
  const sy = to.h / Math.max(1, from.h)
  const scale = Math.min(sx, sy)
  const across: Axis = {
    from: from.w,
    to: to.w,
    old: [safeFrom.left, safeFrom.right],
    now: [safeTo.left, safeTo.right],
    scale,
  }
  const down: Axis = {
    from: from.h,
    to: to.h,
    old: [safeFrom.top, safeFrom.bottom],
    now: [safeTo.top, safeTo.bottom],
    scale,
  }
  return layers.map(({ id, x, y, w, h }) => {
    const isWide = w >= COVER * from.w
    if (isWide && h >= COVER * from.h) return { id, scale: 1, x: x * sx, y: y * sy, w: w * sx, h: h * sy }
    const top = place(y, h, h * scale, down)
    if (isWide) return { id, scale, x: x * sx, y: top, w: w * sx, h: h * scale }
    return { id, scale, x: place(x, w, w * scale, across), y: top }
  })
}

/** The upright bounds of a layer in what it lies in. */
export function boxOf({ m00, m01, m02, m10, m11, m12 }: Matrix, w: number, h: number): Omit<LayerBox, 'id'> {
  const xs = [0, w * m00, h * m01, w * m00 + h * m01]
  const ys = [0, w * m10, h * m11, w * m10 + h * m11]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x: x + m02, y: y + m12, w: Math.max(...xs) - x, h: Math.max(...ys) - y }
}
