import { evaluateCubic, PathBuilder } from '../../src/shared/look/path-data.ts'
import { boundingBoxOnPage } from '../doc/layer-tree.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { fillPath } from '../look/draw-shapes.ts'
import type { CanvasPen } from './pen.ts'

/** Computes and draws the arrows that connect layers in a prototype. */

/** A Bézier curve in canvas pixels: start, two control points, end. */
export type Curve = readonly [from: Vector, bend: Vector, bendTo: Vector, to: Vector]

/** Maximum distance of a click from an arrow to select it, in CSS pixels. The lengths below are in CSS pixels too. */
const CLICK_DISTANCE = 4
const ARROW_HEAD_SIZE = 6
const MIN_BEND = 24
const MAX_BEND = 160
const SAMPLES = 24

export const screenBoxOf = (engine: EngineInstance, layer: Layer): Box => {
  const { x, y, width, height } = boundingBoxOnPage(layer)
  const { zoom } = engine.camera
  return { ...engine.toScreen(x, y), width: width * zoom, height: height * zoom }
}

export interface SideAnchor {
  at: Vector
  /** Direction that points away from the box. */
  out: Vector
}

export const sideAnchorsOf = ({ x, y, width, height }: Box): SideAnchor[] => [
  { at: { x: x + width, y: y + height / 2 }, out: { x: 1, y: 0 } },
  { at: { x, y: y + height / 2 }, out: { x: -1, y: 0 } },
  { at: { x: x + width / 2, y: y + height }, out: { x: 0, y: 1 } },
  { at: { x: x + width / 2, y }, out: { x: 0, y: -1 } },
]

export function curveBetweenSides(from: SideAnchor, to: SideAnchor): Curve {
  const distance = Math.hypot(to.at.x - from.at.x, to.at.y - from.at.y)
  const bend = Math.min(MAX_BEND, Math.max(MIN_BEND, distance / 2))
  const beside = ({ at, out }: SideAnchor) => ({ x: at.x + out.x * bend, y: at.y + out.y * bend })
  return [from.at, beside(from), beside(to), to.at]
}

/** Returns the curve that connects two boxes, between the sides that face each other. */
export function curveBetweenBoxes(a: Box, b: Box): Curve {
  const [right, left, bottom, top] = sideAnchorsOf(a) as [SideAnchor, SideAnchor, SideAnchor, SideAnchor]
  const [toRight, toLeft, toBottom, toTop] = sideAnchorsOf(b) as [
    SideAnchor,
    SideAnchor,
    SideAnchor,
    SideAnchor,
  ]
  if (toLeft.at.x >= right.at.x) return curveBetweenSides(right, toLeft)
  if (toRight.at.x <= left.at.x) return curveBetweenSides(left, toRight)
  if (toTop.at.y >= bottom.at.y) return curveBetweenSides(bottom, toTop)
  if (toBottom.at.y <= top.at.y) return curveBetweenSides(top, toBottom)
  return curveBetweenSides(right, toRight)
}

export const pointOn = ([a, b, c, d]: Curve, t: number): Vector => ({
  x: evaluateCubic(a.x, b.x, c.x, d.x, t),
  y: evaluateCubic(a.y, b.y, c.y, d.y, t),
})

export function isNearCurve(curve: Curve, { x, y }: Vector): boolean {
  let last = curve[0]
  for (let i = 1; i <= SAMPLES; i++) {
    const next = pointOn(curve, i / SAMPLES)
    const [dx, dy] = [next.x - last.x, next.y - last.y]
    const along = ((x - last.x) * dx + (y - last.y) * dy) / (dx * dx + dy * dy || 1)
    const t = Math.min(1, Math.max(0, along))
    if (Math.hypot(last.x + dx * t - x, last.y + dy * t - y) <= CLICK_DISTANCE) return true
    last = next
  }
  return false
}

/** Draws all curves of one colour with a single path. Creating one path per curve takes longer than drawing them. */
export function drawArrows(
  pen: CanvasPen,
  curves: readonly Curve[],
  color: string,
  strokeWidth = 2,
  isAntialiased = true,
) {
  if (!curves.length) return
  const lines = new PathBuilder()
  const heads = new PathBuilder()
  for (const [from, a, b, to] of curves) {
    lines.moveTo(from.x, from.y).cubicTo(a.x, a.y, b.x, b.y, to.x, to.y)
    const length = Math.hypot(b.x - to.x, b.y - to.y) || 1
    const back = {
      x: ((b.x - to.x) / length) * ARROW_HEAD_SIZE,
      y: ((b.y - to.y) / length) * ARROW_HEAD_SIZE,
    }
    heads
      .moveTo(to.x, to.y)
      .lineTo(to.x + back.x - back.y, to.y + back.y + back.x)
      .lineTo(to.x + back.x + back.y, to.y + back.y - back.x)
      .close()
  }
  for (const [path, paint] of [
    [lines.path(), pen.strokePaint(color, strokeWidth)],
    [heads.path(), pen.fillPaint(color)],
  ] as const) {
    paint.setAntiAlias(isAntialiased)
    fillPath(pen.canvas, path, paint)
    paint.setAntiAlias(true)
  }
}
