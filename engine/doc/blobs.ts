/**
 * The bytes that records point at by index. Equal bytes share an index once they were added one by one; a
 * loaded document keeps its own numbering, so that its records need no rewriting.
 */
export class Blobs {
  #items: Uint8Array[] = []
  #buckets = new Map<number, number[]>()
  #hashed = 0
  bytes = 0

  get size() {
    return this.#items.length
  }

  /** Takes over a document's list as it is. */
  take(items: readonly Uint8Array[]) {
    this.#items = [...items]
    this.#buckets.clear()
    this.#hashed = 0
    this.bytes = items.reduce((sum, item) => sum + item.length, 0)
  }

  get(index: number): Uint8Array | null {
    return this.#items[index] ?? null
  }

  add(bytes: Uint8Array): number {
    for (; this.#hashed < this.#items.length; this.#hashed++) this.#note(this.#hashed)
    const hash = hashOf(bytes)
    for (const index of this.#buckets.get(hash) ?? []) if (sameBytes(this.#items[index]!, bytes)) return index
    this.#items.push(bytes.slice())
    this.bytes += bytes.length
    this.#note(this.#items.length - 1)
    this.#hashed = this.#items.length
    return this.#items.length - 1
  }

  #note(index: number) {
    const hash = hashOf(this.#items[index]!)
    const bucket = this.#buckets.get(hash)
    if (bucket) bucket.push(index)
    else this.#buckets.set(hash, [index])
  }
}

function hashOf(bytes: Uint8Array): number {
  let hash = 0x811c9dc5 ^ bytes.length
  for (let i = 0; i < bytes.length; i++) hash = Math.imul(hash ^ bytes[i]!, 0x01000193)
  return hash >>> 0
}

export function sameBytes(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false
  return true
}
