import { documentOf, layer, type TestEngine, testEngine } from '../../engine/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { createFontWithCharacters } from '../../engine/text/fixture.ts'
import { texts } from '../../engine/text/texts.ts'
import { type Box, intersectBoxes, rotation } from '../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { type ShownWord, wordsInLayer } from './canvas-words.ts'
import { Fault, type PropertyTest } from './law.ts'
import { loadPdfium, readWithPdfium } from './pdf-browser.ts'
import { type ReadPage, readWithPdftotext, stopPdftotext, type Word } from './pdf-reader.ts'

type Fields = Partial<EngineNodeChange>

interface RandomText {
  id: number
  /**
   * Indexes of the text's row and of its card in this row. A page has several rows of cards, and a card has one or more
   * texts below each other.
   */
  row: number
  card: number
  look: Fields
  list?: 'ORDERED_LIST' | 'UNORDERED_LIST'
  /** Rotation in quarter turns. */
  turns?: number
  isOnPath?: boolean
}

/** A piece of text with one style. It ends with a space, with a line break or within a word. */
interface Piece {
  in: number
  says: string
  look?: Fields
}

interface RandomPage {
  texts: RandomText[]
  pieces: Piece[]
}

interface Case {
  /** Many pages per case, because starting `pdftotext` takes longer than reading them. */
  pages: RandomPage[]
}

const HEBREW = ['שלום', 'עולם', 'טוב', 'אבג']
const WORDS = [
  ...['Hello', 'H2O', 'Straße', 'office', 'Çağrı', 'of', 'a', '50%', 'AVATAR', 'To', 'Yaz,', 'güz', 'don’t'],
  ...[
    '(see)',
    '€5',
    'fjord',
    'Tyll',
    'привет',
    'Ta.',
    '"quoted"',
    '1/2',
    'x\u0302y',
    'cafe\u0301',
    '–',
    '…',
    '→',
  ],
  ...['mid\u00adnight', 'http://example.com/a', 'Donaudampfschifffahrt', 'I', '1.', 'A'],
]
const interFont = (style: string) => ({ family: 'Inter', style, postscript: '' })
const redFill = (r: number) => ({ type: 'SOLID', color: { r, g: 0, b: 0, a: 1 } }) as const
const LOOKS: Fields[] = [
  { fontSize: 12 },
  { fontSize: 16 },
  { fontSize: 30 },
  { fontName: interFont('Bold') },
  { fontName: interFont('Italic') },
  { fillPaints: [redFill(1)] },
  { letterSpacing: { value: 20, units: 'PERCENT' } },
  { textDecoration: 'UNDERLINE' },
  { hyperlink: { url: 'example.com' } },
  { textCase: 'SMALL_CAPS' },
]
const CASES = [
  'ORIGINAL',
  'ORIGINAL',
  'ORIGINAL',
  'UPPER',
  'LOWER',
  'SMALL_CAPS',
  'SMALL_CAPS_FORCED',
] as const

const randomTextStyle = (d: Dice): Fields => ({
  fontSize: d.of([12, 16, 24, 40]),
  textCase: d.of(CASES),
  textAlignHorizontal: d.of(['LEFT', 'LEFT', 'CENTER', 'RIGHT', 'JUSTIFIED']),
  ...(d.is(0.2) && { letterSpacing: { value: d.of([-5, 5, 40]), units: 'PERCENT' } }),
  ...(d.is(0.2) && { lineHeight: { value: d.of([90, 150]), units: 'PERCENT' } }),
  ...(d.is(0.1) && { paragraphSpacing: 12, paragraphIndent: 20 }),
  ...(d.is(0.1) && { textTruncation: 'ENDING', maxLines: 2 }),
  ...(d.is(0.1) && {
    textAlignVertical: d.of(['CENTER', 'BOTTOM']),
    textAutoResize: 'NONE',
    fontSize: 12,
    size: { x: 280, y: 600 },
  }),
})

function randomPage(d: Dice): RandomPage {
  const texts: RandomText[] = []
  const pieces: Piece[] = []
  for (let row = 0, rows = d.int(1, 3); row < rows; row++)
    for (let card = 0, cards = d.of([1, 1, 2, 3]); card < cards; card++)
      for (let i = 0, count = d.int(1, 3); i < count; i++) {
        const id = texts.length
        const isHebrew = d.is(0.05)
        texts.push({
          id,
          row,
          card,
          look: randomTextStyle(d),
          ...(d.is(isHebrew ? 0 : 0.15) && { list: d.of(['ORDERED_LIST', 'UNORDERED_LIST'] as const) }),
          ...(d.is(0.05) && { turns: d.int(1, 3) }),
          ...(d.is(isHebrew ? 0 : 0.05) && { isOnPath: true }),
        })
        for (let k = 0, most = d.int(1, 12); k < most; k++) {
          const end = d.of([' ', ' ', ' ', ' ', ' ', '', '\n'])
          pieces.push(
            isHebrew
              ? { in: id, says: `${d.of(HEBREW)}${end || ' '}`, look: { fontName: HEBREW_FONT } }
              : { in: id, says: d.of(WORDS) + end, ...(d.is(0.2) && { look: d.of(LOOKS) }) },
          )
        }
      }
  return { texts, pieces }
}

