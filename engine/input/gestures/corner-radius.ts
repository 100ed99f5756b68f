/*
 * Projects the pointer into the layer's own coordinates, so that rotation doesn't matter, and on
 * each move writes the radius it gives through the write opened in the constructor.
 */
import { invert, transformPoint } from '../../../src/shared/geometry/matrix.ts'
import type { Gesture, PointerInput } from '../../core-interfaces.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer, NodeChange } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'
import type { ResizeHandle } from '../selection-box.ts'

/**
 * The keys are the signs of the handle's x and y, joined as `move` joins them to find the dragged
 * corner.
 */
const RADIUS_FIELDS = {
  '-1,-1': 'rectangleTopLeftCornerRadius',
  '1,-1': 'rectangleTopRightCornerRadius',
  '1,1': 'rectangleBottomRightCornerRadius',
  '-1,1': 'rectangleBottomLeftCornerRadius',
} as const

/** Changes the corner radius of a layer by dragging a handle. With Alt, only the corner of this handle changes. */
export class DragCornerRadius implements Gesture {
  readonly label = 'Corner radius'
  readonly #write: Write
  readonly cursor = { kind: 'DEFAULT' }

  constructor(
    readonly it: EngineInstance,
    readonly layer: Layer,
    readonly corner: ResizeHandle,
  ) {
    this.#write = it.steps.begin('gesture', this.label)
  }

  move(p: PointerInput) {
    const { layer, corner } = this
    const { x, y } = layer.laid.size
    const at = transformPoint(invert(this.it.doc.pageMatrix(layer)), p.page.x, p.page.y)
    const fromX = corner.x < 0 ? at.x : x - at.x
    const fromY = corner.y < 0 ? at.y : y - at.y
    // The mean of both distances from the corner, kept between 0 and half the shorter side. In a
    // layer of 100 by 60, distances of 20 and 10 give 15, while 50 and 40 give 30 instead of 45.
    const radius = Math.round(Math.max(0, Math.min((fromX + fromY) / 2, x / 2, y / 2)))
    const fields: Partial<NodeChange> = {}
    for (const [key, field] of Object.entries(RADIUS_FIELDS))
      if (!p.alt || key === `${corner.x},${corner.y}`) fields[field] = radius
      else fields[field] = layer.get(field)
    fields.rectangleCornerRadiiIndependent = p.alt || undefined
    if (!p.alt) fields.cornerRadius = radius
    this.#write.setVisibleFields(layer, fields)
    this.it.redraw()
  }

  finish() {}
}
