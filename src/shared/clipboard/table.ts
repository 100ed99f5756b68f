import { MAX_GRID_TRACKS, type Track, trackFields } from '../geometry/grid-tracks.ts'
import {
  type EngineMessage,
  type EngineNodeChange,
  IDENTITY_MATRIX,
  keysBetween,
  messageToEngineForm,
} from '../schema/index.ts'
import { characterForCode } from '../svg/xml.ts'
import { textToLayerMessage } from './text-layer.ts'

/** Converts cells copied from a spreadsheet to a grid of text layers. */

const MOST_CELLS = 10_000
const WIDEST_SPAN = 100

/** An HTML tag, or the text between two tags. `tag` is in lower case and starts with "/" for an end tag. */
type Token = { tag: string; attributes: string } | { tag?: undefined; text: string }

/** HTML elements whose text isn't displayed. */
const UNSEEN = new Set(['style', 'title'])

/**
 * Splits HTML into tags and text, without comments, titles and style sheets. Clipboard HTML can come from anywhere, so
 * the time must be proportional to its length for any input.
 */
function* tokenizeHtml(html: string): Generator<Token> {
  const lower = html.replace(/[A-Z]+/g, (letters) => letters.toLowerCase())
  const find = (mark: string, from: number) => {
    const at = lower.indexOf(mark, from)
    return at < 0 ? html.length : at
  }
  for (let at = 0; at < html.length; ) {
    const start = find('<', at)
    if (start > at) yield { text: html.slice(at, start) }
    if (lower.startsWith('<!--', start)) {
      at = find('-->', start) + 3
      continue
    }
    const end = find('>', start)
    const [tag] = /^\/?[\w-]*/.exec(lower.slice(start + 1, end)) as RegExpExecArray
    at = (UNSEEN.has(tag) ? find('>', find(`</${tag}`, end)) : end) + 1
    if (tag && !UNSEEN.has(tag)) yield { tag, attributes: lower.slice(start + 1 + tag.length, end) }
  }
}

const WRAPPING = new Set(['meta', 'link', 'html', '/html', 'head', '/head', 'body', '/body'])

/**
 * Whether HTML comes from a spreadsheet: it has the marker of a known one, or contains a single table and
 * nothing else.
 */
export function isSpreadsheetHtml(html: string | null | undefined): boolean {
  if (!html || !/<table[\s>]/i.test(html)) return false
  if (html.includes('google-sheets-html-origin') || /content=["']?Excel\.Sheet/i.test(html)) return true
  const parts = [...tokenizeHtml(html)].filter((token) =>
    token.tag === undefined ? token.text.trim() : !WRAPPING.has(token.tag),
  )
  const tables = parts.filter(({ tag }) => tag === 'table')
  return tables.length === 1 && parts[0] === tables[0] && parts.at(-1)?.tag === '/table'
}

/**
 * Names of the HTML entities for the characters from U+00A1 (161) on. Office applications use them in copied
 * tables.
 */
const LATIN =
  `iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml`.split(
    /\s+/,
  )
const ENTITIES = new Map([
  ...Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }),
  ...LATIN.map((name, i): [string, string] => [name, String.fromCharCode(161 + i)]),
  ...Object.entries({
    OElig: 'Œ',
    oelig: 'œ',
    Scaron: 'Š',
    scaron: 'š',
    Yuml: 'Ÿ',
    ndash: '–',
    mdash: '—',
    lsquo: '‘',
    rsquo: '’',
    sbquo: '‚',
    ldquo: '“',
    rdquo: '”',
    bdquo: '„',
    dagger: '†',
    bull: '•',
    hellip: '…',
    permil: '‰',
    lsaquo: '‹',
    rsaquo: '›',
    euro: '€',
    trade: '™',
    minus: '−',
    ne: '≠',
    le: '≤',
    ge: '≥',
  }),
])

