import { maxOf, minOf } from '../../src/shared/min-max.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import type { Layer, Matrix } from '../layer.ts'
import { isVisiblePaint } from '../look/paints.ts'
import { fillsOfStyle } from '../look/text.ts'
import type { GlyphRun, TextLayout, TextLine } from '../text/text-types.ts'
import { isTextStarted, layerTextOf } from '../text/texts.ts'
import {
  CharacterWriter,
  charactersOfRun,
  isBlank,
  LINE_END_HYPHEN,
  type TextCharacter,
} from './pdf-characters.ts'
import { formatNumber } from './pdf-document.ts'
import type { PdfFonts } from './pdf-fonts.ts'
import { writeInvisiblePathText } from './pdf-path-text.ts'

const hasVisibleColor = (paint: Paint): boolean => isVisiblePaint(paint) && paint.color?.a !== 0

/** Returns the paint of a text style if it is a single solid colour, otherwise null. */
function singleSolidPaint(layer: Layer, style: number): Paint | null {
  const [paint, more] = fillsOfStyle(layer, style).filter(isVisiblePaint)
  return paint && !more && (paint.type ?? 'SOLID') === 'SOLID' && paint.color ? paint : null
}

/**
 * Writes a layer's text to a PDF, so that it can be searched and copied. Returns false if PDF text can't reproduce the
 * layer's appearance. The written text is then invisible, and the caller must draw the characters as shapes. If
 * `getGraphicsState` is null, the text is always invisible.
 */
export function writePdfText(
  fonts: PdfFonts,
  out: string[],
  layer: Layer,
  matrix: Matrix,
  getGraphicsState: ((opacity: number, blend: string | undefined) => string) | null,
): boolean {
  if (!isTextStarted()) return false
  const { layout, spec } = layerTextOf(layer)
  const isOutlined = layer.get('strokePaints').some(isVisiblePaint)
  // Text that can't be seen on the canvas shouldn't be found by searching the PDF.
  const seen = runsByPosition(layout).filter(
    ({ style }) => isOutlined || fillsOfStyle(layer, style).some(hasVisibleColor),
  )
  const plain =
    getGraphicsState !== null && !isOutlined && seen.every((run) => singleSolidPaint(layer, run.style))
  const runs = seen.map((run) => ({ run, signs: charactersOfRun(run, spec.characters) }))
  addMissingSpaces(runs, layout.lines)
  if (seen.some(({ rotations }) => rotations)) {
    writeInvisiblePathText(fonts, out, runs, matrix)
    return false
  }
  unifySizesInWords(runs)
  if (Math.abs(matrix.m10) > Math.abs(matrix.m00)) separateVerticalLines(runs)
  let look: string | null = null
  let letters: CharacterWriter | null = null
  const end = () => {
    letters?.end()
    if (letters) out.push('Q')
  }
  for (const { run, signs } of runs) {
    const paint = plain ? singleSolidPaint(layer, run.style) : null
    const next = getGraphicsState && paint ? colorOperators(paint, getGraphicsState) : ''
    if (!letters || next !== look) {
      end()
      out.push('q', next)
      letters = new CharacterWriter(fonts, out, matrix, !plain)
      look = next
    }
    letters.write(run, signs)
  }
  end()
  return plain
}

function colorOperators(paint: Paint, state: (opacity: number, blend: string | undefined) => string): string {
  const { r = 0, g = 0, b = 0, a = 1 } = paint.color ?? {}
  return `/${state((paint.opacity ?? 1) * a, paint.blendMode)} gs /C0 cs ${formatNumber(r)} ${formatNumber(g)} ${formatNumber(b)} sc`
}

/**
 * Returns the runs sorted by line and horizontal position, which is the order in which PDF readers join them. For
 * example, a list's number comes before its text, and an ellipsis after it.
 */
const runsByPosition = ({ runs }: TextLayout): GlyphRun[] =>
  [...runs].sort((a, b) => a.line - b.line || a.x - b.x)

