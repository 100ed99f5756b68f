import type { Blob } from '../schema/index.ts'
import { applyDifference, type BlobDifference, computeDifferenceIfSmall } from './blob-difference.ts'
import { bytesEqual } from './schema-values.ts'

/**
 * Blobs up to this size are hashed completely. Of a larger blob, only this many bytes are hashed, at regular intervals.
 */
const FULLY_HASHED_BYTES = 4096
/** A placeholder in `items` for a blob that was dropped, or that is stored only as its difference from another one. */
const NOT_STORED = new Uint8Array()

/**
 * The binary data (blobs) of a document, for example the shapes of paths. Records refer to a blob by its index. Equal
 * contents are stored once.
 */
export class BlobPool {
  readonly items: Uint8Array[] = []
  private readonly byHash = new Map<string, number[]>()
  /** The number of items, counted from the start, that are in `byHash` and can therefore be found by their content. */
  private hashedCount = 0
  /** An object that identifies related pools. Cloned pools share it with their original, see `isRelated`. */
  private family = {}
  /** The indices of temporary blobs, which `dropOrCompressUnused` drops when nothing refers to them any more. */
  private readonly temporary = new Set<number>()
  // Blobs that are stored as their difference from another one, by index.
  private readonly differences = new Map<number, BlobDifference>()
  /**
   * Total size of the temporary blobs that were added since the last call of `dropOrCompressUnused`, in bytes. Once it
   * is large enough, the function should be called again.
   */
  newTemporaryBytes = 0

  get size(): number {
    return this.items.length
  }

  get(index: number): Uint8Array | undefined {
    const item = this.items[index]
    return item === NOT_STORED ? this.restore(index) : item
  }

  /** Whether any blobs are stored only as their difference from others. */
  get hasDifferences(): boolean {
    return this.differences.size > 0
  }

  get storedByteCount(): number {
    let bytes = 0
    for (const { length } of this.items) bytes += length
    for (const { middle, changed } of this.differences.values())
      bytes += middle.length + (changed?.length ?? 0)
    return bytes
  }

  /**
   * Creates a pool with a message's blobs at the same indices, so that the message's nodes can refer to them unchanged.
   * Duplicates are kept. Nothing is hashed before the first `add`.
   */
  static fromItems(items: Iterable<Uint8Array>): BlobPool {
    const pool = new BlobPool()
    // one by one, since `push(...items)` fails with more than some hundred thousand items
    for (const item of items) pool.items.push(item)
    return pool
  }

  /**
   * Returns the index of these bytes, and stores a copy of them if they are new. Temporary blobs (`isTemporary`), such
   * as each state of a path that is being drawn, are dropped by `dropOrCompressUnused` when nothing refers to them any
   * more.
   */
  add(bytes: Uint8Array, isTemporary = false): number {
    for (; this.hashedCount < this.items.length; this.hashedCount++) this.addToHashes(this.hashedCount)
    const key = hashKey(bytes)
    const known = this.byHash.get(key)?.find((index) => bytesEqual(this.items[index], bytes))
    if (known !== undefined) {
      if (!isTemporary) this.temporary.delete(known)
      return known
    }
    const index = this.items.push(bytes.slice()) - 1
    if (isTemporary) this.markTemporary(index)
    this.addToHashes(index)
    this.hashedCount = this.items.length
    return index
  }

  /** Marks a blob that was just added as temporary, so that `dropOrCompressUnused` may drop it. */
  markTemporary(index: number) {
    const { length } = this.items[index]
    if (length === 0 || this.temporary.has(index)) return
    this.temporary.add(index)
    this.newTemporaryBytes += length
  }

  private addToHashes(index: number) {
    const key = hashKey(this.items[index])
    const bucket = this.byHash.get(key)
    if (bucket) bucket.push(index)
    else this.byHash.set(key, [index])
  }

