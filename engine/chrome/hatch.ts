import { multiply } from '../../src/shared/geometry/matrix.ts'
import type { Box, Matrix } from '../layer.ts'
import { hatchBox } from '../paint/memory-drawing.ts'
import type { CanvasPen } from './pen.ts'

/** Horizontal distance between neighbouring diagonal lines, in CSS pixels. */
const LINE_DISTANCE = 5

/** A box in local coordinates, and the matrix that converts them to page coordinates. */
export interface HatchedBox {
  box: Box
  matrix: Matrix
}

/**
 * Fills boxes with diagonal lines. If the CPU renders the canvas, unrotated boxes are filled by writing their pixels
 * directly, which is faster.
 */
export function fillWithDiagonalLines(pen: CanvasPen, boxes: readonly HatchedBox[], color: string) {
  const { kit, canvas, ratio, room } = pen
  const { x, y, zoom } = pen.instance.camera
  const screen = { m00: zoom, m01: 0, m02: x, m10: 0, m11: zoom, m12: y }
  const lines: number[] = []
  const ink = pen.resolveColor(color)
  for (const { box, matrix } of boxes) {
    const toScreen = multiply(screen, matrix)
    const { m00, m01, m02, m10, m11, m12 } = toScreen
    if (!room || m00 !== zoom || m11 !== zoom || m01 || m10)
      addLines(lines, box, toScreen, LINE_DISTANCE / zoom)
    else {
      const left = (box.x * zoom + m02) * ratio
      const top = (box.y * zoom + m12) * ratio
      const [right, bottom] = [left + box.width * zoom * ratio, top + box.height * zoom * ratio]
      const start = (m02 + m12) * ratio
      // draw lines as wide as CanvasKit does: it measures a width of up to one device pixel horizontally, and a larger
      // one at right angles to the line
      const half = ratio > 1 ? ratio * Math.SQRT1_2 : 0.5
      hatchBox(room, { left, top, right, bottom }, start, LINE_DISTANCE * ratio, half, ink)
    }
  }
  const path = lines.length > 0 && kit.Path.MakeFromCmds(lines)
  if (!path) return
  canvas.drawPath(path, pen.strokePaint(color))
  path.delete()

  function addLines(into: number[], box: Box, { m00, m01, m02, m10, m11, m12 }: Matrix, step: number) {
    const add = (verb: number, x: number, y: number) => {
      into.push(verb, m00 * x + m01 * y + m02, m10 * x + m11 * y + m12)
    }
    const [left, top, right, bottom] = [box.x, box.y, box.x + box.width, box.y + box.height]
    // draw the lines on which x + y is a multiple of the step, clipped to the box
    for (let sum = Math.ceil((left + top) / step) * step; sum < right + bottom; sum += step) {
      const [from, to] = [Math.max(left, sum - bottom), Math.min(right, sum - top)]
      add(kit.MOVE_VERB, from, sum - from)
      add(kit.LINE_VERB, to, sum - to)
    }
  }
}
