/** More than any answer with pictures in it. */
const MOST = 64 * 2 ** 20

/**
 * Cuts text that comes in pieces into its lines. One that has no end is left out: gathered until it ends, it would take
 * the application with it.
 */
export class WholeLines {
  readonly #most: number
  #pieces: string[] = []
  #length = 0

  constructor(most = MOST) {
    this.#most = most
  }

  /** The lines that have become whole. */
  push(text: string): string[] {
    const [end = '', ...next] = text.split('\n')
    this.#keep(end)
    if (next.length === 0) return []
    const rest = next.pop()!
    const first = this.#length > this.#most ? [] : [this.#pieces.join('')]
    this.#pieces = []
    this.#length = 0
    this.#keep(rest)
    return [...first, ...next]
  }

  #keep(piece: string) {
    this.#length += piece.length
    if (this.#length > this.#most) this.#pieces = []
    else if (piece) this.#pieces.push(piece)
  }
}
