import {
  compareGuids,
  comparePositionKeys,
  DERIVED,
  DERIVED_DATA_VERSION,
  type GUID,
  type GuidText,
  guidKey,
  type Message,
  MODEL,
  type NodeChange,
  nodeFieldName,
  type SchemaModel,
  TEXT_PROPERTIES,
  UNCLEARABLE,
} from '../schema/index.ts'
import { BlobPool, MessageBlobs } from './blobs.ts'
import { isChangeWithoutBlobs } from './fields.ts'
import { destroysDocumentRoot } from './layer-kinds.ts'
import { createItemMerger } from './merge-items.ts'
import { restoreDocumentRoot } from './new-document.ts'
import { mapBlobIndices, visitNestedValues } from './schema-values.ts'

/** Counts what happened when one or more messages were applied. */
export class ApplyReport {
  created = 0
  replaced = 0
  updated = 0
  removed = 0
  /** Removals of nodes that didn't exist. */
  ignoredRemoves = 0
  /** Changes that have no node id, or that would destroy the document's root. */
  invalid = 0
  /** The ids of nodes that should have been changed but didn't exist. */
  missing: GuidText[] = []
  /** Fields that should have been cleared, but don't exist or can't be cleared. */
  invalidClears = 0
  /** References to blobs that the message didn't contain. */
  badBlobRefs = 0
}

export interface SnapshotOptions {
  keepDerived?: boolean
  sessionID?: number
}

/**
 * A whole document in memory, with one record for each node. Records are never modified: a change replaces a record,
 * and the new one shares all unchanged values with it.
 */
export class NodeTable {
  readonly nodes = new Map<GuidText, NodeChange>()
  blobs = new BlobPool()
  /**
   * The version of the engine that computed the derived fields in the records, for example the layout of texts. 0 if
   * the records have none.
   */
  derivedDataVersion = 0

  constructor(readonly model: SchemaModel = MODEL) {}

  /** Creates a table from a message that contains a whole document. */
  static fromMessage(message: Message, model: SchemaModel = MODEL): NodeTable {
    const table = new NodeTable(model)
    table.apply(restoreDocumentRoot(message))
    return table
  }

  get size(): number {
    return this.nodes.size
  }

  get(guid: GUID | GuidText): NodeChange | undefined {
    return this.nodes.get(typeof guid === 'string' ? guid : guidKey(guid))
  }

  blob(index: number): Uint8Array | undefined {
    return this.blobs.get(index)
  }

  /** Applies a message. Invalid changes in it are counted and skipped. */
  apply(message: Message, report = new ApplyReport()): ApplyReport {
    const incoming = new IncomingBlobs(message, this.blobs, report)
    const withItems = createItemMerger(message)
    const keepDerived = Boolean(message.derivedDataVersion)
    if (message.derivedDataVersion) this.derivedDataVersion = message.derivedDataVersion
    for (const change of message.nodeChanges ?? []) {
      if (!change.guid) {
        report.invalid++
        continue
      }
      const key = guidKey(change.guid)
      const existing = this.nodes.get(key)
      if (existing?.type === 'DOCUMENT' && destroysDocumentRoot(change)) report.invalid++
      else if (change.phase === 'REMOVED') {
        if (this.nodes.delete(key)) report.removed++
        else report.ignoredRemoves++
      } else if (change.phase === 'CREATED') {
        this.nodes.set(key, toRecord(incoming.convertIndices(change, this.model, existing), keepDerived))
        if (existing) report.replaced++
        else report.created++
      } else if (existing) {
        const own = withItems(existing, incoming.convertIndices(change, this.model, existing))
        this.nodes.set(key, this.mergeChange(existing, own, report))
        report.updated++
      } else {
        report.missing.push(key)
      }
    }
    return report
  }

  private mergeChange(existing: NodeChange, change: NodeChange, report: ApplyReport): NodeChange {
    const record = toRecord(existing, false)
    copyRecordFields(change, record, (name) => name === 'guid' || DERIVED.has(name))
    for (const id of change.clearedFields ?? []) {
      const name = nodeFieldName(id, this.model)
      if (name === undefined || UNCLEARABLE.has(name)) report.invalidClears++
      else delete (record as Record<string, unknown>)[name]
    }
    if (this.derivedDataVersion === DERIVED_DATA_VERSION) copyReusableDerivedData(existing, record)
    return record
  }

