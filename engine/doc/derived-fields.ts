import { hooks } from '../hooks.ts'
import type { Doc } from './doc.ts'
import type { DocNode } from './node.ts'

/**
 * Passes of `prepareDerivedFields` that aren't finished yet. The key is the document's `blobs` object. Loading another
 * document replaces that object, which ends the pass.
 */
const unfinishedPasses = new WeakMap<object, Iterator<DocNode>>()

/**
 * Computes the derived fields of a document's nodes, such as glyph outlines, until the time `deadline`. They are
 * cached, so that encoding a copy of the whole document is fast later. Returns true if some nodes remain.
 */
export function prepareDerivedFields(doc: Doc, deadline: number): boolean {
  const rest = unfinishedPasses.get(doc.blobs) ?? doc.allLazily()[Symbol.iterator]()
  unfinishedPasses.set(doc.blobs, rest)
  for (let next = rest.next(); !next.done; next = rest.next())
    if (hooks.derivedFieldsOf(next.value) && performance.now() >= deadline) return true
  unfinishedPasses.delete(doc.blobs)
  return false
}
