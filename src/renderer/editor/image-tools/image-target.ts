import type { NodeRecord } from '../../../../engine/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { type Paint, paintImageHash } from '../images/paints.ts'
import type { Placement } from './pixels/image-in-layer.ts'

/** The layer that an image tool changes, and the fill that contains its image. */
export interface ImageTarget {
  id: string
  node: NodeRecord
  /** The index of this fill among the layer's fills. */
  index: number
  paint: Paint
  hash: string
}

/** Returns the topmost visible image among a layer's fills, or null if there is none. Videos don't count. */
export function topmostImageFillOf(node: NodeRecord | null | undefined): ImageTarget | null {
  const fills = node?.fillPaints ?? []
  for (let index = fills.length - 1; index >= 0; index--) {
    const paint = fills[index]!
    if (paint.type !== 'IMAGE' || paint.visible === false) continue
    const hash = paintImageHash(paint)
    if (node && hash) return { id: node.guid, node, index, paint, hash }
  }
  return null
}

/** Returns the topmost image of each selected layer. Images in child layers aren't included. */
export const selectedImages = (ed: Pick<EditorController, 'selectedNodes'>): ImageTarget[] =>
  ed.selectedNodes().flatMap((node) => topmostImageFillOf(node) ?? [])

export const imageNameOf = ({ paint, node }: ImageTarget): string => paint.image?.name || node.name || 'Image'

export const imagePlacementOf = ({ node, paint }: ImageTarget): Placement => ({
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
