import { findOverride } from '../../src/shared/components/overrides.ts'
import { canContainDesigns } from '../../src/shared/document/layer-kinds.ts'
import {
  ensureSinglePrecision,
  type Matrix,
  multiply,
  storableSize,
} from '../../src/shared/geometry/matrix.ts'
import { type Axis, isInFlow, type SizingNode, sizingOf } from '../../src/shared/geometry/sizing.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { Layer, NodeChange, Vector } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { isRotatedByQuarter, isSidewaysInContainer, transformOutsideGroups } from './constraints.ts'
import { sizingFieldsOf } from './edit-in-layout.ts'
import { layoutKindOf } from './layout-cell.ts'

/**
 * Keeps instances at their visible size when a write removes what has determined it, such as auto layout.
 * The records of other layers always contain their last computed size. The record of an instance may not, because an
 * instance is normally as large as its component. If auto layout or a parent determined the instance's size until now,
 * the visible size has to be stored.
 */

const AXES = ['x', 'y'] as const
const ACROSS = { x: 'y', y: 'x' } as const
const TIES = { x: 'horizontalConstraint', y: 'verticalConstraint' } as const

/** Fields that can determine the size of the layer itself. */
const SIZING: ReadonlySet<string> = new Set<keyof NodeChange>([
  'parentIndex',
  'stackChildPrimaryGrow',
  'stackChildAlignSelf',
  'stackPositioning',
  'stackPrimarySizing',
  'stackCounterSizing',
  'stackMode',
  'horizontalConstraint',
  'verticalConstraint',
])
/** Fields of a container that can determine the size of its children. */
const SIZING_CHILDREN: ReadonlySet<string> = new Set<keyof NodeChange>(['stackMode', 'type', 'resizeToFit'])

export const affectsOwnSize = (fields: Partial<NodeChange>) => hasAnyField(fields, SIZING)
export const affectsChildSizes = (fields: Partial<NodeChange>) => hasAnyField(fields, SIZING_CHILDREN)

function hasAnyField(fields: object, names: ReadonlySet<string>): boolean {
  for (const field in fields) if (names.has(field)) return true
  return false
}

/**
 * What determines the length of a side: the layer's own size, its content, its position in an auto layout, or the edges
 * of its parent.
 */
type SizeSource = 'SIZE' | 'CONTENT' | 'FLOW' | 'EDGES'

export function sizeSourceOf(
  layer: Layer,
  axis: Axis,
  newFields: Partial<NodeChange> = {},
  newParentFields: Partial<NodeChange> = {},
): SizeSource {
  const node = { ...sizingFieldsOf(layer), ...newFields } as SizingNode
  const parent = layer.parent && ({ ...sizingFieldsOf(layer.parent), ...newParentFields } as SizingNode)
  const sizing = sizingOf(node, parent, axis)
  if (sizing !== 'FIXED') return sizing === 'FILL' ? 'FLOW' : 'CONTENT'
  if (!layer.parent || isInFlow(node, parent) || canContainDesigns(layer.parent.get('type'))) return 'SIZE'
  const edges =
    TIES[
      isSidewaysInContainer(newFields.transform ?? layer.get('transform'), layer.parent) ? ACROSS[axis] : axis
    ]
  const tie = newFields[edges] ?? layer.get(edges)
  return tie === 'STRETCH' || tie === 'SCALE' ? 'EDGES' : 'SIZE'
}

/**
 * Returns the visible size of a layer inside an instance if this size must be stored now. That is necessary if a write
 * to the layer or its parent removes what has determined the size, such as auto layout. Otherwise returns null.
 */
