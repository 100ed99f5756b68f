import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  type Box,
  IDENTITY_MATRIX,
  type Matrix,
  multiply,
  transformedBounds,
  transformPoint,
} from '../../../../shared/geometry/matrix.ts'
import type { PluginData } from '../../../../shared/schema/index.ts'
import { type Insets, readSocialRecord, type Side } from '../../../../shared/social/index.ts'
import { withVisibleStyle } from '../../../../shared/text/visible-styles.ts'
import type { EditorController } from '../../controller/controller.ts'

/** Functions that find the layers of a post and their positions in it. */

type HasEngine = Pick<EditorController, 'engine'>
/**
 * Tolerance in units of the post, for layers at the edge of the safe area. Outside that area, the social platform
 * covers the post with buttons and other controls.
 */
const BAND_TOLERANCE = 0.5

export interface PostLayer {
  node: NodeRecord
  /** The layer's bounds, in units of the post. */
  box: Box
  parent: string
  /** Transform from the parent's coordinates to those of the post. */
  base: Matrix
}

const FIELDS = [
  ...['name', 'transform', 'size', 'visible', 'pluginData', 'fillPaints', 'fontSize', 'parentIndex'],
  ...['stackPositioning', 'stackMode', 'textData'],
]

const boxIn = (matrix: Matrix, width: number, height: number): Box =>
  transformedBounds(matrix, 0, 0, width, height)

/** Returns the visible layers of a post, from back to front. */
export function visibleLayersOf({ engine }: HasEngine, postId: string): PostLayer[] {
  const spaces = new Map<string, Matrix>([[postId, IDENTITY_MATRIX]])
  const layers: PostLayer[] = []
  for (const read of engine.readNodes([postId], { fields: FIELDS, subtree: true })) {
    const node = withVisibleStyle(read)
    const parent = node.parentIndex?.guid
    const base = parent && node.guid !== postId ? spaces.get(parent) : undefined
    if (!parent || !base || node.visible === false) continue
    const own = multiply(base, node.transform ?? IDENTITY_MATRIX)
    spaces.set(node.guid, own)
    layers.push({ node, box: boxIn(own, node.size?.x ?? 0, node.size?.y ?? 0), parent, base })
  }
  return layers
}

/** Whether a layer is a logo, because it has that role or "logo" is a word in its name. */
export function isLogo({
  name = '',
  pluginData,
}: {
  name?: string
  pluginData?: readonly PluginData[]
}): boolean {
  const slot = readSocialRecord(pluginData, 'slot') as { role?: unknown } | null
  return slot?.role === 'logo' || /(?<!\p{L})logo(?!\p{L})/iu.test(name)
}

/** Returns the logos of a post. If a logo contains others, only the outer one counts. */
export function outermostLogos(layers: readonly PostLayer[]): PostLayer[] {
  const logos = new Set(layers.filter(({ node }) => isLogo(node)).map(({ node }) => node.guid))
  return layers.filter(({ node, parent }) => logos.has(node.guid) && !logos.has(parent))
}

interface Size {
  width: number
  height: number
}

/**
 * Returns the sides on which a box extends beyond the post's safe area. `insets` are the widths of the covered areas at
 * the edges.
 */
export function overlappedSafeAreaSides(box: Box, insets: Insets, { width, height }: Size): Side[] {
  const sides: Side[] = []
  if (insets.top > 0 && box.y < insets.top - BAND_TOLERANCE) sides.push('top')
  if (insets.bottom > 0 && box.y + box.height > height - insets.bottom + BAND_TOLERANCE) sides.push('bottom')
  if (insets.left > 0 && box.x < insets.left - BAND_TOLERANCE) sides.push('left')
  if (insets.right > 0 && box.x + box.width > width - insets.right + BAND_TOLERANCE) sides.push('right')
  return sides
}

/** Returns how far a box has to move to be inside the safe area, or null if it is too large for it. */
export function offsetIntoSafeArea(
  box: Box,
  insets: Insets,
  { width, height }: Size,
): { dx: number; dy: number } | null {
  const move = (at: number, size: number, low: number, high: number) =>
    at < low ? low - at : at + size > high ? high - at - size : 0
  const [right, bottom] = [width - insets.right, height - insets.bottom]
  if (box.width > right - insets.left + BAND_TOLERANCE || box.height > bottom - insets.top + BAND_TOLERANCE)
    return null
  return {
    dx: move(box.x, box.width, insets.left, right),
    dy: move(box.y, box.height, insets.top, bottom),
  }
}

/**
 * Whether a layer can be moved by its transform. It can't if auto layout or an instance positions it, or if its parent
 * is scaled or rotated in the post.
 */
export function canMoveLayer({ engine }: HasEngine, { node, parent, base }: PostLayer): boolean {
  if (node.guid.startsWith('I')) return false
  const { stackMode = 'NONE' } = engine.readNode(parent, { fields: ['stackMode'] }) ?? {}
  if (stackMode !== 'NONE' && node.stackPositioning !== 'ABSOLUTE') return false
  const [x, y] = [transformPoint(base, 1, 0), transformPoint(base, 0, 1)]
  const origin = transformPoint(base, 0, 0)
  return x.x - origin.x === 1 && x.y === origin.y && y.x === origin.x && y.y - origin.y === 1
}
