// This file must not import the codec, to keep the worker that indexes documents small.
import { allocateLargeArray } from '../memory-reserve.ts'
import { MODEL } from './model.ts'
import { type SearchedBits, Skimmer, SkimPlan, UnskimmableError } from './skimmer.ts'
import type * as T from './types.generated.ts'

const idOf = (record: string, field: string) => MODEL.definition(record).byName.get(field)!.value
const NODES = idOf('Message', 'nodeChanges')
const BLOBS = idOf('Message', 'blobs')
const DERIVED_VERSION = idOf('Message', 'derivedDataVersion')
const GUID = idOf('NodeChange', 'guid')
const TYPE = idOf('NodeChange', 'type')
const PARENT = idOf('NodeChange', 'parentIndex')
const NAME = idOf('NodeChange', 'name')
const TYPES: (T.NodeType | undefined)[] = []
for (const [number, name] of MODEL.definition('NodeType').enumNames) TYPES[number] = name as T.NodeType

// The index has a row of `ROW_LENGTH` numbers for each node. These constants are the columns.
export const START_COLUMN = 0
const SESSION = 1
const LOCAL = 2
const KIND = 3
const PARENT_SESSION = 4
const PARENT_LOCAL = 5
/** Column with the byte offset of the node's position key, or 0 for a node without a parent. */
export const POSITION_COLUMN = 6
const FOUND = 7
export const ROW_LENGTH = 8

const ZERO = 48
export const isDigit = (byte: number) => byte >= ZERO && byte < ZERO + 10

/** Minimum size of an encoded node in bytes, because every node has an id. */
const LEAST_NODE = 4

/**
 * The index of an encoded document. It consists of numbers only, so that a worker can create it and send it to its
 * page.
 */
export interface NodeIndex {
  rows: Uint32Array
  /** Two numbers for each node whose name ends in a digit: the node's index and the byte offset of its name. */
  numbered: Uint32Array
  /** Byte offset of the list of blobs, or 0 if there is none. */
  blobs: number
  derivedDataVersion: number | undefined
}

/**
 * Returns a function that creates the index of an encoded document. The index also records which fields and values,
 * selected by `searchedBits`, occur in each node.
 * The function returns null if it can't validate the bytes. They have to be decoded with `decodeMessage` instead.
 */
export function createNodeIndexer(searchedBits: SearchedBits): (bytes: Uint8Array) => NodeIndex | null {
  let plan: SkimPlan | undefined
  return (bytes) => {
    plan ??= new SkimPlan(MODEL, 'Message', searchedBits)
    try {
      return indexDocument(new Skimmer(plan, bytes), plan)
    } catch (error) {
      if (error instanceof UnskimmableError) return null
      throw error
    }
  }
}

function indexDocument(skimmer: Skimmer, plan: SkimPlan): NodeIndex {
  const numbered: number[] = []
  const found: NodeIndex = {
    rows: new Uint32Array(0),
    numbered: new Uint32Array(0),
    blobs: 0,
    derivedDataVersion: undefined,
  }
  for (let id = skimmer.readUint(); id !== 0; id = skimmer.readUint()) {
    const start = skimmer.position
    if (id === NODES) found.rows = indexNodes(skimmer, plan.firstStepOf('NodeChange'), numbered)
    else skimmer.skimField(plan.firstStepOf('Message'), id, 1)
    if (id === BLOBS) found.blobs = start
    if (id === DERIVED_VERSION) {
      const end = skimmer.position
      skimmer.position = start
      found.derivedDataVersion = skimmer.readUint()
      skimmer.position = end
    }
  }
  found.numbered = Uint32Array.from(numbered)
  return found
}

function indexNodes(skimmer: Skimmer, firstStep: number, numberedNames: number[]): Uint32Array {
  const count = skimmer.readCount()
  if (count * LEAST_NODE > skimmer.data.length) throw new UnskimmableError()
  const rows = allocateLargeArray(Uint32Array, count * ROW_LENGTH)
  for (let row = 0; row < rows.length; row += ROW_LENGTH)
    indexNode(skimmer, firstStep, rows, row, numberedNames)
  return rows
}

function indexNode(
  skimmer: Skimmer,
  firstStep: number,
  rows: Uint32Array,
  row: number,
  numberedNames: number[],
) {
  rows[row + START_COLUMN] = skimmer.position
  skimmer.foundBits = 0
  let named = false
  for (let id = skimmer.readUint(); id !== 0; id = skimmer.readUint()) {
    if (id === GUID) {
      rows[row + SESSION] = skimmer.readUint()
      rows[row + LOCAL] = skimmer.readUint()
      named = true
    } else if (id === TYPE) {
      const type = skimmer.readUint()
      if (TYPES[type]) rows[row + KIND] = type + 1
    } else if (id === PARENT) {
      rows[row + PARENT_SESSION] = skimmer.readUint()
      rows[row + PARENT_LOCAL] = skimmer.readUint()
      rows[row + POSITION_COLUMN] = skimmer.position
      skimmer.skipText()
    } else if (id === NAME) {
      const start = skimmer.position
      skimmer.skipText()
      if (isDigit(skimmer.data[skimmer.position - 2])) numberedNames.push(row / ROW_LENGTH, start)
    } else skimmer.skimField(firstStep, id, 2)
  }
  if (!named) throw new UnskimmableError()
  rows[row + FOUND] = skimmer.foundBits
}

/** The id, type and parent of each node in an encoded document. This is enough to build the tree. */
export class NodeRows {
  readonly count: number

  constructor(protected readonly rows: Uint32Array) {
    this.count = rows.length / ROW_LENGTH
  }

  sessionID(index: number): number {
    return this.rows[index * ROW_LENGTH + SESSION]
  }

  localID(index: number): number {
    return this.rows[index * ROW_LENGTH + LOCAL]
  }

  guid(index: number): T.GUID {
    return { sessionID: this.sessionID(index), localID: this.localID(index) }
  }

  hasGuid(index: number, sessionID: number, localID: number): boolean {
    return this.localID(index) === localID && this.sessionID(index) === sessionID
  }

  type(index: number): T.NodeType | undefined {
    return TYPES[this.rows[index * ROW_LENGTH + KIND] - 1]
  }

  isChildOf(index: number, parentIndex: number): boolean {
    const row = index * ROW_LENGTH
    const { rows } = this
    return (
      rows[row + POSITION_COLUMN] !== 0 &&
      this.hasGuid(parentIndex, rows[row + PARENT_SESSION], rows[row + PARENT_LOCAL])
    )
  }

  parent(index: number): T.GUID | undefined {
    const row = index * ROW_LENGTH
    if (this.rows[row + POSITION_COLUMN] === 0) return undefined
    return { sessionID: this.rows[row + PARENT_SESSION], localID: this.rows[row + PARENT_LOCAL] }
  }

  /**
   * Returns a number with one bit for each of the fields and values that were searched for. A bit is set if the field
   * or value occurs anywhere in the node, except in its id, type and parent. The indexer's `searchedBits` defines the
   * bits.
   */
  foundBits(index: number): number {
    return this.rows[index * ROW_LENGTH + FOUND]
  }

  /**
   * Returns the index of the next node, starting at `from`, for which `foundBits` contains any of these bits. Returns
   * -1 if there is none.
   */
  findNextWithBits(bits: number, from: number): number {
    for (let index = from; index < this.count; index++) if (this.foundBits(index) & bits) return index
    return -1
  }
}
