/** Maximum length of a line, in characters. Larger than any response with images. */
const MAX_LINE_LENGTH = 64 * 2 ** 20

/**
 * Splits text that arrives in chunks into lines. Lines above the maximum length are dropped, because collecting an
 * endless line would use up the memory.
 */
export class BoundedLineSplitter {
  readonly #maxLength: number
  #pieces: string[] = []
  #length = 0

  constructor(most = MAX_LINE_LENGTH) {
    this.#maxLength = most
  }

  /** Adds a chunk of text and returns the lines that it completes. */
  push(text: string): string[] {
    const [end = '', ...next] = text.split('\n')
    this.#appendToLine(end)
    if (next.length === 0) return []
    const rest = next.pop()!
    const first = this.#length > this.#maxLength ? [] : [this.#pieces.join('')]
    this.#pieces = []
    this.#length = 0
    this.#appendToLine(rest)
    return [...first, ...next]
  }

  #appendToLine(piece: string) {
    this.#length += piece.length
    if (this.#length > this.#maxLength) this.#pieces = []
    else if (piece) this.#pieces.push(piece)
  }
}
