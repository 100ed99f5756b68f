import {
  isAutoLayoutMode,
  isFrame,
  isLayer,
  isSizedByContent,
  type LayerKind,
} from '../../src/shared/document/layer-kinds.ts'
import { areMatricesEqual } from '../../src/shared/geometry/matrix.ts'
import type { Axis } from '../../src/shared/geometry/sizing.ts'
import type { Doc } from '../doc/doc.ts'
import { borrowMarks, returnMarksToPool } from '../doc/marked-nodes.ts'
import type { DocNode } from '../doc/node.ts'
import type { ChangeLog } from '../hooks.ts'
import type { Layer, NodeChange, Vector } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { TEXT_LAYOUT_FIELDS } from '../text/text-spec.ts'
import { clampLength } from './distribute.ts'
import { createCellAnchorLookup, measureGrid } from './edit-in-layout.ts'
import { storeAutoRows, storeMissingRows } from './grid-track-labels.ts'
import { affectsOwnSize, rememberInstanceSizes, sizeSourceOf } from './keep-instance-sizes.ts'
import { rememberTextsWithoutFont } from './late-fonts.ts'
import { layoutKindOf } from './layout-cell.ts'
import { layoutFieldsOf } from './layout-fields.ts'
import {
  isTextChangedByWrite,
  isTextPositionedByWrite,
  markTextChanged,
  markTextPositioned,
} from './measure-text.ts'
import { isPositionedByAutoLayout } from './position-fields.ts'
import { type DerivedLayer, layOutMarked } from './run-layout.ts'

/**
 * For each write in progress: the containers that it has resized, and the size that each of them had when the positions
 * of its children were stored.
 * Resizing a container doesn't change the records of its children at once. Their visible positions are computed from
 * the stored positions and the old size of the container. They are only stored when a write needs them in the records.
 * So a drag always starts from the original positions, and a container that was very small for a moment doesn't distort
 * its content.
 */
const resizedContainers = new WeakMap<object, Map<DocNode, Vector>>()

function resizedContainersIn(trace: object): Map<DocNode, Vector> {
  const open = resizedContainers.get(trace) ?? new Map<DocNode, Vector>()
  resizedContainers.set(trace, open)
  return open
}

export const containersResizedByWrite = (doc: Doc): Map<DocNode, Vector> | undefined => {
  const { trace } = doc
  return trace ? resizedContainers.get(trace) : undefined
}

/**
 * Returns the size that a container had when the positions of its children were stored. The children's constraints are
 * computed from this size.
 */
export function constraintReferenceSize(doc: Doc, container: Layer): Vector {
  return (
    (container as Partial<DocNode>).animationState?.sizeWithoutAnimation ??
    containersResizedByWrite(doc)?.get(container as DocNode) ??
    (container as Partial<DerivedLayer>).referenceSize ??
    storedReferenceSize(container)
  )
}

export function setConstraintReferenceSize(container: DocNode, size: Vector) {
  const { trace } = container.doc
  if (trace) resizedContainersIn(trace).set(container, size)
}

/**
 * Returns the size that a container had when the positions of its children were stored, if the write in progress hasn't
 * resized it. This can differ from the size that `get` returns. In an instance's slot, `get` returns the slot's size.
 * And if a variable sets the size, auto layout or a limit may have overruled the variable.
 */
function storedReferenceSize(layer: Layer): Vector {
  const shown = layer.get('size')
  if (layer.containingInstance) return shown
  const { size, isSlotContent } = layer.node.rec
  if (!size || size === shown) return shown
  if (isSlotContent) return size
  if (layer.node.type === 'INSTANCE') return shown
  return {
    x: isSizeOverruled(layer, 'x') ? size.x : shown.x,
    y: isSizeOverruled(layer, 'y') ? size.y : shown.y,
  }
}

function isSizeOverruled(layer: Layer, axis: Axis): boolean {
  const ruler = sizeSourceOf(layer, axis)
  if (ruler === 'FLOW' || ruler === 'CONTENT') return true
  const [min, max] = [layer.get('minSize')?.value?.[axis] ?? 0, layer.get('maxSize')?.value?.[axis] ?? 0]
  const shown = layer.get('size')[axis]
  return clampLength(shown, { min, max }) !== shown
}

/** Whether a variable determines the size of a layer that has children. Always false for instances. */
export const hasSizeBoundToVariable = ({ rec, type, nodes }: DocNode): boolean =>
  type !== 'INSTANCE' &&
  nodes.length > 0 &&
  !!rec.parameterConsumptionMap?.entries?.some(
    ({ variableField }) => variableField === 'WIDTH' || variableField === 'HEIGHT',
  )

