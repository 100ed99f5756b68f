import type { CanvasKit } from 'canvaskit-wasm'
import type { Point } from './smooth-curve.ts'

/**
 * Whether the area that CanvasKit computed for a line contains all these points. `cmds` are the commands of the area's
 * outline, which never has cubic curves. Checking all points in one pass is many times faster than asking CanvasKit
 * about each.
 */
export function strokeCoversPoints(kit: CanvasKit, cmds: Float32Array, points: readonly Point[]): boolean {
  if (points.length === 0) return true
  const { MOVE_VERB, QUAD_VERB, CONIC_VERB, CLOSE_VERB } = kit
  const sorted = points.toSorted((a, b) => a[1] - b[1])
  const turns = new Int32Array(sorted.length)
  // Index of the first point that the current piece of the outline can affect. The points are sorted by y, so this
  // index is usually close to the index for the previous piece.
  let first = 0
  let [startX, startY, fromX, fromY] = [0, 0, 0, 0]
  for (let i = 0; i < cmds.length; ) {
    const verb = cmds[i]!
    const isBent = verb === QUAD_VERB || verb === CONIC_VERB
    const isClose = verb === CLOSE_VERB
    const at = isBent ? i + 3 : i + 1
    const toX = isClose ? startX : cmds[at]!
    const toY = isClose ? startY : cmds[at + 1]!
    if (verb === MOVE_VERB) {
      startX = toX
      startY = toY
    } else {
      const weight = verb === CONIC_VERB ? cmds[i + 5]! : isBent ? 1 : 0
      const handleX = isBent ? cmds[i + 1]! : fromX
      const handleY = isBent ? cmds[i + 2]! : fromY
      const top = Math.min(fromY, handleY, toY)
      const bottom = Math.max(fromY, handleY, toY)
      const right = Math.max(fromX, handleX, toX)
      while (first > 0 && sorted[first - 1]![1] >= top) first--
      while (first < sorted.length && sorted[first]![1] < top) first++
      for (let k = first; k < sorted.length && sorted[k]![1] < bottom; k++) {
        const x = sorted[k]![0]
        if (x >= right) continue
        const y = sorted[k]![1]
        turns[k] += windingAroundOrigin(
          fromX - x,
          fromY - y,
          (handleX - x) * weight,
          (handleY - y) * weight,
          toX - x,
          toY - y,
        )
      }
    }
    fromX = toX
    fromY = toY
    i = verb === CONIC_VERB ? i + 6 : isClose ? i + 1 : at + 2
  }
  return !turns.includes(0)
}

/**
 * Returns how often a curve crosses the x axis downwards to the right of the origin, minus how often it does so
 * upwards. (bx, by) is the curve's handle, multiplied by its weight.
 */
function windingAroundOrigin(ax: number, ay: number, bx: number, by: number, cx: number, cy: number): number {
  const down = ay > 0 ? -1 : 1
  if (ax > 0 && bx > 0 && cx > 0) return ay > 0 === cy > 0 ? 0 : down
  const square = by * by - ay * cy
  const root = Math.sqrt(Math.max(0, square))
  if (ay > 0 !== cy > 0) {
    const middle = by * down
    const passes =
      middle > 0
        ? isPointRightOfOrigin(ax, bx, cx, Math.abs(ay), root + middle)
        : isPointRightOfOrigin(ax, bx, cx, root - middle, Math.abs(cy))
    return passes ? down : 0
  }
  // both ends are on the same side of the x axis, so the curve crosses it twice or never
  if (square <= 0 || by > 0 === ay > 0) return 0
  const far = Math.abs(by) + root
  const first = isPointRightOfOrigin(ax, bx, cx, Math.abs(ay), far)
  return first === isPointRightOfOrigin(ax, bx, cx, far, Math.abs(cy)) ? 0 : first ? down : -down
}

/** Whether the point that divides a curve in the ratio `share` to `rest` is to the right of the origin. */
const isPointRightOfOrigin = (ax: number, bx: number, cx: number, share: number, rest: number) =>
  ax * rest * rest + 2 * bx * share * rest + cx * share * share > 0
