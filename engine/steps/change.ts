import {
  changedItems,
  DenseBlobs,
  isFlat,
  isTypeConversion,
  madeOf,
  putIn,
  rebaseBlobIndices,
  sameValue,
  textsBefore,
  valueIn,
} from '../../src/shared/document/index.ts'
import { isFlow, isGroup, isLayer } from '../../src/shared/document/kinds.ts'
import { IDENTITY, sameMatrix } from '../../src/shared/geometry/matrix.ts'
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
import { type DocNode, MAX_DEPTH } from '../doc/node.ts'
import type { Trace } from '../doc/trace.ts'
import type { NodeTrace } from '../hooks.ts'
import { isElsewhere, withoutShift } from './others.ts'

/** What a write did to one node, kept for undo. An undefined value stands for an absent field. */
export interface NodeEdit {
  created?: NodeChange
  removed?: NodeChange
  /** Of a removed node: its parents from the nearest up, so that it finds a place when some are gone too. */
  ancestors?: readonly string[]
  before?: Partial<NodeChange>
  after?: Partial<NodeChange>
  /** Fields that only layout wrote: they say nothing about whose work this is. */
  laid?: string[]
  /**
   * How far fitting moved a group's origin, in its own space: taken back from the children it has then. Only steps that a
   * former build has stored did that.
   */
  shift?: { x: number; y: number }
  /**
   * Where what a layer lies in began on its page when the step ended. When somebody moves what lies at a group's edge,
   * that begins elsewhere, and all places in it count from there.
   */
  corner?: Corner
  /** Of a layer that the step took out of a group, or away out of anything. */
  left?: LeftGroup
  /**
   * Children that the step and the fitting together left where they were, with that place; the same of those that it made a
   * row, a column or a grid of, or let out of one.
   */
  still?: Record<string, NodeChange['transform']>
}
export type Edits = Map<string, NodeEdit>

/** Where a layer begins on its page, and which one it is: what somebody groups anew counts from another. */
export interface Corner extends Matrix {
  of?: string
}

/** Where a layer's parent began on its page when a step ended, and of a group where some of the layers in it lay. */
export interface LeftGroup {
  corner: Matrix
  /** The same of what that lay in. Steps that a former build has stored lack it. */
  around?: Corner
  beside: [key: string, place: Matrix][]
}

/** Drops what ended as it began. */
export function trimTrace(trace: Trace) {
  trace.forEach((notes, node) => {
    if (notes.created || notes.removed) return
    const { before } = notes
    const { rec } = node
    let changed = false
    for (const field in before) {
      const was = valueIn(before, field)
      const now = valueIn(rec, field)
      // places are most of what large steps change
      const same =
        field === 'transform' && was && now ? sameMatrix(was as Matrix, now as Matrix) : sameValue(was, now)
      if (same) delete before[field as keyof NodeChange]
      else changed = true
    }
    if (!changed) trace.delete(node)
    // its place counts from what it lies in: in another layer the same numbers mean another place
    else if (before.parentIndex && rec.transform && isElsewhere(before, rec) && !('transform' in before))
      before.transform = rec.transform
  })
}

export function editsOf(trace: Trace): Edits {
  const edits: Edits = new Map()
  for (const [node, notes] of trace) edits.set(node.key, editOf(node, notes, trace))
  return edits
}

export function editOf(node: DocNode, notes: NodeTrace, trace: Trace): NodeEdit {
  if (notes.created) {
    const corner = cornerOf(node.parent)
    return { created: node.rec, ...(corner && { corner }) }
  }
  if (notes.removed) {
    const removed = originalOf(node, notes)
    const around = removed.parentIndex && node.doc.node(removed.parentIndex.guid)
    const left = around && isLayer(around.type) && leftGroup(around, trace)
    return { removed, ancestors: ancestorsOf(node, trace), ...(left && { left }) }
  }
  const { shift } = notes
  const isOtherFlow = changesFlow(node, notes.before)
  const { before, laid } = isOtherFlow ? withSize(node, notes) : notes
  const corner = 'transform' in before && node.parent ? spaceOf(node.parent) : undefined
  const group = groupLeft(node, before)
  const after: Record<string, unknown> = {}
  for (const field in before) putIn(after, field, valueIn(node.rec, field))
  return {
    before,
    after,
    ...(laid && { laid }),
    ...(corner && { corner }),
    ...(group && { left: leftGroup(group, trace) }),
    ...(shift && { shift }),
    ...((shift || isOtherFlow) && {
      still: stillIn(node, (child) => trace.get(child)),
    }),
  }
}

