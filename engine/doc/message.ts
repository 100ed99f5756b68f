import {
  computedFieldsByLayer,
  createItemMerger,
  MessageBlobs,
  mapBlobIndices,
  restoreDocumentRoot,
  restoreFieldsWithMissingBlobs,
} from '../../src/shared/document/index.ts'
import {
  canContainLayers,
  destroysDocumentRoot,
  isInChildList,
  isLayer,
  withStoredType,
} from '../../src/shared/document/layer-kinds.ts'
import { translateMatrix } from '../../src/shared/geometry/matrix.ts'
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
import { type DocumentIndex, indexDocument } from '../document-index.ts'
import { hooks } from '../hooks.ts'
import type { Doc } from './doc.ts'
import { compareSiblings, type DocNode, MAX_ANCESTORS } from './node.ts'
import { OpenedFile } from './opened-file.ts'

const fieldById = MODEL.definition('NodeChange').byId

/**
 * Loads a whole document from its decoded message. The document keeps parts of the message, so the caller must not
 * change it afterwards.
 */
export function loadMessage(doc: Doc, message: Message) {
  const keep = message.derivedDataVersion === DERIVED_DATA_VERSION
  const records = (restoreDocumentRoot(message).nodeChanges ?? []).filter((rec) => rec.guid)
  doc.load(
    records.map((rec) => toStoredRecord(rec, keep)),
    (message.blobs ?? []).map((blob) => blob.bytes ?? new Uint8Array()),
  )
}

const indexesByBytes = new WeakMap<Uint8Array, DocumentIndex>()

/**
 * Indexes the bytes of a document before an engine is ready, so that `loadFromBytes` is faster later. If a worker has
 * already built the index, it can be passed as `index`.
 */
export function cacheDocumentIndex(
  bytes: Uint8Array,
  index = indexesByBytes.get(bytes) ?? indexDocument(bytes),
): void {
  if (index) indexesByBytes.set(bytes, index)
}

/**
 * Loads a document from its bytes. Its nodes are only decoded when they are needed, so the bytes must not change
 * afterwards. Returns false for damaged or unusual bytes; the caller must then decode the whole document.
 */
export function loadFromBytes(doc: Doc, bytes: Uint8Array): boolean {
  const index = indexesByBytes.get(bytes) ?? indexDocument(bytes)
  indexesByBytes.delete(bytes)
  if (!index) return false
  const nodes = new EncodedNodes(bytes, index.nodes)
  const keep = nodes.derivedDataVersion === DERIVED_DATA_VERSION
  const unread = new OpenedFile(nodes, index.tree, (rec) => toStoredRecord(rec, keep))
  // if the document's root record is missing, `loadMessage` creates one
  if (unread.indexOf(DOCUMENT_GUID.sessionID, DOCUMENT_GUID.localID) < 0) return false
  doc.loadOpenedFile(unread)
  return true
}

function toStoredRecord(rec: NodeChange, keepDerived: boolean): NodeChange {
  // set to undefined, not deleted: deleting a field makes all later access to the object slow
  if (rec.phase) rec.phase = undefined
  if (!keepDerived)
    for (const field of DERIVED) if (field in rec) (rec as Record<string, unknown>)[field] = undefined
  return rec
}

/**
 * Access to the records of removed nodes that undo can restore. Other users' changes are applied to these records, too.
 */
export interface RemovedRecords {
  read(guid: GUID): NodeChange | undefined
  /**
   * Writes fields of a removed node. If `isFitted` is set, the node is a group whose position changed only because its
   * contents did.
   */
  write(guid: GUID, fields: Partial<NodeChange>, isFitted: boolean): void
}

interface ApplyOptions {
  /** Whether removing a node also removes the children that the message doesn't move elsewhere. */
  whole?: boolean
  /** Removed nodes that can still be restored. Without it, changes to removed nodes are ignored. */
  removed?: RemovedRecords
}

/**
 * Applies a change message by the rules that the store uses: a removal removes one node without its children, a
 * creation replaces the whole record, and changes of unknown nodes are ignored.
 */
