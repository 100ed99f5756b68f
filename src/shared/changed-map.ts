/**
 * A copy of a map that stores only the changes made to the copy. Creating it is therefore fast, however large the
 * original is. Entries are listed in the order that a normal `Map` would have after the same changes. Later changes to
 * the original are visible in the copy.
 */
export class ChangedMap<K, V> extends Map<K, V> {
  readonly #changes = new Map<K, V>()
  /** The keys that are listed after those of the original: new keys, and keys that were deleted and set again. */
  readonly #added = new Set<K>()
  readonly #deleted = new Set<K>()
  readonly #original: ReadonlyMap<K, V>

  constructor(original: ReadonlyMap<K, V>) {
    super()
    this.#original = original
  }

  override get size(): number {
    return this.#original.size - this.#deleted.size + this.#added.size
  }

  override has(key: K): boolean {
    return this.#changes.has(key) || (!this.#deleted.has(key) && this.#original.has(key))
  }

  override get(key: K): V | undefined {
    const own = this.#changes.get(key)
    if (own !== undefined || this.#changes.has(key)) return own
    return this.#deleted.has(key) ? undefined : this.#original.get(key)
  }

  override set(key: K, value: V): this {
    if (!this.has(key)) this.#added.add(key)
    this.#changes.set(key, value)
    return this
  }

  override delete(key: K): boolean {
    const had = this.has(key)
    this.#changes.delete(key)
    this.#added.delete(key)
    if (this.#original.has(key)) this.#deleted.add(key)
    return had
  }

  override clear(): void {
    for (const key of [...this.keys()]) this.delete(key)
  }

  override *entries(): MapIterator<[K, V]> {
    for (const each of this.#original) {
      const [key] = each
      if (this.#deleted.has(key) || this.#added.has(key)) continue
      yield this.#changes.has(key) ? [key, this.#changes.get(key)!] : each
    }
    for (const key of this.#added) yield [key, this.#changes.get(key)!]
  }

  override [Symbol.iterator](): MapIterator<[K, V]> {
    return this.entries()
  }

  override *keys(): MapIterator<K> {
    for (const [key] of this) yield key
  }

  override *values(): MapIterator<V> {
    for (const [, value] of this) yield value
  }

  override forEach(run: (value: V, key: K, map: Map<K, V>) => void): void {
    for (const [key, value] of this) run(value, key, this)
  }
}