/** Whoever makes a row of a layer may be why it grows later, when somebody changes what lies in it. */
function withSize({ rec }: DocNode, { before, laid = [] }: NodeTrace): Pick<NodeTrace, 'before' | 'laid'> {
  return 'size' in before
    ? { before, laid }
    : { before: { ...before, size: rec.size }, laid: [...laid, 'size'] }
}

/** Where a group begins on its page; nothing for what doesn't go by the layers in it. */
export const cornerOf = (parent: DocNode | null): Corner | undefined =>
  parent && isGroup(parent.rec) ? spaceOf(parent) : undefined

/** What the places in the records of a parent's children count from: not where a group begins until that is stored. */
export const spaceOf = (parent: DocNode): Corner => ({
  ...(parent.type === 'CANVAS'
    ? IDENTITY
    : withoutShift(parent.doc.pageMatrix(parent), parent.doc.fits.get(parent))),
  of: parent.key,
})

/** The same by its key; undefined for what is gone. */
export const spacesIn =
  (doc: Doc) =>
  (key: string): Corner | undefined => {
    const parent = doc.node(key)
    return parent ? spaceOf(parent) : undefined
  }

/** Whether a step made a row, a column or a grid of the layers in a node, or let them out of one. */
export const changesFlow = ({ rec }: DocNode, before: Partial<NodeChange>): boolean =>
  'stackMode' in before && isFlow(rec.stackMode) !== isFlow(before.stackMode)

/** So many layers are enough to tell whether a group begins elsewhere because of one at its edge. */
const BESIDE = 4

/** The group that a step took a layer out of, if it is still there. */
export function groupLeft({ doc, rec }: DocNode, before: Partial<NodeChange>): DocNode | null {
  const group = before.parentIndex && isElsewhere(before, rec) && doc.node(before.parentIndex.guid)
  return group && isGroup(group.rec) ? group : null
}

/** One for all layers that a step took out of the group: they may be thousands. `step` stands for it. */
export function leftGroup(group: DocNode, step: object): LeftGroup {
  const known = leftGroups.get(step) ?? new Map<DocNode, LeftGroup>()
  leftGroups.set(step, known)
  let left = known.get(group)
  if (!left) {
    const beside = isGroup(group.rec) ? group.nodes.slice(0, BESIDE) : []
    left = {
      corner: spaceOf(group),
      ...(group.parent && { around: spaceOf(group.parent) }),
      beside: beside.map(({ key, rec }) => [key, rec.transform ?? IDENTITY]),
    }
    known.set(group, left)
  }
  return left
}
const leftGroups = new WeakMap<object, Map<DocNode, LeftGroup>>()

/** Whether layout moved it and nothing else happened to it: most layers of a large step, so they take a short way. */
function onlyShoved({ created, before, laid, shift }: NodeTrace): boolean {
  if (!laid || created || shift || !before.transform) return false
  for (const field in before) if (field !== 'transform') return false
  return true
}

/** `changes` says what the step did to a child. */
export function stillIn(
  group: DocNode,
  changes: (child: DocNode) => { created?: unknown; before?: object } | undefined,
): NodeEdit['still'] {
  const still: NodeEdit['still'] = {}
  for (const child of group.nodes) {
    const { created, before = {} } = changes(child) ?? {}
    if (!created && !('transform' in before)) still[child.key] = child.rec.transform
  }
  return still
}

/** The record as it was before the write. */
export function originalOf(node: DocNode, notes: NodeTrace): NodeChange {
  return hasKeys(notes.before) ? { ...node.rec, ...notes.before } : node.rec
}

/** What a node lay in before the write. */
function parentBefore({ rec }: DocNode, notes: NodeTrace | undefined): NodeChange['parentIndex'] {
  return notes && 'parentIndex' in notes.before ? notes.before.parentIndex : rec.parentIndex
}