/**
 * Runs before a change that may resize a container whose size follows a variable. Remembers the visible size, because
 * the constraints of the children must be computed from this size.
 */
export function rememberSizeBoundToVariable(doc: Doc, node: DocNode) {
  const { trace } = doc
  if (!trace?.isWrite || !hasSizeBoundToVariable(node) || !node.page) return
  const open = resizedContainersIn(trace)
  if (!open.has(node)) open.set(node, node.differingFields ? storedReferenceSize(node) : node.laid.size)
}

/**
 * Runs for pasted layers whose size follows a variable. Remembers the size that such a layer had when it was copied,
 * because the positions of its children belong to this size. The variable may have another value in this document.
 */
export function rememberPastedSize(doc: Doc, node: DocNode) {
  const { size } = node.rec
  if (!size || !hasSizeBoundToVariable(node) || !doc.trace) return
  resizedContainersIn(doc.trace).set(node, size)
}

const GROWTH_FIELDS = ['textAutoResize', 'textAlignHorizontal', 'textAlignVertical'] as const
const TEXT_SIZE_FIELDS = [...TEXT_LAYOUT_FIELDS, 'textAutoResize', 'styleIdForText', 'size'] as const

/**
 * Runs before each write to a node, to store computed positions and sizes that the write would otherwise change.
 * `fields` is null if the list of children changes.
 */
export function storeLayoutBeforeWrite(
  write: Write,
  node: DocNode,
  fields: Partial<NodeChange> | null,
  keepChildren: boolean,
) {
  const doc = write.doc
  if (!doc.trace) return
  // the code below needs the computed positions of layers
  doc.completePendingLayout(node)
  if (!fields) {
    storeChildPositions(doc, node, true)
    return
  }
  if (stopsBeingGroup(node, fields)) normalizeGroupOrigin(doc, node)
  if ('minSize' in fields || 'maxSize' in fields) rememberSizeBoundToVariable(doc, node)
  const ends = storeChildLayoutBeforeWrite(doc, node, fields)
  if (!ends && affectsOwnSize(fields) && isPositionedByAutoLayout(node)) storeFlowPosition(doc, node)
  if (node.type === 'TEXT') {
    // If a text no longer hugs its characters, or grows in another direction from now on, its visible box is stored.
    // Other devices may measure the text differently
    if (GROWTH_FIELDS.some((field) => field in fields) && !fields.size) storeComputedBox(doc, node)
    if (TEXT_SIZE_FIELDS.some((field) => field in fields)) markTextChanged(node)
    if ('size' in fields || 'transform' in fields || 'parentIndex' in fields) markTextPositioned(node)
  }
  if ('gridReflowEnabled' in fields && !fields.gridReflowEnabled) anchorChildrenToCurrentCells(doc, node)
  const { parent } = node
  if (
    parent &&
    parent.type !== 'CANVAS' &&
    ('size' in fields || 'transform' in fields || hasConstraintField(fields))
  )
    storeChildPositions(doc, parent)
  if (!fields.size || !node.nodes.length) return
  if (keepChildren) storeChildPositions(doc, node)
  else {
    const open = resizedContainersIn(doc.trace)
    if (!open.has(node)) open.set(node, storedReferenceSize(node))
  }
}

const stopsBeingGroup = (node: DocNode, fields: Partial<NodeChange>): boolean =>
  ('type' in fields || 'resizeToFit' in fields) &&
  isSizedByContent(node) &&
  !isSizedByContent({ type: node.type, resizeToFit: node.resizeToFit, ...fields })

/**
 * Moves the stored origin of a group to the top left corner of its content, without moving any layer on the page.
 * Needed before the group becomes a frame or is scaled, as the children's positions are relative to that origin.
 */
export function normalizeGroupOrigin(doc: Doc, group: DocNode) {
  if (!doc.groupOffsets.delete(group)) return
  for (const node of [group, ...group.nodes]) {
    const { transform } = node
    doc.setFields(node, { transform: doc.toRecordedTransform(transform, node) })
    doc.applyLayoutResult(node, { transform })
  }
}

/**
 * Runs before a write that may remove what determines the sizes and positions of a container's children, such as auto
 * layout. Stores the visible ones where necessary. Returns whether the container loses its auto layout.
 */
export function storeChildLayoutBeforeWrite(
  doc: Doc,
  container: DocNode,
  fields: Partial<NodeChange>,
): boolean {
  const ends = endsAutoLayout(container, fields)
  // the same write may have resized or moved some of these layers before, so their positions must be computed first
  if (ends && [container, ...container.nodes].some((node) => doc.pendingForLayout.has(node)))
    layOutMarked(doc, { nodes: [container], bits: [255] })
  rememberInstanceSizes(doc, container, fields)
  if (ends) storeFlowPositions(doc, container)
  return ends
}

