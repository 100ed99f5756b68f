import type { NodeRecord } from '../../../../engine/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { type Paint, paintImageHash } from '../images/paints.ts'
import type { Placement } from './pixels/placed.ts'

/** The layer that a tool works on, and the fill that shows its picture. */
export interface ImageTarget {
  id: string
  node: NodeRecord
  /** The fill's place in the layer's list. */
  index: number
  paint: Paint
  hash: string
}

/** The topmost picture that shows. Films are none. */
export function imageTargetOf(node: NodeRecord | null | undefined): ImageTarget | null {
  const fills = node?.fillPaints ?? []
  for (let index = fills.length - 1; index >= 0; index--) {
    const paint = fills[index]!
    if (paint.type !== 'IMAGE' || paint.visible === false) continue
    const hash = paintImageHash(paint)
    if (node && hash) return { id: node.guid, node, index, paint, hash }
  }
  return null
}

/** Of the selected layers, those that show a picture themselves. */
export const imageTargets = (ed: Pick<EditorController, 'selectedNodes'>): ImageTarget[] =>
  ed.selectedNodes().flatMap((node) => imageTargetOf(node) ?? [])

export const targetName = ({ paint, node }: ImageTarget): string => paint.image?.name || node.name || 'Image'

export const placementOf = ({ node, paint }: ImageTarget): Placement => ({
  paint: {
    imageScaleMode: paint.imageScaleMode,
    transform: paint.transform,
    rotation: paint.rotation,
    scale: paint.scale,
    originalImageWidth: paint.originalImageWidth,
    originalImageHeight: paint.originalImageHeight,
  },
  size: { width: node.size?.x || 1, height: node.size?.y || 1 },
})
