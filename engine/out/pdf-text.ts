import { multiply } from '../../src/shared/geometry/matrix.ts'
import type { Paint, Vector } from '../../src/shared/schema/index.ts'
import type { Layer, Matrix } from '../layer.ts'
import { isShown } from '../look/paints.ts'
import { stylePaints } from '../look/text.ts'
import { textLayoutOf, textStarted } from '../text/texts.ts'
import type { GlyphRun } from '../text/types.ts'
import { matrixText, num } from './pdf-document.ts'
import type { PdfFonts } from './pdf-fonts.ts'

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
  const plain =
    state !== null &&
    !layer.get('strokePaints').some(isShown) &&
    layout.runs.every((run) => !run.rotations && plainPaint(layer, run.style))
  for (const run of layout.runs) {
    const paint = plain ? plainPaint(layer, run.style) : null
    out.push('q')
    if (state && paint?.color) {
      const { r, g, b, a = 1 } = paint.color
      out.push(
        `/${state((paint.opacity ?? 1) * a, paint.blendMode)} gs /C0 cs ${num(r)} ${num(g)} ${num(b)} sc`,
      )
    }
    writeRun(fonts, out, run, characters, matrix, !plain)
    out.push('Q')
  }
  return plain
}

const ACCENT = /^\p{Mn}$/u
/** A letter with its accents, in scripts that draw them in the order of their characters */
const MARKED = /^[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{Script=Common}]\p{Mn}+$/u

function writeRun(
  fonts: PdfFonts,
  out: string[],
  run: GlyphRun,
  characters: string,
  matrix: Matrix,
  invisible: boolean,
): void {
  const texts = meanings(run, characters)
  out.push('BT')
  let font = ''
  let pieces: string[] = []
  let pen = 0
  let baseline = Number.NaN
  const flush = () => {
    if (pieces.length) out.push(`[${pieces.join('')}] TJ`)
    pieces = []
  }
  for (let i = 0; i < run.ids.length; i++) {
    const width = Math.round((run.advances[i] / run.size) * 1000)
    let [x, y] = [run.positions[i * 2], run.positions[i * 2 + 1]]
    // an accent is drawn back onto its letter: readers take a step back for a new line
    let back: Vector | undefined
    if (i > 0 && ACCENT.test(texts[i])) {
      back = {
        x: Math.round(((x - pen) / run.size) * 1000),
        y: Math.round(((baseline - y) / run.size) * 1000),
      }
      x = pen
      y = baseline
    }
    const letter = fonts.letter(run.instance, invisible, run.ids[i], texts[i], width, back)
    if (letter.font !== font || y !== baseline) {
      flush()
      font = letter.font
      baseline = y
      pen = x
      const place = multiply(matrix, { m00: run.size, m01: 0, m02: x, m10: 0, m11: -run.size, m12: y })
      out.push(`/${font} 1 Tf ${matrixText(place)} Tm`)
    }
    const shift = ((pen - x) / run.size) * 1000
    if (Math.abs(shift) > 0.5) {
      pieces.push(num(shift))
      pen = x
    }
    pieces.push(`<${letter.code.toString(16).padStart(2, '0')}>`)
    pen += (letter.width / 1000) * run.size
  }
  flush()
  out.push('ET')
}

/**
 * What each glyph of a run stands for. Where letters and accents have a glyph each, they say so: programs that set the
 * text anew lose an accent without a meaning. Else the widest of a cluster carries its characters.
 */
function meanings({ added, says = '', clusters, advances, to }: GlyphRun, characters: string): string[] {
  const [text, end] = added ? [says, says.length] : [characters, to]
  const starts = [...new Set(clusters)].sort((a, b) => a - b)
  const bearers = new Map<number, number>()
  for (const [i, cluster] of clusters.entries())
    if (!(advances[i] <= advances[bearers.get(cluster) ?? -1])) bearers.set(cluster, i)
  return [...clusters].map((cluster, i) => {
    const next = starts[starts.indexOf(cluster) + 1]
    const own = text.slice(cluster, next ?? end).replace(/[\n\r]/g, '')
    // behind a run's last letter, spaces may hang over the line's end without a glyph
    const meant = next === undefined ? own.trimEnd() || own.slice(0, 1) : own
    const signs = [...meant.normalize('NFD')]
    const first = clusters.indexOf(cluster)
    const glyphs = clusters.lastIndexOf(cluster) - first + 1
    if (glyphs > 1 && glyphs === signs.length && MARKED.test(signs.join(''))) return signs[i - first]
    return bearers.get(cluster) === i ? meant : ''
  })
}