/** All that a node lay in before the write, from the inside out: one list for all that lay in the same layer. */
export function ancestorsOf(node: DocNode, trace: Trace): readonly string[] {
  let ref = parentBefore(node, trace.get(node))
  if (!ref) return []
  let known = listsOf.get(trace)
  if (!known) listsOf.set(trace, (known = new Map()))
  // siblings name their parent by the same object
  const { guid } = ref
  let list = known.get(guid)
  if (!list) {
    const keys = new Set<string>()
    while (ref && keys.size < MAX_DEPTH) {
      const key = guidKey(ref.guid)
      if (keys.has(key)) break
      keys.add(key)
      const at: DocNode | null = node.doc.node(ref.guid) ?? node.doc.removed(key)
      ref = at ? parentBefore(at, trace.get(at)) : undefined
    }
    known.set(guid, (list = [...keys]))
  }
  return list
}
const listsOf = new WeakMap<Trace, Map<GUID, readonly string[]>>()

/**
 * The outgoing message: removals deepest first, then creations and changes, parents before their children.
 * Applied to the records as they were, it gives the records as they are.
 */
export function changeMessage(doc: Doc, trace: Trace): { message: Message; refs: string[] } {
  const dense = new DenseBlobs(doc.blobs)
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
  trace.forEach((notes, node) => {
    const level = notes.removed
      ? (removed[ancestorsOf(node, trace).length] ??= [])
      : (kept[depthOf(node)] ??= [])
    level.push(node)
  })
  for (const node of removed.reverse().flat()) send(node, { guid: node.guid, phase: 'REMOVED' })
  for (const level of kept)
    for (const node of level ?? []) {
      const notes = trace.get(node)!
      if (onlyShoved(notes)) {
        send(node, { guid: node.guid, transform: node.rec.transform })
        continue
      }
      const { created, before } = notes
      const anew = created || ('type' in before && !isTypeConversion(before.type, node.rec.type))
      // a node that becomes another kind is a new record to the store
      if (anew && !created) send(node, { guid: node.guid, phase: 'REMOVED' })
      const change = anew ? creationOf(node) : changeOf(node, notes, itemChanges)
      send(node, isFlat(change) ? change : rebaseBlobIndices(MODEL, change, dense.index, true))
      if (notes.madeOf) itemChanges.push(madeOf(node.guid, notes.madeOf))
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

export function depthOf(node: DocNode): number {
  let depth = 0
  for (let up = node.parent; up && depth < MAX_DEPTH; up = up.parent) depth++
  return depth
}

function creationOf({ guid, rec }: DocNode): NodeChange {
  const change: Record<string, unknown> = { guid, phase: 'CREATED' }
  for (const field in rec) {
    const value = rec[field as keyof NodeChange]
    if (value != null && field !== 'phase' && !DERIVED.has(field)) change[field] = value
  }
  return change
}

const FIELDS = MODEL.def('NodeChange').byName

function changeOf(
  { guid, rec }: DocNode,
  { before, seen }: NodeTrace,
  itemChanges: ItemChange[],
): NodeChange {
  const change: NodeChange = { guid }
  // in the order of writing, where most steps have only these before the others
  if (rec.transform && 'transform' in before) change.transform = rec.transform
  if (rec.size && 'size' in before) change.size = rec.size
  let cleared: number[] | undefined
  for (const field in before) {
    const value = valueIn(rec, field)
    if (value != null) putIn(change, field, value)
    else if (!UNCLEARABLE.has(field)) (cleared ??= []).push(FIELDS.get(field)!.value)
    const keys = changedItems(field, valueIn(before, field), value)
    if (!keys) continue
    const texts = textsBefore(field, valueIn(before, field), keys)
    const shown = seen && valueIn(seen, field)
    if (shown) {
      const rest = keys.filter((key) => !texts.some((text) => text.key === key))
      texts.push(...textsBefore(field, shown, rest).map((text) => ({ ...text, isShown: true })))
    }
    itemChanges.push({ guid, field, keys, ...(texts.length > 0 && { texts }) })
  }
  if (cleared) change.clearedFields = cleared.sort((a, b) => a - b)
  return change
}

export function hasKeys(record: object): boolean {
  for (const _ in record) return true
  return false
}
