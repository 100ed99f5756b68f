import { isInChildList } from '../../src/shared/document/layer-kinds.ts'
import { allocateLargeArray } from '../../src/shared/memory-reserve.ts'
import type { EncodedNodes, NodeChange } from '../../src/shared/schema/index.ts'
import type { NodeRows } from '../../src/shared/schema/node-index.ts'

/**
 * Maximum depth of an indexed tree. Nodes that are nested deeper become the roots of other trees. This limits how many
 * ancestors have to be created before a node can be read.
 */
const MAX_TREE_DEPTH = 256

/**
 * The tree of an encoded document, as numbers. Files list each node before its descendants, so a subtree is a range of
 * node indexes. Nodes that are listed elsewhere become roots here, and the document adds them to their parents when it
 * is loaded.
 */
export interface TreeIndex {
  /** Indexes of the nodes that aren't in the range of their parent. */
  roots: number[]
  /** For each node, the index after the last node of its subtree. */
  ends: Uint32Array
  /** For each node, the number of layers in its subtree, not counting the node itself. */
  layers: Uint32Array
  /** For each node, the traits that its descendants may have, such as a mask or an annotation (bits of `Trait`). */
  traits: Uint8Array
  /**
   * A hash table that finds nodes by id. A slot contains the index of a node plus 1, or 0 if it is free. If the slot
   * for an id is taken, the next free one is used.
   */
  slots: Uint32Array
}

/** Builds the index of a document's tree. Returns null if two nodes have the same id. */
export function indexTree(nodes: NodeRows): TreeIndex | null {
  const slots = buildIdTable(nodes)
  return slots && { slots, ...indexSubtrees(nodes) }
}

function findHashSlot(nodes: NodeRows, slots: Uint32Array, sessionID: number, localID: number): number {
  const last = slots.length - 1
  const mixed = Math.imul(Math.imul(sessionID, 0x85ebca6b) ^ localID, 0x9e3779b1)
  let slot = (mixed ^ (mixed >>> 15)) & last
  while (slots[slot] !== 0 && !nodes.hasGuid(slots[slot]! - 1, sessionID, localID)) slot = (slot + 1) & last
  return slot
}

function buildIdTable(nodes: NodeRows): Uint32Array | null {
  const slots = allocateLargeArray(Uint32Array, 2 ** Math.ceil(Math.log2(nodes.count * 2 + 2)))
  for (let i = 0; i < nodes.count; i++) {
    const slot = findHashSlot(nodes, slots, nodes.sessionID(i), nodes.localID(i))
    if (slots[slot] !== 0) return null
    slots[slot] = i + 1
  }
  return slots
}

function indexSubtrees(nodes: NodeRows): Omit<TreeIndex, 'slots'> {
  const { count } = nodes
  const ends = allocateLargeArray(Uint32Array, count)
  const layers = allocateLargeArray(Uint32Array, count)
  const traits = allocateLargeArray(Uint8Array, count)
  const roots: number[] = []
  const open: number[] = []
  const close = (end: number) => {
    const index = open.pop()!
    ends[index] = end
    if (open.length === 0) return
    const parent = open[open.length - 1]!
    if (isInChildList(nodes.type(index))) layers[parent]! += layers[index]! + 1
    traits[parent]! |= traits[index]! | nodes.foundBits(index)
  }
  for (let i = 0; i < count; i++) {
    const tooDeep = open.length > MAX_TREE_DEPTH
    while (open.length > 0 && (tooDeep || !nodes.isChildOf(i, open[open.length - 1]!))) close(i)
    if (open.length === 0) roots.push(i)
    open.push(i)
  }
  while (open.length > 0) close(count)
  return { roots, ends, layers, traits }
}

/** A document that was opened from its bytes, whose nodes are decoded when they are needed. */
export class OpenedFile {
  /**
   * For each node, 1 if the document has created an object for it, otherwise 0. Once the object exists, only the
   * document knows whether the node has been deleted.
   */
  readonly createdNodes: Uint8Array

  /** `stored` converts a decoded record into the form in which the document keeps it. */
  constructor(
    readonly nodes: EncodedNodes,
    private readonly index: TreeIndex,
    private readonly stored: (rec: NodeChange) => NodeChange,
  ) {
    this.createdNodes = allocateLargeArray(Uint8Array, nodes.count)
  }

  /** Returns a copy for loading the same file into a document again. The copy starts without any created nodes. */
  again(): OpenedFile {
    return new OpenedFile(this.nodes, this.index, this.stored)
  }

  get roots(): readonly number[] {
    return this.index.roots
  }

  record(index: number): NodeChange {
    return this.stored(this.nodes.decode(index))
  }

  /** Returns the index of the node with this id, or −1 if the file doesn't contain it. */
  indexOf(sessionID: number, localID: number): number {
    const { slots } = this.index
    return slots[findHashSlot(this.nodes, slots, sessionID, localID)]! - 1
  }

  /** Returns the index after the last node of a subtree. */
  subtreeEnd(index: number): number {
    return this.index.ends[index]!
  }

  /** Returns the number of levels that are nested in a node. */
  subtreeHeight(index: number): number {
    const end = this.subtreeEnd(index)
    const ends: number[] = []
    let height = 0
    for (let i = index + 1; i < end; i++) {
      while (ends.length && i >= ends[ends.length - 1]!) ends.pop()
      height = Math.max(height, ends.push(this.subtreeEnd(i)))
    }
    return height
  }

  /** Returns the number of layers in a node, at any depth. */
  countLayersIn(index: number): number {
    return this.index.layers[index]!
  }

  /** Returns the traits that the descendants of a node may have, such as a mask or an annotation (bits of `Trait`). */
  traitsInside(index: number): number {
    return this.index.traits[index]!
  }
}
