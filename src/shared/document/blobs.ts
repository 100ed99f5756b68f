import type { Blob } from '../schema/index.ts'
import { bytesEqual } from './values.ts'

/** Blobs up to this size are hashed whole, larger ones by samples spread over them. */
const HASHED_WHOLE = 4096

/** A document's blobs, each distinct content once. */
export class BlobPool {
  readonly items: Uint8Array[] = []
  private readonly byHash = new Map<string, number[]>()
  /** Items before this one can be found by their content. */
  private hashed = 0
  /** Pools copied from one another have the same one. */
  private family = {}

  get size(): number {
    return this.items.length
  }

  get(index: number): Uint8Array | undefined {
    return this.items[index]
  }

  /**
   * A pool that takes a message's blobs over at their own indices, equal ones too, so that its nodes need no
   * rewriting. Nothing is hashed before the first `add`.
   */
  static of(items: Iterable<Uint8Array>): BlobPool {
    const pool = new BlobPool()
    // one by one: a call takes no more than some hundred thousand arguments
    for (const item of items) pool.items.push(item)
    return pool
  }

  /** The index of these bytes, stored as a copy when they are new. */
  add(bytes: Uint8Array): number {
    for (; this.hashed < this.items.length; this.hashed++) this.note(this.hashed)
    const key = keyOf(bytes)
    const known = this.byHash.get(key)?.find((index) => bytesEqual(this.items[index], bytes))
    if (known !== undefined) return known
    const index = this.items.push(bytes.slice()) - 1
    this.note(index)
    this.hashed = this.items.length
    return index
  }

  private note(index: number) {
    const key = keyOf(this.items[index])
    const bucket = this.byHash.get(key)
    if (bucket) bucket.push(index)
    else this.byHash.set(key, [index])
  }

  /** Whether one was copied from the other: records that both documents hold then mean the same blobs. */
  isRelated(other: BlobPool): boolean {
    return this.family === other.family
  }

  /** A pool of its own with the same items at the same indices. */
  clone(): BlobPool {
    const copy = new BlobPool()
    for (const item of this.items) copy.items.push(item)
    for (const [key, bucket] of this.byHash) copy.byHash.set(key, [...bucket])
    copy.hashed = this.hashed
    copy.family = this.family
    return copy
  }
}

/** The blobs of one outgoing message: those that its nodes refer to, in the order of first reference. */
export class DenseBlobs {
  readonly blobs: Blob[] = []
  private readonly map = new Map<number, number>()

  constructor(readonly pool: BlobPool) {}

  /** The outgoing index of a blob of the pool. */
  readonly index = (poolIndex: number): number => {
    let index = this.map.get(poolIndex)
    if (index === undefined) {
      index = this.blobs.push({ bytes: this.pool.get(poolIndex) ?? new Uint8Array() }) - 1
      this.map.set(poolIndex, index)
    }
    return index
  }
}

const keyOf = (bytes: Uint8Array) => `${hash(bytes)}:${bytes.length}`

function hash(bytes: Uint8Array): number {
  const step = bytes.length <= HASHED_WHOLE ? 1 : bytes.length / HASHED_WHOLE
  let value = 0x811c9dc5
  for (let at = 0; at < bytes.length; at += step) value = Math.imul(value ^ bytes[Math.floor(at)], 0x01000193)
  return value >>> 0
}