  /**
   * Returns the ids of all nodes in this order:
   * - nodes in the document's tree
   * - nodes whose parent doesn't exist
   * - nodes that are inside each other
   */
  keysInTreeOrder(): GuidText[] {
    const children = new Map<GuidText, Entry[]>()
    const roots: Entry[] = []
    for (const [key, node] of this.nodes) {
      const parent = node.parentIndex && guidKey(node.parentIndex.guid)
      if (parent === undefined || parent === key || !this.nodes.has(parent)) {
        roots.push([key, node])
        continue
      }
      const siblings = children.get(parent)
      if (siblings) siblings.push([key, node])
      else children.set(parent, [[key, node]])
    }
    for (const siblings of children.values()) if (siblings.length > 1) siblings.sort(bySiblingOrder)
    roots.sort(byGuid)

    const order = new Set<GuidText>()
    const visit = (root: GuidText) => {
      const open = [root]
      for (let key = open.pop(); key !== undefined; key = open.pop()) {
        if (order.has(key)) continue
        order.add(key)
        const below = children.get(key)
        if (below) for (let i = below.length - 1; i >= 0; i--) open.push(below[i][0])
      }
    }
    for (const [key] of roots) visit(key)
    if (order.size < this.nodes.size) {
      const loose = [...this.nodes].filter(([key]) => !order.has(key)).sort(byGuid)
      for (const [key] of loose) visit(key)
    }
    return [...order]
  }

  /** Yields the records in the order in which a snapshot stores them. `dense` collects the blobs that they refer to. */
  *snapshotNodes(options: SnapshotOptions = {}, dense = this.createMessageBlobs()): Generator<NodeChange> {
    for (const key of this.keysInTreeOrder()) {
      const node = this.nodes.get(key)!
      const kept = options.keepDerived ? node : withoutDerived(node)
      yield this.blobs.size > 0 ? mapBlobIndices(this.model, kept, dense.index) : kept
    }
  }

  /** Returns the whole document as one message. */
  toMessage(options: SnapshotOptions = {}): Message {
    const dense = this.createMessageBlobs()
    const nodeChanges: NodeChange[] = []
    for (const node of this.snapshotNodes(options, dense)) nodeChanges.push(toCreation(node))
    const message: Message = {
      type: 'NODE_CHANGES',
      sessionID: options.sessionID ?? 0,
      ackID: 0,
      nodeChanges,
      blobs: dense.blobs,
    }
    if (options.keepDerived && this.derivedDataVersion) message.derivedDataVersion = this.derivedDataVersion
    return message
  }

  /**
   * Creates the object that collects blobs for a message. Only needed by callers that encode the records of
   * `snapshotNodes` themselves.
   */
  createMessageBlobs(): MessageBlobs {
    return new MessageBlobs(this.blobs)
  }

  /** Returns an independent copy of the table. Both share the records, which are never modified. */
  clone(): NodeTable {
    const copy = new NodeTable(this.model)
    for (const [key, node] of this.nodes) copy.nodes.set(key, node)
    copy.blobs = this.blobs.clone()
    copy.derivedDataVersion = this.derivedDataVersion
    return copy
  }

  /**
   * Returns the ids of all images, videos and sounds that the document uses. An id is the hash of the file's contents.
   */
  imageHashes(): Set<string> {
    return collectMediaHashes(this.nodes.values(), this.model)
  }
}

/** Returns the ids of all images, videos and sounds that a message uses. An id is the hash of the file's contents. */
export const messageImageHashes = (message: Message, model: SchemaModel = MODEL): Set<string> =>
  collectMediaHashes(message.nodeChanges ?? [], model)

const MEDIA: ReadonlySet<string> = new Set(['Image', 'Video', 'AudioFill'])
const BLOB_ID = /^[0-9a-f]{40}$/

function collectMediaHashes(nodes: Iterable<NodeChange>, model: SchemaModel): Set<string> {
  const hashes = new Set<string>()
  const visit = (_: string, { hash, mediaHash }: Record<string, unknown>) => {
    if (hash instanceof Uint8Array && hash.length > 0) hashes.add(hex(hash))
    // sounds store the hash as text instead of bytes
    if (typeof mediaHash === 'string' && BLOB_ID.test(mediaHash)) hashes.add(mediaHash)
  }
  for (const node of nodes)
    if (!isChangeWithoutBlobs(node)) visitNestedValues(model, 'NodeChange', node, MEDIA, visit)
  return hashes
}

