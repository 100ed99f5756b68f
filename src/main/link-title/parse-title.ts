const MAX_TITLE_LENGTH = 300

const NAMED_ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
  copy: '©',
  reg: '®',
  trade: '™',
  hellip: '…',
  mdash: '—',
  ndash: '–',
  lsquo: '‘',
  rsquo: '’',
  ldquo: '“',
  rdquo: '”',
  laquo: '«',
  raquo: '»',
  middot: '·',
  bull: '•',
  times: '×',
  euro: '€',
  szlig: 'ß',
  rarr: '→',
  larr: '←',
}
const ACCENTS: Readonly<Record<string, string>> = {
  uml: '\u0308',
  acute: '\u0301',
  grave: '\u0300',
  circ: '\u0302',
  tilde: '\u0303',
  cedil: '\u0327',
  ring: '\u030a',
}

function characterFromCode(code: number): string {
  const valid = code > 0 && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff)
  return valid ? String.fromCodePoint(code) : '\ufffd'
}

function decodeNamedEntity(entity: string, name: string): string {
  const marked = /^([a-z])(uml|acute|grave|circ|tilde|cedil|ring)$/i.exec(name)
  if (marked) return (marked[1] + ACCENTS[marked[2].toLowerCase()]).normalize('NFC')
  const key = name.toLowerCase()
  return Object.hasOwn(NAMED_ENTITIES, key) ? NAMED_ENTITIES[key] : entity
}

/** Returns the title of an HTML page, or null if it has none. */
export function parseTitle(html: string): string | null {
  // The opening and the closing tag are searched separately. One pattern for both could take minutes on a page designed
  // for that.
  const open = html.search(/<title[\s>]/i)
  const start = open < 0 ? -1 : html.indexOf('>', open) + 1
  const inside = start > 0 ? html.slice(start) : ''
  const end = inside.search(/<\/title\s*>/i)
  const title = end < 0 ? undefined : inside.slice(0, end)
  const text = title
    ?.replace(
      /&(?:#x([\da-f]{1,6})|#(\d{1,7})|([a-z]+));/gi,
      (all, hex?: string, decimal?: string, name = '') =>
        hex
          ? characterFromCode(Number.parseInt(hex, 16))
          : decimal
            ? characterFromCode(Number(decimal))
            : decodeNamedEntity(all, name),
    )
    .replace(/\s+/g, ' ')
    .trim()
  return text ? text.slice(0, MAX_TITLE_LENGTH).replace(/[\ud800-\udbff]$/, '') : null
}

const latin1 = (bytes: Uint8Array) =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('latin1')
const charsetIn = (text: string) => /charset\s*=\s*["']?([\w-]+)/i.exec(text)?.[1]

/**
 * Decodes a page. Uses the character set named by the server, or else the character set named in the page. The default
 * is UTF-8.
 */
export function decodePage(bytes: Uint8Array, contentType: string): string {
  const metas = latin1(bytes.subarray(0, 4096)).match(/<meta\b[^>]*>/gi) ?? []
  for (const label of [charsetIn(contentType), metas.map(charsetIn).find(Boolean)]) {
    if (!label) continue
    try {
      return new TextDecoder(label).decode(bytes)
    } catch {
      // An unknown character set: try the next one.
    }
  }
  return new TextDecoder().decode(bytes)
}

/** Reads a page up to the end of its title, but at most `maxBytes` bytes. */
export async function readUntilTitle(response: Response, maxBytes: number): Promise<Uint8Array> {
  const reader = response.body?.getReader()
  const bytes = new Uint8Array(maxBytes)
  let length = 0
  while (reader && length < maxBytes) {
    const { done, value } = await reader.read()
    if (done) break
    // The closing tag may be split between two chunks.
    const from = Math.max(0, length - 64)
    bytes.set(value.subarray(0, maxBytes - length), length)
    length = Math.min(maxBytes, length + value.length)
    if (/<\/title\s*>/i.test(latin1(bytes.subarray(from, length)))) break
  }
  await reader?.cancel().catch(() => {})
  return bytes.subarray(0, length)
}
