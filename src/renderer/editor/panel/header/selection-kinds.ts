import type { NodeRecord } from '../../../../../engine/index.ts'
import { isDesign, isFrame, isGroup, isRectangle, isShape } from '../../../../shared/document/layer-kinds.ts'
import type { ComponentContext } from './component-context.ts'

/** A kind of selection. It determines which buttons the panel's header offers. */
export type HeaderKind =
  | 'multi'
  | 'designs'
  | 'textEdit'
  | 'group'
  | 'section'
  | 'frame'
  | 'text'
  | 'boolean'
  | 'nested'
  | 'rect'
  | 'shape'

/** A button in the panel's header. */
export type HeaderAction =
  | 'slot'
  | 'ready'
  | 'create'
  | 'mask'
  | 'boolean'
  | 'edit'
  | 'matching'
  | 'multiedit'
  | 'link'
  | 'variable'
  | 'more'

export type FrameKind = 'Frame' | 'Group' | 'Section'

export function frameKindOf(node: NodeRecord): FrameKind | null {
  if (isGroup(node)) return 'Group'
  if (node.type === 'SECTION') return 'Section'
  return isFrame(node) ? 'Frame' : null
}

/** Whether layers of this type have a path that can be edited point by point. */
export const hasEditablePath = (type: string): boolean => isShape(type) || type === 'BOOLEAN_OPERATION'

/**
 * Returns the kind of the selection. `inFrame` says whether the layers' parents are frames, and `editedTextId` is the
 * id of the text that is being edited on the canvas.
 */
export function selectionKindOf(
  nodes: readonly NodeRecord[],
  inFrame: boolean,
  editedTextId: string | null,
): HeaderKind {
  const [node, more] = nodes
  if (!node || more) return nodes.every(isDesign) ? 'designs' : 'multi'
  if (node.type === 'TEXT' && node.guid === editedTextId) return 'textEdit'
  const frame = frameKindOf(node)
  if (frame) return frame.toLowerCase() as 'frame' | 'group' | 'section'
  if (node.type === 'TEXT') return 'text'
  if (node.type === 'BOOLEAN_OPERATION') return 'boolean'
  if (inFrame && isShape(node.type)) return 'nested'
  return isRectangle(node.type) || node.type === 'ELLIPSE' ? 'rect' : 'shape'
}

const ACTIONS_BY_KIND: Record<HeaderKind, readonly HeaderAction[]> = {
  // 'matching' is left out in favour of 'more', which can create a component from each layer. The main menu offers
  // 'matching' too.
  multi: ['create', 'mask', 'boolean', 'more'],
  // a fifth button would leave no space for the header's title, which is the number of selected layers
  designs: ['ready', 'create', 'boolean', 'more'],
  textEdit: ['link', 'variable', 'more'],
  group: ['create', 'mask', 'boolean', 'more'],
  section: ['ready', 'more'],
  frame: ['ready', 'create', 'mask', 'more'],
  text: ['create', 'link', 'mask', 'more'],
  boolean: ['create', 'mask', 'boolean', 'edit'],
  nested: ['matching', 'create', 'mask', 'edit'],
  rect: ['create', 'mask', 'boolean', 'edit'],
  shape: ['create', 'mask', 'boolean', 'edit'],
}

export function headerActionsFor(
  kind: HeaderKind,
  inFrame: boolean,
  { set, inMain }: ComponentContext,
): readonly HeaderAction[] {
  if (kind === 'textEdit' || kind === 'section') return ACTIONS_BY_KIND[kind]
  const several = kind === 'multi' || kind === 'designs'
  if (set) {
    if (kind === 'frame') return ['slot', 'multiedit', 'matching', 'more']
    if (kind === 'text') return ['multiedit', 'matching', 'link', 'more']
    if (several) return ['multiedit', 'matching', 'mask', 'boolean']
    return ['multiedit', 'matching', 'mask', 'more']
  }
  if (kind === 'frame') {
    if (inMain) return ['slot', 'matching', 'mask', 'more']
    return inFrame ? ['matching', 'create', 'mask', 'boolean'] : ACTIONS_BY_KIND.frame
  }
  if (kind === 'text')
    return inMain || inFrame ? ['matching', 'link', 'variable', 'more'] : ACTIONS_BY_KIND.text
  return inMain && !several ? ['matching', 'mask', 'boolean', 'more'] : ACTIONS_BY_KIND[kind]
}

const BOOLEAN_LABEL: Record<string, string> = {
  UNION: 'Union',
  SUBTRACT: 'Subtract',
  INTERSECT: 'Intersect',
  XOR: 'Exclude',
}
const TYPE_LABELS: Record<string, string> = {
  SYMBOL: 'Component',
  INSTANCE: 'Instance',
  ELLIPSE: 'Ellipse',
  RECTANGLE: 'Rectangle',
  ROUNDED_RECTANGLE: 'Rectangle',
  TEXT: 'Text',
  TEXT_PATH: 'Text on path',
  LINE: 'Line',
  VECTOR: 'Vector path',
  STAR: 'Star',
  REGULAR_POLYGON: 'Polygon',
  SLICE: 'Slice',
}

function nodeTypeLabel(node: NodeRecord): string {
  if (node.type === 'BOOLEAN_OPERATION') return BOOLEAN_LABEL[node.booleanOperation ?? 'UNION'] ?? 'Boolean'
  return TYPE_LABELS[node.type] ?? frameKindOf(node) ?? 'Layer'
}

/** Returns the name of a layer's type in English. A rectangle with an image or a video is called "Image". */
export function layerTypeTitle(node: NodeRecord): string {
  const picture = node.fillPaints?.some(
    ({ type, visible }) => visible !== false && (type === 'IMAGE' || type === 'VIDEO'),
  )
  return isRectangle(node.type) && picture ? 'Image' : nodeTypeLabel(node)
}
