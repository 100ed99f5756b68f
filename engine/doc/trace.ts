import type { NodeChangeLog } from '../hooks.ts'
import type { GUID, NodeChange } from '../layer.ts'
import type { DocNode } from './node.ts'

/**
 * A log of changed nodes with their old values, in the order of the first changes. Each node stores its index in the
 * log: if one edit changes thousands of nodes, looking them up in a map would take longer than the changes themselves.
 * A node only knows its index in the newest log of a write and in the newest log of recent changes. Older logs can only
 * be iterated.
 */
export class IndexedChangeLog {
  /** Nodes whose list of children changed, including the old parents of layers that were moved. */
  readonly lists = new Set<DocNode>()
  /**
   * Whether this log belongs to a new change, and not to an undo or redo. Some values are only adjusted automatically
   * for new changes, because an undo restores the adjusted values as well.
   */
  isWrite = false
  readonly #nodes: (DocNode | null)[]
  readonly #notes: NodeChangeLog[]
  #count = 0
  #size = 0

  /**
   * `recent`: whether this is the log of recent changes (`Doc.recentChanges`), and not that of a write. `room`: the
   * expected number of nodes. Reserving space for them avoids copying the arrays whenever they grow.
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
    const at = this.recent ? node.indexInRecent : node.indexInTrace
    return this.#nodes[at] === node ? at : -1
  }

  has(node: DocNode): boolean {
    return this.#placeOf(node) >= 0
  }

  get(node: DocNode): NodeChangeLog | undefined {
    const at = this.#placeOf(node)
    return at < 0 ? undefined : this.#notes[at]
  }

  set(node: DocNode, notes: NodeChangeLog) {
    const known = this.#placeOf(node)
    if (known >= 0) {
      this.#notes[known] = notes
      return
    }
    const at = this.#count++
    if (this.recent) node.indexInRecent = at
    else node.indexInTrace = at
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

  /** Visits all logged nodes, including nodes that are added during the iteration. */
  forEach(visit: (notes: NodeChangeLog, node: DocNode) => void) {
    for (let at = 0; at < this.#count; at++) {
      const node = this.#nodes[at]
      if (node) visit(this.#notes[at]!, node)
    }
  }

  *[Symbol.iterator](): Generator<[DocNode, NodeChangeLog]> {
    for (let at = 0; at < this.#count; at++) {
      const node = this.#nodes[at]
      if (node) yield [node, this.#notes[at]!]
    }
  }
}

/** The old records of nodes that were changed, in the order of the changes. Null for nodes that didn't exist before. */
export class ReplacedRecords {
  readonly guids: GUID[] = []
  readonly records: (Readonly<NodeChange> | null)[] = []

  push(guid: GUID, rec: Readonly<NodeChange> | null) {
    this.guids.push(guid)
    this.records.push(rec)
  }
}
