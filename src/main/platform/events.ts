import type { EventSubscriptions, Off } from './types.ts'

/** Notifies listeners of events, for example of a window, a page or the system. */
export class Events<E> implements EventSubscriptions<E> {
  #listeners = new Map<keyof E, Set<(event: never) => void>>()

  on<K extends keyof E>(name: K, listener: (event: E[K]) => void): Off {
    let set = this.#listeners.get(name)
    if (!set) this.#listeners.set(name, (set = new Set()))
    const own = (event: E[K]) => listener(event)
    set.add(own)
    return () => set.delete(own)
  }

  emit<K extends keyof E>(name: K, ...[event]: E[K] extends void ? [] : [E[K]]) {
    for (const listener of [...(this.#listeners.get(name) ?? [])]) {
      try {
        listener(event as never)
      } catch (error) {
        // An error in one listener must not end the application, in which other files are open.
        console.error(`[events] ${String(name)}:`, error)
      }
    }
  }
}