export function sizeToStore(
  layer: Layer,
  newFields: Partial<NodeChange>,
  newParentFields: Partial<NodeChange> = {},
): Vector | null {
  const isAsked =
    affectsOwnSize(newFields) || 'textAutoResize' in newFields || affectsChildSizes(newParentFields)
  if ('size' in newFields || !isAsked) return null
  const isLeft = (axis: Axis) => {
    const [before, after] = [sizeSourceOf(layer, axis), sizeSourceOf(layer, axis, newFields, newParentFields)]
    return before !== 'SIZE' && before !== after && (after === 'SIZE' || after === 'EDGES')
  }
  return AXES.some(isLeft) ? layer.laid.size : null
}

interface FormerSize {
  size: Vector
  by: Record<Axis, SizeSource>
  /** Whether the write in progress has stored this size in the instance's overrides, which contained no size before. */
  isGiven?: boolean
}

/**
 * For each write in progress: the instances whose size it may change, with their sizes before the write. Null instead
 * of a size if the write itself sets one. `fresh` contains the instances that must be checked before the next layout.
 */
const sizesBeforeWrite = new WeakMap<object, { all: Map<DocNode, FormerSize | null>; fresh: Set<DocNode> }>()

/**
 * Runs before a write. Remembers the present sizes of instances if the written fields can change what determines these
 * sizes.
 */
export function rememberInstanceSizes(doc: Doc, node: DocNode, fields: Partial<NodeChange>) {
  if (node.type === 'INSTANCE') {
    if ('size' in fields) ignoreFormerSize(doc, node)
    else if (affectsOwnSize(fields) || isRotatedToOtherEdges(node, fields)) rememberInstanceSize(doc, node)
    return
  }
  if (affectsChildSizes(fields)) for (const child of node.nodes) rememberInstanceSize(doc, child)
  if (
    fields.transform &&
    !isSameRotation(node.transform, fields.transform) &&
    layoutKindOf(node) === 'GROUP'
  ) {
    const [was, is] = [node.transform, fields.transform].map((each) =>
      transformOutsideGroups(each, node.parent),
    )
    rememberSizesInRotatedGroup(doc, node, was!, is!)
  }
}

const isSameRotation = (a: Matrix, b: Matrix) =>
  a.m00 === b.m00 && a.m01 === b.m01 && a.m10 === b.m10 && a.m11 === b.m11

/** Remembers the sizes of instances in a group that is being rotated, if their width and height swap directions. */
function rememberSizesInRotatedGroup(doc: Doc, group: DocNode, oldTransform: Matrix, newTransform: Matrix) {
  for (const child of group.nodes) {
    const [before, after] = [multiply(oldTransform, child.transform), multiply(newTransform, child.transform)]
    if (layoutKindOf(child) === 'GROUP') rememberSizesInRotatedGroup(doc, child, before, after)
    else if (isRotatedByQuarter(before) !== isRotatedByQuarter(after)) rememberInstanceSize(doc, child)
  }
}

/**
 * Whether new fields rotate a layer by 90°, so that its width and height follow other edges of its parent than before.
 */
const isRotatedToOtherEdges = ({ parent, transform }: DocNode, fields: Partial<NodeChange>) =>
  !!fields.transform &&
  !isSameRotation(transform, fields.transform) &&
  isSidewaysInContainer(transform, parent) !== isSidewaysInContainer(fields.transform, parent)

function rememberInstanceSize(doc: Doc, node: DocNode) {
  if (node.type !== 'INSTANCE' || !doc.trace || !node.page) return
  let shown = sizesBeforeWrite.get(doc.trace)
  if (!shown) sizesBeforeWrite.set(doc.trace, (shown = { all: new Map(), fresh: new Set() }))
  shown.fresh.add(node)
  if (shown.all.has(node)) return
  const by = { x: sizeSourceOf(node, 'x'), y: sizeSourceOf(node, 'y') }
  const isOwn = by.x === 'SIZE' && by.y === 'SIZE'
  shown.all.set(node, { size: isOwn ? node.get('size') : node.laid.size, by })
}

