import type { Doc } from '../doc/doc.ts'
import { type Shelf, shelfOf } from '../variables/shelf.ts'
import type { Body } from './body.ts'
import type { Content } from './content.ts'

/**
 * Keeps track of the layers that were created to show a document's instances, so that they can be freed when no longer
 * needed. They can be created again at any time.
 */
export class Kept {
  readonly bodies = new Set<Body>()
  /**
   * Content that no instance showed any more when it was added here. It can be freed, unless another instance shows it
   * by now.
   */
  readonly idle = new Set<Content>()
  /**
   * Number of bodies (the layers of an instance at one size) created since the document was loaded. Tests use it to
   * check that equal instances share one.
   */
  built = 0
  #ended = false

  ended(body: Body) {
    this.bodies.delete(body)
    this.#ended = true
  }

  /**
   * Frees what no instance shows any more. 'unused' also frees layers that weren't needed since the previous call, and
   * 'all' frees all. Returns whether any layers were freed since `release` last returned.
   */
  release(what: 'idle' | 'unused' | 'all'): boolean {
    if (what !== 'idle')
      for (const body of this.bodies) {
        if (what === 'all' || !body.used) body.end()
        body.used = false
      }
    // ending a component's content can add that of nested instances to `idle`; this loop then reaches them, too
    for (const content of this.idle) {
      this.idle.delete(content)
      if (!content.holders) content.end()
    }
    const ended = this.#ended
    this.#ended = false
    return ended
  }
}

const kept = new WeakMap<Shelf, Kept>()

export function keptOf(doc: Doc): Kept {
  const shelf = shelfOf(doc)
  let own = kept.get(shelf)
  if (!own) kept.set(shelf, (own = new Kept()))
  return own
}