const decodeEntities = (text: string): string =>
  text.replace(/&(#x[0-9a-f]+|#\d+|[a-z]+\d*);/gi, (whole, body: string) =>
    body[0] === '#'
      ? (characterForCode(Number(/^#x/i.test(body) ? `0${body.slice(1)}` : body.slice(1))) ?? whole)
      : (ENTITIES.get(body) ?? ENTITIES.get(body.toLowerCase()) ?? whole),
  )

interface Cell {
  text: string
  across: number
  down: number
}

const BREAKS = new Set(['br', 'p', 'div', 'li'])

function parseTableRows(html: string): Cell[][] {
  const rows: Cell[][] = []
  let cell: Cell | null = null
  for (const token of tokenizeHtml(html)) {
    if (token.tag === 'tr') rows.push([])
    if (token.tag === 'td' || token.tag === 'th') {
      const span = (pattern: RegExp) => Math.max(1, Number(pattern.exec(token.attributes)?.[1] ?? 1))
      cell = {
        text: '',
        across: Math.min(WIDEST_SPAN, span(/colspan=["']?(\d+)/)),
        down: span(/rowspan=["']?(\d+)/),
      }
      rows.at(-1)?.push(cell)
    } else if (token.tag && /^\/?(?:t[dhr]|table)$/.test(token.tag)) cell = null
    else if (cell && token.tag === undefined) cell.text += token.text.replace(/\s+/g, ' ')
    else if (cell && BREAKS.has(token.tag ?? ''))
      cell.text += token.tag === 'br' || cell.text.trim() ? '\n' : ''
  }
  return rows
}

const cellText = ({ text }: Cell): string =>
  decodeEntities(text)
    .split('\n')
    .map((line) => line.trim())
    .join('\n')
    .trim()

export interface Table {
  /** Text of each cell. All rows have the same length. */
  rows: string[][]
  /** Whether cells were dropped because the table has more than a grid layout supports. */
  cut: boolean
}

/**
 * Parses a copied spreadsheet table into the text of its cells. Returns null for other HTML and for a table
 * without cells. A merged cell has its text in the first position and leaves the others empty.
 */
export function parseSpreadsheetTable(html: string): Table | null {
  if (!isSpreadsheetHtml(html)) return null
  const rows: string[][] = []
  /** For each column, the index of the first row that no merged cell from above covers. */
  const free: number[] = []
  let cut = false
  for (const [y, cells] of parseTableRows(html).entries()) {
    if (cells.length === 0) continue
    const row: string[] = []
    for (const cell of cells) {
      while (free[row.length] > y) row.push('')
      cut ||= row.length >= MAX_GRID_TRACKS
      for (let i = 0; i < cell.across && row.length < MAX_GRID_TRACKS; i++) {
        free[row.length] = y + cell.down
        row.push(i === 0 ? cellText(cell) : '')
      }
    }
    if (rows.length === MAX_GRID_TRACKS || (rows.length + 1) * free.length > MOST_CELLS) {
      cut = true
      break
    }
    rows.push(row)
  }
  const columns = Math.max(0, ...rows.map((row) => row.length))
  return columns
    ? { rows: rows.map((row) => Array.from({ length: columns }, (_, x) => row[x] ?? '')), cut }
    : null
}

/** Returns a temporary id for a layer. Pasting replaces it by a real one. */
const layerId = (n: number) => `4294967294:${n}`
/**
 * Returns a temporary id for a column or row of a grid. The first number differs from that of layer ids. Otherwise
 * pasting would mistake the column or row for the layer with the same second number.
 */
const trackId = (n: number) => `4294967293:${n}`

/** Creates a frame with grid layout and one text layer for each cell that isn't empty. */
export function spreadsheetToGridMessage(
  rows: readonly (readonly string[])[],
  topLeft = { x: 0, y: 0 },
): EngineMessage {
  const columns = rows[0]?.length ?? 0
  const trackPositions = keysBetween('!', '~', Math.max(columns, rows.length))
  const tracks = (count: number, first: number) =>
    trackPositions
      .slice(0, count)
      .map((position, i): Track => ({ id: trackId(first + i), position, sizing: { type: 'HUG', value: 1 } }))
  const nodeChanges: EngineNodeChange[] = [
    {
      guid: layerId(1),
      phase: 'CREATED',
      type: 'FRAME',
      name: 'Grid',
      parentIndex: { guid: '0:1', position: '!' },
      size: { x: 100, y: 100 },
      transform: { ...IDENTITY_MATRIX, m02: Math.round(topLeft.x), m12: Math.round(topLeft.y) },
      fillPaints: [
        { type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 }, opacity: 1, visible: true, blendMode: 'NORMAL' },
      ],
      stackMode: 'GRID',
      stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
      stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
      gridReflowEnabled: false,
      gridColumnGap: 10,
      gridRowGap: 10,
      ...trackFields('columns', tracks(columns, 1)),
      ...trackFields('rows', tracks(rows.length, columns + 1)),
    },
  ]
  const positions = keysBetween('!', '~', columns * rows.length)
  for (const [y, row] of rows.entries())
    for (const [x, text] of row.entries()) {
      if (!text) continue
      nodeChanges.push({
        ...messageToEngineForm(textToLayerMessage(text)).nodeChanges[0],
        guid: layerId(nodeChanges.length + 1),
        parentIndex: { guid: layerId(1), position: positions[y * columns + x] },
        gridColumnAnchor: trackId(x + 1),
        gridRowAnchor: trackId(columns + y + 1),
      })
    }
  return { type: 'NODE_CHANGES', sessionID: 0, nodeChanges }
}
