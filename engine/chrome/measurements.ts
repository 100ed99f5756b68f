import { type AnnotationMeasurement, guidKey } from '../../src/shared/schema/index.ts'
import { findLayerByPath } from '../components/inner-layer.ts'
import type { ChromePen, PointerInput, Press } from '../core-interfaces.ts'
import { boundingBoxOnPage, pageOf } from '../doc/layer-tree.ts'
import { MoveMeasurement } from '../input/gestures/move-measurement.ts'
import { isVisibleInFocus } from '../input/pick-layers.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { annotationViewOf } from './annotations.ts'
import { formatLength } from './format-length.ts'
import type { CanvasPen } from './pen.ts'

/** A measurement that was pinned to a page: the distance between two layers. */
export interface PinnedMeasurement {
  id: string
  /** The distance in page units. */
  value: number
  /** Text to show instead of the distance; empty for none. */
  text: string
  from: Vector
  to: Vector
  /**
   * A dashed line from the end of the measurement to the second layer, if the measurement passes next to that layer.
   */
  lead: [Vector, Vector] | null
  /** The box of the layer where the measurement starts. */
  of: Box
  upright: boolean
}

function targetLayerOf(
  engine: EngineInstance,
  { toNode, toNodeStablePath }: AnnotationMeasurement,
): Layer | null {
  const node = engine.doc.node(toNode)
  return node && toNodeStablePath?.guids?.length ? findLayerByPath(node, toNodeStablePath.guids) : node
}

export function visibleMeasurements(engine: EngineInstance): PinnedMeasurement[] {
  const page = engine.shownPage
  const found: PinnedMeasurement[] = []
  for (const one of page?.rec.annotationMeasurements ?? []) {
    const from = engine.doc.node(one.fromNode)
    const to = targetLayerOf(engine, one)
    if (!one.id || !from || !to || from.page !== page || pageOf(to) !== page) continue
    if (!isVisibleInFocus(engine, from) || !isVisibleInFocus(engine, to)) continue
    const [a, b] = [boundingBoxOnPage(from), boundingBoxOnPage(to)]
    const side = one.fromNodeSide ?? 'TOP'
    const down = side === 'TOP' || side === 'BOTTOM'
    const far = side === 'BOTTOM' || side === 'RIGHT'
    const [along, across, length, width] = down
      ? (['y', 'x', 'height', 'width'] as const)
      : (['x', 'y', 'width', 'height'] as const)
    const start = a[along] + (far ? a[length] : 0)
    const end = b[along] + (far === !!one.toSameSide ? b[length] : 0)
    const outer = one.outerOffsetFixed
    const at = outer
      ? a[across] + (outer > 0 ? a[width] : 0) + outer
      : a[across] + a[width] * (one.innerOffsetRelative ?? 0.5)
    const point = (main: number, other: number): Vector =>
      down ? { x: other, y: main } : { x: main, y: other }
    const near = Math.min(Math.max(at, b[across]), b[across] + b[width])
    found.push({
      id: guidKey(one.id),
      value: Math.abs(end - start),
      text: one.freeText ?? '',
      from: point(start, at),
      to: point(end, at),
      lead: near === at ? null : [point(end, at), point(end, near)],
      of: a,
      upright: down,
    })
  }
  return found
}

const measurementLabelOf = ({ text, value }: PinnedMeasurement) => text || formatLength(value)

function labelBox(pen: ChromePen, from: Vector, to: Vector, label: string): Box {
  const a = pen.instance.toScreen(from.x, from.y)
  const b = pen.instance.toScreen(to.x, to.y)
  const [width, height] = [pen.measure(label) + 8, 16]
  const isUpright = a.x === b.x
  const box = { x: (a.x + b.x - width) / 2, y: (a.y + b.y - height) / 2, width, height }
  // on a short line, place the label next to it, or it would hide the line
  const isShort = isUpright ? Math.abs(a.y - b.y) < height + 8 : Math.abs(a.x - b.x) < width + 8
  if (isShort) box[isUpright ? 'x' : 'y'] = (isUpright ? a.x : a.y) + 6
  return box
}

/**
 * Draws a distance as a line with marks at both ends and a label. The line is thicker if the measurement is selected.
 */
export function drawDistance(pen: CanvasPen, from: Vector, to: Vector, label: string, isSelected = false) {
  const it = pen.instance
  const a = it.toScreen(from.x, from.y)
  const b = it.toScreen(to.x, to.y)
  const [dx, dy] = a.x === b.x ? [3, 0] : [0, 3]
  pen.drawLine(a.x, a.y, b.x, b.y, 'measure', isSelected ? 2 : 1)
  for (const end of [a, b]) pen.drawLine(end.x - dx, end.y - dy, end.x + dx, end.y + dy, 'measure')
  const box = labelBox(pen, from, to, label)
  pen.drawRect(box, 'measure', isSelected ? 'measureText' : null, 3)
  pen.drawText(label, box.x + 4, Math.round(box.y) + 12, 'measureText')
}

export function drawMeasurements(pen: CanvasPen) {
  const it = pen.instance
  if (!annotationViewOf(it).shown) return
  for (const one of visibleMeasurements(it)) {
    if (one.lead)
      pen.drawDashedLine(
        it.toScreen(one.lead[0].x, one.lead[0].y),
        it.toScreen(one.lead[1].x, one.lead[1].y),
        'measure',
      )
    drawDistance(pen, one.from, one.to, measurementLabelOf(one), one.id === it.measurement)
  }
}

/**
 * Handles a press on a measurement's label. A click lets the user edit the label's text, and a drag moves the line
 * along the layer's side.
 */
export function measurementPressHandlers({ x, y }: PointerInput, engine: EngineInstance): Press | boolean {
  const pen = engine.canvas?.pen
  if (!pen || !annotationViewOf(engine).shown) return false
  for (const one of visibleMeasurements(engine).reverse()) {
    const label = measurementLabelOf(one)
    const box = labelBox(pen, one.from, one.to, label)
    if (x < box.x || y < box.y || x > box.x + box.width || y > box.y + box.height) continue
    if (!engine.canWriteAnnotations) return true
    return {
      drag: () => (engine.steps.open ? null : new MoveMeasurement(engine, one)),
      click() {
        engine.measurement = one.id
        engine.emit({ type: 'MEASUREMENT_EDIT', id: one.id, text: label, ...box })
        engine.redraw()
      },
    }
  }
  return false
}
