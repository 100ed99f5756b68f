/*
 * Keeps a merge result as an overlay of changed and removed nodes on top of a node table that it
 * doesn't write to. Reads ask the overlay first and then the base, while writes go to the overlay
 * and also update the index of children once that has been built. Added blobs are numbered after
 * those of the base, so indices in untouched records stay valid. Producing the final table
 * renumbers the blobs once more, so that it contains just those that the remaining records use.
 */
import { type BlobLookup, BlobPool, mapBlobIndices, NodeTable, toCreation } from '../document/index.ts'
import {
  type Blob,
  type GuidText,
  guidKey,
  MODEL,
  type NodeChange,
  type SchemaModel,
} from '../schema/index.ts'

export const parentKeyOf = (record: NodeChange | undefined): GuidText | undefined =>
  record?.parentIndex && guidKey(record.parentIndex.guid)

const NO_CHILDREN: ReadonlySet<GuidText> = new Set()

/** The merged document, stored as changes to the receiving file's current document. */
export class MergedDocument {
  /** The changed nodes. Null for removed ones. */
  readonly changedNodes = new Map<GuidText, NodeChange | null>()
  private readonly addedBlobs = new BlobPool()
  private readonly baseBlobs: number
  private children?: Map<GuidText, Set<GuidText>>

  constructor(readonly base: NodeTable) {
    this.baseBlobs = base.blobs.size
  }

  /**
   * In the overlay, undefined means untouched and falls back on the base. Null means removed and
   * must not, or a deleted node would reappear.
   */
  get(key: GuidText): NodeChange | undefined {
    const own = this.changedNodes.get(key)
    return own === undefined ? this.base.nodes.get(key) : (own ?? undefined)
  }

  has(key: GuidText): boolean {
    return this.get(key) !== undefined
  }

  set(key: GuidText, record: NodeChange) {
    // This has to run before the record is stored, because the former parent is read from the
    // current record.
    this.move(key, parentKeyOf(this.get(key)), parentKeyOf(record))
    this.changedNodes.set(key, record)
  }

  /**
   * Children keep their reference to the deleted parent, and `childrenOf` still returns them for
   * its key. `adoptOrphans` finds them that way.
   */
  delete(key: GuidText) {
    if (!this.has(key)) return
    this.move(key, parentKeyOf(this.get(key)), undefined)
    this.changedNodes.set(key, null)
  }

  private move(key: GuidText, from: GuidText | undefined, to: GuidText | undefined) {
    if (!this.children || from === to) return
    if (from !== undefined) this.children.get(from)?.delete(key)
    if (to !== undefined) addChild(this.children, to, key)
  }

  blob(index: number): Uint8Array | undefined {
    // With 3 base blobs, index 2 is read from the base and index 4 is the added blob 1.
    return index < this.baseBlobs ? this.base.blob(index) : this.addedBlobs.get(index - this.baseBlobs)
  }

  addBlob(bytes: Uint8Array): number {
    return this.baseBlobs + this.addedBlobs.add(bytes)
  }

  /**
   * The returned set is the index's own, so later calls of `set` and `delete` can change it. Copy
   * it before moving nodes in a loop.
   */
  childrenOf(key: GuidText): ReadonlySet<GuidText> {
    this.children ??= groupByParent(this.records())
    return this.children.get(key) ?? NO_CHILDREN
  }

  *keys(): Generator<GuidText> {
    for (const [key] of this.records()) yield key
  }

  private *records(): Generator<[GuidText, NodeChange]> {
    // Skipping overlaid keys here yields a replaced or restored node once, but after the untouched
    // ones.
    for (const each of this.base.nodes) if (!this.changedNodes.has(each[0])) yield each
    for (const [key, record] of this.changedNodes) if (record) yield [key, record]
  }

  /** Returns the complete merged document. */
  toTable(model: SchemaModel = MODEL): NodeTable {
    const list = new BlobCollector((index) => this.blob(index))
    const nodeChanges: NodeChange[] = []
    for (const [, record] of this.records())
      nodeChanges.push(toCreation(mapBlobIndices(model, record, list.index)))
    const message = { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: list.blobs } as const
    return NodeTable.fromMessage(message, model)
  }
}

/** Returns the children of each node, in no particular order. */
export function groupByParent(
  nodes: Iterable<[GuidText, NodeChange]>,
  holderOf: (key: GuidText, record: NodeChange) => GuidText | undefined = (_, record) => parentKeyOf(record),
): Map<GuidText, Set<GuidText>> {
  const children = new Map<GuidText, Set<GuidText>>()
  for (const [key, record] of nodes) {
    const holder = holderOf(key, record)
    if (holder !== undefined) addChild(children, holder, key)
  }
  return children
}

function addChild(children: Map<GuidText, Set<GuidText>>, parentKey: GuidText, childKey: GuidText) {
  const known = children.get(parentKey)
  if (known) known.add(childKey)
  else children.set(parentKey, new Set([childKey]))
}

/** Collects the blobs that records refer to, and gives them new indices. */
export class BlobCollector {
  readonly blobs: Blob[] = []
  private readonly known = new Map<number, number>()

  constructor(private readonly blob: BlobLookup) {}

  /**
   * An arrow function, so that it can be passed on without its object. Old indices 7, 3, 7 become
   * 0, 1, 0.
   */
  readonly index = (old: number): number => {
    let index = this.known.get(old)
    if (index === undefined) {
      index = this.blobs.push({ bytes: this.blob(old) ?? new Uint8Array() }) - 1
      this.known.set(old, index)
    }
    return index
  }
}
