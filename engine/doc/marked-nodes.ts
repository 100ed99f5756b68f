import type { DocNode } from './node.ts'

/** The bit that marks a node as already returned by `MarkedNodes.takeNew`. */
const RETURNED_BIT = 0x8000

/**
 * A collection of nodes, with some bits for each. One edit can change thousands of nodes, each of them several times,
 * and looking them up in a map would take longer than processing them.
 */
export class MarkedNodes {
  /**
   * The bits of each node plus 1, by the node's serial number. 0 means that the node isn't in the collection.
   * `RETURNED_BIT` is set if `takeNew` has returned the node.
   */
  #bits = new Uint16Array(256)
  /**
   * The nodes in the order in which they were added, including nodes that were deleted since. `clear` keeps the array's
   * length, so that its memory is reused.
   */
  readonly #nodes: (DocNode | null)[] = []
  #listLength = 0
  #size = 0

  get size(): number {
    return this.#size
  }

  has({ serial }: DocNode): boolean {
    return serial < this.#bits.length && this.#bits[serial] !== 0
  }

  /**
   * Adds a node with these bits. If the collection already contains the node, the bits are added to its existing bits.
   * Returns true if the node is new in the collection.
   */
  add(node: DocNode, bits = 0): boolean {
    const { serial } = node
    if (serial >= this.#bits.length) {
      const longer = new Uint16Array(serial + (serial >> 1) + 1)
      longer.set(this.#bits)
      this.#bits = longer
    }
    const old = this.#bits[serial]!
    this.#bits[serial] = old ? (((old & ~RETURNED_BIT) - 1) | bits) + 1 : bits + 1
    if (old) return false
    this.#nodes[this.#listLength++] = node
    this.#size++
    return true
  }

  delete(node: DocNode) {
    if (!this.has(node)) return
    this.#bits[node.serial] = 0
    this.#size--
  }

  clear() {
    for (let i = 0; i < this.#listLength; i++) {
      this.#bits[this.#nodes[i]!.serial] = 0
      this.#nodes[i] = null
    }
    this.#listLength = 0
    this.#size = 0
  }

  forEach(visit: (bits: number, node: DocNode) => void) {
    if (this.#listLength > this.#size) this.#removeDeleted()
    for (let i = 0; i < this.#listLength; i++) {
      const node = this.#nodes[i]!
      visit((this.#bits[node.serial]! & ~RETURNED_BIT) - 1, node)
    }
  }

  /** Removes deleted nodes from the list, and the duplicates of nodes that were deleted and added again. */
  #removeDeleted() {
    const here = new Set(this.#nodes.slice(0, this.#listLength).filter((node) => this.has(node!)))
    this.#listLength = 0
    for (const node of here) this.#nodes[this.#listLength++] = node
  }

  /** Returns all nodes with their bits, in the order in which they were added. */
  list(): NodesWithBits {
    const nodes = new Array<DocNode>(this.#size)
    const all = new Array<number>(this.#size)
    let count = 0
    this.forEach((bits, node) => {
      nodes[count] = node
      all[count++] = bits
    })
    return { nodes, bits: all }
  }

  /**
   * Returns the nodes that were added, or added again, since the last call of `takeNew`. They stay in the collection.
   */
  takeNew(): NodesWithBits {
    const fresh = { nodes: [] as DocNode[], bits: [] as number[] }
    for (let i = 0; i < this.#listLength; i++) {
      const node = this.#nodes[i]!
      const bits = this.#bits[node.serial]!
      if (!bits || bits & RETURNED_BIT) continue
      this.#bits[node.serial] = bits | RETURNED_BIT
      fresh.nodes.push(node)
      fresh.bits.push(bits - 1)
    }
    return fresh
  }

  /** Returns all nodes with their bits, and empties the collection. */
  take(): NodesWithBits {
    const marked = this.list()
    this.clear()
    return marked
  }
}

const unusedMarks: MarkedNodes[] = []

/** Returns an empty collection from a pool. The caller gives it back with `returnMarksToPool`. */
export const borrowMarks = (): MarkedNodes => unusedMarks.pop() ?? new MarkedNodes()

export function returnMarksToPool(...all: readonly MarkedNodes[]) {
  for (const marks of all) {
    marks.clear()
    unusedMarks.push(marks)
  }
}

export interface NodesWithBits {
  readonly nodes: readonly DocNode[]
  /** The bits of each node, in the same order as `nodes`. */
  readonly bits: readonly number[]
}

export const NO_MARKS: NodesWithBits = { nodes: [], bits: [] }
