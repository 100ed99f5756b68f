import type { Blob } from '../schema/index.ts'
import { type Difference, differenceFrom, patched } from './past-blob.ts'
import { bytesEqual } from './values.ts'

/** Blobs up to this size are hashed whole, larger ones by samples spread over them. */
const HASHED_WHOLE = 4096
/** Stands at the index of a blob that was let go, or of which only a difference is kept. */
const NOTHING = new Uint8Array()

/** A document's blobs, each distinct content once. */
export class BlobPool {
  readonly items: Uint8Array[] = []
  private readonly byHash = new Map<string, number[]>()
  /** Items before this one can be found by their content. */
  private hashed = 0
  /** Pools copied from one another have the same one. */
  private family = {}
  /** Those that go when nobody names them any more. */
  private readonly passing = new Set<number>()
  private readonly past = new Map<number, Difference>()
  /** Bytes of passing blobs that came since `keep` looked last. */
  passed = 0

  get size(): number {
    return this.items.length
  }

  get(index: number): Uint8Array | undefined {
    const item = this.items[index]
    return item === NOTHING ? this.restore(index) : item
  }

  /** Whether some are kept as what differs from others alone. */
  get hasPast(): boolean {
    return this.past.size > 0
  }

  get bytes(): number {
    let bytes = 0
    for (const { length } of this.items) bytes += length
    for (const { middle, changed } of this.past.values()) bytes += middle.length + (changed?.length ?? 0)
    return bytes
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

  /**
   * The index of these bytes, stored as a copy when they are new. `passing` ones, such as each state of a path that
   * somebody draws, stay as long as `keep` is told of them.
   */
  add(bytes: Uint8Array, passing = false): number {
    for (; this.hashed < this.items.length; this.hashed++) this.note(this.hashed)
    const key = keyOf(bytes)
    const known = this.byHash.get(key)?.find((index) => bytesEqual(this.items[index], bytes))
    if (known !== undefined) {
      if (!passing) this.passing.delete(known)
      return known
    }
    const index = this.items.push(bytes.slice()) - 1
    if (passing) this.letPass(index)
    this.note(index)
    this.hashed = this.items.length
    return index
  }

  /** Says of a blob that was just added that it may go. */
  letPass(index: number) {
    const { length } = this.items[index]
    if (length === 0 || this.passing.has(index)) return
    this.passing.add(index)
    this.passed += length
  }

  private note(index: number) {
    const key = keyOf(this.items[index])
    const bucket = this.byHash.get(key)
    if (bucket) bucket.push(index)
    else this.byHash.set(key, [index])
  }

  /**
   * Lets go of the passing blobs that are neither `named` by the document nor by its `past`. Of the past ones, oldest
   * first and each with the one that took its place, only the difference stays.
   */
  keep(named: ReadonlySet<number>, past: ReadonlyMap<number, number>): void {
    this.passed = 0
    const stays = (index: number) => !this.passing.has(index) || named.has(index) || past.has(index)
    for (const [index, { from }] of this.past)
      if (named.has(index) || (past.has(index) && !stays(from))) this.restore(index)
    for (const index of this.passing) if (!stays(index)) this.drop(index)
    for (const [index, from] of past) {
      const [bytes, base] = [this.items[index], this.items[from]]
      if (named.has(index) || !this.passing.has(index) || bytes === NOTHING) continue
      const difference = base && base !== NOTHING && base !== bytes && differenceFrom(from, base, bytes)
      if (!difference) continue
      this.past.set(index, difference)
      this.items[index] = NOTHING
    }
  }

  private drop(index: number) {
    const item = this.items[index]
    if (item !== NOTHING) {
      const key = keyOf(item)
      const bucket = this.byHash.get(key)
      if (bucket?.length === 1) this.byHash.delete(key)
      else bucket?.splice(bucket.indexOf(index), 1)
    }
    this.items[index] = NOTHING
    this.past.delete(index)
    this.passing.delete(index)
  }

  /** Makes a past blob whole again. */
  private restore(index: number): Uint8Array | undefined {
    const road: Difference[] = []
    let at = index
    for (let next = this.past.get(at); next; next = this.past.get(at)) {
      road.push(next)
      at = next.from
    }
    if (road.length === 0) return this.items[index] === NOTHING ? undefined : this.items[index]
    let bytes = this.items[at]
    for (const difference of road.reverse()) bytes = patched(bytes, difference)
    this.past.delete(index)
    this.items[index] = bytes
    this.passed += bytes.length
    return bytes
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
    for (const index of this.passing) copy.passing.add(index)
    for (const [index, difference] of this.past) copy.past.set(index, difference)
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
