import {
  canContainDesigns,
  isAutoLayoutMode,
  isInstance,
  isSizedByContent,
} from '../../src/shared/document/layer-kinds.ts'
import { invert, multiply, transformPoint } from '../../src/shared/geometry/matrix.ts'
import {
  type Axis,
  childFillForNewDirection,
  hugsContent,
  sizingChanges,
  sizingOf,
} from '../../src/shared/geometry/sizing.ts'
import { maxOf, minOf } from '../../src/shared/min-max.ts'
import type { ConstraintType } from '../../src/shared/schema/index.ts'
import { visibleKindOf } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer, NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { createCellAnchorLookup, measureGrid, sizingFieldsOf } from './edit-in-layout.ts'
import { childrenInPaintOrder } from './paint-order.ts'

/** Whether auto layout (a row, column or grid) determines a layer's position. */
export const isPositionedByAutoLayout = (layer: Layer): boolean =>
  isAutoLayoutMode(layer.parent?.get('stackMode')) && layer.get('stackPositioning') !== 'ABSOLUTE'

/**
 * Whether an empty container would shrink to nothing if a layer were dragged into it. A container that hugs its content
 * keeps its size while it is empty. Once it contains a layer, it fits that layer, but a layer that is still being
 * dragged takes up no space.
 */
export function collapsesWhenEntered(container: DocNode): boolean {
  const own = sizingFieldsOf(container)
  return !container.nodes.length && (hugsContent(own, 'x') || hugsContent(own, 'y'))
}

type PositionFields = Pick<
  NodeChange,
  | 'stackPositioning'
  | 'stackChildPrimaryGrow'
  | 'stackChildAlignSelf'
  | 'gridColumnAnchor'
  | 'gridRowAnchor'
  | 'gridColumnSpan'
  | 'gridRowSpan'
  | 'horizontalConstraint'
  | 'verticalConstraint'
>

/**
 * Returns the fields that give a new layer the position of the existing layers that it replaces: their position in auto
 * layout, or absolute positioning, and their constraints. If several layers differ, the front one decides. But if auto
 * layout positions any of them, it positions the new layer too.
 */
export function positionFieldsForReplacement(layers: readonly DocNode[]): PositionFields {
  const front = layers.at(-1)!
  const beside = layers.filter((layer) => layer.parent === front.parent)
  const flowing = beside.filter(isPositionedByAutoLayout)
  const at = flowing.at(-1) ?? front
  const align = at.get('stackChildAlignSelf')
  return {
    stackPositioning: flowing.length ? undefined : at.rec.stackPositioning,
    // whether a side fills its space is part of the size, not of the position
    stackChildAlignSelf: align === 'STRETCH' ? undefined : align,
    gridColumnAnchor: at.rec.gridColumnAnchor,
    gridRowAnchor: at.rec.gridRowAnchor,
    gridColumnSpan: at.rec.gridColumnSpan,
    gridRowSpan: at.rec.gridRowSpan,
    ...(flowing.length > 1 &&
      isAnchoredGrid(front.parent!) &&
      anchorsForCoveredCells(front.parent!, flowing)),
    ...commonConstraintsOf(beside),
  }
}

/**
 * Gives a layer the auto-layout fields and constraints that were read from another layer. Groups follow the edges of a
 * frame by their children's constraints, so the children of a group get the constraints.
 */
export function applyPositionFields(write: Write, layer: DocNode, positionFields: PositionFields) {
  if (!isGroupWithChildren(layer)) return write.set(layer, positionFields)
  const { horizontalConstraint, verticalConstraint, ...inFlow } = positionFields
  write.set(layer, inFlow)
  if (horizontalConstraint) constrainLayer(write, layer, 'horizontalConstraint', horizontalConstraint)
  if (verticalConstraint) constrainLayer(write, layer, 'verticalConstraint', verticalConstraint)
}

function constrainLayer(write: Write, layer: DocNode, side: ConstraintSide, constraint: ConstraintType) {
  // A group that already follows these edges as a whole keeps its children's own constraints
  if (commonConstraintOf([layer], side) === constraint) return
  if (isGroupWithChildren(layer))
    for (const child of layer.nodes) constrainLayer(write, child, side, constraint)
  else write.set(layer, { [side]: constraint })
}