export function applyMessage(
  doc: Doc,
  message: Message,
  { whole = false, removed: past }: ApplyOptions = {},
) {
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
  const merged = createItemMerger(message)
  let laid: ReturnType<typeof computedFieldsByLayer> | undefined
  const fitOf = (guid: GUID) => (laid ??= computedFieldsByLayer(message)).get(guidKey(guid))?.fit
  /**
   * Converts the new position of a removed layer to the old origin of its group, if the message also moves that origin.
   * Undo restores the layer relative to the old origin.
   */
  const fromOldCorner = ({ parentIndex }: NodeChange, transform: Matrix) => {
    // a group that was removed as well is restored with its new origin, so the position is right already
    if (!parentIndex || !doc.node(parentIndex.guid)) return transform
    const fit = fitOf(parentIndex.guid)
    return fit ? translateMatrix(transform, fit.x, fit.y) : transform
  }
  doc.batch(() => {
    for (const change of message.nodeChanges ?? []) {
      if (!change.guid) continue
      const node = doc.node(change.guid)
      if (node?.type === 'DOCUMENT' && destroysDocumentRoot(change)) continue
      if (change.phase === 'REMOVED') {
        if (!node) continue
        if (whole) for (const child of [...node.nodes, ...node.motion]) removed.push(child)
        doc.removeNode(node)
        continue
      }
      const held = node?.rec ?? (change.phase ? undefined : past?.read(change.guid))
      if (!held && change.phase !== 'CREATED') continue
      const rec: Record<string, unknown> = {}
      lacksAny = false
      let rebased = mapBlobIndices(MODEL, change, blobIndex)
      if (lacksAny && held) rebased = restoreFieldsWithMissingBlobs(change, rebased, held, isMissing)
      doc.letPathShapeExpire(rebased, had)
      const source = held ? merged(held, rebased) : rebased
      for (const field in source) {
        if (field === 'phase' || field === 'clearedFields' || (DERIVED.has(field) && !keep)) continue
        const value = source[field as keyof NodeChange]
        if (value != null) rec[field] = value
      }
      if (change.phase === 'CREATED') {
        doc.putRecord(whole ? withStoredType(rec as NodeChange) : (rec as NodeChange))
        continue
      }
      for (const id of source.clearedFields ?? []) {
        const field = fieldById.get(id)
        if (field && !UNCLEARABLE.has(field.name)) rec[field.name] = undefined
      }
      if (node) {
        doc.setFields(node, rec as Partial<NodeChange>)
        continue
      }
      if (rec.transform) rec.transform = fromOldCorner(held!, rec.transform as Matrix)
      past!.write(change.guid, rec as Partial<NodeChange>, !!fitOf(change.guid))
    }
  })
  if (!whole) return
  for (const node of removed) if (!node.parent) removeSubtree(doc, node)
}

/**
 * Fields of a change that aren't copied into another document: they aren't part of the record, or are only valid in the
 * document they come from.
 */
const FIELDS_NOT_COPIED = ['phase', 'clearedFields', 'derivedTextData', 'derivedSymbolData'] as const

/**
 * Returns a function that converts a node from another document's message into a record for this document. Its blobs
 * are added to this document.
 */
export function createRecordImporter(doc: Doc, { blobs }: Message): (change: NodeChange) => NodeChange {
  const blobIndex = (index: number) => doc.addBlob(blobs?.[index]?.bytes ?? new Uint8Array())
  return (change) => {
    const rec = { ...change }
    // set to undefined, not deleted: deleting a field makes all later access to the object slow
    for (const field of FIELDS_NOT_COPIED) if (rec[field] !== undefined) rec[field] = undefined
    return mapBlobIndices(MODEL, rec, blobIndex, true)
  }
}

function removeSubtree(doc: Doc, node: DocNode) {
  if (doc.node(node.guid) !== node) return
  for (const child of [...node.nodes, ...node.motion]) removeSubtree(doc, child)
  doc.removeNode(node)
}

/**
 * Returns all stored nodes: first the document's tree, then nodes whose parent doesn't exist, then nodes whose parents
 * form a cycle.
 */
export function nodesInStoredOrder(doc: Doc): DocNode[] {
  const seen = new Set<DocNode>()
  const visit = (start: DocNode) => collectSubtree(start, seen)
  if (doc.root) visit(doc.root)
  const loose = [...doc.all()].filter((node) => !seen.has(node)).sort((a, b) => compareGuids(a.guid, b.guid))
  for (const node of loose) if (!node.parent) visit(node)
  for (const node of loose) visit(node)
  return [...seen]
}

