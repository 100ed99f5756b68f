import type { Box } from './matrix.ts'

/**
 * A line on the canvas that shows the distance between two boxes, in page coordinates. A `guide` has no value: it only
 * extends a box's edge to where the distance is measured.
 */
export interface DistanceLine {
  x1: number
  y1: number
  x2: number
  y2: number
  value: number
  guide?: true
}

/** A box along one axis: from `a` to `b` on that axis, and from `c` to `d` on the other. */
interface Span {
  a: number
  b: number
  c: number
  d: number
}

const holds = (outer: Span, inner: Span) =>
  inner.a >= outer.a && inner.b <= outer.b && inner.c >= outer.c && inner.d <= outer.d

/** Returns the lines that show the distances between the selection and the layer under the pointer. */
export function distanceLines(selection: Box, hovered: Box): DistanceLine[] {
  const s = {
    a: selection.x,
    b: selection.x + selection.width,
    c: selection.y,
    d: selection.y + selection.height,
  }
  const h = { a: hovered.x, b: hovered.x + hovered.width, c: hovered.y, d: hovered.y + hovered.height }
  if (s.a === h.a && s.b === h.b && s.c === h.c && s.d === h.d) return []
  const lines: DistanceLine[] = []
  const add = (upright: boolean, from: number, to: number, at: number, guide?: true) => {
    const [low, high] = guide ? [from, to] : [Math.min(from, to), Math.max(from, to)]
    const ends = upright ? { x1: at, y1: low, x2: at, y2: high } : { x1: low, y1: at, x2: high, y2: at }
    lines.push(guide ? { ...ends, value: 0, guide } : { ...ends, value: high - low })
  }

  const inner = holds(h, s) ? s : holds(s, h) ? h : null
  if (inner) {
    const outer = inner === s ? h : s
    const x = (inner.a + inner.b) / 2
    const y = (inner.c + inner.d) / 2
    if (inner.c > outer.c) add(true, outer.c, inner.c, x)
    if (outer.d > inner.d) add(true, inner.d, outer.d, x)
    if (inner.a > outer.a) add(false, outer.a, inner.a, y)
    if (outer.b > inner.b) add(false, inner.b, outer.b, y)
    return lines
  }

  const across = (upright: boolean, from: Span, to: Span): boolean => {
    const after = to.a >= from.b
    if (!after && to.b > from.a) return false
    const low = Math.max(from.c, to.c)
    const high = Math.min(from.d, to.d)
    const beside = low <= high
    const at = beside ? (low + high) / 2 : (from.c + from.d) / 2
    const near = after ? to.a : to.b
    add(upright, after ? from.b : from.a, near, at)
    if (!beside) add(!upright, at, at < to.c ? to.c : to.d, near, true)
    return true
  }
  const turned = ({ a, b, c, d }: Span): Span => ({ a: c, b: d, c: a, d: b })
  const apartX = across(false, s, h)
  const apartY = across(true, turned(s), turned(h))
  if (apartX || apartY) return lines

  const x = (Math.max(s.a, h.a) + Math.min(s.b, h.b)) / 2
  const y = (Math.max(s.c, h.c) + Math.min(s.d, h.d)) / 2
  if (s.c !== h.c) add(true, s.c, h.c, x)
  if (s.d !== h.d) add(true, s.d, h.d, x)
  if (s.a !== h.a) add(false, s.a, h.a, y)
  if (s.b !== h.b) add(false, s.b, h.b, y)
  return lines
}
