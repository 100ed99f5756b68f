import { ImportBudget, TooLargeError } from '../../../shared/svg/budget.ts'
import { decodeAscii85, decodeAsciiHex } from './filters.ts'
import {
  endsWord,
  isDict,
  isStream,
  Lexer,
  nameOf,
  type PdfEntries,
  type PdfStream,
  type PdfValue,
  referenceOf,
} from './lexer.ts'

/** Decompresses data in the deflate format. Throws if the data is invalid or expands beyond the limit. */
export type Inflate = (bytes: Uint8Array) => Uint8Array

/** Matches the start of an object before its keyword "obj": the object's number and its generation, as in "12 0 ". */
const OBJECT_START = /(^|[\0\t\n\f\r ])(\d+)[\0\t\n\f\r ]+\d+[\0\t\n\f\r ]+$/
/** How many bytes before the keyword "obj" are searched for the object's number. */
const LOOK_BACK = 40

/**
 * Properties that a page inherits from its parents in the page tree. Without Rotate, artwork from a rotated page would
 * be imported on its side.
 */
const INHERITED = ['MediaBox', 'CropBox', 'Resources', 'Rotate']

const CR = 13
const LF = 10

/**
 * A parsed PDF file. Objects are found by searching the whole file for their markers. Damaged or truncated files can
 * therefore be read too, although their table of object positions is wrong or missing.
 */
export class PdfFile {
  readonly objects = new Map<number, PdfValue>()
  /**
   * Limits the work for reading and drawing this file. The conversion throws when the budget is used up, as it can be
   * by a malicious PDF.
   */
  readonly budget = new ImportBudget()
  readonly #bytes: Buffer
  readonly #inflate: Inflate

