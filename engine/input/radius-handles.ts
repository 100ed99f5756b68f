import { hasCorners } from '../../src/shared/document/layer-kinds.ts'
import { transformPoint } from '../../src/shared/geometry/matrix.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Vector } from '../layer.ts'
import { type ResizeHandle, type SelectionBox, sizeOnScreen } from './selection-box.ts'

/** A box must be at least this wide and high on the screen to have handles for its corner radii, in pixels. */
const MIN_SIDE = 40
/** Minimum distance of the handles from the sides of the box, in screen pixels. */
const MIN_INSET = 12
/** Distance within which the pointer grabs a handle, in screen pixels. */
const HANDLE_REACH = 6

/**
 * Returns the corner radius handles and their positions on the canvas. They exist only if a single layer is selected.
 */
export function radiusHandles(
  engine: EngineInstance,
  box: SelectionBox,
): { corner: ResizeHandle; at: Vector }[] {
  // in prototype mode, they could be mistaken for the handles from which arrows to other screens are dragged
  if (engine.view.prototypeLinks) return []
  const [layer] = box.layers
  if (box.layers.length !== 1 || layer!.node.type === 'SECTION' || !hasCorners(layer!.node)) return []
  const { width, height } = sizeOnScreen(engine, box)
  if (width < MIN_SIDE || height < MIN_SIDE) return []
  const { x: w, y: h } = box.size
  return ([-1, 1] as const).flatMap((y) =>
    ([-1, 1] as const).map((x) => {
      const inset = Math.min(
        Math.max(cornerRadiusOf(layer!, x, y), MIN_INSET / engine.camera.zoom),
        w / 2,
        h / 2,
      )
      const page = transformPoint(box.matrix, x < 0 ? inset : w - inset, y < 0 ? inset : h - inset)
      return { corner: { x, y }, at: engine.toScreen(page.x, page.y) }
    }),
  )
}

export function radiusHandleAt(
  engine: EngineInstance,
  box: SelectionBox,
  x: number,
  y: number,
): ResizeHandle | null {
  for (const { corner, at } of radiusHandles(engine, box))
    if (Math.hypot(at.x - x, at.y - y) <= HANDLE_REACH) return corner
  return null
}

function cornerRadiusOf(layer: Layer, cornerX: number, cornerY: number): number {
  if (!layer.get('rectangleCornerRadiiIndependent')) return layer.get('cornerRadius')
  if (cornerY < 0)
    return layer.get(cornerX < 0 ? 'rectangleTopLeftCornerRadius' : 'rectangleTopRightCornerRadius')
  return layer.get(cornerX < 0 ? 'rectangleBottomLeftCornerRadius' : 'rectangleBottomRightCornerRadius')
}
