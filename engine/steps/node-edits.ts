import {
  canChangeTypeInPlace,
  changedItemKeys,
  createDetachedLayerEntry,
  deepEqual,
  isChangeWithoutBlobs,
  MessageBlobs,
  mapBlobIndices,
  previousTexts,
  readField,
  writeField,
} from '../../src/shared/document/index.ts'
import { isAutoLayoutMode, isGroup, isLayer } from '../../src/shared/document/layer-kinds.ts'
import { areMatricesEqual, IDENTITY_MATRIX, multiply } from '../../src/shared/geometry/matrix.ts'
import {
  DERIVED,
  type GUID,
  guidKey,
  type ItemChange,
  type Matrix,
  type Message,
  MODEL,
  type NodeChange,
  UNCLEARABLE,
} from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { withAncestors } from '../doc/layer-tree.ts'
import { type DocNode, MAX_ANCESTORS } from '../doc/node.ts'
import type { IndexedChangeLog } from '../doc/trace.ts'
import type { NodeChangeLog } from '../hooks.ts'
import { hasOtherParent, originShareOfGrowth, withoutOriginMove } from './changed-since-step.ts'

/**
 * The change that a step made to one node, for undo: the node was created, removed or changed. In `before` and `after`,
 * undefined means that the field was absent.
 */
export interface NodeEdit {
  created?: NodeChange
  removed?: NodeChange
  /**
   * For a removed node, the ids of its ancestors, nearest first. If undo can't find its parent any more, it restores
   * the node in the next ancestor that still exists.
   */
  ancestors?: readonly string[]
  before?: Partial<NodeChange>
  after?: Partial<NodeChange>
  /** Fields that only layout changed. They don't count as this user's changes. */
  laid?: string[]
  /**
   * How far a step moved the origin of a group, to which the positions of the layers in it are relative. Undo moves
   * these layers by the same distance, so that they stay in place. Only former versions of the application stored such
   * steps.
   */
  shift?: { x: number; y: number }
  /**
   * The transform from the parent's coordinates to those of the page, as it was when the step ended. With it, undo can
   * still tell where the layer was on the page after other users have moved the parent, or put the layer into another
   * one.
   */
  corner?: PageTransform
  /**
   * The former parent, if the step removed the layer or moved it out of a group. Undo needs this if other users have
   * changed or deleted that parent.
   */
  left?: FormerParent
  /**
   * If the step added or removed auto layout: the positions of the children that the step didn't move, by id. When undo
   * reverts the auto layout, they return there. Steps of former versions also have this if they moved a group's origin.
   */
  still?: Record<string, NodeChange['transform']>
}
/** What a step did to each node, by the node's id. */
export type Edits = Map<string, NodeEdit>

/**
 * The transform from a node's own coordinates to those of its page. `of` is the node's id. The positions of the node's
 * children are in these coordinates.
 */
export interface PageTransform extends Matrix {
  of?: string
}

/**
 * A parent from which a step has moved layers to another parent. `corner` is the transform from this parent's
 * coordinates to page coordinates when the step ended. For a group, `beside` contains the positions of some layers that
 * stayed in the group.
 */
export interface FormerParent {
  corner: Matrix
  /**
   * The transform from the coordinates of this parent's own parent to those of the page, when the step ended. Missing
   * in steps that former versions of the application stored.
   */
  around?: PageTransform
  beside: [key: string, place: Matrix][]
}

/**
 * Cleans up a write's change log: removes fields that have their old value again, and then nodes without any changed
 * field.
 */
export function removeUnchanged(changeLog: IndexedChangeLog) {
  changeLog.forEach((notes, node) => {
    if (notes.created || notes.removed) return
    const { before } = notes
    const { rec } = node
    let changed = false
    for (const field in before) {
      const was = readField(before, field)
      const now = readField(rec, field)
      // a separate comparison for transforms is faster, as large steps consist mostly of them
      const same =
        field === 'transform' && was && now
          ? areMatricesEqual(was as Matrix, now as Matrix)
          : deepEqual(was, now)
      if (same) delete before[field as keyof NodeChange]
      else changed = true
    }
    if (!changed) changeLog.delete(node)
    // after a change of the parent, the same transform means another position, so undo must restore it together with
    // the parent
    else if (before.parentIndex && rec.transform && hasOtherParent(before, rec) && !('transform' in before))
      before.transform = rec.transform
  })
}

