import { isAutoLayoutMode } from '../document/layer-kinds.ts'
import type { EngineNodeChange, Vector } from '../schema/index.ts'

/**
 * How the size of a layer is determined on one axis: it is fixed, fits the content (hug) or fills the parent. The
 * design panel, plugins, agents and the canvas all write the changes that these functions return.
 */
export type Sizing = 'FIXED' | 'HUG' | 'FILL'
export type Axis = 'x' | 'y'

/**
 * The fields that determine a layer's sizing. They have the same form in stored records and in the layers that pages
 * read.
 */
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

const hasLayout = (node: SizingNode | null | undefined): node is SizingNode =>
  isAutoLayoutMode(node?.stackMode)

/**
 * Whether `stackPrimarySizing` determines a container's size on this axis. If not, `stackCounterSizing` does. In a
 * grid, the primary axis is horizontal.
 */
const isPrimary = (node: SizingNode, axis: Axis) => (node.stackMode === 'VERTICAL') === (axis === 'y')

/** Whether the parent positions a layer automatically, in a row, a column or a grid. */
export const isInFlow = (node: SizingNode, parent: SizingNode | null | undefined): parent is SizingNode =>
  hasLayout(parent) && node.stackPositioning !== 'ABSOLUTE'

/** Whether a layer's size on an axis fits its content. */
export function hugsContent(node: SizingNode, axis: Axis): boolean {
  if (node.type === 'TEXT')
    return node.textAutoResize === 'WIDTH_AND_HEIGHT' || (axis === 'y' && node.textAutoResize === 'HEIGHT')
  if (!hasLayout(node)) return false
  return isPrimary(node, axis)
    ? node.stackPrimarySizing !== 'FIXED'
    : (node.stackCounterSizing ?? 'FIXED') !== 'FIXED'
}

/** Returns how a layer's size on an axis is determined. */
export function sizingOf(node: SizingNode, parent: SizingNode | null | undefined, axis: Axis): Sizing {
  if (isInFlow(node, parent)) {
    const fills = isPrimary(parent, axis)
      ? (node.stackChildPrimaryGrow ?? 0) > 0
      : node.stackChildAlignSelf === 'STRETCH'
    if (fills) return 'FILL'
  }
  return hugsContent(node, axis) ? 'HUG' : 'FIXED'
}

export interface SizingChanges {
  node: Partial<SizingNode>
  parent: Partial<SizingNode> | null
}

/**
 * Returns the fields that give a layer this sizing. A parent can't fit a child that fills it, so such a parent gets a
 * fixed size.
 */
export function sizingChanges(
  node: SizingNode,
  parent: SizingNode | null | undefined,
  axis: Axis,
  newSizing: Sizing,
): SizingChanges {
  const fields: Partial<SizingNode> = {}
  let parentFields: Partial<SizingNode> | null = null
  if (hasLayout(node))
    fields[sizingFieldFor(node, axis)] = newSizing === 'HUG' ? 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE' : 'FIXED'
  if (node.type === 'TEXT') {
    const now = node.textAutoResize ?? 'NONE'
    const next = textAutoResizeFor(now, axis, newSizing)
    if (next !== now) fields.textAutoResize = next
  }
  if (isInFlow(node, parent)) {
    if (isPrimary(parent, axis)) fields.stackChildPrimaryGrow = newSizing === 'FILL' ? 1 : 0
    else fields.stackChildAlignSelf = newSizing === 'FILL' ? 'STRETCH' : 'AUTO'
    if (newSizing === 'FILL' && hugsContent(parent, axis))
      parentFields = { [sizingFieldFor(parent, axis)]: 'FIXED' }
  }
  return { node: fields, parent: parentFields }
}

/**
 * If a layer fills its parent on an axis, returns the fields that give it a fixed size instead. Otherwise returns no
 * fields.
 */
export const fixedSizingIfFilling = (
  node: SizingNode,
  parent: SizingNode | null | undefined,
  axis: Axis,
): Partial<SizingNode> =>
  sizingOf(node, parent, axis) === 'FILL' ? sizingChanges(node, parent, axis, 'FIXED').node : {}

const sizingFieldFor = (node: SizingNode, axis: Axis) =>
  isPrimary(node, axis) ? ('stackPrimarySizing' as const) : ('stackCounterSizing' as const)

function textAutoResizeFor(
  currentMode: NonNullable<SizingNode['textAutoResize']>,
  axis: Axis,
  newSizing: Sizing,
) {
  if (newSizing === 'HUG')
    return axis === 'x' || currentMode === 'WIDTH_AND_HEIGHT' ? 'WIDTH_AND_HEIGHT' : 'HEIGHT'
  if (axis === 'y') return 'NONE'
  return currentMode === 'WIDTH_AND_HEIGHT' ? 'HEIGHT' : currentMode
}

/**
 * Sets the minimum or maximum size on one axis, or removes it if `value` is null. If the layer's size exceeds the new
 * limit, it is changed too.
 */
export function changeSizeLimit(
  node: SizingNode,
  limitType: 'min' | 'max',
  axis: Axis,
  value: number | null,
): Partial<SizingNode> {
  const field = limitType === 'min' ? 'minSize' : 'maxSize'
  const limit = Math.max(0, value ?? 0)
  const old: Vector = node[field]?.value ?? { x: 0, y: 0 }
  const fields: Partial<SizingNode> = { [field]: { value: { ...old, [axis]: limit } } }
  const { size } = node
  if (limit > 0 && size && (limitType === 'max' ? size[axis] > limit : size[axis] < limit))
    fields.size = { ...size, [axis]: limit }
  return fields
}

/** Whether changing the direction of auto layout swaps the primary and the other axis. */
const swapsAxes = (from: SizingNode['stackMode'], to: SizingNode['stackMode']) =>
  isAutoLayoutMode(from) && (from === 'VERTICAL') !== (to === 'VERTICAL')

/**
 * Returns the fields that a container needs in addition to its new direction, so that its width and height are
 * determined as before.
 */
export function sizingForNewDirection(
  node: SizingNode,
  newStackMode: SizingNode['stackMode'],
): Partial<SizingNode> {
  if (!swapsAxes(node.stackMode, newStackMode)) return {}
  return {
    stackPrimarySizing: node.stackCounterSizing ?? 'FIXED',
    stackCounterSizing: node.stackPrimarySizing ?? 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
  }
}

/**
 * Returns the fields that a child needs when its parent's direction changes, so that it fills the same axis as before.
 * Null if nothing changes, because it fills both axes or neither.
 */
export function childFillForNewDirection(
  node: SizingNode,
  parent: SizingNode,
  newStackMode: SizingNode['stackMode'],
): Partial<SizingNode> | null {
  const along = (node.stackChildPrimaryGrow ?? 0) > 0
  const across = node.stackChildAlignSelf === 'STRETCH'
  if (!swapsAxes(parent.stackMode, newStackMode) || along === across) return null
  return { stackChildPrimaryGrow: across ? 1 : 0, stackChildAlignSelf: along ? 'STRETCH' : 'AUTO' }
}