/**
 * Returns the fields for a new layer in front of an existing one. If auto layout positions the existing layer, the new
 * one is absolutely positioned; otherwise it would push the siblings away.
 */
export const positionFieldsInFrontOf = (layer: DocNode): PositionFields =>
  isPositionedByAutoLayout(layer) ? { stackPositioning: 'ABSOLUTE' } : positionFieldsForReplacement([layer])

const NO_FLOW_FIELDS: PositionFields = {
  stackPositioning: undefined,
  gridColumnAnchor: undefined,
  gridRowAnchor: undefined,
  gridColumnSpan: undefined,
  gridRowSpan: undefined,
}

/**
 * Removes the fields that positioned a layer in its former parent's auto layout. Needed for layers that were moved into
 * a new container, which has taken over their position.
 */
export function clearFlowFields(write: Write, node: DocNode) {
  if (Object.keys(NO_FLOW_FIELDS).some((field) => node.rec[field as keyof PositionFields] !== undefined))
    write.set(node, NO_FLOW_FIELDS)
}

const TIES = { x: 'horizontalConstraint', y: 'verticalConstraint' } as const

/** A side on which a layer fills its parent's auto layout, or is constrained to both edges of its parent. */
interface FilledSide {
  layer: DocNode
  axis: Axis
  parent: DocNode
}

export const filledSidesOf = (layers: readonly DocNode[]): FilledSide[] =>
  layers.flatMap((layer) => {
    const parent = layer.parent!
    const fills = (axis: Axis) =>
      isPositionedByAutoLayout(layer)
        ? sizingOf(sizingFieldsOf(layer), sizingFieldsOf(parent), axis) === 'FILL'
        : !canContainDesigns(parent.type) && layer.get(TIES[axis]) === 'STRETCH'
    return (['x', 'y'] as const).filter(fills).map((axis) => ({ layer, axis, parent }))
  })

/** Makes a new frame fill the space that the layers in it filled before, and makes these layers fill the frame. */
export function makeFrameFillSides(write: Write, frame: DocNode, filledSides: readonly FilledSide[]) {
  const around = sizingFieldsOf(frame.parent!)
  const inside = filledSides.filter(({ parent }) => parent === frame.parent)
  const hasFlow = isAutoLayoutMode(frame.get('stackMode'))
  if (hasFlow)
    for (const { layer } of inside)
      write.set(layer, { stackChildPrimaryGrow: undefined, stackChildAlignSelf: undefined })
  for (const { layer, axis } of inside) {
    // without auto layout in the frame, this layer would grow over its siblings
    const isAlong = (around.stackMode === 'VERTICAL') === (axis === 'y')
    if (isAlong && !hasFlow && frame.nodes.length > 1) continue
    write.set(frame, sizingChanges(sizingFieldsOf(frame), around, axis, 'FILL').node as Partial<NodeChange>)
    write.set(layer, {
      ...(sizingChanges(sizingFieldsOf(layer), sizingFieldsOf(frame), axis, 'FILL')
        .node as Partial<NodeChange>),
      [TIES[axis]]: 'STRETCH',
    })
  }
}

/**
 * Returns the fields that position the children of a container after the container was removed and they were moved to
 * its parent.
 */
export function positionFieldsAfterUngrouping(container: DocNode): PositionFields[] {
  const parent = container.parent!
  const { horizontalConstraint, verticalConstraint, ...standing } = positionFieldsForReplacement([container])
  const cellOf =
    isAnchoredGrid(parent) && isPositionedByAutoLayout(container) ? createCellFinder(parent) : null
  // the constraints of a group are those of its children, so these needn't change
  const ties = !canContainDesigns(parent.type) && !isSizedByContent(visibleKindOf(container))
  const to = parent.get('stackMode')
  return container.nodes.map((child) => ({
    ...standing,
    ...cellOf?.(child),
    stackChildAlignSelf: child.rec.stackChildAlignSelf ?? standing.stackChildAlignSelf,
    // a child that filled the width of a row also fills the width of the column that it moves to
    ...(isAutoLayoutMode(to) &&
      childFillForNewDirection(sizingFieldsOf(child), sizingFieldsOf(container), to)),
    ...(ties && horizontalConstraint !== 'STRETCH' && { horizontalConstraint }),
    ...(ties && verticalConstraint !== 'STRETCH' && { verticalConstraint }),
  }))
}

