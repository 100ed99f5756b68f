import { hooks } from '../hooks.ts'
import type { Doc } from './doc.ts'
import type { DocNode } from './node.ts'

/**
 * Unfinished passes over the nodes of a document, by the document's `blobs` object. Loading another document replaces
 * that object, which ends the pass.
 */
const rounds = new WeakMap<object, Iterator<DocNode>>()

/**
 * Computes the derived fields of a document's nodes, such as glyph outlines, until the time `until`. They are cached,
 * so that encoding a copy of the whole document is fast later. Returns true if some nodes remain.
 */
export function prepareDerived(doc: Doc, until: number): boolean {
  const rest = rounds.get(doc.blobs) ?? doc.inTurn()[Symbol.iterator]()
  rounds.set(doc.blobs, rest)
  for (let next = rest.next(); !next.done; next = rest.next())
    if (hooks.derived(next.value) && performance.now() >= until) return true
  rounds.delete(doc.blobs)
  return false
}