export function editsFromLog(changeLog: IndexedChangeLog): Edits {
  const edits: Edits = new Map()
  for (const [node, notes] of changeLog) edits.set(node.key, editFromLog(node, notes, changeLog))
  return edits
}

export function editFromLog(node: DocNode, notes: NodeChangeLog, changeLog: IndexedChangeLog): NodeEdit {
  if (notes.created) {
    const corner = groupToPageTransform(node.parent)
    return { created: node.rec, ...(corner && { corner }) }
  }
  if (notes.removed) {
    const removed = recordBeforeWrite(node, notes)
    const around = removed.parentIndex && node.doc.node(removed.parentIndex.guid)
    const left = around && isLayer(around.type) && describeFormerParent(around, changeLog)
    return { removed, ancestors: ancestorIdsBeforeWrite(node, changeLog), ...(left && { left }) }
  }
  const { shift } = notes
  const isOtherFlow = togglesAutoLayout(node, notes.before)
  const { before, laid } =
    isOtherFlow || movesAlignedText(node, notes.before) ? withSizeLogged(node, notes) : notes
  const corner = 'transform' in before && node.parent ? childrenToPageTransform(node.parent) : undefined
  const group = groupMovedOutOf(node, before)
  const after: Record<string, unknown> = {}
  for (const field in before) writeField(after, field, readField(node.rec, field))
  return {
    before,
    after,
    ...(laid && { laid }),
    ...(corner && { corner }),
    ...(group && { left: describeFormerParent(group, changeLog) }),
    ...(shift && { shift }),
    ...((shift || isOtherFlow) && {
      still: positionsOfUnmovedChildren(node, (child) => changeLog.get(child)),
    }),
  }
}

/**
 * Whether a write moved a text whose position also changes with its characters, for example a centred one. Undo needs
 * the size that belongs to its old position, as other users may change the characters.
 */
export const movesAlignedText = ({ rec, parent }: DocNode, oldValues: Partial<NodeChange>): boolean =>
  rec.type === 'TEXT' && 'transform' in oldValues && !!originShareOfGrowth(rec, parent?.rec)

/**
 * Adds the size to the logged changes of a node, although the write didn't change it. This is for nodes that got or
 * lost auto layout: because of it, the node may be resized later when other users change its contents, and undo must
 * then know the original size. The same applies to texts of `movesAlignedText`.
 */
function withSizeLogged(
  { rec }: DocNode,
  { before, laid = [] }: NodeChangeLog,
): Pick<NodeChangeLog, 'before' | 'laid'> {
  return 'size' in before
    ? { before, laid }
    : { before: { ...before, size: rec.size }, laid: [...laid, 'size'] }
}

/** Returns the transform from a group's coordinates to those of its page. Undefined for other nodes. */
export const groupToPageTransform = (parent: DocNode | null): PageTransform | undefined =>
  parent && isGroup(parent.rec) ? childrenToPageTransform(parent) : undefined

/**
 * Returns the transform that converts the positions in the records of a node's children to coordinates of the page. For
 * a group, these positions are relative to its recorded origin, which can differ from its visible corner (see
 * `Doc.groupOffsets`).
 */
export function childrenToPageTransform(parent: DocNode): PageTransform {
  const { doc, key, page, type } = parent
  if (type === 'CANVAS') return { ...IDENTITY_MATRIX, of: key }
  const transform = page
    ? withoutOriginMove(doc.pageMatrix(parent), doc.groupOffsets.get(parent))
    : recordedTransformFromTop(parent)
  return { ...transform, of: key }
}

/**
 * Returns the transform from a node's coordinates to those around its outermost ancestor, computed from the records.
 * Used for layers whose parent another user has deleted: until they get a new parent, they are on no page, and their
 * layout isn't up to date.
 */
const recordedTransformFromTop = (node: DocNode): Matrix =>
  withAncestors(node).reduce(
    (transform, { rec }) => multiply(rec.transform ?? IDENTITY_MATRIX, transform),
    IDENTITY_MATRIX,
  )

/**
 * Returns a function that finds a node by its id and returns its `childrenToPageTransform`, or undefined if the node
 * was deleted.
 */
export const pageTransformFinder =
  (doc: Doc) =>
  (key: string): PageTransform | undefined => {
    const parent = doc.node(key)
    return parent ? childrenToPageTransform(parent) : undefined
  }

