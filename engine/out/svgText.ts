/*
 * Turns a laid-out text into one text element with a tspan per run, placed by the x positions the
 * layout already computed. Everything is all or nothing: as soon as one run or the layer needs
 * something these elements are not given here, the result is null and the lines gathered so far
 * are dropped.
 */
import { EMPTY_PATH } from '../../src/shared/look/path.ts'
import type { Layer, Matrix } from '../kernel.ts'
import { isShown } from '../look/paints.ts'
import { stylePaints } from '../look/text.ts'
import { textLayoutOf, textStarted } from '../text/texts.ts'
import type { GlyphRun } from '../text/types.ts'
import { type Area, evenScale } from './visitor.ts'

type ColorOf = (area: Area) => { value: string; alpha: number } | null

/** A text as text elements, every run with the places of its letters; null when only outlines show it right. */
export function textLines(
  layer: Layer,
  m: Matrix,
  colorOf: ColorOf,
  escaped: (text: string) => string,
  num: (v: number) => string,
): string[] | null {
  const scale = evenScale(m)
  // The order matters: the layout is asked for only once the text engine has started.
  if (!textStarted() || scale === null || layer.get('strokePaints').some(isShown)) return null
  const layout = textLayoutOf(layer)
  if (layout.runs.some((r) => r.rotations || r.added) || layout.decorations.some((d) => d.kind !== 'SOLID'))
    return null
  const characters = layer.get('textData')?.characters ?? ''
  // Without turn or skew the matrix goes straight into the numbers: x 5 at scale 2 with m02 10 is
  // written as 20. Otherwise the numbers stay in layer space and the transform attribute carries
  // the matrix.
  const upright = Math.abs(m.m01) < 1e-6 && Math.abs(m.m10) < 1e-6
  const place = upright
    ? ''
    : ` transform="matrix(${[m.m00, m.m10, m.m01, m.m11, m.m02, m.m12].map((v) => Number(v.toPrecision(7))).join(' ')})"`
  const at = (x: number, y: number): [number, number] =>
    upright ? [x * scale + m.m02, y * scale + m.m12] : [x, y]
  const size = upright ? scale : 1
  const lines = [`<text${place} xml:space="preserve" style="white-space: pre">`]
  for (const run of layout.runs) {
    // A run needs exactly one visible paint, as a tspan takes a single fill here.
    const [paint, more] = stylePaints(layer, run.style).filter(isShown)
    if (!paint || more) return null
    const color = colorOf({
      layer,
      matrix: upright ? m : IDENTITY_TEXT,
      path: EMPTY_PATH,
      paint,
      simple: null,
      line: null,
    })
    if (!color) return null
    const { text, xs, y } = lettersOfRun(run, characters)
    // Blank runs can be left out without moving the others, since each run has its own x and y.
    if (!text.trim()) continue
    const { face } = run.instance
    const weight = weightOf(run)
    const attributes = [
      `x="${xs.map((x) => num(at(x, y)[0])).join(' ')}"`,
      `y="${num(at(xs[0], y)[1])}"`,
      `font-family="${escaped(familyOf(layer, run.style))}"`,
      `font-size="${num(run.size * size)}"`,
      ...(weight !== 400 ? [`font-weight="${weight}"`] : []),
      ...(/italic|oblique/i.test(face.style) ? ['font-style="italic"'] : []),
      `fill="${color.value}"`,
      ...(color.alpha < 1 ? [`fill-opacity="${num(color.alpha)}"`] : []),
    ]
    lines.push(`<tspan ${attributes.join(' ')}>${escaped(text)}</tspan>`)
  }
  lines.push('</text>')
  return lines
}

const IDENTITY_TEXT: Matrix = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }

/** The family as people chose it: a face file may call itself something else. */
function familyOf(layer: Layer, style: number): string {
  // Style 0 means no override, so it falls through to the layer's own font, as does an entry
  // without a font name.
  const entry = layer.get('textData')?.styleOverrideTable?.find((s) => style && s.styleID === style)
  return (entry?.fontName ?? layer.get('fontName')).family
}

function weightOf(run: GlyphRun): number {
  const { face, axes } = run.instance
  const axis = face.axes.findIndex((a) => a.tag === 'wght')
  // A variable font's weight axis wins over the style name; `axes` holds its values in the order
  // of `face.axes`.
  if (axis >= 0) return Math.round(axes[axis])
  const name = face.style.toLowerCase().replace(/[ -]/g, '')
  // The first match wins, so longer names must stand before those they contain: "Extra Light"
  // becomes "extralight" and would otherwise match "light" and give 300 instead of 200.
  const known: [string, number][] = [
    ['thin', 100],
    ['extralight', 200],
    ['light', 300],
    ['medium', 500],
    ['semibold', 600],
    ['extrabold', 800],
    ['bold', 700],
    ['black', 900],
  ]
  return known.find(([part]) => name.includes(part))?.[1] ?? 400
}

/** A run's characters in reading order, with the place where each cluster begins. */
function lettersOfRun(run: GlyphRun, characters: string) {
  // Glyphs may be stored in another order than their characters, so they are sorted by cluster,
  // the index of their first character.
  const order = [...run.clusters.keys()].sort((a, b) => run.clusters[a] - run.clusters[b])
  const text = characters.slice(run.clusters[order[0]], run.to).replace(/[\n\r\u2028\u2029]/g, '')
  const xs: number[] = []
  let before = -1
  for (const i of order) {
    const cluster = run.clusters[i]
    // Several glyphs of one cluster, such as a letter and its accent, give one place, that of the
    // first.
    if (cluster === before) continue
    before = cluster
    xs.push(run.positions[i * 2])
  }
  // Letters that share a glyph have one place between them: then only the run's start is fixed.
  return { text, xs: xs.length === text.length ? xs : xs.slice(0, 1), y: run.positions[1] }
}
