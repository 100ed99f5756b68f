import type { DocNode } from './node.ts'

const GIVEN = 0x8000

/**
 * Collects bits by node. A step touches thousands of nodes several times each: in a map, looking them up would take
 * more time than what is done with them.
 */
export class Marks {
  /** By the nodes' numbers: the bits and one more, 0 for a node that isn't here, and whether `fresh` gave them out. */
  #bits = new Uint16Array(256)
  /** In the order in which they came, with those that left since. The list keeps its room for the next ones. */
  readonly #nodes: (DocNode | null)[] = []
  #listed = 0
  #size = 0

  get size(): number {
    return this.#size
  }

  has({ serial }: DocNode): boolean {
    return serial < this.#bits.length && this.#bits[serial] !== 0
  }

  /** Answers whether the node is new here. */
  add(node: DocNode, bits = 0): boolean {
    const { serial } = node
    if (serial >= this.#bits.length) {
      const longer = new Uint16Array(serial + (serial >> 1) + 1)
      longer.set(this.#bits)
      this.#bits = longer
    }
    const old = this.#bits[serial]!
    this.#bits[serial] = old ? (((old & ~GIVEN) - 1) | bits) + 1 : bits + 1
    if (old) return false
    this.#nodes[this.#listed++] = node
    this.#size++
    return true
  }

  delete(node: DocNode) {
    if (!this.has(node)) return
    this.#bits[node.serial] = 0
    this.#size--
  }

  clear() {
    for (let i = 0; i < this.#listed; i++) {
      this.#bits[this.#nodes[i]!.serial] = 0
      this.#nodes[i] = null
    }
    this.#listed = 0
    this.#size = 0
  }

  forEach(visit: (bits: number, node: DocNode) => void) {
    if (this.#listed > this.#size) this.#dropLeft()
    for (let i = 0; i < this.#listed; i++) {
      const node = this.#nodes[i]!
      visit((this.#bits[node.serial]! & ~GIVEN) - 1, node)
    }
  }

  /** Few ever leave; one that came again is listed twice. */
  #dropLeft() {
    const here = new Set(this.#nodes.slice(0, this.#listed).filter((node) => this.has(node!)))
    this.#listed = 0
    for (const node of here) this.#nodes[this.#listed++] = node
  }

  /** What is here now. */
  list(): Marked {
    const nodes = new Array<DocNode>(this.#size)
    const all = new Array<number>(this.#size)
    let count = 0
    this.forEach((bits, node) => {
      nodes[count] = node
      all[count++] = bits
    })
    return { nodes, bits: all }
  }

  /** What was added since somebody last asked here, again or for the first time. All of it stays. */
  fresh(): Marked {
    const fresh = { nodes: [] as DocNode[], bits: [] as number[] }
    for (let i = 0; i < this.#listed; i++) {
      const node = this.#nodes[i]!
      const bits = this.#bits[node.serial]!
      if (!bits || bits & GIVEN) continue
      this.#bits[node.serial] = bits | GIVEN
      fresh.nodes.push(node)
      fresh.bits.push(bits - 1)
    }
    return fresh
  }

  take(): Marked {
    const marked = this.list()
    this.clear()
    return marked
  }
}

const idle: Marks[] = []

/** Empty marks for one pass over a document; whoever is done gives them back. */
export const borrowMarks = (): Marks => idle.pop() ?? new Marks()

export function returnMarks(...all: readonly Marks[]) {
  for (const marks of all) {
    marks.clear()
    idle.push(marks)
  }
}

export interface Marked {
  readonly nodes: readonly DocNode[]
  /** Of each. */
  readonly bits: readonly number[]
}

export const NO_MARKS: Marked = { nodes: [], bits: [] }