/** Forgets an instance's former size because the running write sets a new one. */
function ignoreFormerSize({ trace }: Doc, node: DocNode) {
  if (!trace) return
  const shown = sizesBeforeWrite.get(trace)
  if (shown) shown.all.set(node, null)
  else sizesBeforeWrite.set(trace, { all: new Map([[node, null]]), fresh: new Set() })
}

/** Stores the former size of instances if the write has ended what determined it, so that they don't change. */
export function storeFormerInstanceSizes(doc: Doc) {
  const shown = doc.trace && sizesBeforeWrite.get(doc.trace)
  if (!shown?.fresh.size) return
  for (const node of shown.fresh) {
    const before = shown.all.get(node)
    if (before && node.page) storeFormerInstanceSize(doc, node, before)
  }
  shown.fresh.clear()
}

function storeFormerInstanceSize(doc: Doc, node: DocNode, formerSize: FormerSize) {
  const { size, by } = formerSize
  // the write may have changed only the parent, so the values cached for the instance are discarded
  if (node.parent?.rec.isSlotContent) doc.markChanged(node.parent, FieldGroup.LAYOUT)
  doc.markChanged(node, FieldGroup.GEOMETRY)
  const now = { x: sizeSourceOf(node, 'x'), y: sizeSourceOf(node, 'y') }
  const tied = AXES.filter((axis) => now[axis] === 'EDGES' && by[axis] !== 'EDGES')
  // The size follows the parent's edges from now on, and is computed from the stored size. So the visible size must be
  // stored.
  if (tied.length) {
    const recorded = { ...(node.rec.size ?? size) }
    for (const axis of tied) recorded[axis] = size[axis]
    doc.setFields(node, { size: recorded })
  }
  const isLeft = AXES.some((axis) => now[axis] === 'SIZE' && by[axis] !== 'SIZE')
  if (isLeft) {
    const own = node.get('size')
    if (AXES.every((axis) => now[axis] !== 'SIZE' || Math.abs(own[axis] - size[axis]) < 0.001)) return
    formerSize.isGiven = !findOverride(node.rec.symbolData, [])?.size
    doc.setFields(node, hooks.toInstanceRecordFields(node.rec, { size }))
  } else if (formerSize.isGiven) {
    // A drag has moved the instance out of its parent and back. The size that was stored in between is no longer
    // needed.
    formerSize.isGiven = false
    doc.setFields(node, {
      ...hooks.toInstanceRecordFields(node.rec, { size: undefined }),
      size: node.rec.size,
    })
  }
}

const exactComputedBox = ({ laid }: DocNode) => ({
  size: storableSize(laid.size),
  transform: ensureSinglePrecision(laid.transform),
})

const isSizedByParent = (node: DocNode, axis: Axis) => ['FLOW', 'EDGES'].includes(sizeSourceOf(node, axis))

/**
 * Returns the record for a copy of a layer. Copies of instances and texts get the size that is visible now, because the
 * copy may be pasted where nothing else determines it.
 */
export function withVisibleSize(node: DocNode, copiedFields: NodeChange): NodeChange {
  if (node.type === 'TEXT' && copiedFields.size) return { ...copiedFields, ...exactComputedBox(node) }
  if (node.type !== 'INSTANCE' || !AXES.some((axis) => isSizedByParent(node, axis))) return copiedFields
  return { ...copiedFields, ...hooks.toInstanceRecordFields(copiedFields, { size: node.laid.size }) }
}

/** Removes the size that an instance got when it was copied, if the pasted instance looks the same without it. */
export function removeRedundantSize(write: Write, node: DocNode) {
  if (node.type !== 'INSTANCE' || !AXES.some((axis) => isSizedByParent(node, axis))) return
  const { symbolData } = node.rec
  const size = node.get('size')
  write.set(node, { size: undefined })
  const own = node.get('size')
  if (AXES.some((axis) => !isSizedByParent(node, axis) && own[axis] !== size[axis]))
    write.set(node, { symbolData })
  write.doc.setFields(node, { size })
}
