import type { NodeRecord } from '../../../../../engine/index.ts'
import { CORNER_FIELDS, effectiveCornerRadius } from '../../../../shared/document/default-values.ts'
import type { EditorController } from '../../controller/controller.ts'
import { visibleCanvasRect } from '../presence/host.ts'
import type { PlacementContext } from './position.ts'

const FIELDS = [
  'size',
  'transform',
  'parentIndex',
  'isStateGroup',
  'cornerRadius',
  'rectangleCornerRadiiIndependent',
  ...CORNER_FIELDS,
]

/** Returns the radii of a layer's corners, starting at the top left, or undefined if all are square. */
export function cornerRadiiOf(layer: Partial<NodeRecord>): number[] | undefined {
  const radii = CORNER_FIELDS.map((corner) => effectiveCornerRadius(layer, corner))
  return radii.some((radius) => radius > 0) ? radii : undefined
}

/**
 * Returns the current page, selection and view of the editor, from which the positions of placeholders are calculated.
 */
export function createPlacementContext(ed: EditorController): PlacementContext {
  const { engine, store, canvas } = ed
  const view = visibleCanvasRect()
  const around = canvas?.getBoundingClientRect()
  return {
    page: store.page || null,
    selection: store.selection.refs,
    read(id) {
      const node = engine.readNode(id, { fields: FIELDS })
      if (!node) return null
      const radius = cornerRadiiOf(node)
      return {
        type: node.type,
        size: node.size ?? { x: 0, y: 0 },
        ...(node.transform && { transform: node.transform }),
        parent: node.parentIndex?.guid ?? null,
        ...(radius && { radius }),
      }
    },
    camera: store.camera,
    viewport: { width: canvas?.clientWidth ?? 0, height: canvas?.clientHeight ?? 0 },
    view:
      view && around
        ? { x: view.left - around.left, y: view.top - around.top, width: view.width, height: view.height }
        : null,
  }
}
