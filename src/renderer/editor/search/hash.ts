/** A fingerprint of a text that comes piece by piece: 16 hexadecimal digits. */
export class ContentHash {
  #first = 0x811c9dc5
  #second = 0xcbf29ce4

  add(text: string): this {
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

  digits(): string {
    return [this.#first, this.#second].map((lane) => (lane >>> 0).toString(16).padStart(8, '0')).join('')
  }
}
