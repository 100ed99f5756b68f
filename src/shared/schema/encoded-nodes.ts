import { largeArray } from '../reserve.ts'
import { ByteBuffer } from './buffer.ts'
import { decodeNodeChange, NodeType } from './codec.generated.ts'
import { namesOf } from './codec-parts.ts'
import { MODEL } from './model.ts'
import { type Lookout, Skimmer, SkimPlan, Unskimmable } from './skim.ts'
import type * as T from './types.generated.ts'

const idOf = (record: string, field: string) => MODEL.def(record).byName.get(field)!.value
const NODES = idOf('Message', 'nodeChanges')
const BLOBS = idOf('Message', 'blobs')
const DERIVED_VERSION = idOf('Message', 'derivedDataVersion')
const GUID = idOf('NodeChange', 'guid')
const TYPE = idOf('NodeChange', 'type')
const PARENT = idOf('NodeChange', 'parentIndex')
const NAME = idOf('NodeChange', 'name')
const TYPES = namesOf<T.NodeType>(NodeType)

// A node's row of numbers.
const START = 0
const SESSION = 1
const LOCAL = 2
const KIND = 3
const PARENT_SESSION = 4
const PARENT_LOCAL = 5
/** Where its position key begins; 0 for a node without a parent. */
const POSITION = 6
const FOUND = 7
const WIDTH = 8

const ZERO = 48
const isDigit = (byte: number) => byte >= ZERO && byte < ZERO + 10

/** A node with its id takes so many bytes at least. */
const LEAST_NODE = 4

/**
 * The nodes of an encoded document, left as bytes. One pass has checked all of them and noted each node's id,
 * type and place, which is all that a tree needs; the rest is decoded for who asks, and that can't fail.
 * The bytes must stay as they are.
 */
export class EncodedNodes {
  count = 0
  blobs: Uint8Array[] = []
  derivedDataVersion: number | undefined
  #rows = new Uint32Array(0)
  /** For each node whose name ends in a digit: its index, and where the name begins. */
  readonly #numbered: number[] = []
  readonly #buffer: ByteBuffer

  /**
   * What indexes documents and notes for each node what `lookout` asks for. It answers null for bytes that it
   * doesn't vouch for: those are for `decodeMessage`.
   */
  static indexer(lookout: Lookout): (bytes: Uint8Array) => EncodedNodes | null {
    let plan: SkimPlan | undefined
    return (bytes) => {
      plan ??= new SkimPlan(MODEL, 'Message', lookout)
      try {
        return new EncodedNodes(bytes, plan)
      } catch (error) {
        if (error instanceof Unskimmable) return null
        throw error
      }
    }
  }

  private constructor(bytes: Uint8Array, plan: SkimPlan) {
    const buffer = new ByteBuffer(bytes)
    this.#buffer = buffer
    const skimmer = new Skimmer(plan, bytes)
    for (let id = skimmer.uint(); id !== 0; id = skimmer.uint()) {
      buffer.position = skimmer.position
      if (id === NODES) this.#indexNodes(skimmer, plan.startOf('NodeChange'))
      else skimmer.field(plan.startOf('Message'), id, 1)
      if (id === DERIVED_VERSION) this.derivedDataVersion = buffer.readUint()
      if (id === BLOBS) this.blobs = blobsAt(buffer)
    }
  }

  #indexNodes(skimmer: Skimmer, fields: number) {
    const count = skimmer.count()
    if (count * LEAST_NODE > skimmer.data.length) throw new Unskimmable()
    const rows = largeArray(Uint32Array, count * WIDTH)
    for (let row = 0; row < rows.length; row += WIDTH) indexNode(skimmer, fields, rows, row, this.#numbered)
    this.count = count
    this.#rows = rows
  }

  sessionID(index: number): number {
    return this.#rows[index * WIDTH + SESSION]
  }

  localID(index: number): number {
    return this.#rows[index * WIDTH + LOCAL]
  }