  constructor(bytes: Uint8Array, inflate: Inflate) {
    this.#bytes = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    this.#inflate = inflate
    this.#findObjects()
    const packed = [...this.objects.values()].filter(isStream).filter((one) => this.#isA(one, 'ObjStm'))
    for (const stream of packed) this.#readObjectStream(stream)
  }

  get(value: PdfValue | undefined): PdfValue | undefined {
    let found = value
    for (let step = 0; step < 32; step++) {
      const number = referenceOf(found)
      if (number === null) break
      found = this.objects.get(number)
    }
    return found
  }

  readDictionary(value: PdfValue | undefined): PdfEntries | null {
    const found = this.get(value)
    return isDict(found) ? found.dict : null
  }

  readArray(value: PdfValue | undefined): PdfValue[] {
    const found = this.get(value)
    return Array.isArray(found) ? found : []
  }

  readNumber(value: PdfValue | undefined, fallback = 0): number {
    const found = this.get(value)
    return typeof found === 'number' ? found : fallback
  }

  readNumbers(value: PdfValue | undefined): number[] {
    return this.readArray(value).map((one) => this.readNumber(one))
  }

  /**
   * Returns a stream's data after applying its filters, such as decompression. Returns null if a filter is unknown or
   * fails.
   */
  decode(stream: PdfStream): Uint8Array | null {
    const filter = this.get(stream.dict.get('Filter'))
    const names = (Array.isArray(filter) ? filter : filter == null ? [] : [filter]).map((one) =>
      nameOf(this.get(one)),
    )
    let data: Uint8Array = stream.data
    try {
      for (const name of names) {
        if (name === 'FlateDecode' || name === 'Fl') data = this.#inflate(data)
        else if (name === 'ASCIIHexDecode' || name === 'AHx') data = decodeAsciiHex(data)
        else if (name === 'ASCII85Decode' || name === 'A85') data = decodeAscii85(data)
        else return null
      }
      return data
    } catch (error) {
      if (error instanceof TooLargeError) throw error
      return null
    }
  }

  firstPage(): PdfEntries | null {
    const all = [...this.objects.values()].filter(isDict)
    const catalog = all.findLast((one) => this.#isA(one, 'Catalog'))
    let node = this.readDictionary(catalog?.dict.get('Pages'))
    if (!node) {
      const page = all.find((one) => this.#isA(one, 'Page'))
      return page ? this.withInheritedProperties(page.dict) : null
    }
    const above: PdfEntries[] = []
    for (let level = 0; node && level < 64; level++) {
      if (nameOf(this.get(node.get('Type'))) === 'Page' || !node.has('Kids'))
        return mergeInherited(above, node)
      above.push(node)
      node = this.readDictionary(this.readArray(node.get('Kids'))[0])
    }
    return null
  }

  /**
   * Adds the properties that a page inherits from its parents. Needed for a page that was found by searching the file,
   * not through the page tree.
   */
  withInheritedProperties(page: PdfEntries): PdfEntries {
    const above: PdfEntries[] = []
    let parent = this.readDictionary(page.get('Parent'))
    while (parent && above.length < 64) {
      above.unshift(parent)
      parent = this.readDictionary(parent.get('Parent'))
    }
    return mergeInherited(above, page)
  }

  #isA = (value: { dict: PdfEntries }, type: string) => nameOf(this.get(value.dict.get('Type'))) === type

  #findObjects(): void {
    const bytes = this.#bytes
    let at = bytes.indexOf('obj')
    while (at >= 0) {
      const number = endsWord(bytes[at + 3]) ? this.#objectNumberBefore(at) : null
      let next = at + 3
      if (number !== null) {
        const lexer = new Lexer(bytes, next)
        const value = lexer.nextValue()
        if (value === undefined) return
        lexer.skipWhiteSpace()
        next = lexer.pos
        if (isDict(value) && bytes.subarray(next, next + 6).equals(STREAM)) {
          const { data, end } = this.#readStreamAt(next + 6, value.dict)
          this.objects.set(number, { dict: value.dict, data, stream: true })
          next = end
        } else this.objects.set(number, value)
      }
      at = bytes.indexOf('obj', next)
    }
  }

  #objectNumberBefore(at: number): number | null {
    const from = Math.max(0, at - LOOK_BACK)
    const match = OBJECT_START.exec(this.#bytes.toString('latin1', from, at))
    if (!match) return null
    // The searched bytes may start within a number. Its last digits alone would be a wrong object number.
    const cut = match.index === 0 && match[1] === '' && from > 0 && !endsWord(this.#bytes[from - 1])
    return cut ? null : Number(match[2])
  }

  #readStreamAt(after: number, dict: PdfEntries): { data: Uint8Array; end: number } {
    const bytes = this.#bytes
    let start = after
    if (bytes[start] === CR) start++
    if (bytes[start] === LF) start++
    const length = dict.get('Length')
    if (typeof length === 'number' && length >= 0 && start + length <= bytes.length) {
      const behind = bytes.subarray(start + length, start + length + 12).indexOf(END)
      if (behind >= 0)
        return { data: bytes.subarray(start, start + length), end: start + length + behind + END.length }
    }
    const mark = bytes.indexOf(END, start)
    let end = mark < 0 ? bytes.length : mark
    if (end > start && bytes[end - 1] === LF) end--
    if (end > start && bytes[end - 1] === CR) end--
    return { data: bytes.subarray(start, end), end: mark < 0 ? bytes.length : mark + END.length }
  }

  #readObjectStream(stream: PdfStream): void {
    const data = this.decode(stream)
    const count = stream.dict.get('N')
    const first = stream.dict.get('First')
    if (!data || typeof count !== 'number' || typeof first !== 'number') return
    const index = new Lexer(data)
    for (let i = 0; i < count; i++) {
      const number = index.nextValue(false)
      const offset = index.nextValue(false)
      if (typeof number !== 'number' || typeof offset !== 'number') return
      if (this.objects.has(number)) continue
      const lexer = new Lexer(data, Math.max(0, first + offset))
      const value = lexer.nextValue()
      // Charge every entry for the bytes that it parses: many entries may point to the same long value.
      this.budget.spend('work', Math.max(1, lexer.pos - first - offset))
      if (value !== undefined) this.objects.set(number, value)
    }
  }
}

const STREAM = Buffer.from('stream')
const END = Buffer.from('endstream')

/**
 * Adds inherited properties to a page's own entries, which take precedence. `parents` lists the page's parents from the
 * root down; a nearer parent replaces the values of one further up.
 */
function mergeInherited(parents: readonly PdfEntries[], page: PdfEntries): PdfEntries {
  const taken: PdfEntries = new Map()
  for (const node of parents)
    for (const key of INHERITED) if (node.has(key)) taken.set(key, node.get(key) as PdfValue)
  return new Map([...taken, ...page])
}
