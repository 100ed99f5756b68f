import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  apply,
  type Box,
  boundsOf,
  IDENTITY,
  type Matrix,
  multiply,
} from '../../../../shared/geometry/matrix.ts'
import type { PluginData } from '../../../../shared/schema/index.ts'
import { type Insets, readSocial, type Side } from '../../../../shared/social/index.ts'
import { asSeen } from '../../../../shared/text/seen.ts'
import type { EditorController } from '../../controller/controller.ts'

/** The layers of a post, where they lie in it. */

type Reading = Pick<EditorController, 'engine'>
/** In layers' units: whoever touches a band by a hair doesn't reach into it. */
const HAIR = 0.5

export interface PostLayer {
  node: NodeRecord
  /** Upright, in the post's own units. */
  box: Box
  parent: string
  /** From the parent's units to the post's. */
  base: Matrix
}

const FIELDS = [
  ...['name', 'transform', 'size', 'visible', 'pluginData', 'fillPaints', 'fontSize', 'parentIndex'],
  ...['stackPositioning', 'stackMode', 'textData'],
]

const boxIn = (matrix: Matrix, width: number, height: number): Box => boundsOf(matrix, 0, 0, width, height)

/** From the back; what is hidden, and what lies in it, is left out. */
export function layersOf({ engine }: Reading, post: string): PostLayer[] {
  const spaces = new Map<string, Matrix>([[post, IDENTITY]])
  const layers: PostLayer[] = []
  for (const read of engine.readNodes([post], { fields: FIELDS, subtree: true })) {
    const node = asSeen(read)
    const parent = node.parentIndex?.guid
    const base = parent && node.guid !== post ? spaces.get(parent) : undefined
    if (!parent || !base || node.visible === false) continue
    const own = multiply(base, node.transform ?? IDENTITY)
    spaces.set(node.guid, own)
    layers.push({ node, box: boxIn(own, node.size?.x ?? 0, node.size?.y ?? 0), parent, base })
  }
  return layers
}

export function isLogo({
  name = '',
  pluginData,
}: {
  name?: string
  pluginData?: readonly PluginData[]
}): boolean {
  const slot = readSocial(pluginData, 'slot') as { role?: unknown } | null
  return slot?.role === 'logo' || /(?<!\p{L})logo(?!\p{L})/iu.test(name)
}

/** A logo may be made of others: only the outer one counts. */
export function outermostLogos(layers: readonly PostLayer[]): PostLayer[] {
  const logos = new Set(layers.filter(({ node }) => isLogo(node)).map(({ node }) => node.guid))
  return layers.filter(({ node, parent }) => logos.has(node.guid) && !logos.has(parent))
}

interface Size {
  width: number
  height: number
}

export function bandsHit(box: Box, insets: Insets, { width, height }: Size): Side[] {
  const sides: Side[] = []
  if (insets.top > 0 && box.y < insets.top - HAIR) sides.push('top')
  if (insets.bottom > 0 && box.y + box.height > height - insets.bottom + HAIR) sides.push('bottom')
  if (insets.left > 0 && box.x < insets.left - HAIR) sides.push('left')
  if (insets.right > 0 && box.x + box.width > width - insets.right + HAIR) sides.push('right')
  return sides
}

/** How far a box has to move to lie within the insets; null when it is too large for that. */
export function intoSafeArea(
  box: Box,
  insets: Insets,
  { width, height }: Size,
): { dx: number; dy: number } | null {
  const move = (at: number, size: number, low: number, high: number) =>
    at < low ? low - at : at + size > high ? high - at - size : 0
  const [right, bottom] = [width - insets.right, height - insets.bottom]
  if (box.width > right - insets.left + HAIR || box.height > bottom - insets.top + HAIR) return null
  return {
    dx: move(box.x, box.width, insets.left, right),
    dy: move(box.y, box.height, insets.top, bottom),
  }
}

/** Whether a layer stands where it was put: neither a row nor an instance decides, and its place is the post's. */
export function movable({ engine }: Reading, { node, parent, base }: PostLayer): boolean {
  if (node.guid.startsWith('I')) return false
  const { stackMode = 'NONE' } = engine.readNode(parent, { fields: ['stackMode'] }) ?? {}
  if (stackMode !== 'NONE' && node.stackPositioning !== 'ABSOLUTE') return false
  const [x, y] = [apply(base, 1, 0), apply(base, 0, 1)]
  const origin = apply(base, 0, 0)
  return x.x - origin.x === 1 && x.y === origin.y && y.x === origin.x && y.y - origin.y === 1
}
