/** Listeners in the order they were added. One that throws stops neither the others nor the caller. */
export class Emitter<E> {
  #listeners = new Set<(event: E) => void>()

  get size(): number {
    return this.#listeners.size
  }

  on(listener: (event: E) => void): () => void {
    // a function of its own, so that adding one listener twice gives two that are removed apart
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
