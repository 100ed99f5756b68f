/**
 * The engine's door for workers: the part of loading a document that needs neither the engine nor its page. It lies
 * apart from the other door, and imports few files, so that such a worker starts at once.
 */
import { type NodeIndex, NodeRows } from '../src/shared/schema/node-rows.ts'
import { indexNodes } from './doc/traits.ts'
import { indexTree, type TreeIndex } from './doc/unread.ts'

/** What the engine notes of an encoded document before it loads it. */
export interface DocumentIndex {
  nodes: NodeIndex
  tree: TreeIndex
}

/** Null for broken or odd bytes, which are for the decoder. */
export function indexDocument(bytes: Uint8Array): DocumentIndex | null {
  const nodes = indexNodes(bytes)
  const tree = nodes && indexTree(new NodeRows(nodes.rows))
  return tree && { nodes, tree }
}

/** The index's large parts: they can be handed to another thread. */
export const arraysOf = ({ nodes, tree }: DocumentIndex) => [
  nodes.rows,
  nodes.numbered,
  tree.ends,
  tree.layers,
  tree.traits,
  tree.slots,
]
