/**
 * The engine's interface for web workers: the part of opening a document that needs neither a page nor an engine
 * instance. It is separate from `index.ts` and imports few files, so that a worker starts quickly.
 */
import { type NodeIndex, NodeRows } from '../src/shared/schema/node-index.ts'
import { indexTree, type TreeIndex } from './doc/opened-file.ts'
import { indexEncodedNodes } from './doc/traits.ts'

/**
 * An index of an encoded document, built before the document is loaded. With it, opening a large file decodes only the
 * nodes that are needed.
 */
export interface DocumentIndex {
  nodes: NodeIndex
  tree: TreeIndex
}

/**
 * Indexes an encoded document. Returns null if the bytes are damaged or unusual; the caller then decodes the whole
 * document instead.
 */
export function indexDocument(bytes: Uint8Array): DocumentIndex | null {
  const nodes = indexEncodedNodes(bytes)
  const tree = nodes && indexTree(new NodeRows(nodes.rows))
  return tree && { nodes, tree }
}

/** Lists the large arrays of an index, so that a worker can transfer them to another thread without copying. */
export const transferableArraysOf = ({ nodes, tree }: DocumentIndex) => [
  nodes.rows,
  nodes.numbered,
  tree.ends,
  tree.layers,
  tree.traits,
  tree.slots,
]
