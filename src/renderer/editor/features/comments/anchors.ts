import type { CommentAnchor } from '../../../../shared/comments/records.ts'
import type { Point } from '../../../../shared/geometry/matrix.ts'

/** Gives access to the layers' positions in the document, which are needed to place comments. */
export interface LayerPositionReader {
  /** Returns the id of the layer's parent. Null for pages and unknown ids. */
  parentOf(id: string): string | null
  /**
   * Returns a layer's type, its page, and the position of its top left corner there. Null if the layer has no position.
   */
  placeOf(id: string): { type: string; page: string; x: number; y: number } | null
}

/**
 * Types of layers that comments can be attached to. The layer must be directly on the page or in a section; the
 * comment's pin then moves with it.
 */
const ATTACHABLE_TYPES: ReadonlySet<string> = new Set(['FRAME', 'SYMBOL', 'INSTANCE', 'GROUP', 'SECTION'])
const MAX_DEPTH = 256

/**
 * Creates the anchor for a comment at a point of the page. `topLayerId` is the topmost layer at this point. The comment
 * is attached to this layer or to a layer around it, if one of them has a suitable type and position.
 */
export function createAnchorAt(
  layers: LayerPositionReader,
  page: string,
  point: Point,
  topLayerId: string | undefined,
  timeMs?: number,
): CommentAnchor {
  const x = Math.round(point.x)
  const y = Math.round(point.y)
  const time = timeMs === undefined ? {} : { timeMs: Math.round(timeMs) }
  const nodeId = topLayerId === undefined ? null : findAttachableLayer(layers, page, topLayerId)
  const place = nodeId === null ? null : layers.placeOf(nodeId)
  if (!place) return { pageId: page, x, y, nodeId: null, offset: null, ...time }
  const offset = { x: Math.round(x - place.x), y: Math.round(y - place.y) }
  return { pageId: page, x, y, nodeId, offset, ...time }
}

/**
 * Returns the layer to which a comment on the layer `startLayerId` is attached. A frame inside a section is preferred
 * to the section.
 */
function findAttachableLayer(
  layers: LayerPositionReader,
  pageId: string,
  startLayerId: string,
): string | null {
  let found: string | null = null
  let id = startLayerId
  for (let depth = 0; depth < MAX_DEPTH; depth++) {
    const parent = layers.parentOf(id)
    if (parent === null) return null
    const isTop = parent === pageId || layers.placeOf(parent)?.type === 'SECTION'
    if (isTop && ATTACHABLE_TYPES.has(layers.placeOf(id)?.type ?? '')) found ??= id
    if (parent === pageId) return found
    id = parent
  }
  return null
}

/**
 * Returns the pin's current position. It moves with its layer. If the layer was deleted, the pin stays at its original
 * position.
 */
export function pinPositionOf(
  anchor: CommentAnchor,
  layers: Pick<LayerPositionReader, 'placeOf'>,
): Point & { page: string } {
  const { pageId, x, y, nodeId, offset } = anchor
  const place = nodeId && offset ? layers.placeOf(nodeId) : null
  return place && offset
    ? { page: place.page, x: place.x + offset.x, y: place.y + offset.y }
    : { page: pageId, x, y }
}