const hex = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')

type Entry = [key: GuidText, node: NodeChange]
const byGuid = (a: Entry, b: Entry) => compareGuids(a[1].guid!, b[1].guid!)
const bySiblingOrder = (a: Entry, b: Entry) =>
  comparePositionKeys(a[1].parentIndex!.position ?? '', b[1].parentIndex!.position ?? '') || byGuid(a, b)

const GLYPH_FIELDS = ['textData', ...TEXT_PROPERTIES] as const

/**
 * Keeps the computed glyphs of a text when its record was changed in a way that doesn't affect them, for example when
 * the text was moved or recoloured. If a font is missing on this device, the glyphs couldn't be computed again. Glyphs
 * inside instances are always kept, because the engine recognises and ignores outdated ones.
 */
function copyReusableDerivedData(from: NodeChange, to: NodeChange) {
  if (from.derivedSymbolData) to.derivedSymbolData = from.derivedSymbolData
  if (from.derivedTextData && GLYPH_FIELDS.every((field) => to[field] === from[field]))
    to.derivedTextData = from.derivedTextData
}

/**
 * Converts a node change to a record. Fields that only describe the change are removed, and so are computed ones unless
 * `keepDerived` is set.
 */
function toRecord(change: NodeChange, keepDerived: boolean): NodeChange {
  const record: NodeChange = {}
  copyRecordFields(change, record, (name) => !keepDerived && DERIVED.has(name))
  return record
}

function copyRecordFields(from: NodeChange, to: NodeChange, skip: (name: string) => boolean) {
  const [source, target] = [from as Record<string, unknown>, to as Record<string, unknown>]
  for (const name in source) {
    if (name === 'phase' || name === 'clearedFields' || source[name] == null || skip(name)) continue
    target[name] = source[name]
  }
}

/** Returns a record without its computed fields, or the same object if it has none. */
export function withoutDerived(node: NodeChange): NodeChange {
  for (const name of DERIVED) if (name in node) return toRecord(node, false)
  return node
}

/** Returns the change that creates a node with this record. */
export const toCreation = (node: NodeChange): NodeChange => ({ guid: node.guid, phase: 'CREATED', ...node })

/**
 * For each field that refers to a missing blob, restores the node's previous value. `change` contains the blob indices
 * of the message, and `convertedChange` those of the document.
 */
export function restoreFieldsWithMissingBlobs(
  change: NodeChange,
  convertedChange: NodeChange,
  existing: NodeChange,
  isBlobMissing: (index: number) => boolean,
  model: SchemaModel = MODEL,
): NodeChange {
  const result = { ...convertedChange } as Record<string, unknown>
  for (const name of Object.keys(convertedChange)) {
    const old = existing[name as keyof NodeChange]
    if (old === undefined) continue
    mapBlobIndices(model, { [name]: change[name as keyof NodeChange] }, (index) => {
      if (isBlobMissing(index)) result[name] = old
      return index
    })
  }
  return result as NodeChange
}

/** Adds the blobs of a message to a document's pool as soon as a change refers to them. */
class IncomingBlobs {
  private readonly map = new Map<number, number>()
  private readonly bad = new Set<number>()

  constructor(
    private readonly message: Message,
    private readonly pool: BlobPool,
    private readonly report: ApplyReport,
  ) {}

  /**
   * Converts a change's blob indices from those of the message to those of the pool. If a blob is missing, the node
   * keeps its previous value of that field.
   */
  convertIndices(change: NodeChange, model: SchemaModel, existing?: NodeChange): NodeChange {
    let missing = false
    const rebased = mapBlobIndices(model, change, (index) => {
      const pooled = this.index(index)
      missing ||= this.bad.has(index)
      return pooled
    })
    const isMissing = (index: number) => this.bad.has(index)
    return missing && existing
      ? restoreFieldsWithMissingBlobs(change, rebased, existing, isMissing, model)
      : rebased
  }

  private index(index: number): number {
    let pooled = this.map.get(index)
    if (pooled === undefined) {
      const bytes = this.message.blobs?.[index]?.bytes
      if (!bytes) {
        this.report.badBlobRefs++
        this.bad.add(index)
      }
      pooled = this.pool.add(bytes ?? new Uint8Array())
      this.map.set(index, pooled)
    }
    return pooled
  }
}
