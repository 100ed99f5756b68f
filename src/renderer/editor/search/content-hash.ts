/** Computes a hash of a text that is added piece by piece. The hash has 16 hexadecimal digits. */
export class ContentHash {
  #first = 0x811c9dc5
  #second = 0xcbf29ce4

  update(text: string): this {
    let [first, second] = [this.#first, this.#second]
    for (let i = 0; i < text.length; i++) {
      const code = text.charCodeAt(i)
      first = Math.imul(first ^ code, 0x01000193)
      second = Math.imul(second ^ (code >>> 4), 0x01000193) ^ (first >>> 7)
    }
    this.#first = first
    this.#second = second
    return this
  }

  hexDigits(): string {
    return [this.#first, this.#second].map((lane) => (lane >>> 0).toString(16).padStart(8, '0')).join('')
  }
}

/**
 * Converts a value to a text for hashing, which must not change when the file is reopened. Reopening rounds numbers
 * from 64 to 32 bits and can change the order of fields. This function therefore rounds numbers in the same way and
 * sorts fields by name.
 */
export function stableStringify(value: unknown): string {
  if (typeof value === 'number') return String(Math.fround(value))
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? ''
  if (Array.isArray(value)) return `[${value.map(stableStringify).join()}]`
  if (ArrayBuffer.isView(value)) return `[${String(value)}]`
  const fields = value as Record<string, unknown>
  const names = Object.keys(fields).sort()
  return `{${names.flatMap((name) => (fields[name] === undefined ? [] : `"${name}":${stableStringify(fields[name])}`)).join()}}`
}