/**
 * Adds spaces after the numbers of lists and at the ends of lines, where the text itself has none. Otherwise, some PDF
 * readers would join words there, for example a large title with the text below it. An ellipsis must stay joined to its
 * word, even with wide letter spacing. So the character before an ellipsis is widened to reach it, instead of adding a
 * space.
 */
function addMissingSpaces(
  runs: readonly { run: GlyphRun; signs: TextCharacter[] }[],
  lines: readonly TextLine[],
): void {
  for (const [i, { run, signs }] of runs.entries()) {
    const last = signs.at(-1)
    if (!last) continue
    const x = last.x + Math.cos(last.turn) * last.width
    const baseline = last.baseline + Math.sin(last.turn) * last.width
    const add = (width: number) => signs.push({ ...last, text: ' ', x, baseline, width, glyphs: [] })
    const next = runs[i + 1]
    if (next?.run.line !== run.line) {
      // No space after a hyphen, because the word continues on the next line. None in right-to-left lines either,
      // because the last run of such a line contains its beginning.
      if (last.text === LINE_END_HYPHEN || lines[run.line].rtl) continue
      const width = run.size * (run.line % 2 ? ODD_LINE_SPACE_WIDTH : SPACE_WIDTH)
      if (isBlank(last.text)) last.width = width
      else add(width)
    } else if (run.added !== next.run.added && next.signs.length && !isBlank(last.text)) {
      const [first] = next.signs
      const isBehindMarker = (lines[run.line].rtl ? next.run : run).added
      const room = Math.hypot(first.x - x, first.baseline - baseline)
      if (!isBehindMarker) last.width = Math.hypot(first.x - last.x, first.baseline - last.baseline)
      else if (room > run.size * MAX_CHARACTER_GAP) add(room)
    }
  }
}

/** Width of an added space, as a share of the font size. */
const SPACE_WIDTH = 0.25
/**
 * Width of the added space on every second line. Some PDF readers ignore a line that equals the one above it, because
 * text is sometimes drawn twice to make it look bold. The different width makes the lines unequal.
 */
const ODD_LINE_SPACE_WIDTH = 0.35

/**
 * Separates the lines of text that runs vertically on the page. Some PDF readers sort strings at the same height from
 * left to right, which would reverse these lines. A space of another size at the end of each line makes the next line a
 * new string.
 */
function separateVerticalLines(runs: readonly { run: GlyphRun; signs: TextCharacter[] }[]): void {
  for (const [i, { run, signs }] of runs.entries()) {
    const last = signs.at(-1)
    if (!last || run.line === runs[i + 1]?.run.line) continue
    if (isBlank(last.text)) last.size /= 2
    else signs.push({ ...last, text: ' ', x: last.x + last.width, size: last.size / 2, glyphs: [] })
  }
}

/** Maximum distance between two characters of the same word, as a share of the font size. */
const MAX_CHARACTER_GAP = 0.05

/**
 * Limits the common font size of a word to this multiple of its smallest character's size. With a larger factor, small
 * characters would be very close together for their font size, and PDF readers take two equal ones for one.
 */
const MAX_SIZE_RATIO = 2

/**
 * Gives all characters of a word the same font size and baseline, because PDF readers split words where either changes.
 * The values are those of the word's largest part. Smaller or raised characters still look right: their glyphs are
 * drawn smaller or higher within that size.
 */
function unifySizesInWords(runs: readonly { run: GlyphRun; signs: readonly TextCharacter[] }[]): void {
  let word: TextCharacter[] = []
  let line = -1
  const end = () => {
    const sizes = word.map((sign) => sign.size)
    const size = Math.min(maxOf(sizes), minOf(sizes) * MAX_SIZE_RATIO)
    const baseline = word.find((sign) => sign.size >= size)?.baseline
    for (const sign of word) Object.assign(sign, { size, baseline })
    word = []
  }
  for (const { run, signs } of runs)
    for (const sign of signs) {
      const before = word.at(-1)
      const isApart = before && Math.abs(before.x + before.width - sign.x) > run.size * MAX_CHARACTER_GAP
      if (isApart || run.line !== line || isBlank(sign.text)) end()
      line = run.line
      if (!isBlank(sign.text)) word.push(sign)
    }
  end()
}
