import { hooks } from '../hooks.ts'
import type { Doc } from './doc.ts'
import type { DocNode } from './node.ts'

/** By the document's blobs, which a load replaces: the nodes that the running round hasn't come to. */
const rounds = new WeakMap<object, Iterator<DocNode>>()

/**
 * Works out what a copy with derived fields will carry until the time is up, so that encoding one only has to pick
 * it up. True while some of the round remains.
 */
export function prepareDerived(doc: Doc, until: number): boolean {
  const rest = rounds.get(doc.blobs) ?? doc.inTurn()[Symbol.iterator]()
  rounds.set(doc.blobs, rest)
  for (let next = rest.next(); !next.done; next = rest.next())
    if (hooks.derived(next.value) && performance.now() >= until) return true
  rounds.delete(doc.blobs)
  return false
}
