import { hasCorners } from '../../src/shared/document/kinds.ts'
import { apply } from '../../src/shared/geometry/matrix.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Vector } from '../layer.ts'
import { type Handle, type SelectionBox, screenBox } from './box.ts'

/** From this side on a box has room for handles inside its corners. */
const LEAST_SIDE = 40
const INSET = 12
const REACH = 6

/** Where the radius handles of a single box stand on the canvas. */
export function radiusHandles(it: EngineInstance, box: SelectionBox): { corner: Handle; at: Vector }[] {
  // among the handles that links begin at, they would be taken for some of them
  if (it.view.prototypeLinks) return []
  const [layer] = box.layers
  if (box.layers.length !== 1 || layer!.node.type === 'SECTION' || !hasCorners(layer!.node)) return []
  const { width, height } = screenBox(it, box)
  if (width < LEAST_SIDE || height < LEAST_SIDE) return []
  const { x: w, y: h } = box.size
  return ([-1, 1] as const).flatMap((y) =>
    ([-1, 1] as const).map((x) => {
      const inset = Math.min(Math.max(radiusOf(layer!, x, y), INSET / it.camera.zoom), w / 2, h / 2)
      const page = apply(box.matrix, x < 0 ? inset : w - inset, y < 0 ? inset : h - inset)
      return { corner: { x, y }, at: it.toScreen(page.x, page.y) }
    }),
  )
}

export function radiusHandleAt(it: EngineInstance, box: SelectionBox, x: number, y: number): Handle | null {
  for (const { corner, at } of radiusHandles(it, box))
    if (Math.hypot(at.x - x, at.y - y) <= REACH) return corner
  return null
}

function radiusOf(layer: Layer, x: number, y: number): number {
  if (!layer.get('rectangleCornerRadiiIndependent')) return layer.get('cornerRadius')
  if (y < 0) return layer.get(x < 0 ? 'rectangleTopLeftCornerRadius' : 'rectangleTopRightCornerRadius')
  return layer.get(x < 0 ? 'rectangleBottomLeftCornerRadius' : 'rectangleBottomRightCornerRadius')
}