/** Whether a write added auto layout to a node or removed it. `oldValues` has the old values of the changed fields. */
export const togglesAutoLayout = ({ rec }: DocNode, oldValues: Partial<NodeChange>): boolean =>
  'stackMode' in oldValues && isAutoLayoutMode(rec.stackMode) !== isAutoLayoutMode(oldValues.stackMode)

/**
 * When a step moves layers out of a group, the positions of this many remaining layers are stored in
 * `FormerParent.beside`. A few are enough to find out later whether the group's origin has moved.
 */
const MAX_SIBLINGS_STORED = 4

/**
 * Returns the group from which a write moved a layer to another parent. Null if there was no group, or if it doesn't
 * exist any more.
 */
export function groupMovedOutOf({ doc, rec }: DocNode, oldValues: Partial<NodeChange>): DocNode | null {
  const group =
    oldValues.parentIndex && hasOtherParent(oldValues, rec) && doc.node(oldValues.parentIndex.guid)
  return group && isGroup(group.rec) ? group : null
}

/**
 * Describes the group that layers have left in a step. All these layers share one object, as there may be thousands.
 * `cacheKey` can be any object that identifies the step.
 */
export function describeFormerParent(parent: DocNode, cacheKey: object): FormerParent {
  const known = formerParentsByStep.get(cacheKey) ?? new Map<DocNode, FormerParent>()
  formerParentsByStep.set(cacheKey, known)
  let left = known.get(parent)
  if (!left) {
    const beside = isGroup(parent.rec) ? parent.nodes.slice(0, MAX_SIBLINGS_STORED) : []
    left = {
      corner: childrenToPageTransform(parent),
      ...(parent.parent && { around: childrenToPageTransform(parent.parent) }),
      beside: beside.map(({ key, rec }) => [key, rec.transform ?? IDENTITY_MATRIX]),
    }
    known.set(parent, left)
  }
  return left
}
const formerParentsByStep = new WeakMap<object, Map<DocNode, FormerParent>>()

/**
 * Whether layout moved a node and nothing else happened to it. This applies to most nodes in a large step, so their
 * changes are created in a simpler and faster way.
 */
function wasOnlyMovedByLayout({ created, before, laid, shift }: NodeChangeLog): boolean {
  if (!laid || created || shift || !before.transform) return false
  for (const field in before) if (field !== 'transform') return false
  return true
}

/**
 * Returns the positions of a container's children that a step left in place, by id. `changesOf` returns what the step
 * did to a child.
 */
export function positionsOfUnmovedChildren(
  container: DocNode,
  changesOf: (child: DocNode) => { created?: unknown; before?: object } | undefined,
): NodeEdit['still'] {
  const still: NodeEdit['still'] = {}
  for (const child of container.nodes) {
    const { created, before = {} } = changesOf(child) ?? {}
    if (!created && !('transform' in before)) still[child.key] = child.rec.transform
  }
  return still
}

export function recordBeforeWrite(node: DocNode, notes: NodeChangeLog): NodeChange {
  return hasAnyField(notes.before) ? { ...node.rec, ...notes.before } : node.rec
}

/** Returns a node's parent and position key from before the write. */
function parentBeforeWrite({ rec }: DocNode, notes: NodeChangeLog | undefined): NodeChange['parentIndex'] {
  return notes && 'parentIndex' in notes.before ? notes.before.parentIndex : rec.parentIndex
}

/** Returns the ids of all ancestors that a node had before the write, nearest first. Siblings share one list. */
export function ancestorIdsBeforeWrite(node: DocNode, changeLog: IndexedChangeLog): readonly string[] {
  let ref = parentBeforeWrite(node, changeLog.get(node))
  if (!ref) return []
  let known = ancestorListsByLog.get(changeLog)
  if (!known) ancestorListsByLog.set(changeLog, (known = new Map()))
  // the records of siblings contain the same `guid` object, so it can be the key of their common list of ancestors
  const { guid } = ref
  let list = known.get(guid)
  if (!list) {
    const keys = new Set<string>()
    while (ref && keys.size < MAX_ANCESTORS) {
      const key = guidKey(ref.guid)
      if (keys.has(key)) break
      keys.add(key)
      const at: DocNode | null = node.doc.node(ref.guid) ?? node.doc.removed(key)
      ref = at ? parentBeforeWrite(at, changeLog.get(at)) : undefined
    }
    known.set(guid, (list = [...keys]))
  }
  return list
}
const ancestorListsByLog = new WeakMap<IndexedChangeLog, Map<GUID, readonly string[]>>()

