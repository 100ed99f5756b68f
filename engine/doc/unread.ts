import { largeArray } from '../../src/shared/reserve.ts'
import type { EncodedNodes, NodeChange } from '../../src/shared/schema/index.ts'
import { isListed } from './kinds.ts'

/** Nodes that lie deeper begin a tree of their own here: finding one never climbs further. */
const MOST_DEPTH = 256

/**
 * The tree of a document as it was opened, over its encoded nodes and in numbers alone. Files list each node before
 * what lies in it, so a subtree is a stretch of the list; whatever stands elsewhere is a root here, and the document
 * hangs it where it belongs.
 */
export class UnreadTree {
  readonly roots: number[] = []
  /** 1 for the nodes that the document has made an object for; it knows what became of them. */
  readonly unpacked: Uint8Array
  /** The index after the last node of each subtree. */
  readonly #ends: Uint32Array
  readonly #layers: Uint32Array
  readonly #traits: Uint8Array
  /** Index + 1 by the hash of the id, the next free slot where that is taken. */
  readonly #slots: Uint32Array

  /** Null when an id comes twice. `stored` makes the document's record of a decoded one. */
  static of(nodes: EncodedNodes, stored: (rec: NodeChange) => NodeChange): UnreadTree | null {
    const tree = new UnreadTree(nodes, stored)
    if (!tree.#enterIds()) return null
    tree.#findSubtrees()
    return tree
  }

  private constructor(
    readonly nodes: EncodedNodes,
    private readonly stored: (rec: NodeChange) => NodeChange,
  ) {
    const { count } = nodes
    this.unpacked = largeArray(Uint8Array, count)
    this.#ends = largeArray(Uint32Array, count)
    this.#layers = largeArray(Uint32Array, count)
    this.#traits = largeArray(Uint8Array, count)
    this.#slots = largeArray(Uint32Array, 2 ** Math.ceil(Math.log2(count * 2 + 2)))
  }

  record(index: number): NodeChange {
    return this.stored(this.nodes.decode(index))
  }

  /** −1 when the file had no such node. */
  indexOf(sessionID: number, localID: number): number {
    return this.#slots[this.#slotOf(sessionID, localID)]! - 1
  }

  endOf(index: number): number {
    return this.#ends[index]!
  }

  /** How many layers lie in a node, at any depth. */
  layersIn(index: number): number {
    return this.#layers[index]!
  }

  /** The traits that something in a node may have. */
  traitsIn(index: number): number {
    return this.#traits[index]!
  }

  #slotOf(sessionID: number, localID: number): number {
    const { nodes } = this
    const slots = this.#slots
    const last = slots.length - 1
    const mixed = Math.imul(Math.imul(sessionID, 0x85ebca6b) ^ localID, 0x9e3779b1)
    let slot = (mixed ^ (mixed >>> 15)) & last
    while (slots[slot] !== 0 && !nodes.is(slots[slot]! - 1, sessionID, localID)) slot = (slot + 1) & last
    return slot
  }

  #enterIds(): boolean {
    const { nodes } = this
    for (let i = 0; i < nodes.count; i++) {
      const slot = this.#slotOf(nodes.sessionID(i), nodes.localID(i))
      if (this.#slots[slot] !== 0) return false
      this.#slots[slot] = i + 1
    }
    return true
  }

  #findSubtrees() {
    const { nodes } = this
    const open: number[] = []
    const close = (end: number) => {
      const index = open.pop()!
      this.#ends[index] = end
      if (open.length === 0) return
      const parent = open[open.length - 1]!
      if (isListed(nodes.type(index))) this.#layers[parent]! += this.#layers[index]! + 1
      this.#traits[parent]! |= this.#traits[index]! | nodes.found(index)
    }
    for (let i = 0; i < nodes.count; i++) {
      const tooDeep = open.length > MOST_DEPTH
      while (open.length > 0 && (tooDeep || !nodes.isChildOf(i, open[open.length - 1]!))) close(i)
      if (open.length === 0) this.roots.push(i)
      open.push(i)
    }
    while (open.length > 0) close(nodes.count)
  }
}
