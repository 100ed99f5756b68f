/** A value in the syntax of PDF files. Strings have one character for each byte. */
export type PdfValue =
  | number
  | boolean
  | null
  | { name: string }
  | { str: string }
  | PdfValue[]
  | PdfDict
  | PdfStream
  | { ref: number }
  | { op: string }

export type PdfEntries = Map<string, PdfValue>
export interface PdfDict {
  dict: PdfEntries
}
export interface PdfStream extends PdfDict {
  data: Uint8Array
  stream: true
}

const hasKey = <K extends string>(
  value: PdfValue | undefined,
  key: K,
): value is PdfValue & Record<K, never> => typeof value === 'object' && value !== null && key in value

export const isDict = (value: PdfValue | undefined): value is PdfDict => hasKey(value, 'dict')
export const isStream = (value: PdfValue | undefined): value is PdfStream => hasKey(value, 'stream')
export const nameOf = (value: PdfValue | undefined): string | null =>
  hasKey(value, 'name') ? value.name : null
export const textOf = (value: PdfValue | undefined): string | null =>
  hasKey(value, 'str') ? value.str : null
export const operatorOf = (value: PdfValue | undefined): string | null =>
  hasKey(value, 'op') ? value.op : null
export const referenceOf = (value: PdfValue | undefined): number | null =>
  hasKey(value, 'ref') ? value.ref : null

const byteSetOf = (text: string) => new Set([...text].map((char) => char.charCodeAt(0)))
export const WHITE_SPACE: ReadonlySet<number> = byteSetOf('\0\t\n\f\r ')
const DELIMITERS: ReadonlySet<number> = byteSetOf('()<>[]{}/%')
/** For each byte value, 1 if that byte ends a word. This is a table because every byte of a page is looked up in it. */
const ENDS_WORD = Uint8Array.from({ length: 256 }, (_, byte) =>
  Number(WHITE_SPACE.has(byte) || DELIMITERS.has(byte)),
)

/** Whether a word ends before this byte: at white space, at a delimiter, or at the end of the data (undefined). */
export const endsWord = (byte: number | undefined): boolean => byte === undefined || ENDS_WORD[byte] === 1

const code = (char: string) => char.charCodeAt(0)
const LF = 10
const CR = 13
const BACKSLASH = code('\\')
const ESCAPES: Record<string, string> = { n: '\n', r: '\r', t: '\t', b: '\b', f: '\f' }
const NUMBER = /^[+-]?(?:\d+\.?\d*|\.\d+)$/
const isDigit = (byte: number) => byte >= 48 && byte <= 57

/** Maximum nesting of arrays and dictionaries. Parsing deeper ones could overflow the call stack. */
const MAX_DEPTH = 100

/** Reads the values in PDF data one after another. Malformed input results in meaningless values, never in an error. */
export class Lexer {
  pos: number
  readonly #bytes: Uint8Array
  readonly #end: number
  #depth = 0

  constructor(bytes: Uint8Array, start = 0, end = bytes.length) {
    this.#bytes = bytes
    this.pos = start
    this.#end = end
  }

