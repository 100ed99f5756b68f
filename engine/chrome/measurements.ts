import { guidKey } from '../../src/shared/schema/index.ts'
import { layerBox } from '../doc/layers.ts'
import type { EngineInstance } from '../instance.ts'
import type { ChromePen, PointerInput } from '../kernel.ts'
import type { Box, Vector } from '../layer.ts'
import { annotationView } from './annotations.ts'
import { rounded } from './index.ts'
import type { CanvasPen } from './pen.ts'

/** A distance that people pinned to a page. */
export interface Measured {
  id: string
  /** In page units. */
  value: number
  /** What stands there instead of the value. */
  text: string
  from: Vector
  to: Vector
  /** Leads from the line's end to a layer that it passes by. */
  lead: [Vector, Vector] | null
}

export function measurements(it: EngineInstance): Measured[] {
  const page = it.shownPage
  const found: Measured[] = []
  for (const one of page?.rec.annotationMeasurements ?? []) {
    const from = it.doc.node(one.fromNode)
    const to = it.doc.node(one.toNode)
    if (!one.id || !from || !to || from.page !== page || to.page !== page) continue
    const [a, b] = [layerBox(from), layerBox(to)]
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
    })
  }
  return found
}

function labelBox(pen: ChromePen, { from, to, value, text }: Measured): Box & { label: string } {
  const label = text || rounded(value)
  const a = pen.instance.toScreen(from.x, from.y)
  const b = pen.instance.toScreen(to.x, to.y)
  const width = pen.measure(label) + 8
  return { x: (a.x + b.x - width) / 2, y: (a.y + b.y) / 2 - 8, width, height: 16, label }
}

export function drawMeasurements(pen: CanvasPen) {
  const it = pen.instance
  if (!annotationView(it).shown) return
  for (const one of measurements(it)) {
    const a = it.toScreen(one.from.x, one.from.y)
    const b = it.toScreen(one.to.x, one.to.y)
    pen.line(a.x, a.y, b.x, b.y, 'measure')
    if (one.lead)
      pen.dashes(
        it.toScreen(one.lead[0].x, one.lead[0].y),
        it.toScreen(one.lead[1].x, one.lead[1].y),
        'measure',
      )
    const { label, ...box } = labelBox(pen, one)
    pen.rect(box, 'measure', null, 3)
    pen.text(label, box.x + 4, Math.round(box.y) + 12, 'measureText')
  }
}

/** A double press on a distance asks the page for its text. */
export function pressMeasurement({ x, y, clicks }: PointerInput, it: EngineInstance): boolean {
  const pen = it.canvas?.pen
  if (!pen || !annotationView(it).shown) return false
  for (const one of measurements(it).reverse()) {
    const { label, ...box } = labelBox(pen, one)
    if (x < box.x || y < box.y || x > box.x + box.width || y > box.y + box.height) continue
    if (clicks >= 2) it.raise({ type: 'MEASUREMENT_EDIT', id: one.id, text: label, ...box })
    return true
  }
  return false
}
