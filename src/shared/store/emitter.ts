/** Calls its listeners in the order in which they were added. If one throws an error, the others are still called. */
export class Emitter<E> {
  #listeners = new Set<(event: E) => void>()

  get size(): number {
    return this.#listeners.size
  }

  on(listener: (event: E) => void): () => void {
    // Wrap the listener in a new function. If the same listener is added twice, each registration can then be removed
    // separately.
    const own = (event: E) => listener(event)
    this.#listeners.add(own)
    return () => this.#listeners.delete(own)
  }

  emit(event: E): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener(event)
      } catch (error) {
        console.error('store: event listener failed', error)
      }
    }
  }
}
