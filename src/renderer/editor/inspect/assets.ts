import { isRectangle, isShape, isText } from '../../../shared/document/layer-kinds.ts'
import type { EngineNodeChange, Vector } from '../../../shared/schema/index.ts'

export interface AssetNode {
  id: string
  name: string
  type: string
  visible: boolean
  size: Vector
  fillPaints: EngineNodeChange['fillPaints']
  children: string[]
}
export type Asset =
  { id: string; name: string; kind: 'icon' } | { id: string; name: string; kind: 'image'; imageHash: string }

/** The maximum size of icons in px. Larger drawings are illustrations and aren't listed. */
const MAX_ICON_SIDE = 64
const CONTAINER_TYPES = new Set(['FRAME', 'GROUP', 'SYMBOL', 'INSTANCE', 'BOOLEAN_OPERATION', 'TRANSFORM'])

/** Returns the hash of the first visible image that fills a layer, or null if there is none. */
export function imageFillHash({ fillPaints }: Pick<EngineNodeChange, 'fillPaints'>): string | null {
  for (const { visible, type, image } of fillPaints ?? []) {
    const hash: unknown = image?.hash
    if (visible === false || type !== 'IMAGE' || !hash) continue
    if (typeof hash === 'string') return hash
    if (Array.isArray(hash) || hash instanceof Uint8Array)
      return Array.from(hash as number[], (byte) => byte.toString(16).padStart(2, '0')).join('')
  }
  return null
}

/**
 * Describes whether a layer is an icon. `vector` means that it consists only of vectors, and `content` that at least
 * one of these is more than a plain rectangle.
 */
interface DrawingInfo {
  vector: boolean
  content: boolean
}

/** Returns the icons and images inside a layer, which developers may want to export as files. */
export function findAssets(rootId: string, readNode: (id: string) => AssetNode | null, limit = 60): Asset[] {
  const judged = new Map<string, DrawingInfo>()
  const drawingInfoOf = (id: string): DrawingInfo => {
    let answer = judged.get(id)
    if (!answer) judged.set(id, (answer = readDrawingInfo(readNode(id))))
    return answer
  }
  const readDrawingInfo = (node: AssetNode | null): DrawingInfo => {
    if (!node?.visible) return { vector: true, content: false }
    if (isText(node.type) || imageFillHash(node)) return { vector: false, content: false }
    if (!node.children.length && isShape(node.type)) return { vector: true, content: !isRectangle(node.type) }
    if (!CONTAINER_TYPES.has(node.type)) return { vector: false, content: false }
    const inside = node.children.map(drawingInfoOf)
    return {
      vector: inside.every((child) => child.vector),
      content: node.type === 'BOOLEAN_OPERATION' || inside.some((child) => child.content),
    }
  }
  const isIcon = ({ id, size: { x, y } }: AssetNode) => {
    if (!(x > 0 && y > 0 && x <= MAX_ICON_SIDE && y <= MAX_ICON_SIDE)) return false
    const { vector, content } = drawingInfoOf(id)
    return vector && content
  }

  const assets: Asset[] = []
  const walk = (id: string) => {
    const node = assets.length < limit ? readNode(id) : null
    if (!node?.visible) return
    const { name } = node
    if (isIcon(node)) {
      assets.push({ id, name, kind: 'icon' })
      return
    }
    const imageHash = imageFillHash(node)
    if (imageHash !== null) assets.push({ id, name, kind: 'image', imageHash })
    // A boolean operation is a single drawing. Its parts, such as a hole, aren't visible on their own.
    if (node.type === 'BOOLEAN_OPERATION') return
    for (const child of node.children) walk(child)
  }
  walk(rootId)
  return assets
}
