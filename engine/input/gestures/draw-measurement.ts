import type { AnnotationMeasurementNodeSide as Side } from '../../../src/shared/schema/index.ts'
import { formatLength } from '../../chrome/format-length.ts'
import { drawDistance } from '../../chrome/measurements.ts'
import type { CanvasPen } from '../../chrome/pen.ts'
import { runCommand } from '../../commands/run.ts'
import type { ChromePen, Gesture, PointerInput } from '../../core-interfaces.ts'
import { boundingBoxOnPage, withAncestors } from '../../doc/layer-tree.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Box, Layer, Vector } from '../../layer.ts'
import { visibleLayersAt } from '../pick-layers.ts'

/**
 * How close the pointer must be to the side of a layer, so that a measurement can start or end there. In CSS pixels.
 */
const REACH = 8
const OPPOSITE: Readonly<Record<Side, Side>> = { TOP: 'BOTTOM', BOTTOM: 'TOP', LEFT: 'RIGHT', RIGHT: 'LEFT' }

export interface LayerSide {
  layer: Layer
  side: Side
}

export const isHorizontalSide = (side: Side) => side === 'TOP' || side === 'BOTTOM'

/**
 * Returns the position of a side of a box: its y coordinate for the top and bottom, its x coordinate for the left and
 * right.
 */
export function sidePosition({ x, y, width, height }: Box, side: Side): number {
  if (side === 'TOP') return y
  if (side === 'BOTTOM') return y + height
  return side === 'LEFT' ? x : x + width
}

/**
 * Returns the side closest to the pointer, among the sides of the layers under it and of their ancestors. `parallelTo`:
 * considers only sides that are parallel to this one.
 */
export function nearestSideAt(
  engine: EngineInstance,
  { page: at }: PointerInput,
  parallelTo?: Side,
): LayerSide | null {
  const reach = REACH / engine.camera.zoom
  const layers = new Set(visibleLayersAt(engine, at, reach).flatMap(withAncestors))
  let found: LayerSide | null = null
  let nearest = reach
  for (const layer of layers) {
    if (
      layer.node.type === 'CANVAS' ||
      layer.node.type === 'DOCUMENT' ||
      (!parallelTo && layer.containingInstance)
    )
      continue
    const box = boundingBoxOnPage(layer)
    for (const side of Object.keys(OPPOSITE) as Side[]) {
      if (parallelTo && isHorizontalSide(side) !== isHorizontalSide(parallelTo)) continue
      const [along, from, length] = isHorizontalSide(side)
        ? [at.x, box.x, box.width]
        : [at.y, box.y, box.height]
      if (along < from - reach || along > from + length + reach) continue
      const distance = Math.abs((isHorizontalSide(side) ? at.y : at.x) - sidePosition(box, side))
      // children come before their parents, so the inner one of two layers with a common edge is kept
      if (distance >= nearest) continue
      nearest = distance
      found = { layer, side }
    }
  }
  return found
}

/**
 * Measures the distance from one side of a layer to a side of another layer. A click without a drag measures the layer
 * itself, up to its opposite side.
 */
export class DrawMeasurement implements Gesture {
  readonly cursor = { kind: 'CROSSHAIR' }
  #to: LayerSide | null = null
  #at: Vector

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
    readonly from: LayerSide,
  ) {
    this.#at = press.page
  }

  move(p: PointerInput) {
    this.#at = p.page
    const to = nearestSideAt(this.it, p, this.from.side)
    const same = to?.layer === this.from.layer && to.side === this.from.side
    this.#to = same ? null : to
    this.it.redraw()
  }

  finish() {
    if (this.#to) this.#addMeasurement(this.#to)
  }

  click() {
    const { layer, side } = this.from
    this.#addMeasurement({ layer, side: OPPOSITE[side] })
  }

  #addMeasurement({ layer, side }: LayerSide) {
    const { it, from } = this
    runCommand(it, 'MEASUREMENT_ADD', {
      from: from.layer.id,
      side: from.side,
      to: layer.id,
      toSameSide: side === from.side,
      inner: this.#positionOnSide,
    })
    if (!it.view.keepToolSelected) it.setTool('MOVE')
  }

  /** Where along the side the button was pressed, from 0 at its start to 1 at its end. */
  get #positionOnSide(): number {
    const { x, y, width, height } = boundingBoxOnPage(this.from.layer)
    const { page } = this.press
    const share = isHorizontalSide(this.from.side)
      ? (page.x - x) / (width || 1)
      : (page.y - y) / (height || 1)
    return Math.round(Math.min(1, Math.max(0, share)) * 100) / 100
  }

  draw(pen: ChromePen) {
    const { from, press } = this
    highlightSide(pen, from)
    if (this.#to) highlightSide(pen, this.#to)
    const upright = isHorizontalSide(from.side)
    const start = sidePosition(boundingBoxOnPage(from.layer), from.side)
    const end = this.#to
      ? sidePosition(boundingBoxOnPage(this.#to.layer), this.#to.side)
      : upright
        ? this.#at.y
        : this.#at.x
    const point = (main: number) => (upright ? { x: press.page.x, y: main } : { x: main, y: press.page.y })
    drawDistance(pen as CanvasPen, point(start), point(end), formatLength(Math.abs(end - start)))
  }
}

export function highlightSide(pen: ChromePen, { layer, side }: LayerSide) {
  const { x, y, width, height } = boundingBoxOnPage(layer)
  const place = sidePosition({ x, y, width, height }, side)
  const { instance: it } = pen
  const [a, b] = isHorizontalSide(side)
    ? [it.toScreen(x, place), it.toScreen(x + width, place)]
    : [it.toScreen(place, y), it.toScreen(place, y + height)]
  pen.drawLine(a.x, a.y, b.x, b.y, 'measure', 2)
}
