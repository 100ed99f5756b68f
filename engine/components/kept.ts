import type { Doc } from '../doc/doc.ts'
import { type Shelf, shelfOf } from '../variables/shelf.ts'
import type { Body } from './body.ts'
import type { Content } from './content.ts'

/**
 * Keeps track of the layers that were created to show a document's instances, in order to free them when they are no
 * longer needed. They can be created again at any time.
 */
export class Kept {
  readonly bodies = new Set<Body>()
  /** Contents that no instance shows any more. An instance may have started to show one again since it was added. */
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
   * Frees contents that no instance shows. 'unused' also frees the bodies that weren't needed since the previous call,
   * and 'all' frees every body. Returns whether any body was freed since `release` last returned.
   */
  release(what: 'idle' | 'unused' | 'all'): boolean {
    if (what !== 'idle')
      for (const body of this.bodies) {
        if (what === 'all' || !body.used) body.end()
        body.used = false
      }
    // ending a content can add the contents of nested instances to `idle`, and this loop then also reaches them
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
