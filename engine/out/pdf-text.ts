import { least, most } from '../../src/shared/extremes.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import type { Layer, Matrix } from '../layer.ts'
import { isShown } from '../look/paints.ts'
import { stylePaints } from '../look/text.ts'
import { settingOf, textStarted } from '../text/texts.ts'
import type { GlyphRun, TextLayout, TextLine } from '../text/types.ts'
import { num } from './pdf-document.ts'
import type { PdfFonts } from './pdf-fonts.ts'
import { writeOnPath } from './pdf-path-text.ts'
import { HYPHEN, isBlank, LetterWriter, type Sign, signsOf } from './pdf-signs.ts'

const isSeen = (paint: Paint): boolean => isShown(paint) && paint.color?.a !== 0

/** The one solid colour of a style; null when its letters take more than that. */
function plainPaint(layer: Layer, style: number): Paint | null {
  const [paint, more] = stylePaints(layer, style).filter(isShown)
  return paint && !more && (paint.type ?? 'SOLID') === 'SOLID' && paint.color ? paint : null
}

/**
 * Writes a text's letters. False when they can't show its look: they are then invisible, for finding and copying,
 * and the shapes have to follow. Without `state` they are invisible anyway.
 */
export function writeText(
  fonts: PdfFonts,
  out: string[],
  layer: Layer,
  matrix: Matrix,
  state: ((opacity: number, blend: string | undefined) => string) | null,
): boolean {
  if (!textStarted()) return false
  const { layout, spec } = settingOf(layer)
  const isOutlined = layer.get('strokePaints').some(isShown)
  // what nobody sees isn't found, either
  const seen = inLines(layout).filter(({ style }) => isOutlined || stylePaints(layer, style).some(isSeen))
  const plain = state !== null && !isOutlined && seen.every((run) => plainPaint(layer, run.style))
  const runs = seen.map((run) => ({ run, signs: signsOf(run, spec.characters) }))
  addSpaces(runs, layout.lines)
  if (seen.some(({ rotations }) => rotations)) {
    writeOnPath(fonts, out, runs, matrix)
    return false
  }
  joinWords(runs)
  if (Math.abs(matrix.m10) > Math.abs(matrix.m00)) partLines(runs)
  let look: string | null = null
  let letters: LetterWriter | null = null
  const end = () => {
    letters?.end()
    if (letters) out.push('Q')
  }
  for (const { run, signs } of runs) {
    const paint = plain ? plainPaint(layer, run.style) : null
    const next = state && paint ? lookOf(paint, state) : ''
    if (!letters || next !== look) {
      end()
      out.push('q', next)
      letters = new LetterWriter(fonts, out, matrix, !plain)
      look = next
    }
    letters.write(run, signs)
  }
  end()
  return plain
}

function lookOf(paint: Paint, state: (opacity: number, blend: string | undefined) => string): string {
  const { r = 0, g = 0, b = 0, a = 1 } = paint.color ?? {}
  return `/${state((paint.opacity ?? 1) * a, paint.blendMode)} gs /C0 cs ${num(r)} ${num(g)} ${num(b)} sc`
}

/** As they stand, which is how readers put them together: a list's number before its words, an ellipsis behind them. */
const inLines = ({ runs }: TextLayout): GlyphRun[] => [...runs].sort((a, b) => a.line - b.line || a.x - b.x)

/**
 * No space is written behind a list's number, nor where a line ends. But some readers go by how far apart words stand alone, and
 * would join a large title with what lies below it. An ellipsis belongs to its word, however far apart letters are set.
 */
function addSpaces(runs: readonly { run: GlyphRun; signs: Sign[] }[], lines: readonly TextLine[]): void {
  for (const [i, { run, signs }] of runs.entries()) {
    const last = signs.at(-1)
    if (!last) continue
    const x = last.x + Math.cos(last.turn) * last.width
    const baseline = last.baseline + Math.sin(last.turn) * last.width
    const add = (width: number) => signs.push({ ...last, text: ' ', x, baseline, width, glyphs: [] })
    const next = runs[i + 1]
    if (next?.run.line !== run.line) {
      // behind a hyphen a word goes on, and what runs to the left begins here
      if (last.text === HYPHEN || lines[run.line].rtl) continue
      const width = run.size * (run.line % 2 ? ODD_SPACE : SPACE)
      if (isBlank(last.text)) last.width = width
      else add(width)
    } else if (run.added !== next.run.added && next.signs.length && !isBlank(last.text)) {
      const [first] = next.signs
      const isBehindMarker = (lines[run.line].rtl ? next.run : run).added
      const room = Math.hypot(first.x - x, first.baseline - baseline)
      if (!isBehindMarker) last.width = Math.hypot(first.x - last.x, first.baseline - last.baseline)
      else if (room > run.size * NEAR) add(room)
    }
  }
}

const SPACE = 0.25
/** Some readers leave out what is the same as the line close above, for words that are drawn twice: one letter has to differ. */
const ODD_SPACE = 0.35

/**
 * Some readers sort what begins at one height from left to right: they would turn round the lines of a text that runs down. So its
 * last space, in a size of its own, begins anew at the other end of each line.
 */
function partLines(runs: readonly { run: GlyphRun; signs: Sign[] }[]): void {
  for (const [i, { run, signs }] of runs.entries()) {
    const last = signs.at(-1)
    if (!last || run.line === runs[i + 1]?.run.line) continue
    if (isBlank(last.text)) last.size /= 2
    else signs.push({ ...last, text: ' ', x: last.x + last.width, size: last.size / 2, glyphs: [] })
  }
}

/** What lies no further apart belongs to one word, in sizes of its letters. */
const NEAR = 0.05

/** Letters that are drawn much smaller than their size say lie so close that readers take two equal ones for one. */
const MOST_SHRUNK = 2

/**
 * Readers take a step in size or height for the end of a word. So all letters of one are written in the size and on the line
 * of its largest part, which is marked whole that way, and the others are drawn smaller or higher there.
 */
function joinWords(runs: readonly { run: GlyphRun; signs: readonly Sign[] }[]): void {
  let word: Sign[] = []
  let line = -1
  const end = () => {
    const sizes = word.map((sign) => sign.size)
    const size = Math.min(most(sizes), least(sizes) * MOST_SHRUNK)
    const baseline = word.find((sign) => sign.size >= size)?.baseline
    for (const sign of word) Object.assign(sign, { size, baseline })
    word = []
  }
  for (const { run, signs } of runs)
    for (const sign of signs) {
      const before = word.at(-1)
      const isApart = before && Math.abs(before.x + before.width - sign.x) > run.size * NEAR
      if (isApart || run.line !== line || isBlank(sign.text)) end()
      line = run.line
      if (!isBlank(sign.text)) word.push(sign)
    }
  end()
}
