/**
 * Stores an object and notifies listeners when a value in it changes. The object itself is never modified: each change
 * replaces it with a new one.
 */
export class Store<T extends object> {
  #value: T
  readonly #listeners = new Set<() => void>()

  constructor(initial: T) {
    this.#value = initial
  }

  // `get`, `set` and `subscribe` are bound to the store, so that they can be passed to `useSyncExternalStore` directly.
  readonly get = (): T => this.#value

  readonly set = (patch: Partial<T> | ((current: T) => Partial<T>)): void => {
    const current = this.#value
    const next = typeof patch === 'function' ? patch(current) : patch
    const keys = Object.keys(next) as (keyof T)[]
    if (keys.every((key) => key in current && Object.is(current[key], next[key]))) return
    this.#value = { ...current, ...next }
    for (const listener of [...this.#listeners]) listener()
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
    }
  }
}
