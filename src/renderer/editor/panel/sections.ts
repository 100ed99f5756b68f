/*
 * Decides from the panel mode and the types and guids of the selected layers which sections the
 * Design tab gets. Other panel modules share its checks for text layers and for layers inside
 * instances.
 */
import type { NodeRecord } from '../../../../engine/index.ts'
import { isFrame, isIdInsideInstance, isLayer, isText } from '../../../shared/document/layer-kinds.ts'
import type { PanelMode } from './places.ts'

/** The sections that the Design tab can show for a selection. */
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

export const isTextNode = ({ type }: NodeRecord): boolean => isText(type)
export const isInsideInstance = ({ guid }: NodeRecord): boolean => isIdInsideInstance(guid)

const UNREPEATABLE = new Set(['SECTION', 'SLICE'])
/** Whether the layers can be repeated in a row or a circle. */
const canRepeat = (nodes: readonly NodeRecord[]): boolean =>
  nodes.length > 0 &&
  nodes.every((node) => isLayer(node.type) && !UNREPEATABLE.has(node.type) && !isInsideInstance(node))

/**
 * One text layer is enough for typography, and one SECTION removes effects. A frame with a text
 * outside draw mode gets typography but no layoutGuide, which needs frames alone.
 */
export function listSections(mode: PanelMode, nodes: readonly NodeRecord[]): SectionId[] {
  // `every` is true for an empty list, so the length check keeps transform away when nothing is
  // selected.
  const transform =
    mode === 'draw' ? canRepeat(nodes) : nodes.length > 0 && nodes.every(({ type }) => type === 'TRANSFORM')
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
    ...(mode !== 'draw' && !section && nodes.every(isFrame) ? (['layoutGuide'] as const) : []),
    'export',
  ]
}
