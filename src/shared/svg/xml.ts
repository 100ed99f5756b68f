import { ImportBudget } from './budget.ts'

export interface XmlElement {
  /** The name without its namespace prefix. */
  readonly name: string
  /** The attributes by their names, including prefixes. */
  readonly attrs: Map<string, string>
  readonly children: XmlElement[]
  /** The text directly inside the element. */
  text: string
}

/** Matches the data of an embedded image, which isn't read here. */
const IMAGE_DATA = /data:image\/[^"'<&]*/g

/**
 * Parses an SVG file. Returns its `svg` element, or the first element if there is none. Invalid parts are skipped, and
 * external files are never loaded. Throws an error only if the file exceeds a limit.
 */
export function parseXml(text: string, budget = new ImportBudget()): XmlElement | null {
  let read = text.length
  for (const [picture] of text.matchAll(IMAGE_DATA)) read -= picture.length
  budget.spend('characters', read)
  const { children } = new XmlReader(text, budget).read()
  return children.find(({ name }) => name === 'svg') ?? children[0] ?? null
}

const BUILT_IN_ENTITIES = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }))
const REFERENCE = /&(#x[0-9a-fA-F]+|#\d+|[A-Za-z_][\w.-]*);/g

/** Replaces character references and entities. The inserted text isn't searched again, so entities can't multiply. */
export function decodeEntities(text: string, entities: { get(name: string): string | undefined }): string {
  if (!text.includes('&')) return text
  return text.replace(REFERENCE, (whole, body: string) => {
    if (body[0] !== '#') return BUILT_IN_ENTITIES.get(body) ?? entities.get(body) ?? whole
    return (
      characterForCode(body[1] === 'x' ? Number.parseInt(body.slice(2), 16) : Number(body.slice(1))) ?? whole
    )
  })
}

export const characterForCode = (code: number): string | null =>
  code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : null

/** Returns where a document type declaration ends: at the first `>` outside square brackets. */
export function findDeclarationEnd(text: string, from: number): number {
  let depth = 0
  for (let at = from; at < text.length; at++) {
    if (text[at] === '[') depth++
    else if (text[at] === ']') depth--
    else if (text[at] === '>' && depth <= 0) return at
  }
  return text.length
}

const localName = (name: string): string => name.slice(name.indexOf(':') + 1)
const createElement = (name: string): XmlElement => ({ name, attrs: new Map(), children: [], text: '' })

// Each pattern matches a sequence of characters and nothing after it. Matching therefore never has to go back over the
// sequence, which could take very long.
const TAG_NAME = /[^\s/>]*/y
const ATTRIBUTE_NAME = /[^\s=]*/y
const ENTITY_NAME = /[\w.-]*/y
const SPACE = /\s*/y

/** Returns the index after the characters that match `pattern` at this position. */
function skipMatching(pattern: RegExp, text: string, at: number): number {
  pattern.lastIndex = at
  return pattern.test(text) ? pattern.lastIndex : at
}

/** Returns the quoted value that starts at an index, and where it ends. Null if there is none. */
function readQuoted(text: string, index: number): { value: string; end: number } | null {
  const quote = text[index]
  const close = quote === '"' || quote === "'" ? text.indexOf(quote, index + 1) : -1
  return close < 0 ? null : { value: text.slice(index + 1, close), end: close + 1 }
}

/** Reads the elements of an XML text. */
class XmlReader {
  readonly #document = createElement('#document')
  readonly #open: XmlElement[] = []
  /**
   * The number of open elements by name. It shows immediately whether an end tag belongs to one of them. Searching all
   * open elements for every end tag could take very long.
   */
  readonly #openNames = new Map<string, number>()
  readonly #declared = new Map<string, string>()
  readonly #entities = {
    get: (name: string) => {
      const value = this.#declared.get(name)
      this.budget.spend('characters', value?.length ?? 0)
      return value
    },
  }

  constructor(
    private readonly text: string,
    private readonly budget: ImportBudget,
  ) {}

  read(): XmlElement {
    const { text } = this
    for (let at = 0; at < text.length; ) {
      const start = this.#find('<', at)
      this.#top.text += decodeEntities(text.slice(at, start), this.#entities)
      at = start < text.length ? this.#readMarkup(start) : start
    }
    return this.#document
  }

  get #top(): XmlElement {
    return this.#open.at(-1) ?? this.#document
  }

  #find(mark: string, from: number): number {
    const at = this.text.indexOf(mark, from)
    return at < 0 ? this.text.length : at
  }

  /** Reads the markup that starts with `<` at this index, and returns the index after it. */
  #readMarkup(at: number): number {
    const { text } = this
    if (text.startsWith('<!--', at)) return this.#find('-->', at + 4) + 3
    if (text.startsWith('<![CDATA[', at)) {
      const end = this.#find(']]>', at)
      this.#top.text += text.slice(at + 9, end)
      return end + 3
    }
    if (text[at + 1] === '?') return this.#find('?>', at + 2) + 2
    if (text[at + 1] === '!') {
      const end = findDeclarationEnd(text, at)
      this.#readEntities(text.slice(at + 2, end))
      return end + 1
    }
    if (text[at + 1] === '/') {
      const end = this.#find('>', at)
      this.#close(localName(text.slice(at + 2, end).trim()))
      return end + 1
    }
    const end = this.#tagEnd(at)
    if (end < text.length) this.#start(text.slice(at + 1, end))
    return end + 1
  }

  #tagEnd(from: number): number {
    const { text } = this
    for (let at = from; at < text.length; at++) {
      const c = text[at]
      if (c === '>') return at
      if (c === '"' || c === "'") at = this.#find(c, at + 1)
    }
    return text.length
  }

  /**
   * Reads the entities of a document type declaration. Only entities with a literal value are used. Entities that refer
   * to a file or a URL are ignored.
   */
  #readEntities(declaration: string): void {
    const inner = declaration.indexOf('[')
    if (inner < 0) return
    for (const part of declaration.slice(inner).split('<!ENTITY').slice(1)) {
      const from = skipMatching(SPACE, part, 0)
      const to = skipMatching(ENTITY_NAME, part, from)
      const quoted = readQuoted(part, skipMatching(SPACE, part, to))
      if (from > 0 && quoted && part[skipMatching(SPACE, part, quoted.end)] === '>')
        this.#declared.set(part.slice(from, to), quoted.value)
    }
  }

  #start(tag: string): void {
    let at = skipMatching(TAG_NAME, tag, 0)
    if (at === 0) return
    this.budget.spend('elements')
    const made = createElement(localName(tag.slice(0, at)))
    while (at < tag.length) {
      const from = skipMatching(SPACE, tag, at)
      const to = skipMatching(ATTRIBUTE_NAME, tag, from)
      at = skipMatching(SPACE, tag, to)
      if (tag[at] !== '=') continue
      at = skipMatching(SPACE, tag, at + 1)
      const quoted = readQuoted(tag, at)
      if (!quoted) continue
      if (to > from) made.attrs.set(tag.slice(from, to), decodeEntities(quoted.value, this.#entities))
      at = quoted.end
    }
    this.#top.children.push(made)
    if (tag.endsWith('/')) return
    this.#open.push(made)
    this.#count(made.name, 1)
  }

  /** Closes an element, and all elements inside it that are still open. */
  #close(name: string): void {
    if (!this.#openNames.get(name)) return
    for (let closed = this.#open.pop(); closed; closed = this.#open.pop()) {
      this.#count(closed.name, -1)
      if (closed.name === name) return
    }
  }

  #count(name: string, by: number): void {
    this.#openNames.set(name, (this.#openNames.get(name) ?? 0) + by)
  }
}