  /**
   * Drops temporary blobs that are no longer used, and compresses blobs that only undo steps use. `used` contains the
   * blobs that the document uses. `successors` contains the blobs of undo steps, oldest first, each with the blob that
   * replaced it. A compressed blob is stored as its difference from the blob that replaced it.
   */
  dropOrCompressUnused(used: ReadonlySet<number>, successors: ReadonlyMap<number, number>): void {
    this.newTemporaryBytes = 0
    const stays = (index: number) => !this.temporary.has(index) || used.has(index) || successors.has(index)
    for (const [index, { from }] of this.differences)
      if (used.has(index) || (successors.has(index) && !stays(from))) this.restore(index)
    for (const index of this.temporary) if (!stays(index)) this.drop(index)
    for (const [index, from] of successors) {
      const [bytes, base] = [this.items[index], this.items[from]]
      if (used.has(index) || !this.temporary.has(index) || bytes === NOT_STORED) continue
      const difference =
        base && base !== NOT_STORED && base !== bytes && computeDifferenceIfSmall(from, base, bytes)
      if (!difference) continue
      this.differences.set(index, difference)
      this.items[index] = NOT_STORED
    }
  }

  private drop(index: number) {
    const item = this.items[index]
    if (item !== NOT_STORED) {
      const key = hashKey(item)
      const bucket = this.byHash.get(key)
      if (bucket?.length === 1) this.byHash.delete(key)
      else bucket?.splice(bucket.indexOf(index), 1)
    }
    this.items[index] = NOT_STORED
    this.differences.delete(index)
    this.temporary.delete(index)
  }

  /** Rebuilds a blob that is stored as its difference from another one. Returns undefined if the blob was dropped. */
  private restore(index: number): Uint8Array | undefined {
    const road: BlobDifference[] = []
    let at = index
    for (let next = this.differences.get(at); next; next = this.differences.get(at)) {
      road.push(next)
      at = next.from
    }
    if (road.length === 0) return this.items[index] === NOT_STORED ? undefined : this.items[index]
    let bytes = this.items[at]
    for (const difference of road.reverse()) bytes = applyDifference(bytes, difference)
    this.differences.delete(index)
    this.items[index] = bytes
    this.newTemporaryBytes += bytes.length
    return bytes
  }

  /**
   * Whether one pool was cloned from the other, or both were cloned from a third one. If so, the blob indices in a
   * record that both documents share refer to the same bytes in both pools.
   */
  isRelated(other: BlobPool): boolean {
    return this.family === other.family
  }

  /** Returns an independent pool with the same blobs at the same indices. */
  clone(): BlobPool {
    const copy = new BlobPool()
    for (const item of this.items) copy.items.push(item)
    for (const [key, bucket] of this.byHash) copy.byHash.set(key, [...bucket])
    copy.hashedCount = this.hashedCount
    copy.family = this.family
    for (const index of this.temporary) copy.temporary.add(index)
    for (const [index, difference] of this.differences) copy.differences.set(index, difference)
    return copy
  }
}

/**
 * Collects the blobs for one outgoing message. These are only the blobs that the message's nodes refer to, numbered in
 * the order of their first use.
 */
export class MessageBlobs {
  readonly blobs: Blob[] = []
  private readonly map = new Map<number, number>()

  constructor(readonly pool: BlobPool) {}

  /** Returns the index that a blob of the pool has in the message. On first use, the blob is added to the message. */
  readonly index = (poolIndex: number): number => {
    let index = this.map.get(poolIndex)
    if (index === undefined) {
      index = this.blobs.push({ bytes: this.pool.get(poolIndex) ?? new Uint8Array() }) - 1
      this.map.set(poolIndex, index)
    }
    return index
  }
}

const hashKey = (bytes: Uint8Array) => `${sampledHash(bytes)}:${bytes.length}`

function sampledHash(bytes: Uint8Array): number {
  const step = bytes.length <= FULLY_HASHED_BYTES ? 1 : bytes.length / FULLY_HASHED_BYTES
  let value = 0x811c9dc5
  for (let at = 0; at < bytes.length; at += step) value = Math.imul(value ^ bytes[Math.floor(at)], 0x01000193)
  return value >>> 0
}