function storeFlowPositions(doc: Doc, container: DocNode) {
  storeChildPositions(doc, container)
  for (const child of container.nodes) storeFlowPosition(doc, child, true)
  // the positions that were just stored belong to the container's present size, so store this size as well
  containersResizedByWrite(doc)?.delete(container)
  const [was, { size }] = [storedReferenceSize(container), container.laid]
  if (isFarApart(was.x, size.x) || isFarApart(was.y, size.y))
    doc.setFields(container, { size: roundTo32Bit(size) })
}

/**
 * Anchors the children of a grid to their present cells. Needed when a grid that placed its children one after another
 * stops doing so. Without anchors, all of them would move to the first cell.
 */
function anchorChildrenToCurrentCells(doc: Doc, grid: DocNode) {
  if (grid.get('stackMode') !== 'GRID' || !grid.get('gridReflowEnabled') || !grid.nodes.length) return
  storeMissingRows(doc, grid)
  const { cell, grid: cells } = measureGrid(grid)
  const anchors = createCellAnchorLookup(grid)
  const places = cell.flowChildren.map((kid) => ({ node: kid.layer as DocNode, ...cells.placeOf(kid) }))
  for (const { node, column, row } of places) doc.setFields(node, anchors(column, row))
}

const hasConstraintField = (fields: Partial<NodeChange>) =>
  'horizontalConstraint' in fields || 'verticalConstraint' in fields || 'stackPositioning' in fields

/**
 * Stores the current positions of a resized container's children in their records, and the container's current size in
 * the container's record. `isChildAdded`: whether a child is being added, which may be the first child that follows the
 * container's edges.
 */
function storeChildPositions(doc: Doc, container: DocNode, isChildAdded = false) {
  const open = resizedContainers.get(doc.trace as object)
  const size = storedReferenceSize(container)
  const isOpen = open?.has(container)
  if (!isOpen && size.x === container.laid.size.x && size.y === container.laid.size.y) return
  if (
    !hasChildrenFollowingEdges(container) &&
    !(isChildAdded && isAutoLayoutMode(container.get('stackMode')))
  )
    return
  // lays out only what has changed since the last time, as one write may call this for thousands of rows
  const fresh = doc.pendingForLayout.takeNew()
  if (fresh.nodes.length) layOutMarked(doc, fresh)
  const laid = container.laid
  for (const child of childrenFollowingEdges(container)) storeComputedBox(doc, child)
  resizedContainers.get(doc.trace as object)?.delete(container)
  if (size.x !== laid.size.x || size.y !== laid.size.y)
    doc.setFields(container as never, { size: roundTo32Bit(laid.size) })
}

function storeComputedBox(doc: Doc, node: DocNode) {
  const { size: now, transform } = node.laid
  const was = node.get('size')
  const place = doc.toRecordedTransform(transform, node)
  if (was.x === now.x && was.y === now.y && areMatricesEqual(node.get('transform'), place)) return
  // The positions of this layer's children were stored for its old size, so remember that size
  if (node.nodes.length && layoutKindOf(node) !== 'GROUP' && (was.x !== now.x || was.y !== now.y)) {
    const open = resizedContainersIn(doc.trace!)
    if (!open.has(node)) open.set(node, storedReferenceSize(node))
  }
  doc.setFields(node, { size: roundTo32Bit(now), transform: place })
  if (place !== transform) doc.applyLayoutResult(node, { transform })
}

/**
 * Whether a write removes a container's auto layout, so that a row, column or grid no longer positions its children.
 */
function endsAutoLayout(node: DocNode, fields: Partial<NodeChange>): boolean {
  if (!('stackMode' in fields || 'type' in fields || 'resizeToFit' in fields)) return false
  const { type, resizeToFit, isStateGroup } = node
  const flows = (kind: LayerKind, mode: NodeChange['stackMode']) => isFrame(kind) && isAutoLayoutMode(mode)
  const now = node.get('stackMode')
  const next = 'stackMode' in fields ? fields.stackMode : now
  return flows(node, now) && !flows({ type, resizeToFit, isStateGroup, ...fields }, next)
}

/**
 * Stores the position of a child that leaves an auto layout, so that it stays where it is. Its record may contain an
 * older position, because a variable can move layers without changing their records.
 */
function storeFlowPosition(doc: Doc, node: DocNode, isLaidOut = false) {
  const { before = {} } = doc.trace!.get(node) ?? {}
  const isOwn = 'transform' in before || ('size' in before && !isLaidOut)
  if (isPositionedByAutoLayout(node) && !isOwn) storeComputedBox(doc, node)
}

