import {
  DenseBlobs,
  itemMerger,
  laidIn,
  rebaseBlobIndices,
  withOldGeometry,
  withOwnRecord,
} from '../../src/shared/document/index.ts'
import {
  endsDocument,
  holdsLayers,
  inStoredKind,
  isLayer,
  isListed,
} from '../../src/shared/document/kinds.ts'
import { moved } from '../../src/shared/geometry/matrix.ts'
import {
  ByteBuffer,
  compareGuids,
  DERIVED,
  DERIVED_DATA_VERSION,
  DOCUMENT_GUID,
  EncodedNodes,
  encodeMessage,
  type GUID,
  guidKey,
  type Matrix,
  type Message,
  MODEL,
  type NodeChange,
  UNCLEARABLE,
} from '../../src/shared/schema/index.ts'
import { type DocumentIndex, indexDocument } from '../ahead.ts'
import { hooks } from '../hooks.ts'
import type { Doc } from './doc.ts'
import { byPosition, type DocNode, MAX_DEPTH } from './node.ts'
import { UnreadTree } from './unread.ts'

const fieldById = MODEL.def('NodeChange').byId

/** Loads a whole document from its message, which is the document's from now on. */
export function loadMessage(doc: Doc, message: Message) {
  const keep = message.derivedDataVersion === DERIVED_DATA_VERSION
  const records = (withOwnRecord(message).nodeChanges ?? []).filter((rec) => rec.guid)
  doc.load(
    records.map((rec) => asStored(rec, keep)),
    (message.blobs ?? []).map((blob) => blob.bytes ?? new Uint8Array()),
  )
}

const indexed = new WeakMap<Uint8Array, DocumentIndex>()

/** Does the part of loading these bytes that needs no engine, for a page that still waits for one. */
export function indexAhead(bytes: Uint8Array, index = indexed.get(bytes) ?? indexDocument(bytes)): void {
  if (index) indexed.set(bytes, index)
}

/** Loads a document from its bytes, which must stay as they are. False leaves broken or odd bytes to the decoder. */
export function loadEncoded(doc: Doc, bytes: Uint8Array): boolean {
  const index = indexed.get(bytes) ?? indexDocument(bytes)
  indexed.delete(bytes)
  if (!index) return false
  const nodes = new EncodedNodes(bytes, index.nodes)
  const keep = nodes.derivedDataVersion === DERIVED_DATA_VERSION
  const unread = new UnreadTree(nodes, index.tree, (rec) => asStored(rec, keep))
  // pages without the record that they hang on get a new one
  if (unread.indexOf(DOCUMENT_GUID.sessionID, DOCUMENT_GUID.localID) < 0) return false
  doc.loadUnread(unread)
  return true
}

function asStored(rec: NodeChange, keepDerived: boolean): NodeChange {
  // not deleted: that would make slow objects of all records
  if (rec.phase) rec.phase = undefined
  if (!keepDerived)
    for (const field of DERIVED) if (field in rec) (rec as Record<string, unknown>)[field] = undefined
  return rec
}

/** Records of removed nodes that may still come back. */
export interface Removed {
  read(guid: GUID): NodeChange | undefined
  /** `isFitted`: its place only follows from what lies in it. */
  write(guid: GUID, fields: Partial<NodeChange>, isFitted: boolean): void
}

interface Applying {
  /** What still hangs under a removed node at the end goes too. */
  whole?: boolean
  removed?: Removed
}

/**
 * Applies a message as the store's table does: a removal takes one node, a creation replaces the whole record,
 * changes of unknown nodes are dropped.
 */