const HEBREW_FONT = { family: 'Hebrew', style: 'Regular', postscript: '' }

const autoLayoutFields = (stackMode: 'VERTICAL' | 'HORIZONTAL', spacing: number, padding = 0): Fields => ({
  type: 'FRAME',
  fillPaints: [],
  stackMode,
  stackSpacing: spacing,
  stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
  stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
  stackHorizontalPadding: padding,
  stackVerticalPadding: padding,
  stackPaddingRight: padding,
  stackPaddingBottom: padding,
})

const PATH = { type: 'ELLIPSE', size: { x: 3000, y: 2000 } } as const

/** Returns the layers of a page: rows of cards, each a column of texts. */
function createPageLayers({ texts, pieces }: RandomPage, pageIndex: number): EngineNodeChange[] {
  const root = `${pageIndex + 1}:1`
  const corner = { m00: 1, m01: 0, m02: pageIndex * 10_000, m10: 0, m11: 1, m12: 0 }
  const layers = [layer(root, '0:1', '!', { ...autoLayoutFields('VERTICAL', 40, 40), transform: corner })]
  const known = new Set<string>()
  const holder = (local: number, parent: string, position: number, fields: Fields) => {
    const guid = `${pageIndex + 1}:${local}`
    if (!known.has(guid)) layers.push(layer(guid, parent, String.fromCharCode(33 + position), fields))
    known.add(guid)
    return guid
  }
  for (const text of texts) {
    const { id, row, card } = text
    const own = pieces.filter((piece) => piece.in === id)
    if (!own.length) continue
    const isAlone = texts.every((other) => other.row !== row || other.card === card)
    const inRow = holder(10 + row, root, row, autoLayoutFields('HORIZONTAL', 40))
    const inCard = holder(100 + row * 10 + card, inRow, card, autoLayoutFields('VERTICAL', 16))
    holder(1000 + id, inCard, id, {
      size: { x: isAlone ? 900 : 280, y: 100 },
      ...textLayerFields(text, own),
      ...(text.isOnPath && PATH),
    })
  }
  return layers
}

function textLayerFields({ look, list, turns = 0 }: RandomText, pieces: readonly Piece[]): Fields {
  const characters = pieces
    .map(({ says }) => says)
    .join('')
    .trimEnd()
  const styled = pieces.filter((piece) => piece.look)
  const ids = pieces.flatMap((piece) => Array<number>(piece.says.length).fill(styled.indexOf(piece) + 1))
  return {
    type: 'TEXT',
    textAutoResize: 'HEIGHT',
    fillPaints: [redFill(0)],
    fontName: interFont('Regular'),
    transform: rotation((turns * Math.PI) / 2),
    ...look,
    textData: {
      characters,
      characterStyleIDs: ids.slice(0, characters.length),
      styleOverrideTable: styled.map((piece, i) => ({ styleID: i + 1, ...piece.look })),
      ...(list && { lines: characters.split('\n').map(() => ({ lineType: list, indentationLevel: 1 })) }),
    },
  } as Fields
}

/** Opens a document with one frame per page. `refs` are the ids of the frames. */
export function openPages(pages: readonly RandomPage[]): { engine: TestEngine; refs: string[] } {
  const engine = testEngine(documentOf(...pages.flatMap(createPageLayers)), 1, kit())
  for (const [nth, { texts, pieces }] of pages.entries())
    for (const text of texts.filter(({ isOnPath }) => isOnPath)) {
      const own = pieces.filter((piece) => piece.in === text.id)
      if (!own.length) continue
      const shape = `${nth + 1}:${1000 + text.id}`
      const [onPath] = engine.runCommand('CREATE_TEXT_PATH', { refs: [shape], replace: true }).created
      const { type, textAutoResize, transform, size, ...fields } = textLayerFields(text, own) as Record<
        string,
        unknown
      >
      engine.setProps([onPath], fields)
    }
  return { engine, refs: pages.map((_, nth) => `${nth + 1}:1`) }
}

export function exportPdf(engine: TestEngine, refs: readonly string[]): Uint8Array {
  const answer = engine.exportNodes([...refs], { imageType: 'PDF' })
  if (!('bytes' in answer)) throw new Fault('nothing is exported')
  return answer.bytes
}

/** Removes hyphens and marks for the writing direction, because PDF readers may drop or add them. */
const withoutHyphensAndMarks = (says: string) =>
  says.normalize('NFC').replace(/[-\u00ad\u2010\u200e\u200f\u202a-\u202e]/g, '')

const areaOf = ({ width, height }: Box) => Math.max(0, width) * Math.max(0, height)

/**
 * Whether a reader's highlight covers most of a word and not much else. Some readers highlight only the height of the
 * letters.
 */
function isCoveredByHighlight(wordBox: Box, highlightBox: Box): boolean {
  const { width, height } = intersectBoxes(wordBox, highlightBox)
  const isBeside = width > wordBox.width * 0.6 && height > Math.min(wordBox.height, highlightBox.height) * 0.6
  return isBeside && areaOf(highlightBox) < areaOf(wordBox) * 4
}

