/**
 * A list of listeners, called in the order in which they were added. If one throws an error, it is logged and the
 * others are still called.
 */
export class Listeners<E = void> {
  readonly #set = new Set<(event: E) => void>()

  get size(): number {
    return this.#set.size
  }

  add(listener: (event: E) => void): () => void {
    this.#set.add(listener)
    return () => {
      this.#set.delete(listener)
    }
  }

  emit(event: E): void {
    for (const listener of [...this.#set]) {
      try {
        listener(event)
      } catch (error) {
        console.error('document source: listener failed', error)
      }
    }
  }
}