export function applyMessage(doc: Doc, message: Message, { whole = false, removed: past }: Applying = {}) {
  const keep = message.derivedDataVersion === DERIVED_DATA_VERSION
  const blobs = new Map<number, number>()
  const had = doc.blobs.size
  const isMissing = (index: number) => !message.blobs?.[index]?.bytes
  let lacksAny = false
  const blobIndex = (index: number) => {
    let own = blobs.get(index)
    lacksAny ||= isMissing(index)
    if (own === undefined)
      blobs.set(index, (own = doc.addBlob(message.blobs?.[index]?.bytes ?? new Uint8Array())))
    return own
  }
  const removed: DocNode[] = []
  const merged = itemMerger(message)
  let laid: ReturnType<typeof laidIn> | undefined
  const fitOf = (guid: GUID) => (laid ??= laidIn(message)).get(guidKey(guid))?.fit
  /** The place that a layer in a group comes back to counts from where that began, whatever moved its corner since. */
  const fromOldCorner = ({ parentIndex }: NodeChange, transform: Matrix) => {
    // a group that is gone, too, comes back to its new corner
    if (!parentIndex || !doc.node(parentIndex.guid)) return transform
    const fit = fitOf(parentIndex.guid)
    return fit ? moved(transform, fit.x, fit.y) : transform
  }
  doc.batch(() => {
    for (const change of message.nodeChanges ?? []) {
      if (!change.guid) continue
      const node = doc.node(change.guid)
      if (node?.type === 'DOCUMENT' && endsDocument(change)) continue
      if (change.phase === 'REMOVED') {
        if (!node) continue
        if (whole) for (const child of [...node.nodes, ...node.motion]) removed.push(child)
        doc.drop(node)
        continue
      }
      const held = node?.rec ?? (change.phase ? undefined : past?.read(change.guid))
      if (!held && change.phase !== 'CREATED') continue
      const rec: Record<string, unknown> = {}
      lacksAny = false
      let rebased = rebaseBlobIndices(MODEL, change, blobIndex)
      if (lacksAny && held) rebased = withOldGeometry(change, rebased, held, isMissing)
      doc.passingNetwork(rebased, had)
      const source = held ? merged(held, rebased) : rebased
      for (const field in source) {
        if (field === 'phase' || field === 'clearedFields' || (DERIVED.has(field) && !keep)) continue
        const value = source[field as keyof NodeChange]
        if (value != null) rec[field] = value
      }
      if (change.phase === 'CREATED') {
        doc.put(whole ? inStoredKind(rec as NodeChange) : (rec as NodeChange))
        continue
      }
      for (const id of source.clearedFields ?? []) {
        const field = fieldById.get(id)
        if (field && !UNCLEARABLE.has(field.name)) rec[field.name] = undefined
      }
      if (node) {
        doc.assign(node, rec as Partial<NodeChange>)
        continue
      }
      if (rec.transform) rec.transform = fromOldCorner(held!, rec.transform as Matrix)
      past!.write(change.guid, rec as Partial<NodeChange>, !!fitOf(change.guid))
    }
  })
  if (!whole) return
  for (const node of removed) if (!node.parent) removeTree(doc, node)
}

/** What of a message's change is no part of the record, or no longer true elsewhere. */
const LEFT = ['phase', 'clearedFields', 'derivedTextData', 'derivedSymbolData'] as const

/** Makes new records for this document of those in a message from elsewhere, with blobs of its own. */
export function takenFrom(doc: Doc, { blobs }: Message): (change: NodeChange) => NodeChange {
  const blobIndex = (index: number) => doc.addBlob(blobs?.[index]?.bytes ?? new Uint8Array())
  return (change) => {
    const rec = { ...change }
    // not deleted: that would make slow objects of all records
    for (const field of LEFT) if (rec[field] !== undefined) rec[field] = undefined
    return rebaseBlobIndices(MODEL, rec, blobIndex, true)
  }
}

function removeTree(doc: Doc, node: DocNode) {
  if (doc.node(node.guid) !== node) return
  for (const child of [...node.nodes, ...node.motion]) removeTree(doc, child)
  doc.drop(node)
}

/** Every stored node: the tree from the document down, then what hangs loose, then circles of parents. */
export function orderedNodes(doc: Doc): DocNode[] {
  const seen = new Set<DocNode>()
  const visit = (start: DocNode) => addTree(start, seen)
  if (doc.root) visit(doc.root)
  const loose = [...doc.all()].filter((node) => !seen.has(node)).sort((a, b) => compareGuids(a.guid, b.guid))
  for (const node of loose) if (!node.parent) visit(node)
  for (const node of loose) visit(node)
  return [...seen]
}

