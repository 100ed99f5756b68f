import { isListed } from '../../src/shared/document/kinds.ts'
import { largeArray } from '../../src/shared/reserve.ts'
import type { EncodedNodes, NodeChange } from '../../src/shared/schema/index.ts'
import type { NodeRows } from '../../src/shared/schema/node-rows.ts'

/** Nodes that lie deeper begin a tree of their own here: finding one never climbs further. */
const MOST_DEPTH = 256

/**
 * The tree of an encoded document in numbers alone. Files list each node before what lies in it, so a subtree is a
 * stretch of the list; whatever stands elsewhere is a root here, and the document hangs it where it belongs.
 */
export interface TreeIndex {
  roots: number[]
  /** The index after the last node of each subtree. */
  ends: Uint32Array
  /** How many layers lie in each node, at any depth. */
  layers: Uint32Array
  /** The traits that something in each node may have. */
  traits: Uint8Array
  /** Index + 1 by the hash of the id, the next free slot where that is taken. */
  slots: Uint32Array
}

/** Null when an id comes twice. */
export function indexTree(nodes: NodeRows): TreeIndex | null {
  const slots = slotsOf(nodes)
  return slots && { slots, ...findSubtrees(nodes) }
}

function slotOf(nodes: NodeRows, slots: Uint32Array, sessionID: number, localID: number): number {
  const last = slots.length - 1
  const mixed = Math.imul(Math.imul(sessionID, 0x85ebca6b) ^ localID, 0x9e3779b1)
  let slot = (mixed ^ (mixed >>> 15)) & last
  while (slots[slot] !== 0 && !nodes.is(slots[slot]! - 1, sessionID, localID)) slot = (slot + 1) & last
  return slot
}

function slotsOf(nodes: NodeRows): Uint32Array | null {
  const slots = largeArray(Uint32Array, 2 ** Math.ceil(Math.log2(nodes.count * 2 + 2)))
  for (let i = 0; i < nodes.count; i++) {
    const slot = slotOf(nodes, slots, nodes.sessionID(i), nodes.localID(i))
    if (slots[slot] !== 0) return null
    slots[slot] = i + 1
  }
  return slots
}

function findSubtrees(nodes: NodeRows): Omit<TreeIndex, 'slots'> {
  const { count } = nodes
  const ends = largeArray(Uint32Array, count)
  const layers = largeArray(Uint32Array, count)
  const traits = largeArray(Uint8Array, count)
  const roots: number[] = []
  const open: number[] = []
  const close = (end: number) => {
    const index = open.pop()!
    ends[index] = end
    if (open.length === 0) return
    const parent = open[open.length - 1]!
    if (isListed(nodes.type(index))) layers[parent]! += layers[index]! + 1
    traits[parent]! |= traits[index]! | nodes.found(index)
  }
  for (let i = 0; i < count; i++) {
    const tooDeep = open.length > MOST_DEPTH
    while (open.length > 0 && (tooDeep || !nodes.isChildOf(i, open[open.length - 1]!))) close(i)
    if (open.length === 0) roots.push(i)
    open.push(i)
  }
  while (open.length > 0) close(count)
  return { roots, ends, layers, traits }
}

/** A document as it was opened: its tree over its encoded nodes. */
export class UnreadTree {
  /** 1 for the nodes that the document has made an object for; it knows what became of them. */
  readonly unpacked: Uint8Array

  /** `stored` makes the document's record of a decoded one. */
  constructor(
    readonly nodes: EncodedNodes,
    private readonly index: TreeIndex,
    private readonly stored: (rec: NodeChange) => NodeChange,
  ) {
    this.unpacked = largeArray(Uint8Array, nodes.count)
  }

  /** The same file for another document. */
  again(): UnreadTree {
    return new UnreadTree(this.nodes, this.index, this.stored)
  }

  get roots(): readonly number[] {
    return this.index.roots
  }

  record(index: number): NodeChange {
    return this.stored(this.nodes.decode(index))
  }

  /** −1 when the file had no such node. */
  indexOf(sessionID: number, localID: number): number {
    const { slots } = this.index
    return slots[slotOf(this.nodes, slots, sessionID, localID)]! - 1
  }

  /** The index after the last node of a subtree. */
  endOf(index: number): number {
    return this.index.ends[index]!
  }

  /** How many levels lie in a node. */
  heightOf(index: number): number {
    const end = this.endOf(index)
    const ends: number[] = []
    let height = 0
    for (let i = index + 1; i < end; i++) {
      while (ends.length && i >= ends[ends.length - 1]!) ends.pop()
      height = Math.max(height, ends.push(this.endOf(i)))
    }
    return height
  }

  /** How many layers lie in a node, at any depth. */
  layersIn(index: number): number {
    return this.index.layers[index]!
  }

  /** The traits that something in a node may have. */
  traitsIn(index: number): number {
    return this.index.traits[index]!
  }
}
