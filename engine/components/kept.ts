import type { Doc } from '../doc/doc.ts'
import { type Shelf, shelfOf } from '../variables/shelf.ts'
import type { Body } from './body.ts'
import type { Content } from './content.ts'

/** What is worked out for a document's instances, as long as it is worth keeping. All of it can be made again. */
export class Kept {
  readonly bodies = new Set<Body>()
  /** Contents that no instance shows any more, unless one has come since. */
  readonly idle = new Set<Content>()
  /** Since the document was loaded: equal instances must not add to it. */
  built = 0
  #ended = false

  ended(body: Body) {
    this.bodies.delete(body)
    this.#ended = true
  }

  /**
   * Ends what nothing shows; `unused`: also what nobody asked for since the last such call. Answers whether any body
   * ended since it last answered.
   */
  release(what: 'idle' | 'unused' | 'all'): boolean {
    if (what !== 'idle')
      for (const body of this.bodies) {
        if (what === 'all' || !body.used) body.end()
        body.used = false
      }
    // those in it join the list as each ends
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