/** Parents before their children, in the order of those. */
export function addTree(start: DocNode, seen: Set<DocNode>) {
  const open = [start]
  for (let node = open.pop(); node; node = open.pop()) {
    if (seen.has(node)) continue
    seen.add(node)
    const children = node.motion.length ? [...node.nodes, ...node.motion].sort(byPosition) : node.nodes
    for (let i = children.length - 1; i >= 0; i--) open.push(children[i]!)
  }
}

/** A whole document, or the given nodes of it, as one message of creations. */
export function encodeNodes(
  doc: Doc,
  nodes: readonly DocNode[],
  { derived = false, sessionID = 0 } = {},
): Message {
  const dense = new DenseBlobs(doc.blobs)
  const nodeChanges = nodes.map((node) => {
    const rec: Record<string, unknown> = { guid: node.guid, phase: 'CREATED' }
    for (const field in node.rec) {
      const value = node.rec[field as keyof NodeChange]
      if (value != null && field !== 'phase' && (derived || !DERIVED.has(field))) rec[field] = value
    }
    if (derived) Object.assign(rec, hooks.derived(node))
    return rebaseBlobIndices(MODEL, rec as NodeChange, dense.index)
  })
  const message: Message = { type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges, blobs: dense.blobs }
  if (derived) message.derivedDataVersion = DERIVED_DATA_VERSION
  return message
}

/** Steps follow each other quickly, and growing a fresh buffer for each costs as much as filling it. */
let scratch: ByteBuffer | null = null
const MOST_SCRATCH = 1 << 20

/** Encodes what a step changed. */
export const encodeChange = (message: Message): Uint8Array =>
  encoded((buffer) => encodeMessage(message, buffer))

/** The bytes that `write` writes. */
export function encoded(write: (buffer: ByteBuffer) => void): Uint8Array {
  const buffer = scratch ?? new ByteBuffer()
  // one that throws, or grows huge, isn't used again
  scratch = null
  buffer.position = 0
  write(buffer)
  if (buffer.position <= MOST_SCRATCH) scratch = buffer
  return buffer.toBytes()
}

/** Whether nodes would lie in themselves once all have the parents that a message gives them. */
export function closesCircle(doc: Doc, changes: readonly NodeChange[]): boolean {
  const parents = new Map<string, GUID>()
  for (const { guid, parentIndex, phase } of changes)
    if (guid && parentIndex && phase !== 'REMOVED') parents.set(guidKey(guid), parentIndex.guid)
  const parentOf = (key: string) => {
    const given = parents.get(key)
    return given ? guidKey(given) : doc.node(key)?.parent?.key
  }
  for (const key of parents.keys()) {
    if (!doc.node(key)) continue
    let up = parentOf(key)
    for (let depth = 0; up && up !== key && depth < MAX_DEPTH; depth++) up = parentOf(up)
    if (up === key) return true
  }
  return false
}

const NO_LAYERS = /^(?:VARIABLE|BRUSH)/

/** Whether a message puts layers where none can lie, as in a rectangle, a text or an instance. */
export function isMisplaced(doc: Doc, changes: readonly NodeChange[]): boolean {
  const made = new Map<string, NodeChange>()
  for (const change of changes) if (change.guid && change.type) made.set(guidKey(change.guid), change)
  const recOf = (guid: GUID) => made.get(guidKey(guid)) ?? doc.node(guid)?.rec
  return changes.some(({ guid, parentIndex, phase }) => {
    if (!guid || !parentIndex || phase === 'REMOVED') return false
    const [rec, parent] = [recOf(guid), recOf(parentIndex.guid)]
    if (!rec || !parent || holdsLayers(parent.type)) return false
    // an instance's slots keep their content in it
    return isListed(rec.type) && isLayer(rec.type) && !NO_LAYERS.test(rec.type!) && !rec.isSlotContent
  })
}
