import type { CommentAnchor } from '../../../../shared/comments/records.ts'
import type { Point } from '../../../../shared/geometry/matrix.ts'

/** What anchors ask of the document. */
export interface Layers {
  /** Null for a page, and for what isn't there. */
  parentOf(id: string): string | null
  /** Null for a layer without a place. On its page: `x` and `y` of its upper left corner. */
  placeOf(id: string): { type: string; page: string; x: number; y: number } | null
}

/** Layers right on the page or in a section that take their pins along. */
const ATTACHABLE: ReadonlySet<string> = new Set(['FRAME', 'SYMBOL', 'INSTANCE', 'GROUP', 'SECTION'])
const DEPTH_MAX = 256

/** Where a comment at a point of the page belongs. `hit` is the topmost layer there. */
export function anchorAt(
  layers: Layers,
  page: string,
  point: Point,
  hit: string | undefined,
  timeMs?: number,
): CommentAnchor {
  const x = Math.round(point.x)
  const y = Math.round(point.y)
  const time = timeMs === undefined ? {} : { timeMs: Math.round(timeMs) }
  const nodeId = hit === undefined ? null : holderOf(layers, page, hit)
  const place = nodeId === null ? null : layers.placeOf(nodeId)
  if (!place) return { pageId: page, x, y, nodeId: null, offset: null, ...time }
  const offset = { x: Math.round(x - place.x), y: Math.round(y - place.y) }
  return { pageId: page, x, y, nodeId, offset, ...time }
}

/** The innermost that takes pins along: a screen in a section goes before that. */
function holderOf(layers: Layers, page: string, from: string): string | null {
  let found: string | null = null
  let id = from
  for (let depth = 0; depth < DEPTH_MAX; depth++) {
    const parent = layers.parentOf(id)
    if (parent === null) return null
    const isTop = parent === page || layers.placeOf(parent)?.type === 'SECTION'
    if (isTop && ATTACHABLE.has(layers.placeOf(id)?.type ?? '')) found ??= id
    if (parent === page) return found
    id = parent
  }
  return null
}

/** Where the pin stands now: it follows its layer, and stays at its old place once that is gone. */
export function pointOf(anchor: CommentAnchor, layers: Pick<Layers, 'placeOf'>): Point & { page: string } {
  const { pageId, x, y, nodeId, offset } = anchor
  const place = nodeId && offset ? layers.placeOf(nodeId) : null
  return place && offset
    ? { page: place.page, x: place.x + offset.x, y: place.y + offset.y }
    : { page: pageId, x, y }
}
