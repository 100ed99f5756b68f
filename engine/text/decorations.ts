import { hasLetterSpacing } from './paragraphs.ts'
import type { ShapeCache } from './pieces.ts'
import type { LinePiece } from './text-layout.ts'
import type { RunStyle } from './text-spec.ts'
import type { LinkBox, TextDecorationBox, TextLine } from './text-types.ts'

/** Returns the underlines, strikethroughs and link boxes of a text. Adjacent pieces of the same style share one box. */
export function decorationsAndLinksOf(
  cache: ShapeCache,
  lines: readonly TextLine[],
  linePieces: readonly LinePiece[][],
) {
  const decorations: TextDecorationBox[] = []
  const links: LinkBox[] = []
  for (let i = 0; i < lines.length; i++) {
    const line = lines[i]
    const end = line.x + line.width + 0.01
    let before: LinePiece | null = null
    for (const slice of linePieces[i]) {
      const { style } = slice.piece
      // Trailing spaces that overhang the line's end get no decoration
      const shown = slice.width > 0 && slice.x > line.x - 0.01 && slice.x + slice.width <= end
      if (shown && style.link) addOrExtendLink(links, slice, line, before)
      if (shown && style.decoration) {
        const pieces = decorationBoxesOf(cache, slice, line, i)
        const last = decorations[decorations.length - 1]
        if (last && before?.piece.style === style && pieces.length && continuesDecoration(last, pieces[0])) {
          last.width += pieces[0].width
          pieces.shift()
        }
        decorations.push(...pieces)
      }
      before = slice
    }
  }
  return { decorations, links }
}

const continuesDecoration = (a: TextDecorationBox, b: TextDecorationBox) =>
  a.line === b.line && a.y === b.y && Math.abs(a.x + a.width - b.x) < 0.01

function addOrExtendLink(
  links: LinkBox[],
  slice: LinePiece,
  line: TextLine,
  previousPiece: LinePiece | null,
) {
  const { style } = slice.piece
  const last = links[links.length - 1]
  if (last && previousPiece?.piece.style === style && last.y === line.top) {
    const right = Math.max(last.x + last.width, slice.x + slice.width)
    last.x = Math.min(last.x, slice.x)
    last.width = right - last.x
    last.from = Math.min(last.from, slice.from)
    last.to = Math.max(last.to, slice.to)
    return
  }
  const { from, to, x, width } = slice
  links.push({ x, y: line.top, width, height: line.height, style: style.id, from, to })
}

function decorationBoxesOf(
  cache: ShapeCache,
  slice: LinePiece,
  line: TextLine,
  lineIndex: number,
): TextDecorationBox[] {
  const { style, instance } = slice.piece
  const decoration = style.decoration as NonNullable<RunStyle['decoration']>
  const { metrics } = instance.face
  const { size } = style
  const { under, kind } = decoration
  const thickness =
    decoration.thickness ?? Math.max(1, (under ? metrics.underlineThickness : metrics.strikeThickness) * size)
  // An offset set by the user refers to the underline's upper edge, but the font's own offset to the middle of the line
  const y = under
    ? line.baseline + (decoration.offset ?? metrics.underlineOffset * size - thickness / 2)
    : line.baseline - metrics.strikeOffset * size - thickness / 2
  const box = { y, height: thickness, kind, under, style: style.id, line: lineIndex }
  if (!decoration.skipInk || slice.piece.instance.outlined || !under || kind !== 'SOLID')
    return [{ ...box, x: slice.x, width: slice.width }]
  return underlineBetweenDescenders(cache, slice, line.baseline, y, thickness).map(([x, width]) => ({
    ...box,
    x,
    width,
  }))
}

/** Returns the parts of an underline between descenders, such as those of "g" and "p", with a gap around each. */
function underlineBetweenDescenders(
  cache: ShapeCache,
  slice: LinePiece,
  baseline: number,
  top: number,
  thickness: number,
): [x: number, width: number][] {
  const { piece, shaped } = slice
  const { size } = piece
  const parts: [number, number][] = []
  let from = slice.x
  let pen = slice.x
  for (let i = 0; i < shaped.ids.length; i++) {
    const ink = glyphExtentBetween(
      cache,
      piece.instance.id,
      cache.fonts.shaperFontOf(piece.instance),
      shaped.ids[i],
      (top - baseline) / size,
      (top + thickness - baseline) / size,
    )
    if (ink) {
      const left = pen + ink[0] * size - thickness
      if (left > from) parts.push([from, left - from])
      from = Math.max(from, pen + ink[1] * size + thickness)
    }
    pen += shaped.advances[i] * size + (hasLetterSpacing(shaped, i) ? piece.style.spacing : 0)
  }
  const end = slice.x + slice.width
  if (end > from) parts.push([from, end - from])
  return parts
}

const ink = new WeakMap<ShapeCache, Map<string, [number, number] | null>>()

/**
 * Returns the leftmost and rightmost point of a glyph's outline between two heights, in em, or null if the outline
 * doesn't reach there.
 */
function glyphExtentBetween(
  cache: ShapeCache,
  instance: number,
  font: number,
  glyph: number,
  top: number,
  bottom: number,
): [number, number] | null {
  const key = `${instance}:${glyph}:${top.toFixed(3)}:${bottom.toFixed(3)}`
  let known = ink.get(cache)
  if (!known) ink.set(cache, (known = new Map()))
  let found = known.get(key)
  if (found !== undefined) return found
  const { points } = cache.fonts.hb.outline(font, glyph)
  let left = Infinity
  let right = -Infinity
  // Treats curves as straight lines between their points. The error is hidden by the gap around each descender
  for (let i = 0; i + 3 < points.length; i += 2) {
    const [x0, y0, x1, y1] = points.subarray(i, i + 4)
    if (Math.max(y0, y1) < top || Math.min(y0, y1) > bottom) continue
    const at = (y: number) => (y1 === y0 ? x0 : x0 + ((x1 - x0) * (y - y0)) / (y1 - y0))
    const a = at(Math.min(Math.max(top, Math.min(y0, y1)), Math.max(y0, y1)))
    const b = at(Math.max(Math.min(bottom, Math.max(y0, y1)), Math.min(y0, y1)))
    left = Math.min(left, a, b)
    right = Math.max(right, a, b)
  }
  found = right >= left ? [left, right] : null
  known.set(key, found)
  return found
}
