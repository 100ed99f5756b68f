import type { LineType, TextLineData } from '../../src/shared/schema/index.ts'
import type { Shaped } from './harfbuzz.ts'
import {
  balancedWidth,
  breakLines,
  breakLinesAvoidingOrphan,
  measureParagraph,
  type ParagraphMeasures,
  WIDTH_TOLERANCE,
  type WrappedLine,
} from './line-breaks.ts'
import {
  type BidiLevels,
  bidiLevelsOf,
  HAS_SUBSTITUTE_FONT,
  type ShapeCache,
  type ShapedPiece,
  shapeStyledText,
} from './pieces.ts'
import { type TextSpec, toPixels } from './text-spec.ts'
import type { UnchangedParagraphs } from './unchanged-paragraphs.ts'

/** The font and style properties that determine the height of a line. */
export type LineFont = Pick<ShapedPiece, 'style' | 'instance' | 'primary'>

/** A shaped paragraph, before it is broken into lines. */
export interface Paragraph {
  from: number
  /** End index, without the line feed that ends the paragraph. */
  to: number
  pieces: ShapedPiece[]
  levels: BidiLevels
  /** Style and font of the first character, which also apply to empty lines and list markers. */
  first: LineFont
  /** Width of the paragraph on a single line, or null if it contains forced line breaks. */
  natural: number | null
  list: LineType
  /** Indent of all lines in pixels, for list levels. */
  inset: number
  /** The shaped bullet or number of a list item. */
  marker: ShapedPiece[] | null
  /** The hyphens that appear when a line breaks at a soft hyphen, by the index after it. */
  hyphens: ReadonlyMap<number, ShapedPiece> | null
  /** The flags `HAS_SUBSTITUTE_FONT`, `HAS_FALLBACK_FONTS` and `LACKS_GLYPHS`. */
  flags: number
  /** Possible line breaks and widths, computed when the paragraph is first wrapped or a caret is placed in it. */
  measures: ParagraphMeasures | null
  wraps: boolean
  /** The lines at the width that was requested last. */
  broken: { width: number; lines: WrappedLine[] } | null
}

export function shapeParagraphs(
  cache: ShapeCache,
  spec: TextSpec,
  unchanged: UnchangedParagraphs | null,
): Paragraph[] {
  const text = spec.characters
  const paragraphs: Paragraph[] = []
  const numbers: number[] = []
  let run = 0
  for (let from = 0, i = 0; from <= text.length; i++) {
    let to = text.indexOf('\n', from)
    if (to < 0) to = text.length
    while (run + 1 < spec.runs.length && spec.runs[run + 1].from <= from) run++
    const paragraph = unchanged?.find(from, to, run, i) ?? shapeParagraph(cache, spec, from, to, run, i)
    // Markers are always updated, because an item's number depends on all items before it
    if (paragraph.list === 'PLAIN') numbers.length = 0
    else paragraph.marker = shapeListMarker(cache, paragraph, spec.paragraphs[i], numbers)
    paragraphs.push(paragraph)
    from = to + 1
  }
  return paragraphs
}

/**
 * Applies kerning between two pieces of a word that differ only in colour or link, so that colouring a letter doesn't
 * change the word's width.
 */
function kernAcrossStyles(cache: ShapeCache, before: ShapedPiece, after: ShapedPiece) {
  const { instance, features, featureKey, shaped } = before
  const isOneFont =
    after.instance === instance && after.size === before.size && after.featureKey === featureKey
  if (before.style === after.style || !isOneFont || before.level || after.level) return
  const pair = before.text.slice(-1) + after.text.slice(0, 1)
  if (!/^[\p{L}\p{N}\p{P}]{2}$/u.test(pair)) return
  const { ids, advances, offsets } = cache.shape(instance, pair, false, features, featureKey)
  const last = shaped.ids.length - 1
  // Skip pairs that form a ligature, and letters that change their form next to each other
  if (offsets || ids.length !== 2 || ids[0] !== shaped.ids[last] || ids[1] !== after.shaped.ids[0]) return
  const closer = advances[0] - shaped.advances[last]
  if (!closer) return
  const kerned = shaped.advances.slice()
  kerned[last] = advances[0]
  before.shaped = { ...shaped, advances: kerned, width: shaped.width + closer }
}

const PLAIN: TextLineData = {}

