import type { NodeTrace } from '../hooks.ts'
import type { GUID, NodeChange } from '../layer.ts'
import type { DocNode } from './node.ts'

/**
 * Notes on nodes, in the order in which these came. Each node knows its place here: a step over a thousand layers asks
 * for the notes of each a few times, and in a map that takes longer than what is done with them. So of each kind only
 * the newest can be asked for a node's notes; older ones can still be gone through.
 */
export class Trace {
  /** Whose children came, went or changed places: what a layer left belongs to the write, too. */
  readonly lists = new Set<DocNode>()
  /** Of a write. An undo brings back all that had followed. */
  isWrite = false
  readonly #nodes: (DocNode | null)[]
  readonly #notes: NodeTrace[]
  #count = 0
  #size = 0

  /**
   * `recent`: what changed since the parts last looked. Else what the open write changed. `room`: for so many nodes, since
   * lists that grow are copied several times.
   */
  constructor(
    private readonly recent = false,
    room = 0,
  ) {
    this.#nodes = new Array(room)
    this.#notes = new Array(room)
  }

  get size(): number {
    return this.#size
  }

  #placeOf(node: DocNode): number {
    const at = this.recent ? node.inRecent : node.inTrace
    return this.#nodes[at] === node ? at : -1
  }

  has(node: DocNode): boolean {
    return this.#placeOf(node) >= 0
  }

  get(node: DocNode): NodeTrace | undefined {
    const at = this.#placeOf(node)
    return at < 0 ? undefined : this.#notes[at]
  }

  set(node: DocNode, notes: NodeTrace) {
    const known = this.#placeOf(node)
    if (known >= 0) {
      this.#notes[known] = notes
      return
    }
    const at = this.#count++
    if (this.recent) node.inRecent = at
    else node.inTrace = at
    this.#nodes[at] = node
    this.#notes[at] = notes
    this.#size++
  }

  delete(node: DocNode) {
    const at = this.#placeOf(node)
    if (at < 0) return
    this.#nodes[at] = null
    this.#size--
  }

  clear() {
    this.#nodes.length = 0
    this.#notes.length = 0
    this.#count = 0
    this.#size = 0
  }

  /** Also visits those that come meanwhile. */
  forEach(visit: (notes: NodeTrace, node: DocNode) => void) {
    for (let at = 0; at < this.#count; at++) {
      const node = this.#nodes[at]
      if (node) visit(this.#notes[at]!, node)
    }
  }

  *[Symbol.iterator](): Generator<[DocNode, NodeTrace]> {
    for (let at = 0; at < this.#count; at++) {
      const node = this.#nodes[at]
      if (node) yield [node, this.#notes[at]!]
    }
  }
}

/** Records that were replaced, in that order; null where there was none. */
export class Replaced {
  readonly guids: GUID[] = []
  readonly records: (Readonly<NodeChange> | null)[] = []

  push(guid: GUID, rec: Readonly<NodeChange> | null) {
    this.guids.push(guid)
    this.records.push(rec)
  }
}
