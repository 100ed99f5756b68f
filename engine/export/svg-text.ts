import { parseStyleName } from '../../src/shared/fonts/match.ts'
import { IDENTITY_MATRIX } from '../../src/shared/geometry/matrix.ts'
import { EMPTY_PATH } from '../../src/shared/look/path-data.ts'
import type { SvgTint } from '../../src/shared/look/svg-filter.ts'
import { minOf } from '../../src/shared/min-max.ts'
import type { Layer, Matrix } from '../layer.ts'
import { isVisiblePaint } from '../look/paints.ts'
import { fillsOfStyle } from '../look/text.ts'
import type { GlyphRun } from '../text/text-types.ts'
import { isTextStarted, textLayoutOf } from '../text/texts.ts'
import { shownTextOf } from './shown-text.ts'
import { blendStyle, escapeXml, formatNumber, formatTag, formatTransform } from './svg-markup.ts'
import { type PaintedArea, uniformScaleOf } from './visitor.ts'

export interface SvgColor extends SvgTint {
  alpha: number
}

/**
 * Returns a text layer as SVG text elements, with a position for each character. Null if only outlines can reproduce
 * its appearance.
 */
export function toSvgTextLines(
  layer: Layer,
  m: Matrix,
  colorOf: (area: PaintedArea) => SvgColor | null,
  createId: () => string | false,
): string[] | null {
  const scale = uniformScaleOf(m)
  if (!isTextStarted() || scale === null || layer.get('strokePaints').some(isVisiblePaint)) return null
  const layout = textLayoutOf(layer)
  if (layout.runs.some((r) => r.rotations || r.added || hasSmallCapitals(layer, r.style))) return null
  const characters = layer.get('textData')?.characters ?? ''
  const upright = Math.abs(m.m01) < 1e-6 && Math.abs(m.m10) < 1e-6 && m.m00 > 0 && m.m11 > 0
  const at = (x: number, y: number): [number, number] =>
    upright ? [x * scale + m.m02, y * scale + m.m12] : [x, y]
  const size = upright ? scale : 1
  const spans: string[] = []
  for (const run of layout.runs) {
    const [paint, more] = fillsOfStyle(layer, run.style).filter(isVisiblePaint)
    if (!paint || more || blendStyle(paint.blendMode)) return null
    const color = colorOf({
      layer,
      matrix: upright ? m : IDENTITY_MATRIX,
      path: EMPTY_PATH,
      paint,
      plain: null,
      line: null,
    })
    if (!color) return null
    const { text, xs, y } = textAndPositionsOfRun(run, characters)
    if (!text.trim()) continue
    const { face } = run.instance
    const weight = fontWeightOf(run)
    const attributes = [
      `x="${xs.map((x) => formatNumber(at(x, y)[0])).join(' ')}"`,
      `y="${formatNumber(at(xs[0], y)[1])}"`,
      `font-family="${escapeXml(familyOf(layer, run.style))}"`,
      `font-size="${formatNumber(run.size * size)}"`,
      ...(weight !== 400 ? [`font-weight="${weight}"`] : []),
      ...(/italic|oblique/i.test(face.style) ? ['font-style="italic"'] : []),
      `fill="${color.value}"`,
      ...(color.alpha < 1 ? [`fill-opacity="${formatNumber(color.alpha)}"`] : []),
      ...(color.wide ? [`style="fill:${color.wide}"`] : []),
    ]
    spans.push(`<tspan ${attributes.join(' ')}>${escapeXml(text)}</tspan>`)
  }
  const attributes = {
    id: createId(),
    transform: !upright && formatTransform(m),
    'xml:space': 'preserve',
    style: 'white-space: pre',
  }
  return [formatTag('text', attributes, '>'), ...spans, '</text>']
}

const styleEntryOf = (layer: Layer, style: number) =>
  layer.get('textData')?.styleOverrideTable?.find((s) => style && s.styleID === style)

/** Returns the font family that the user has chosen. The font file itself may have another name. */
const familyOf = (layer: Layer, style: number): string =>
  (styleEntryOf(layer, style)?.fontName ?? layer.get('fontName')).family

/** Whether a style shows letters as small capitals, which not every program can draw. */
const hasSmallCapitals = (layer: Layer, style: number): boolean =>
  (styleEntryOf(layer, style)?.textCase ?? layer.get('textCase') ?? '').startsWith('SMALL_CAPS')

function fontWeightOf(run: GlyphRun): number {
  const { face, axes } = run.instance
  const axis = face.axes.findIndex((a) => a.tag === 'wght')
  return axis >= 0 ? Math.round(axes[axis]) : parseStyleName(face.style).weight
}

/**
 * Matches the start or end of right-to-left text if the character there has no direction, such as punctuation. Without
 * an added direction mark, programs would draw that character on the wrong side.
 */
const DIRECTIONLESS_END = /^(?=[^\p{L}])|(?<=[^\p{L}\p{M}])$/gu

/** Returns a run's characters in reading order, with their horizontal positions. */
function textAndPositionsOfRun(run: GlyphRun, characters: string) {
  const { text: shown, starts, end } = shownTextOf(run, characters)
  const order = [...starts.keys()].sort((a, b) => starts[a] - starts[b])
  const text = shown.slice(starts[order[0]], end).replace(/[\n\r\u2028\u2029]/g, '')
  const [y] = run.positions.slice(1, 2)
  // Right-to-left text only gets one position, at its left end. With a position for each character, connected letters
  // would be drawn separately.
  if (run.level & 1) {
    const inked = order.filter((i) => shown[starts[i]].trim())
    return {
      text: text.trim().replace(DIRECTIONLESS_END, '\u200f'),
      xs: [minOf(inked.map((i) => run.positions[i * 2]))],
      y,
    }
  }
  const xs: number[] = []
  let before = -1
  for (const i of order) {
    const cluster = starts[i]
    if (cluster === before) continue
    before = cluster
    xs.push(run.positions[i * 2])
  }
  // If several characters share a glyph, as in a ligature, they have no separate positions. Then only the position of
  // the run's start is returned.
  return { text, xs: xs.length === text.length ? xs : xs.slice(0, 1), y }
}