  skipWhiteSpace(): void {
    const bytes = this.#bytes
    while (this.pos < this.#end) {
      if (WHITE_SPACE.has(bytes[this.pos])) this.pos++
      else if (bytes[this.pos] === code('%'))
        while (this.pos < this.#end && bytes[this.pos] !== LF && bytes[this.pos] !== CR) this.pos++
      else return
    }
  }

  /**
   * Returns the next value, or undefined at the end of the data. With `allowReferences`, "12 0 R" is read as a
   * reference to object 12, otherwise as two numbers and an operator.
   */
  nextValue(allowReferences = true): PdfValue | undefined {
    this.skipWhiteSpace()
    if (this.pos >= this.#end) return undefined
    const char = String.fromCharCode(this.#bytes[this.pos])
    switch (char) {
      case '/':
        return this.#name()
      case '(':
        return { str: this.readString() }
      case '<':
        return this.#isAt('<<')
          ? this.#readNested(2, () => this.#readDictionary(allowReferences))
          : this.#readHexString()
      case '[':
        return this.#readNested(1, () => this.#readArray(allowReferences))
      case ']':
      case '>':
      case ')':
      case '{':
      case '}':
        this.pos++
        return { op: char }
    }
    return this.#readWordOrNumber(allowReferences)
  }

  readString(): string {
    let text = ''
    let depth = 1
    this.pos++
    while (this.pos < this.#end) {
      const byte = this.#bytes[this.pos++]
      if (byte === BACKSLASH) {
        text += this.#readEscape()
        continue
      }
      if (byte === code('(')) depth++
      else if (byte === code(')') && --depth === 0) break
      text += String.fromCharCode(byte)
    }
    return text
  }

  #isAt(text: string): boolean {
    for (let i = 0; i < text.length; i++)
      if (this.pos + i >= this.#end || this.#bytes[this.pos + i] !== text.charCodeAt(i)) return false
    return true
  }

  #readNested(mark: number, read: () => PdfValue): PdfValue {
    this.pos += mark
    if (this.#depth >= MAX_DEPTH) return { op: '' }
    this.#depth++
    const value = read()
    this.#depth--
    return value
  }

  #readWord(): string {
    let word = ''
    while (this.pos < this.#end && !endsWord(this.#bytes[this.pos]))
      word += String.fromCharCode(this.#bytes[this.pos++])
    return word
  }

  #name(): PdfValue {
    this.pos++
    let name = ''
    while (this.pos < this.#end && !endsWord(this.#bytes[this.pos])) {
      const char = String.fromCharCode(this.#bytes[this.pos++])
      const value = char === '#' && this.pos + 2 <= this.#end ? this.#hexByte() : Number.NaN
      if (Number.isNaN(value)) name += char
      else {
        name += String.fromCharCode(value)
        this.pos += 2
      }
    }
    return { name }
  }

  #hexByte(): number {
    return Number.parseInt(String.fromCharCode(this.#bytes[this.pos], this.#bytes[this.pos + 1]), 16)
  }

  #readEscape(): string {
    if (this.pos >= this.#end) return ''
    const byte = this.#bytes[this.pos++]
    if (byte === CR) {
      if (this.#isAt('\n')) this.pos++
      return ''
    }
    if (byte === LF) return ''
    const char = String.fromCharCode(byte)
    if (!/[0-7]/.test(char)) return ESCAPES[char] ?? char
    let octal = char
    while (
      octal.length < 3 &&
      this.pos < this.#end &&
      /[0-7]/.test(String.fromCharCode(this.#bytes[this.pos]))
    )
      octal += String.fromCharCode(this.#bytes[this.pos++])
    return String.fromCharCode(Number.parseInt(octal, 8) % 256)
  }

  #readHexString(): PdfValue {
    this.pos++
    let digits = ''
    while (this.pos < this.#end && this.#bytes[this.pos] !== code('>')) {
      const byte = this.#bytes[this.pos++]
      if (!WHITE_SPACE.has(byte)) digits += String.fromCharCode(byte)
    }
    this.pos++
    let str = ''
    for (let i = 0; i < digits.length; i += 2)
      str += String.fromCharCode(Number.parseInt(digits.slice(i, i + 2).padEnd(2, '0'), 16) || 0)
    return { str }
  }

  #readDictionary(refs: boolean): PdfValue {
    const dict: PdfEntries = new Map()
    /** Whether the dictionary ends here, either with ">>", which is skipped, or because the data ends. */
    const ended = () => {
      this.skipWhiteSpace()
      if (!this.#isAt('>>')) return this.pos >= this.#end
      this.pos += 2
      return true
    }
    while (!ended()) {
      const key = nameOf(this.nextValue(refs))
      if (key === null) continue
      if (ended()) break
      dict.set(key, this.nextValue(refs) ?? null)
    }
    return { dict }
  }

  #readArray(refs: boolean): PdfValue {
    const list: PdfValue[] = []
    while (true) {
      this.skipWhiteSpace()
      if (this.#isAt(']')) {
        this.pos++
        return list
      }
      const value = this.nextValue(refs)
      if (value === undefined) return list
      list.push(value)
    }
  }

  #readWordOrNumber(refs: boolean): PdfValue {
    const word = this.#readWord()
    if (NUMBER.test(word)) {
      if (refs && /^\d+$/.test(word) && this.#skipReferenceEnd()) return { ref: Number(word) }
      return Number(word)
    }
    if (word === 'true' || word === 'false') return word === 'true'
    return word === 'null' ? null : { op: word }
  }

  /**
   * Whether the number that was just read begins a reference, as 12 does in "12 0 R". If so, skips the rest of the
   * reference.
   */
  #skipReferenceEnd(): boolean {
    const back = this.pos
    this.skipWhiteSpace()
    const digits = this.pos
    while (this.pos < this.#end && isDigit(this.#bytes[this.pos])) this.pos++
    if (this.pos > digits && endsWord(this.#bytes[this.pos])) {
      this.skipWhiteSpace()
      const after = this.pos + 1
      if (this.#isAt('R') && (after >= this.#end || endsWord(this.#bytes[after]))) {
        this.pos = after
        return true
      }
    }
    this.pos = back
    return false
  }
}
