// Imports nothing of the codec, so that a worker which only indexes documents stays small.
import { largeArray } from '../reserve.ts'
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
const TYPES: (T.NodeType | undefined)[] = []
for (const [number, name] of MODEL.def('NodeType').enumNames) TYPES[number] = name as T.NodeType

// A node's row of numbers.
export const START = 0
const SESSION = 1
const LOCAL = 2
const KIND = 3
const PARENT_SESSION = 4
const PARENT_LOCAL = 5
/** Where its position key begins; 0 for a node without a parent. */
export const POSITION = 6
const FOUND = 7
export const WIDTH = 8

const ZERO = 48
export const isDigit = (byte: number) => byte >= ZERO && byte < ZERO + 10

/** A node with its id takes so many bytes at least. */
const LEAST_NODE = 4

/** What one pass over an encoded document has noted: numbers alone, so that a worker can do it for its page. */
export interface NodeIndex {
  rows: Uint32Array
  /** For each node whose name ends in a digit: its index, and where the name begins. */
  numbered: Uint32Array
  /** Where the list of blobs begins; 0 for none. */
  blobs: number
  derivedDataVersion: number | undefined
}

/**
 * What indexes documents and notes for each node what `lookout` asks for. It answers null for bytes that it
 * doesn't vouch for: those are for `decodeMessage`.
 */
export function nodeIndexer(lookout: Lookout): (bytes: Uint8Array) => NodeIndex | null {
  let plan: SkimPlan | undefined
  return (bytes) => {
    plan ??= new SkimPlan(MODEL, 'Message', lookout)
    try {
      return index(new Skimmer(plan, bytes), plan)
    } catch (error) {
      if (error instanceof Unskimmable) return null
      throw error
    }
  }
}

function index(skimmer: Skimmer, plan: SkimPlan): NodeIndex {
  const numbered: number[] = []
  const found: NodeIndex = {
    rows: new Uint32Array(0),
    numbered: new Uint32Array(0),
    blobs: 0,
    derivedDataVersion: undefined,
  }
  for (let id = skimmer.uint(); id !== 0; id = skimmer.uint()) {
    const start = skimmer.position
    if (id === NODES) found.rows = indexNodes(skimmer, plan.startOf('NodeChange'), numbered)
    else skimmer.field(plan.startOf('Message'), id, 1)
    if (id === BLOBS) found.blobs = start
    if (id === DERIVED_VERSION) {
      const end = skimmer.position
      skimmer.position = start
      found.derivedDataVersion = skimmer.uint()
      skimmer.position = end
    }
  }
  found.numbered = Uint32Array.from(numbered)
  return found
}

function indexNodes(skimmer: Skimmer, fields: number, numbered: number[]): Uint32Array {
  const count = skimmer.count()
  if (count * LEAST_NODE > skimmer.data.length) throw new Unskimmable()
  const rows = largeArray(Uint32Array, count * WIDTH)
  for (let row = 0; row < rows.length; row += WIDTH) indexNode(skimmer, fields, rows, row, numbered)
  return rows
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

/** What a document's tree is made from: each node's id, type and place. */
export class NodeRows {
  readonly count: number

  constructor(protected readonly rows: Uint32Array) {
    this.count = rows.length / WIDTH
  }

  sessionID(index: number): number {
    return this.rows[index * WIDTH + SESSION]
  }

  localID(index: number): number {
    return this.rows[index * WIDTH + LOCAL]
  }

  guid(index: number): T.GUID {
    return { sessionID: this.sessionID(index), localID: this.localID(index) }
  }

  is(index: number, sessionID: number, localID: number): boolean {
    return this.localID(index) === localID && this.sessionID(index) === sessionID
  }

  type(index: number): T.NodeType | undefined {
    return TYPES[this.rows[index * WIDTH + KIND] - 1]
  }

  isChildOf(index: number, parent: number): boolean {
    const row = index * WIDTH
    const { rows } = this
    return rows[row + POSITION] !== 0 && this.is(parent, rows[row + PARENT_SESSION], rows[row + PARENT_LOCAL])
  }

  parent(index: number): T.GUID | undefined {
    const row = index * WIDTH
    if (this.rows[row + POSITION] === 0) return undefined
    return { sessionID: this.rows[row + PARENT_SESSION], localID: this.rows[row + PARENT_LOCAL] }
  }

  /** The lookout's bits for all that the node holds at any depth, its id, type and place left out. */
  found(index: number): number {
    return this.rows[index * WIDTH + FOUND]
  }

  /** The first node from an index on for which one of these bits was found, or −1. */
  next(bits: number, from: number): number {
    for (let index = from; index < this.count; index++) if (this.found(index) & bits) return index
    return -1
  }
}