function expectWordFound(text: string, box: Box, foundWords: readonly Word[]) {
  const same = foundWords.filter((word) => withoutHyphensAndMarks(word.says) === withoutHyphensAndMarks(text))
  if (!same.length)
    throw new Fault(`a word isn’t found: ${JSON.stringify([text, foundWords.map((word) => word.says)])}`)
  if (!same.some((word) => isCoveredByHighlight(box, word.box)))
    throw new Fault(`a word is marked elsewhere: ${JSON.stringify([text, box, same])}`)
}

function expectPdftotextMatch(canvasWords: readonly ShownWord[], pdfPage: ReadPage) {
  for (const { says, box } of canvasWords) {
    // `pdftotext` returns Hebrew words from left to right.
    const asRead = /\p{Script=Hebrew}/u.test(says)
      ? [...withoutHyphensAndMarks(says)].reverse().join('')
      : says
    if (box) expectWordFound(asRead, box, pdfPage.words)
  }
  // Compare the copied text, but without spaces and Hebrew words, whose order differs between readers.
  const [meant, copied] = [canvasWords.map(({ says }) => says).join(''), pdfPage.text].map((text) =>
    withoutHyphensAndMarks(text).replace(/[\s\p{Script=Hebrew}]+/gu, ''),
  )
  if (meant !== copied) throw new Fault(`it is copied otherwise: ${JSON.stringify([meant, copied])}`)
}

/**
 * Removes differences that are due to the browser. It joins words that are hyphenated at a line end, and writes an
 * ellipsis next to Hebrew words as three points.
 */
const normalizeBrowserText = (text: string) =>
  withoutHyphensAndMarks(text.replace(/[-\u2010\u0002\ufffe]\s*/g, ''))
    .replace(/…/g, '...')
    .replace(/\s+/g, ' ')
    .trim()

/** Like `expectPdftotextMatch`, but for a browser's PDF reader and including spaces. */
function expectPdfiumMatch(canvasWords: readonly ShownWord[], pdfPage: ReadPage) {
  const words = pdfPage.words.map(({ says, box }) => ({ says: normalizeBrowserText(says), box }))
  for (const [i, { says, box }] of canvasWords.entries())
    if (box && !says.endsWith('\u2010') && !canvasWords[i - 1]?.says.endsWith('\u2010'))
      expectWordFound(normalizeBrowserText(says), box, words)
  const [meant, copied] = [canvasWords.map(({ says }) => says).join(' '), pdfPage.text].map(
    normalizeBrowserText,
  )
  if (meant !== copied) throw new Fault(`a browser copies it otherwise: ${JSON.stringify([meant, copied])}`)
}

/**
 * Whether a browser returns the text of this page in another order than the canvas. Browsers sort text at the same
 * height from left to right, which is wrong for upside-down text and Hebrew words. They also split rotated words that
 * use several fonts.
 */
const isReorderedByBrowsers = ({ texts, pieces }: RandomPage) =>
  pieces.some(({ in: id, look }) => {
    const { turns = 0 } = texts.find((text) => text.id === id)!
    return turns === 2 || (turns && look) || look?.fontName === HEBREW_FONT
  })

/** Returns how much of the page's text area is covered by words, from 0 to 1. Measures only along one axis. */
function wordCoverage(words: readonly Word[], axis: 'x' | 'y', dimension: 'width' | 'height'): number {
  const px = new Set<number>()
  for (const { box } of words)
    for (let at = Math.floor(box[axis]); at < box[axis] + box[dimension]; at++) px.add(at)
  return px.size / (Math.max(...px) - Math.min(...px) + 1)
}

/**
 * Whether browsers read the page in horizontal lines. They take a page with few scattered words for vertical text and
 * then split words that use several fonts.
 */
function isReadHorizontally(words: readonly Word[]): boolean {
  const across = wordCoverage(words, 'x', 'width')
  return across > 0.8 || across > wordCoverage(words, 'y', 'height')
}

/**
 * Exports pages with random text as PDF. PDF readers must find, highlight and copy the words as the canvas shows them.
 */
export const pdfText: PropertyTest<Case> = {
  generateCase: (d) => ({ pages: Array.from({ length: 20 }, () => randomPage(d)) }),
  async load() {
    const { fonts } = texts()
    fonts.bind('Hebrew', 'Regular', fonts.add(await createFontWithCharacters(HEBREW.join(' '))))
    await loadPdfium()
  },
  async checkCase({ pages }) {
    const { engine, refs } = openPages(pages)
    const shown = refs.map((ref) => wordsInLayer(engine, ref))
    const file = exportPdf(engine, refs)
    const read = await readWithPdftotext(file)
    const inBrowser = readWithPdfium(file)
    for (const [i, page] of shown.entries()) {
      expectPdftotextMatch(page, read[i]!)
      const browser = inBrowser[i]!
      if (!isReorderedByBrowsers(pages[i]!) && isReadHorizontally(browser.words))
        expectPdfiumMatch(page, browser)
    }
  },
  async end() {
    stopPdftotext()
  },
}