/**
 * Creates the message that describes a write to the store and to other users. It starts with removed nodes, the deepest
 * first. Created and changed nodes follow, parents before their children. Applied to the old records, it results in the
 * current ones. `refs` are the ids of the nodes, in the same order.
 */
export function createChangeMessage(
  doc: Doc,
  changeLog: IndexedChangeLog,
): { message: Message; refs: string[] } {
  const dense = new MessageBlobs(doc.blobs)
  doc.latest.blobs = dense
  const nodeChanges: NodeChange[] = []
  const refs: string[] = []
  const itemChanges: ItemChange[] = []
  const send = (node: DocNode, change: NodeChange) => {
    nodeChanges.push(change)
    refs.push(node.key)
  }
  const removed: DocNode[][] = []
  const kept: DocNode[][] = []
  changeLog.forEach((notes, node) => {
    const level = notes.removed
      ? (removed[ancestorIdsBeforeWrite(node, changeLog).length] ??= [])
      : (kept[ancestorCountOf(node)] ??= [])
    level.push(node)
  })
  for (const node of removed.reverse().flat()) send(node, { guid: node.guid, phase: 'REMOVED' })
  for (const level of kept)
    for (const node of level ?? []) {
      const notes = changeLog.get(node)!
      if (wasOnlyMovedByLayout(notes)) {
        send(node, { guid: node.guid, transform: node.rec.transform })
        continue
      }
      const { created, before } = notes
      const anew = created || ('type' in before && !canChangeTypeInPlace(before.type, node.rec.type))
      // the store can't change the type of most nodes, so the node is removed and created again
      if (anew && !created) send(node, { guid: node.guid, phase: 'REMOVED' })
      const change = anew ? nodeChangeForCreation(node) : nodeChangeForUpdate(node, notes, itemChanges)
      send(node, isChangeWithoutBlobs(change) ? change : mapBlobIndices(MODEL, change, dense.index, true))
      if (notes.madeOf) itemChanges.push(createDetachedLayerEntry(node.guid, notes.madeOf))
      if (anew) continue
      doc.latest.notes = notes
      doc.latest.change = change
    }
  const message: Message = {
    type: 'NODE_CHANGES',
    sessionID: doc.sessionID,
    ackID: 0,
    nodeChanges,
    blobs: dense.blobs,
    ...(itemChanges.length > 0 && { itemChanges }),
  }
  return { message, refs }
}

export function ancestorCountOf(node: DocNode): number {
  let depth = 0
  for (let up = node.parent; up && depth < MAX_ANCESTORS; up = up.parent) depth++
  return depth
}

function nodeChangeForCreation({ guid, rec }: DocNode): NodeChange {
  const change: Record<string, unknown> = { guid, phase: 'CREATED' }
  for (const field in rec) {
    const value = rec[field as keyof NodeChange]
    if (value != null && field !== 'phase' && !DERIVED.has(field)) change[field] = value
  }
  return change
}

const FIELDS = MODEL.definition('NodeChange').byName

function nodeChangeForUpdate(
  { guid, rec }: DocNode,
  { before, seen }: NodeChangeLog,
  collectedItemChanges: ItemChange[],
): NodeChange {
  const change: NodeChange = { guid }
  // set these two fields first: they come before most others in the schema, and fields in the order of the schema are
  // encoded without sorting
  if (rec.transform && 'transform' in before) change.transform = rec.transform
  if (rec.size && 'size' in before) change.size = rec.size
  let cleared: number[] | undefined
  for (const field in before) {
    const value = readField(rec, field)
    if (value != null) writeField(change, field, value)
    else if (!UNCLEARABLE.has(field)) (cleared ??= []).push(FIELDS.get(field)!.value)
    const keys = changedItemKeys(field, readField(before, field), value)
    if (!keys) continue
    const texts = previousTexts(field, readField(before, field), keys)
    const shown = seen && readField(seen, field)
    if (shown) {
      const rest = keys.filter((key) => !texts.some((text) => text.key === key))
      texts.push(...previousTexts(field, shown, rest).map((text) => ({ ...text, isShown: true })))
    }
    collectedItemChanges.push({ guid, field, keys, ...(texts.length > 0 && { texts }) })
  }
  if (cleared) change.clearedFields = cleared.sort((a, b) => a - b)
  return change
}

export function hasAnyField(record: object): boolean {
  for (const _ in record) return true
  return false
}