const isAnchoredGrid = (node: DocNode) => node.get('stackMode') === 'GRID' && !node.get('gridReflowEnabled')

/** Returns the fields that make a layer cover the whole range of grid cells that `layers` cover together. */
function anchorsForCoveredCells(parent: DocNode, layers: readonly Layer[]): PositionFields {
  const { cell, grid } = measureGrid(parent)
  const places = cell.flowChildren
    .filter(({ layer }) => layers.includes(layer))
    .map((kid) => grid.placeOf(kid))
  if (!places.length) return {}
  const column = minOf(places.map((place) => place.column))
  const row = minOf(places.map((place) => place.row))
  return {
    ...createCellAnchorLookup(parent)(column, row),
    gridColumnSpan: maxOf(places.map((place) => place.column + place.columns)) - column,
    gridRowSpan: maxOf(places.map((place) => place.row + place.rows)) - row,
  }
}

/**
 * Returns a function that finds the grid cell under the middle of a layer. Used when layers move from a container
 * inside the grid to the grid itself.
 */
function createCellFinder(parent: DocNode): (child: DocNode) => PositionFields {
  const { cell, grid } = measureGrid(parent)
  const anchors = createCellAnchorLookup(parent)
  const space = invert(parent.doc.pageMatrix(parent))
  return (child) => {
    const { x, y } = child.laid.size
    const middle = transformPoint(multiply(space, parent.doc.pageMatrix(child)), x / 2, y / 2)
    const { column, row } = grid.cellAt(middle.x - cell.padding.left, middle.y - cell.padding.top)
    return { ...anchors(column, row), gridColumnSpan: undefined, gridRowSpan: undefined }
  }
}

export function commonConstraintsOf(layers: readonly DocNode[]): PositionFields {
  if (canContainDesigns(layers[0]?.parent?.type)) return {}
  return {
    horizontalConstraint: commonConstraintOf(layers, 'horizontalConstraint'),
    verticalConstraint: commonConstraintOf(layers, 'verticalConstraint'),
  }
}

type ConstraintSide = 'horizontalConstraint' | 'verticalConstraint'

/** Whether a layer is a group that takes its size and position from its children. */
const isGroupWithChildren = (layer: DocNode) =>
  layer.nodes.length > 0 && isSizedByContent(visibleKindOf(layer))

/**
 * Returns the constraint that layers have in common on one axis, or `STRETCH` if their constraints differ. For a group,
 * the constraints of its children are compared.
 */
function commonConstraintOf(layers: readonly DocNode[], side: ConstraintSide): ConstraintType | undefined {
  const ties = layers.map((layer) =>
    isGroupWithChildren(layer) ? commonConstraintOf(layer.nodes, side) : layer.get(side),
  )
  return ties.every((tie) => tie === ties[0]) ? ties[0] : 'STRETCH'
}

/**
 * Returns the sides on which layers fill their parent's auto layout, although they are also set to hug their content.
 */
export const filledSidesThatHug = (layers: readonly DocNode[]): FilledSide[] =>
  filledSidesOf(layers.filter(isPositionedByAutoLayout)).filter(({ layer, axis }) =>
    hugsContent(sizingFieldsOf(layer), axis),
  )

/**
 * Gives these sides a fixed length. Otherwise the layers would shrink to their content when they leave the auto layout.
 */
export function fixSideLengths(write: Write, sides: readonly FilledSide[]) {
  for (const { layer, axis } of sides)
    write.set(layer, sizingChanges(sizingFieldsOf(layer), null, axis, 'FIXED').node as Partial<NodeChange>)
}

/** Removes auto layout from a frame. The children keep their positions, sizes and paint order. */
export function removeAutoLayout(write: Write, frame: DocNode) {
  const filled = filledSidesThatHug(frame.nodes)
  const painted = isInstance(frame) ? frame.nodes : childrenInPaintOrder(frame, frame.nodes)
  const isTurned = painted !== frame.nodes
  write.set(
    frame,
    { stackMode: undefined, size: frame.laid.size, ...(isTurned && { stackReverseZIndex: undefined }) },
    true,
  )
  if (isTurned) write.reorderChildren(frame, painted, new Set(painted))
  fixSideLengths(write, filled)
}