function shapeParagraph(
  cache: ShapeCache,
  spec: TextSpec,
  from: number,
  to: number,
  firstRun: number,
  index: number,
): Paragraph {
  const { characters: text, runs, styles } = spec
  const line = spec.paragraphs[index] ?? PLAIN
  const own = text.slice(from, to)
  const levels = bidiLevelsOf(own, line.directionalityIntent ?? 'AUTO')
  const style = styles[runs[firstRun].style]
  const pieces: ShapedPiece[] = []
  let flags = 0
  for (let run = firstRun, at = from; at < to; run++) {
    const end = Math.min(to, runs[run + 1]?.from ?? to)
    flags |= shapeStyledText(cache, text, at, end, styles[runs[run].style], levels, from, pieces)
    at = end
  }
  for (let i = 1; i < pieces.length; i++) kernAcrossStyles(cache, pieces[i - 1], pieces[i])
  if (pieces.some((piece) => piece.tab)) setTabWidths(cache, pieces)
  const list = line.lineType ?? 'PLAIN'
  let first: Paragraph['first'] = pieces[0]
  if (!first) {
    const { family, size, variations, ownOpticalSize } = style
    const { instance, substitute } = cache.fonts.resolveInstance(
      family,
      style.style,
      size,
      variations,
      ownOpticalSize,
    )
    first = { style, instance, primary: instance }
    if (substitute) flags |= HAS_SUBSTITUTE_FONT
  }
  return {
    from,
    to,
    pieces,
    levels,
    first,
    natural: /[\u2028\u2029\u0085\r]/.test(own) ? null : widthOf(pieces),
    list,
    inset: listLevelOf(line) * LIST_INDENT * style.size,
    marker: null,
    hyphens: own.includes('\u00ad') ? shapeSoftHyphens(cache, own, from, pieces) : null,
    flags,
    measures: null,
    wraps: false,
    broken: null,
  }
}

function shapeSoftHyphens(
  cache: ShapeCache,
  paragraph: string,
  from: number,
  pieces: readonly ShapedPiece[],
): Map<number, ShapedPiece> {
  const hyphens = new Map<number, ShapedPiece>()
  for (const { index } of paragraph.matchAll(/\u00ad(?=.)/gu)) {
    const beside = pieces.find((piece) => piece.to > from + index)
    if (!beside) continue
    const text = cache.fonts.hasGlyphsFor(beside.instance, '\u2010') ? '\u2010' : '-'
    const { instance, level, features, featureKey } = beside
    const shaped = cache.shape(instance, text, (level & 1) === 1, features, featureKey)
    hyphens.set(index + 1, { ...beside, from: 0, to: 1, text, map: null, shaped, tab: false })
  }
  return hyphens
}

const listLevelOf = ({ lineType = 'PLAIN', indentationLevel = 0 }: TextLineData) =>
  lineType === 'PLAIN' ? indentationLevel : Math.max(1, indentationLevel)

function shapeListMarker(
  cache: ShapeCache,
  paragraph: Paragraph,
  line: TextLineData,
  itemNumbers: number[],
): ShapedPiece[] {
  const text = nextListMarker(line, paragraph.list, listLevelOf(line), itemNumbers)
  const marker: ShapedPiece[] = []
  const plain = { ...paragraph.first.style, decoration: null, link: null, textCase: 'ORIGINAL' as const }
  shapeStyledText(cache, text, 0, text.length, plain, { levels: null, rtl: paragraph.levels.rtl }, 0, marker)
  return marker
}

/**
 * Sets the widths of tabs so that they end at the next tab stop. Stops are at multiples of a tab's default width from
 * the start of the paragraph. A stop less than half a digit away is skipped, as in browsers, so that words don't touch.
 */
function setTabWidths(cache: ShapeCache, pieces: readonly ShapedPiece[]) {
  let pen = 0
  for (const piece of pieces) {
    if (piece.tab) {
      const stop = piece.shaped.width * piece.size
      const least = (cache.shape(piece.instance, '0', false, [], '').width * piece.size) / 2
      let width = (Math.floor(pen / stop) + 1) * stop - pen
      if (width < least) width += stop
      piece.shaped = {
        ...piece.shaped,
        advances: Float32Array.of(width / piece.size),
        width: width / piece.size,
      }
    }
    pen += widthOf([piece])
  }
}

export function widthOf(pieces: readonly ShapedPiece[]): number {
  let width = 0
  for (const { shaped, size, style } of pieces) {
    width += shaped.width * size
    if (style.spacing) width += style.spacing * countSpaced(shaped)
  }
  return width
}

/**
 * Whether letter spacing is added after a glyph. It is added after the last glyph of each cluster, except for clusters
 * without width, such as a soft hyphen.
 */
export function hasLetterSpacing(
  { clusters, advances }: Pick<Shaped, 'clusters' | 'advances'>,
  glyph: number,
): boolean {
  if (clusters[glyph] === clusters[glyph + 1]) return false
  for (let i = glyph; i >= 0 && clusters[i] === clusters[glyph]; i--) if (advances[i]) return true
  return false
}