  guid(index: number): T.GUID {
    return { sessionID: this.sessionID(index), localID: this.localID(index) }
  }

  is(index: number, sessionID: number, localID: number): boolean {
    return this.localID(index) === localID && this.sessionID(index) === sessionID
  }

  type(index: number): T.NodeType | undefined {
    return TYPES[this.#rows[index * WIDTH + KIND] - 1]
  }

  isChildOf(index: number, parent: number): boolean {
    const row = index * WIDTH
    const rows = this.#rows
    return rows[row + POSITION] !== 0 && this.is(parent, rows[row + PARENT_SESSION], rows[row + PARENT_LOCAL])
  }

  parent(index: number): T.GUID | undefined {
    const row = index * WIDTH
    if (this.#rows[row + POSITION] === 0) return undefined
    return { sessionID: this.#rows[row + PARENT_SESSION], localID: this.#rows[row + PARENT_LOCAL] }
  }

  position(index: number): string | undefined {
    const start = this.#rows[index * WIDTH + POSITION]
    if (start === 0) return undefined
    this.#buffer.position = start
    return this.#buffer.readString()
  }

  /** The nodes whose names are a text and then a whole number. */
  numbered(prefix: string): { index: number; number: number }[] {
    const { data } = this.#buffer
    const wanted = new TextEncoder().encode(prefix)
    const all = this.#numbered
    const found: { index: number; number: number }[] = []
    for (let k = 0; k < all.length; k += 2) {
      const start = all[k + 1]
      let at = 0
      while (at < wanted.length && data[start + at] === wanted[at]) at++
      if (at < wanted.length) continue
      let number = 0
      for (; isDigit(data[start + at]); at++) number = number * 10 + data[start + at] - ZERO
      if (data[start + at] === 0) found.push({ index: all[k], number })
    }
    return found
  }

  /** The lookout's bits for all that the node holds at any depth, its id, type and place left out. */
  found(index: number): number {
    return this.#rows[index * WIDTH + FOUND]
  }

  /** The first node from an index on for which one of these bits was found, or −1. */
  next(bits: number, from: number): number {
    for (let index = from; index < this.count; index++) if (this.found(index) & bits) return index
    return -1
  }

  /** The record as `decodeMessage` gives it; a new object each time. */
  decode(index: number): T.NodeChange {
    this.#buffer.position = this.#rows[index * WIDTH + START]
    return decodeNodeChange(this.#buffer)
  }
}

/** Views of the bytes, not copies. */
function blobsAt(buffer: ByteBuffer): Uint8Array[] {
  return Array.from({ length: buffer.readUint() }, () => {
    const length = buffer.readUint()
    buffer.position += length
    return buffer.data.subarray(buffer.position - length, buffer.position)
  })
}

function indexNode(skimmer: Skimmer, fields: number, rows: Uint32Array, row: number, numbered: number[]) {
  rows[row + START] = skimmer.position
  skimmer.found = 0
  let named = false
  for (let id = skimmer.uint(); id !== 0; id = skimmer.uint()) {
    if (id === GUID) {
      rows[row + SESSION] = skimmer.uint()
      rows[row + LOCAL] = skimmer.uint()
      named = true
    } else if (id === TYPE) {
      const type = skimmer.uint()
      if (TYPES[type]) rows[row + KIND] = type + 1
    } else if (id === PARENT) {
      rows[row + PARENT_SESSION] = skimmer.uint()
      rows[row + PARENT_LOCAL] = skimmer.uint()
      rows[row + POSITION] = skimmer.position
      skimmer.text()
    } else if (id === NAME) {
      const start = skimmer.position
      skimmer.text()
      if (isDigit(skimmer.data[skimmer.position - 2])) numbered.push(row / WIDTH, start)
    } else skimmer.field(fields, id, 2)
  }
  if (!named) throw new Unskimmable()
  rows[row + FOUND] = skimmer.found
}
