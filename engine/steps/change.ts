import {
  changedItems,
  DenseBlobs,
  isTypeConversion,
  rebaseBlobIndices,
  sameValue,
} from '../../src/shared/document/index.ts'
import {
  DERIVED,
  type ItemChange,
  type Message,
  MODEL,
  type NodeChange,
  UNCLEARABLE,
} from '../../src/shared/schema/index.ts'
import type { Doc, Trace } from '../doc/doc.ts'
import { chain, type DocNode } from '../doc/node.ts'
import type { NodeTrace } from '../hooks.ts'

/** What a write did to one node, kept for undo. An undefined value stands for an absent field. */
export interface NodeEdit {
  created?: NodeChange
  removed?: NodeChange
  /** Of a removed node: its parents from the nearest up, so that it finds a place when some are gone too. */
  ancestors?: string[]
  before?: Partial<NodeChange>
  after?: Partial<NodeChange>
  /** Fields that only layout wrote: they say nothing about whose work this is. */
  laid?: string[]
  /** How far fitting moved a group's origin, in its own space: taken back from the children it has then. */
  shift?: { x: number; y: number }
  /** Children that the step and the fitting together left where they were, with that place. */
  still?: Record<string, NodeChange['transform']>
}
export type Edits = Map<string, NodeEdit>

/** Drops what ended as it began. */
export function trimTrace(trace: Trace) {
  for (const [node, notes] of trace) {
    if (notes.created || notes.removed) continue
    const before = notes.before as Record<string, unknown>
    for (const field in before)
      if (sameValue(before[field], node.rec[field as keyof NodeChange])) delete before[field]
    if (!hasKeys(before)) trace.delete(node)
  }
}

export function editsOf(trace: Trace): Edits {
  const edits: Edits = new Map()
  for (const [node, notes] of trace) {
    if (notes.created) edits.set(node.key, { created: node.rec })
    else if (notes.removed)
      edits.set(node.key, { removed: originalOf(node, notes), ancestors: ancestorsOf(node, trace) })
    else {
      const after: Record<string, unknown> = {}
      for (const field in notes.before) after[field] = node.rec[field as keyof NodeChange]
      edits.set(node.key, { before: notes.before, after })
    }
  }
  return edits
}

const measured = new WeakMap<Edits, number>()
/** Of a step's edits, so many are counted; the others are taken to be like them. */
const COUNTED = 200

/** Roughly the memory that a step holds on to. */
export function editBytes(edits: Edits): number {
  let bytes = measured.get(edits)
  if (bytes === undefined) {
    let count = 0
    bytes = 0
    for (const edit of edits.values()) {
      bytes += 100 + valueBytes(edit.removed ?? edit.before, 3) + valueBytes(edit.created ?? edit.after, 3)
      if (++count === COUNTED) break
    }
    if (count) bytes *= edits.size / count
    measured.set(edits, bytes)
  }
  return bytes
}

function valueBytes(value: unknown, depth: number): number {
  if (typeof value === 'string') return 16 + value.length
  if (value === null || typeof value !== 'object') return 8
  if (ArrayBuffer.isView(value)) return 64 + value.byteLength
  if (Array.isArray(value)) return 32 + (value.length ? value.length * valueBytes(value[0], depth - 1) : 0)
  let bytes = 32
  if (depth > 0) for (const field in value) bytes += 8 + valueBytes(value[field as never], depth - 1)
  return bytes
}

/** The record as it was before the write. */
export function originalOf(node: DocNode, notes: NodeTrace): NodeChange {
  return hasKeys(notes.before) ? { ...node.rec, ...notes.before } : node.rec
}

function ancestorsOf(node: DocNode, trace: Trace): string[] {
  const keys: string[] = []
  let at: DocNode | null = node
  while (at && keys.length < 10_000) {
    const notes = trace.get(at)
    const ref: NodeChange['parentIndex'] = notes ? originalOf(at, notes).parentIndex : at.rec.parentIndex
    if (!ref) break
    const key: string = `${ref.guid.sessionID}:${ref.guid.localID}`
    if (keys.includes(key)) break
    keys.push(key)
    at = at.doc.node(ref.guid) ?? removedNode(trace, key)
  }
  return keys
}

function removedNode(trace: Trace, key: string): DocNode | null {
  let index = removedByKey.get(trace)
  if (!index) {
    index = new Map()
    for (const [node, notes] of trace) if (notes.removed) index.set(node.key, node)
    removedByKey.set(trace, index)
  }
  return index.get(key) ?? null
}
const removedByKey = new WeakMap<Trace, Map<string, DocNode>>()

/**
 * The outgoing message: removals deepest first, then creations and changes, parents before their children.
 * Applied to the records as they were, it gives the records as they are.
 */
export function changeMessage(doc: Doc, trace: Trace): Message {
  const dense = new DenseBlobs(doc.blobs)
  const rebased = (rec: NodeChange) => rebaseBlobIndices(MODEL, rec, dense.index)
  const removals: { change: NodeChange; depth: number }[] = []
  const rest: { change: NodeChange; depth: number }[] = []
  const itemChanges: ItemChange[] = []
  const fields = MODEL.def('NodeChange').byName
  for (const [node, notes] of trace) {
    const { guid } = node
    if (notes.removed) {
      removals.push({ change: { guid, phase: 'REMOVED' }, depth: ancestorsOf(node, trace).length })
      continue
    }
    const depth = chain(node).length
    const before = notes.before
    if (notes.created || ('type' in before && !isTypeConversion(before.type, node.rec.type))) {
      // a node that becomes another kind is a new record to the store
      if (!notes.created) rest.push({ change: { guid, phase: 'REMOVED' }, depth })
      const rec: Record<string, unknown> = { guid, phase: 'CREATED' }
      for (const field in node.rec) {
        const value = node.rec[field as keyof NodeChange]
        if (value != null && field !== 'phase' && !DERIVED.has(field)) rec[field] = value
      }
      rest.push({ change: rebased(rec as NodeChange), depth })
      continue
    }
    const change: Record<string, unknown> = { guid }
    const cleared: number[] = []
    for (const field in before) {
      const value = node.rec[field as keyof NodeChange]
      if (value != null) change[field] = value
      else if (!UNCLEARABLE.has(field)) cleared.push(fields.get(field)!.value)
      const keys = changedItems(field, before[field as keyof NodeChange], value)
      if (keys) itemChanges.push({ guid, field, keys })
    }
    if (cleared.length) change.clearedFields = cleared.sort((a, b) => a - b)
    rest.push({ change: rebased(change as NodeChange), depth })
  }
  removals.sort((a, b) => b.depth - a.depth)
  rest.sort((a, b) => a.depth - b.depth)
  return {
    type: 'NODE_CHANGES',
    sessionID: doc.sessionID,
    ackID: 0,
    nodeChanges: [...removals, ...rest].map(({ change }) => change),
    blobs: dense.blobs,
    ...(itemChanges.length > 0 && { itemChanges }),
  }
}

export function hasKeys(record: object): boolean {
  for (const _ in record) return true
  return false
}