function countSpaced(shaped: Shaped): number {
  let count = 0
  for (let i = 0; i < shaped.clusters.length; i++) if (hasLetterSpacing(shaped, i)) count++
  return count
}

/** Indent per list level, relative to the font size. */
const LIST_INDENT = 1.5

const BULLETS = ['•', '◦', '▪']

/**
 * Returns a list item's bullet or number and updates `itemNumbers`, the last number of each level. Numbers continue
 * until a plain paragraph or an item that starts a new list.
 */
function nextListMarker(line: TextLineData, list: LineType, level: number, itemNumbers: number[]): string {
  itemNumbers.length = Math.min(itemNumbers.length, level + 1)
  if (list === 'UNORDERED_LIST') {
    itemNumbers[level] = 0
    return BULLETS[(level - 1) % BULLETS.length]
  }
  const begins = line.isFirstLineOfList || !itemNumbers[level]
  itemNumbers[level] = begins ? 1 + (line.listStartOffset ?? 0) : itemNumbers[level] + 1
  const n = itemNumbers[level]
  const kind = (level - 1) % 3
  return `${kind === 0 || n < 1 ? n : kind === 1 ? letterNumeral(n) : romanNumeral(n)}.`
}

function letterNumeral(n: number): string {
  let text = ''
  for (let rest = n; rest > 0; rest = Math.floor((rest - 1) / 26))
    text = String.fromCharCode(97 + ((rest - 1) % 26)) + text
  return text
}

const ROMAN: [number, string][] = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
]

function romanNumeral(n: number): string {
  if (n > 3999) return String(n)
  let text = ''
  let rest = n
  for (const [value, sign] of ROMAN) for (; rest >= value; rest -= value) text += sign
  return text
}

export function measuresOf(paragraph: Paragraph, text: string, wraps: boolean): ParagraphMeasures {
  if (!paragraph.measures || (wraps && !paragraph.wraps)) {
    const { from, to, pieces, hyphens } = paragraph
    const widths = hyphens && new Map([...hyphens].map(([at, piece]) => [at, widthOf([piece])]))
    paragraph.measures = measureParagraph(text, from, to, pieces, wraps, widths)
    paragraph.wraps = wraps
  }
  return paragraph.measures
}

/**
 * Breaks a paragraph into lines for a box of this width. An infinite width only breaks lines where the text forces it.
 */
export function breakParagraph(paragraph: Paragraph, spec: TextSpec, width: number): WrappedLine[] {
  if (paragraph.broken?.width !== width)
    paragraph.broken = { width, lines: computeParagraphLines(paragraph, spec, width) }
  return paragraph.broken.lines
}

function computeParagraphLines(paragraph: Paragraph, spec: TextSpec, width: number): WrappedLine[] {
  const room = width - paragraph.inset
  const indent = firstIndent(paragraph, spec)
  const { natural } = paragraph
  if (natural !== null && natural + indent <= room + WIDTH_TOLERANCE) {
    const to = paragraph.to - paragraph.from
    return [{ from: 0, to, inked: to, width: natural }]
  }
  const wraps = width !== Infinity
  const measures = measuresOf(paragraph, spec.characters, wraps)
  if (wraps && spec.wrap === 'BALANCE')
    return breakLines(measures, balancedWidth(measures, room, indent), indent)
  if (wraps && spec.wrap === 'PRETTY') return breakLinesAvoidingOrphan(measures, room, indent)
  return breakLines(measures, room, indent)
}

export const firstIndent = (paragraph: Paragraph, spec: TextSpec) =>
  paragraph.list === 'PLAIN' ? spec.paragraphIndent : 0

/** Space that a line needs above and below its baseline, in pixels, including its share of the line height. */
export interface LineExtent {
  above: number
  below: number
}

/**
 * Returns the height of a run of text above and below the baseline. Rounds to whole pixels like browsers do, so that
 * lines have the same positions in both.
 */
export function lineExtentOf({ style: { size, lineHeight }, instance, primary }: LineFont): LineExtent {
  const automatic = lineHeight.units === 'PERCENT' && lineHeight.value === 100
  // A fixed line height must not depend on fallback fonts
  const { ascent, descent, lineGap } = (automatic ? instance : primary).face.metrics
  const above = Math.round(ascent * size)
  const below = Math.round(descent * size)
  const height = automatic
    ? above + below + Math.round(lineGap * size)
    : Math.max(0, toPixels(lineHeight, size) as number)
  const lead = Math.floor((height - above - below) / 2)
  return { above: above + lead, below: height - above - lead }
}