/** Returns the layers that can follow a container's edges: its children, and the layers in groups among them. */
const childrenFollowingEdges = (container: DocNode): DocNode[] =>
  container.nodes.flatMap((child) =>
    layoutKindOf(child) === 'GROUP' ? [child, ...childrenFollowingEdges(child)] : child,
  )

/**
 * Whether any child follows the container's edges, instead of being positioned by auto layout or determining the size
 * of a group.
 */
function hasChildrenFollowingEdges(container: DocNode): boolean {
  const kind = layoutKindOf(container)
  if (kind === 'BOX') return container.type !== 'SECTION'
  return kind !== 'GROUP' && container.nodes.some((child) => child.get('stackPositioning') === 'ABSOLUTE')
}

const roundTo32Bit = ({ x, y }: Vector): Vector => ({ x: Math.fround(x), y: Math.fround(y) })

/**
 * Returns the layers whose computed position and size must be stored with a write. Checks the containers that the write
 * has changed, and containers that were resized or moved as a result. Changes caused by variables, styles and main
 * components are only shown, not stored.
 */
export function findLayersWithUnstoredLayout(doc: Doc, written: ChangeLog): Iterable<DocNode> {
  rememberTextsWithoutFont(doc, written)
  const found = borrowMarks()
  const seen = borrowMarks()
  const following = new Set<DocNode>()
  const queue: DocNode[] = []
  const open = (container: DocNode | null) => {
    if (container && isLayer(container.type) && seen.add(container)) queue.push(container)
  }
  written.forEach(({ removed }, node) => {
    if (removed || !node.page) return
    open(node)
    open(node.parent)
  })
  for (const container of written.lists) if (container.page) open(container)
  const resized = containersResizedByWrite(doc)
  if (resized) for (const container of resized.keys()) if (container.page) open(container)
  for (let container = queue.pop(); container; container = queue.pop()) {
    if (layoutFieldsOf(container).stackMode === 'GRID') storeAutoRows(doc, container)
    // a size that follows a variable is stored only if the children's positions have changed with it
    const laidAnew =
      (differsFromRecord(container) && !differsOnlyByTextMeasurement(container)) ||
      (isStoredSizeOld(container) &&
        (!!resized?.has(container) ||
          (hasSizeBoundToVariable(container) && container.nodes.some(differsFromRecord))))
    if (laidAnew) found.add(container)
    // A group that is the only child of another group always has the same corner as the outer one. If it moves, only
    // the record of the outer group changes, so the parent must be checked too
    if (found.has(container) || layoutKindOf(container) === 'GROUP') open(container.parent)
    // layers in groups follow the edges of the frame around them, even if the group itself keeps its box
    const { nodes } = container
    const follows =
      nodes.length > 0 && (laidAnew || following.has(container) || !!written.get(container)?.before.size)
    for (const child of nodes) {
      const holds = child.nodes.length > 0
      if (follows && holds && layoutKindOf(child) === 'GROUP' && !following.has(child)) {
        following.add(child)
        seen.delete(child)
        open(child)
      }
      if (!differsFromRecord(child) || (!follows && differsOnlyByTextMeasurement(child))) continue
      found.add(child)
      if (holds || layoutKindOf(child) === 'GRID') open(child)
    }
  }
  const { nodes } = found.list()
  returnMarksToPool(found, seen)
  return nodes
}

function differsFromRecord(node: DocNode): boolean {
  const { size } = node
  const transform = node.doc.toRecordedTransform(node.transform, node)
  const inputs = layoutFieldsOf(node)
  const recorded = (!node.rec.isSlotContent && inputs.size) || storedReferenceSize(node)
  const own = inputs.transform ?? node.get('transform')
  return (
    (size !== recorded && (isFarApart(size.x, recorded.x) || isFarApart(size.y, recorded.y))) ||
    (transform !== own && (isFarApart(transform.m02, own.m02) || isFarApart(transform.m12, own.m12)))
  )
}

/**
 * Whether a text's position differs from its record only because this device measures the text differently, for example
 * with a fallback font. Storing the position would move the text for all users who have the font.
 */
function differsOnlyByTextMeasurement(node: DocNode): boolean {
  if (node.type !== 'TEXT' || isTextChangedByWrite(node) || isTextPositionedByWrite(node)) return false
  if (!node.parent || layoutKindOf(node.parent) === 'GROUP' || isPositionedByAutoLayout(node)) return false
  return !areMatricesEqual(node.transform, node.get('transform'))
}

const isStoredSizeOld = ({ rec, size }: DocNode) =>
  !!rec.size && (isFarApart(size.x, rec.size.x) || isFarApart(size.y, rec.size.y))

export const isFarApart = (a: number, b: number) => Math.abs(a - b) > 0.001
