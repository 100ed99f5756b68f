import { isFlow } from '../document/kinds.ts'
import type { EngineNodeChange, Vector } from '../schema/index.ts'

/**
 * How a layer takes its size on an axis: as it is, from its content, or from its container. Panel, plugins,
 * agents and the canvas all write what these functions answer.
 */
export type Sizing = 'FIXED' | 'HUG' | 'FILL'
export type Axis = 'x' | 'y'

/** These have the same form in stored records and in what pages read. */
export type SizingNode = Pick<
  EngineNodeChange,
  | 'type'
  | 'size'
  | 'stackMode'
  | 'stackPrimarySizing'
  | 'stackCounterSizing'
  | 'textAutoResize'
  | 'stackChildPrimaryGrow'
  | 'stackChildAlignSelf'
  | 'stackPositioning'
  | 'minSize'
  | 'maxSize'
>

const hasLayout = (node: SizingNode | null | undefined): node is SizingNode => isFlow(node?.stackMode)

/** Which of its own sizing fields rules an axis. A grid's columns go with the primary one. */
const isPrimary = (node: SizingNode, axis: Axis) => (node.stackMode === 'VERTICAL') === (axis === 'y')

/** Whether a layer stands in the row, the column or a cell of its parent. */
export const isInFlow = (node: SizingNode, parent: SizingNode | null | undefined): parent is SizingNode =>
  hasLayout(parent) && node.stackPositioning !== 'ABSOLUTE'

/** Whether a layer takes its size on an axis from its content. */
export function hugs(node: SizingNode, axis: Axis): boolean {
  if (node.type === 'TEXT')
    return node.textAutoResize === 'WIDTH_AND_HEIGHT' || (axis === 'y' && node.textAutoResize === 'HEIGHT')
  if (!hasLayout(node)) return false
  return isPrimary(node, axis)
    ? node.stackPrimarySizing !== 'FIXED'
    : (node.stackCounterSizing ?? 'FIXED') !== 'FIXED'
}

export function sizingOf(node: SizingNode, parent: SizingNode | null | undefined, axis: Axis): Sizing {
  if (isInFlow(node, parent)) {
    const fills = isPrimary(parent, axis)
      ? (node.stackChildPrimaryGrow ?? 0) > 0
      : node.stackChildAlignSelf === 'STRETCH'
    if (fills) return 'FILL'
  }
  return hugs(node, axis) ? 'HUG' : 'FIXED'
}

export interface SizingChanges {
  node: Partial<SizingNode>
  parent: Partial<SizingNode> | null
}

/** What a sizing writes on a layer, and on a parent that would otherwise hug the child that fills it. */
export function sizingChanges(
  node: SizingNode,
  parent: SizingNode | null | undefined,
  axis: Axis,
  mode: Sizing,
): SizingChanges {
  const fields: Partial<SizingNode> = {}
  let parentFields: Partial<SizingNode> | null = null
  if (hasLayout(node))
    fields[ownField(node, axis)] = mode === 'HUG' ? 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE' : 'FIXED'
  if (node.type === 'TEXT') {
    const now = node.textAutoResize ?? 'NONE'
    const next = textSizing(now, axis, mode)
    if (next !== now) fields.textAutoResize = next
  }
  if (isInFlow(node, parent)) {
    if (isPrimary(parent, axis)) fields.stackChildPrimaryGrow = mode === 'FILL' ? 1 : 0
    else fields.stackChildAlignSelf = mode === 'FILL' ? 'STRETCH' : 'AUTO'
    if (mode === 'FILL' && hugs(parent, axis)) parentFields = { [ownField(parent, axis)]: 'FIXED' }
  }
  return { node: fields, parent: parentFields }
}

/** What gives a layer a size of its own on a side that fills its container. */
export const ownSize = (
  node: SizingNode,
  parent: SizingNode | null | undefined,
  axis: Axis,
): Partial<SizingNode> =>
  sizingOf(node, parent, axis) === 'FILL' ? sizingChanges(node, parent, axis, 'FIXED').node : {}

const ownField = (node: SizingNode, axis: Axis) =>
  isPrimary(node, axis) ? ('stackPrimarySizing' as const) : ('stackCounterSizing' as const)

function textSizing(now: NonNullable<SizingNode['textAutoResize']>, axis: Axis, mode: Sizing) {
  if (mode === 'HUG') return axis === 'x' || now === 'WIDTH_AND_HEIGHT' ? 'WIDTH_AND_HEIGHT' : 'HEIGHT'
  if (axis === 'y') return 'NONE'
  return now === 'WIDTH_AND_HEIGHT' ? 'HEIGHT' : now
}

/** Sets or, with null, drops a limit on one axis; a size that breaks the new one follows it. */
export function withLimit(
  node: SizingNode,
  which: 'min' | 'max',
  axis: Axis,
  value: number | null,
): Partial<SizingNode> {
  const field = which === 'min' ? 'minSize' : 'maxSize'
  const limit = Math.max(0, value ?? 0)
  const old: Vector = node[field]?.value ?? { x: 0, y: 0 }
  const fields: Partial<SizingNode> = { [field]: { value: { ...old, [axis]: limit } } }
  const { size } = node
  if (limit > 0 && size && (which === 'max' ? size[axis] > limit : size[axis] < limit))
    fields.size = { ...size, [axis]: limit }
  return fields
}

/** Whether a flow of one kind stores as along what one of the other stores as across. */
const isTurned = (from: SizingNode['stackMode'], to: SizingNode['stackMode']) =>
  isFlow(from) && (from === 'VERTICAL') !== (to === 'VERTICAL')

/** What a container needs besides its new direction, so that its width and height go on as they are. */
export function turnedSizing(node: SizingNode, to: SizingNode['stackMode']): Partial<SizingNode> {
  if (!isTurned(node.stackMode, to)) return {}
  return {
    stackPrimarySizing: node.stackCounterSizing ?? 'FIXED',
    stackCounterSizing: node.stackPrimarySizing ?? 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
  }
}

/** The same for a layer in it; null when it fills neither side, or both. */
export function turnedFill(
  node: SizingNode,
  parent: SizingNode,
  to: SizingNode['stackMode'],
): Partial<SizingNode> | null {
  const along = (node.stackChildPrimaryGrow ?? 0) > 0
  const across = node.stackChildAlignSelf === 'STRETCH'
  if (!isTurned(parent.stackMode, to) || along === across) return null
  return { stackChildPrimaryGrow: across ? 1 : 0, stackChildAlignSelf: along ? 'STRETCH' : 'AUTO' }
}
