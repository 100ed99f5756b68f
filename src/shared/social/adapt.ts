import type { Matrix } from '../geometry/matrix.ts'
import type { Insets } from './catalogue.ts'

/** Lays a post out anew for a format of another size. */

/** So much of a post's width or height makes a layer one that covers it. */
export const COVER = 0.9
/** A layer whose middle is so close to the post's, as a share of that, stays there. */
const CENTERED = 0.05
/** In the post's units: a layer that ends so close to an edge touches it. */
const HAIR = 0.5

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
  at >= low - HAIR && at + size <= length - high + HAIR

const touchesStart = (at: number) => at <= HAIR
const touchesEnd = (at: number, size: number, length: number) => at + size >= length - HAIR

/** The layer keeps to the edge that it touches or is nearer to, or to the middle. */
function place(at: number, size: number, newSize: number, { from, to, old, now, scale }: Axis): number {
  // nobody sees what lies outside, nor does it come in
  if (at + size <= 0) return at * scale
  if (at >= from) return to + (at - from) * scale
  // photos and shapes end there on purpose, whatever the platform lays over them
  if (touchesStart(at)) return 0
  if (touchesEnd(at, size, from)) return to - newSize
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
  // another platform's post of the same size is the same picture
  if (from.w === to.w && from.h === to.h) return layers.map(({ id, x, y }) => ({ id, scale: 1, x, y }))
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
  const steps = layers.map(({ id, x, y, w, h }): AdaptStep => {
    const isWide = w >= COVER * from.w
    if (isWide && h >= COVER * from.h) return { id, scale: 1, x: x * sx, y: y * sy, w: w * sx, h: h * sy }
    const top = place(y, h, h * scale, down)
    if (isWide) return { id, scale, x: x * sx, y: top, w: w * sx, h: h * scale }
    const left = place(x, w, w * scale, across)
    // a column from edge to edge stays one
    if (touchesStart(y) && touchesEnd(y, h, from.h))
      return { id, scale, x: left, y: y * sy, w: w * scale, h: h * sy }
    return { id, scale, x: left, y: top }
  })
  const grounds = layers.map((_, at) => groundOf(layers, at, from))
  const stayOn = () => {
    for (const [at, ground] of grounds.entries())
      if (ground >= 0) {
        stayOnGround(layers, steps, [at, ground], across, ['x', 'w'])
        stayOnGround(layers, steps, [at, ground], down, ['y', 'h'])
      }
  }
  stayOn()
  keepApart(layers, steps, down)
  stayOn()
  return steps
}

/** The photo or shape that a layer lies on; none but the post's own ground: -1. */
const groundOf = (layers: readonly LayerBox[], at: number, from: Size): number =>
  layers.findLastIndex((ground, under) => {
    if (under >= at || (ground.w >= COVER * from.w && ground.h >= COVER * from.h)) return false
    const { x, y, w, h } = layers[at]!
    const [right, bottom] = [x + w - ground.x - ground.w, y + h - ground.y - ground.h]
    return x >= ground.x - HAIR && y >= ground.y - HAIR && right <= HAIR && bottom <= HAIR
  })

/** White words on a photo can't be read beside it: what would leave its ground keeps its place on that. */
function stayOnGround(
  layers: readonly LayerBox[],
  steps: readonly AdaptStep[],
  [at, under]: readonly [number, number],
  { from, to, old, now, scale }: Axis,
  [start, length]: readonly ['x', 'w'] | readonly ['y', 'h'],
): void {
  const [layer, ground, step, base] = [layers[at]!, layers[under]!, steps[at]!, steps[under]!]
  const size = step[length] ?? layer[length] * scale
  const room = base[length] ?? ground[length] * base.scale
  const [low, high] = [base[start], base[start] + room - size]
  if (high < low || (step[start] >= low - HAIR && step[start] <= high + HAIR)) return
  const middle = (layer[start] + layer[length] / 2 - ground[start]) / Math.max(1, ground[length])
  step[start] = Math.min(high, Math.max(low, low + middle * room - size / 2))
  if (!within(layer[start], layer[length], old, from)) return
  // clear of what the platform lays over it, as far as the ground reaches
  const safe = Math.min(to - now[1] - size, Math.max(now[0], step[start]))
  step[start] = Math.min(high, Math.max(low, safe))
}

/**
 * One layer keeps to the top, the next to the middle, another to the bottom: what stood below something else still does,
 * at least as far away. What touches an edge stays there.
 */
function keepApart(layers: readonly LayerBox[], steps: AdaptStep[], { from, to, now, scale }: Axis): void {
  const stands = layers
    .map((box, at) => ({ box, step: steps[at]!, height: steps[at]!.h ?? box.h * scale }))
    .filter(({ box }) => box.h < COVER * from)
    .sort((a, b) => a.box.y - b.box.y)
  type Standing = (typeof stands)[number]
  const isFixed = ({ box: { y, h } }: Standing) => touchesStart(y) || touchesEnd(y, h, from)
  const gap = ({ box: a }: Standing, { box: b }: Standing) =>
    a.x < b.x + b.w && b.x < a.x + a.w && a.y + a.h <= b.y + HAIR ? (b.y - a.y - a.h) * scale : null
  for (const [at, low] of stands.entries()) {
    const lowest = Math.max(low.step.y, to - now[1] - low.height)
    for (const high of stands.slice(0, at)) {
      const room = gap(high, low)
      if (room === null || isFixed(low)) continue
      const below = high.step.y + high.height + room
      low.step.y = Math.max(low.step.y, Math.min(below, lowest))
    }
  }
  // where that leaves too little room, what stands above goes up, into a safe band if need be
  for (const [at, high] of [...stands.entries()].reverse()) {
    const highest = Math.min(high.step.y, high.box.y * scale)
    for (const low of stands.slice(at + 1)) {
      const room = gap(high, low)
      if (room === null || isFixed(high)) continue
      const above = low.step.y - high.height - room
      high.step.y = Math.min(high.step.y, Math.max(above, highest))
    }
  }
}

/** The upright bounds of a layer in what it lies in. */
export function boxOf({ m00, m01, m02, m10, m11, m12 }: Matrix, w: number, h: number): Omit<LayerBox, 'id'> {
  const xs = [0, w * m00, h * m01, w * m00 + h * m01]
  const ys = [0, w * m10, h * m11, w * m10 + h * m11]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x: x + m02, y: y + m12, w: Math.max(...xs) - x, h: Math.max(...ys) - y }
}