/**
 * Adds a node and all its descendants to `collected`. Parents come before their children, and siblings keep their
 * order.
 */
export function collectSubtree(start: DocNode, collected: Set<DocNode>) {
  const open = [start]
  for (let node = open.pop(); node; node = open.pop()) {
    if (collected.has(node)) continue
    collected.add(node)
    const children = node.motion.length ? [...node.nodes, ...node.motion].sort(compareSiblings) : node.nodes
    for (let i = children.length - 1; i >= 0; i--) open.push(children[i]!)
  }
}

/**
 * Returns a message that creates the given nodes, with the blobs to which they refer. If `derived` is set, it includes
 * derived fields, such as glyph outlines.
 */
export function createMessageFromNodes(
  doc: Doc,
  nodes: readonly DocNode[],
  { derived = false, sessionID = 0 } = {},
): Message {
  const dense = new MessageBlobs(doc.blobs)
  const nodeChanges = nodes.map((node) => {
    const rec: Record<string, unknown> = { guid: node.guid, phase: 'CREATED' }
    for (const field in node.rec) {
      const value = node.rec[field as keyof NodeChange]
      if (value != null && field !== 'phase' && (derived || !DERIVED.has(field))) rec[field] = value
    }
    if (derived) Object.assign(rec, hooks.derivedFieldsOf(node))
    return mapBlobIndices(MODEL, rec as NodeChange, dense.index)
  })
  const message: Message = { type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges, blobs: dense.blobs }
  if (derived) message.derivedDataVersion = DERIVED_DATA_VERSION
  return message
}

/**
 * A buffer that is reused for all encodings. Each edit is encoded at once, and allocating a new buffer for it would
 * take as long as filling it.
 */
let reusedBuffer: ByteBuffer | null = null
/** Maximum size of a buffer that is kept for reuse, in bytes. */
const MAX_REUSED_BYTES = 1 << 20

/** Encodes the message with the changes of one undo step. */
export const encodeChange = (message: Message): Uint8Array =>
  encodeInReusedBuffer((buffer) => encodeMessage(message, buffer))

/** Returns the bytes that `write` has written into the buffer. */
export function encodeInReusedBuffer(write: (buffer: ByteBuffer) => void): Uint8Array {
  const buffer = reusedBuffer ?? new ByteBuffer()
  // a buffer isn't reused after an error, or if it has become very large
  reusedBuffer = null
  buffer.position = 0
  write(buffer)
  if (buffer.position <= MAX_REUSED_BYTES) reusedBuffer = buffer
  return buffer.toBytes()
}

/** Whether a message would put a node into itself or into one of its descendants. */
export function createsParentCycle(doc: Doc, changes: readonly NodeChange[]): boolean {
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
    for (let depth = 0; up && up !== key && depth < MAX_ANCESTORS; depth++) up = parentOf(up)
    if (up === key) return true
  }
  return false
}

/** Variables and brushes aren't layers, so any node can contain them. */
const NON_LAYER_TYPES = /^(?:VARIABLE|BRUSH)/

/** Whether a message puts layers into a parent that can't contain any, such as a rectangle, a text or an instance. */
export function hasInvalidParent(doc: Doc, changes: readonly NodeChange[]): boolean {
  const made = new Map<string, NodeChange>()
  for (const change of changes) if (change.guid && change.type) made.set(guidKey(change.guid), change)
  const recOf = (guid: GUID) => made.get(guidKey(guid)) ?? doc.node(guid)?.rec
  return changes.some(({ guid, parentIndex, phase }) => {
    if (!guid || !parentIndex || phase === 'REMOVED') return false
    const [rec, parent] = [recOf(guid), recOf(parentIndex.guid)]
    if (!rec || !parent || canContainLayers(parent.type)) return false
    // layers in the slots of an instance are stored as its children, which is allowed
    return (
      isInChildList(rec.type) && isLayer(rec.type) && !NON_LAYER_TYPES.test(rec.type!) && !rec.isSlotContent
    )
  })
}
