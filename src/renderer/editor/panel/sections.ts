import type { NodeRecord } from '../../../../engine/index.ts'
import { isGroup } from '../controller/geometry.ts'
import type { PanelMode } from './places.ts'

/** What a selection shows in the Design tab. */
export type SectionId =
  | 'position'
  | 'layout'
  | 'appearance'
  | 'transform'
  | 'typography'
  | 'fill'
  | 'stroke'
  | 'effects'
  | 'selectionColors'
  | 'layoutGuide'
  | 'export'

const FRAMES = new Set(['FRAME', 'SYMBOL', 'INSTANCE'])
export const isFrameNode = (node: NodeRecord): boolean => FRAMES.has(node.type) && !isGroup(node)
export const isTextNode = ({ type }: NodeRecord): boolean => type === 'TEXT' || type === 'TEXT_PATH'
/** A layer inside an instance: its id names the instance. */
export const isInstanceLayer = ({ guid }: NodeRecord): boolean => guid.startsWith('I')

const UNREPEATABLE = new Set(['SECTION', 'SLICE', 'CANVAS', 'DOCUMENT'])
/** Whether a repeat can be put around the selection. */
export const canTransform = (nodes: readonly NodeRecord[]): boolean =>
  nodes.length > 0 && nodes.every((node) => !UNREPEATABLE.has(node.type) && !isInstanceLayer(node))

export function designSections(mode: PanelMode, nodes: readonly NodeRecord[]): SectionId[] {
  const transform =
    mode === 'draw'
      ? canTransform(nodes)
      : nodes.length > 0 && nodes.every(({ type }) => type === 'TRANSFORM')
  const section = nodes.some(({ type }) => type === 'SECTION')
  return [
    'position',
    'layout',
    'appearance',
    ...(transform ? (['transform'] as const) : []),
    ...(nodes.some(isTextNode) ? (['typography'] as const) : []),
    'fill',
    'stroke',
    ...(section ? [] : (['effects'] as const)),
    ...(mode === 'draw' ? [] : (['selectionColors'] as const)),
    ...(mode !== 'draw' && !section && nodes.every(isFrameNode) ? (['layoutGuide'] as const) : []),
    'export',
  ]
}
