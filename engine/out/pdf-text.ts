import { multiply } from '../../src/shared/geometry/matrix.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import type { Layer, Matrix } from '../layer.ts'
import { isShown } from '../look/paints.ts'
import { stylePaints } from '../look/text.ts'
import { textLayoutOf, textStarted } from '../text/texts.ts'
import type { GlyphRun, TextLayout } from '../text/types.ts'
import { matrixText, num } from './pdf-document.ts'
import type { PdfFonts } from './pdf-fonts.ts'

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
  const layout = textLayoutOf(layer)
  const characters = layer.get('textData')?.characters ?? ''
  const isOutlined = layer.get('strokePaints').some(isShown)
  // what nobody sees isn't found, either
  const seen = inLines(layout).filter(({ style }) => isOutlined || stylePaints(layer, style).some(isSeen))
  const plain =
    state !== null && !isOutlined && seen.every((run) => !run.rotations && plainPaint(layer, run.style))
  const runs = seen.map((run) => ({ run, signs: signsOf(run, characters) }))
  joinWords(runs)
  for (const { run, signs } of runs) {
    const paint = plain ? plainPaint(layer, run.style) : null
    out.push('q')
    if (state && paint?.color) {
      const { r, g, b, a = 1 } = paint.color
      out.push(
        `/${state((paint.opacity ?? 1) * a, paint.blendMode)} gs /C0 cs ${num(r)} ${num(g)} ${num(b)} sc`,
      )
    }
    writeRun(fonts, out, run, signs, matrix, !plain)
    out.push('Q')
  }
  return plain
}

/** As they stand, which is how readers put them together: a list's number before its words, an ellipsis behind them. */
const inLines = ({ runs }: TextLayout): GlyphRun[] => [...runs].sort((a, b) => a.line - b.line || a.x - b.x)

/** What a reader takes for one letter: all glyphs that stand for the same characters. */
interface Sign {
  text: string
  /** Where the pen stands */
  x: number
  width: number
  /** What draws it: how far from the pen, and on which height of the text */
  glyphs: { id: number; x: number; y: number }[]
  /** The size and the line that it is written in: those of its word */
  size: number
  baseline: number
}

/** The signs of a run from left to right. */
function signsOf(run: GlyphRun, characters: string): Sign[] {
  const { ids, positions, advances, added, level } = run
  const [text, starts, end] =
    run.says !== undefined && run.signs
      ? [run.says, run.signs, run.says.length]
      : [added ? '' : characters, run.clusters, run.to]
  const order = [...new Set(starts)].sort((a, b) => a - b)
  const ends = new Map(order.map((start, i) => [start, order[i + 1]]))
  const isTurned = (level & 1) === 1
  const signs: Sign[] = []
  for (let i = 0, next = 1; i < ids.length; i = next++) {
    while (next < ids.length && starts[next] === starts[i]) next++
    // the widest stands on the line; accents are drawn beside the pen
    let widest = i
    let width = 0
    let before = 0
    for (let k = i; k < next; k++) {
      if (advances[k] > advances[widest]) {
        widest = k
        before = width
      }
      width += advances[k]
    }
    const [x, y] = [positions[widest * 2] - before, positions[widest * 2 + 1]]
    const glyphs = Array.from({ length: next - i }, (_, k) => ({
      id: ids[i + k],
      x: positions[(i + k) * 2] - x,
      y: positions[(i + k) * 2 + 1],
    }))
    const follower = ends.get(starts[i])
    const own = text.slice(starts[i], follower ?? end).replace(/[\n\r]/g, '')
    // behind a run's last letter, spaces may hang over the line's end without a glyph
    const meant = follower === undefined ? own.trimEnd() || own.slice(0, 1) : own
    const letters = isTurned && meant ? [...meant].reverse() : [meant]
    // readers turn what runs right to left sign by sign: each needs a place of its own
    const share = width / letters.length
    for (const [k, letter] of letters.entries())
      signs.push({
        text: letter,
        x: x + share * k,
        width: share,
        glyphs: k ? [] : glyphs,
        size: run.size,
        baseline: y,
      })
  }
  return signs
}

const isBlank = (text: string): boolean => !text.trim()

/** What lies no further apart belongs to one word, in sizes of its letters. */
const NEAR = 0.05

/**
 * Readers take a step in size or height for the end of a word. So all letters of one are written in the size and on the line
 * of its longest part, and the others are drawn smaller, larger or higher there.
 */
function joinWords(runs: readonly { run: GlyphRun; signs: readonly Sign[] }[]): void {
  let parts: Sign[][] = []
  let line = -1
  const end = () => {
    const [first] = parts.reduce((longest, part) => (part.length > longest.length ? part : longest), [])
    for (const sign of parts.flat()) Object.assign(sign, { size: first.size, baseline: first.baseline })
    parts = []
  }
  for (const { run, signs } of runs) {
    // along a path each letter has a line of its own
    if (run.rotations) continue
    let part: Sign[] | null = null
    for (const sign of signs) {
      const before = parts.at(-1)?.at(-1)
      const isApart = before && Math.abs(before.x + before.width - sign.x) > run.size * NEAR
      if (isApart || run.line !== line || isBlank(sign.text)) {
        end()
        part = null
      }
      line = run.line
      if (isBlank(sign.text)) continue
      if (!part) parts.push((part = []))
      part.push(sign)
    }
  }
  end()
}

function writeRun(
  fonts: PdfFonts,
  out: string[],
  run: GlyphRun,
  signs: readonly Sign[],
  matrix: Matrix,
  invisible: boolean,
): void {
  out.push('BT')
  let font = ''
  let pieces: string[] = []
  let [size, baseline, pen] = [0, 0, 0]
  const flush = () => {
    if (pieces.length) out.push(`[${pieces.join('')}] TJ`)
    pieces = []
  }
  for (const sign of signs) {
    const inFont = (length: number) => Math.round((length / sign.size) * 1000)
    const letter = fonts.letter(run.instance, invisible, {
      text: sign.text,
      width: inFont(sign.width),
      scale: run.size / sign.size,
      glyphs: sign.glyphs.map(({ id, x, y }) => ({ id, x: inFont(x), y: inFont(sign.baseline - y) })),
    })
    if (letter.font !== font || sign.size !== size || sign.baseline !== baseline) {
      flush()
      font = letter.font
      size = sign.size
      baseline = sign.baseline
      pen = sign.x
      const place = multiply(matrix, { m00: size, m01: 0, m02: pen, m10: 0, m11: -size, m12: baseline })
      out.push(`/${font} 1 Tf ${matrixText(place)} Tm`)
    }
    const shift = ((pen - sign.x) / size) * 1000
    if (Math.abs(shift) > 0.5) {
      pieces.push(num(shift))
      pen = sign.x
    }
    pieces.push(`<${letter.code.toString(16).padStart(2, '0')}>`)
    pen += (letter.width / 1000) * size
  }
  flush()
  out.push('ET')
}
