import type { WrappedLine } from './line-breaks.ts'
import {
  breakParagraph,
  firstIndent,
  type LineExtent,
  type LineFont,
  lineExtentOf,
  type Paragraph,
  shapeParagraphs,
} from './paragraphs.ts'
import { AWAITS_FALLBACK, HAS_SUBSTITUTE_FONT, LACKS_GLYPHS, type ShapeCache } from './pieces.ts'
import type { TextSpec } from './text-spec.ts'
import { UnchangedParagraphs } from './unchanged-paragraphs.ts'

/**
 * A wrapped line with its vertical position. Its horizontal position is computed later, once the box's width is known.
 */
export interface PlacedLine extends WrappedLine {
  paragraph: number
  /** Index of the line within its paragraph. */
  nth: number
  last: boolean
  top: number
  above: number
  height: number
}

export interface WrappedText {
  /** Width of the widest line with its indents, and total height of the lines, in unrounded pixels. */
  width: number
  height: number
  lines: PlacedLine[]
  /** Whether lines were left out because of the maximum line count or the box's height. */
  cut: boolean
  /** Distance from the top of the text to its first baseline. */
  baseline: number
}

/** A text after shaping. It can be broken into lines for any box size without shaping its glyphs again. */
export class TextBlock {
  readonly paragraphs: Paragraph[]
  readonly hasSubstituteFont: boolean
  /** Whether some characters have no glyph in any loaded font. */
  readonly lacksGlyphs: boolean
  /** Whether a better font for characters that the text's own fonts lack is still loading. */
  readonly awaitsFallback: boolean
  /** Whether all glyphs come from the fonts that the text names, so that newly loaded fonts can't change it. */
  readonly hasOwnFonts: boolean
  private recent: { width: number; height: number | null; measured: WrappedText }[] = []

  constructor(
    readonly cache: ShapeCache,
    readonly spec: TextSpec,
    before: TextBlock | null = null,
  ) {
    this.paragraphs = shapeParagraphs(cache, spec, before && new UnchangedParagraphs(before, spec))
    const flags = this.paragraphs.reduce((all, p) => all | p.flags, 0)
    this.hasSubstituteFont = (flags & HAS_SUBSTITUTE_FONT) !== 0
    this.lacksGlyphs = (flags & LACKS_GLYPHS) !== 0
    this.awaitsFallback = (flags & AWAITS_FALLBACK) !== 0
    this.hasOwnFonts = flags === 0
  }

  /**
   * Breaks the text into lines and returns their size. With an infinite `width`, lines don't wrap. With a `height` of
   * null, the text isn't truncated to its box. An infinite `height` also ignores the maximum line count.
   */
  measure(width: number, height: number | null = null): WrappedText {
    // The height only matters for texts that are truncated to their box
    const limit = this.spec.maxLines === 0 || height === Infinity ? height : null
    for (const known of this.recent) {
      if (known.height !== limit) continue
      // A text that fits without wrapping has the same lines in every box that is wide enough
      if (known.width === width || (known.width === Infinity && width >= known.measured.width))
        return known.measured
    }
    const measured = this.computeLines(width, limit)
    this.recent.unshift({ width, height: limit, measured })
    if (this.recent.length > 3) this.recent.pop()
    return measured
  }

  private computeLines(width: number, limit: number | null): WrappedText {
    const { spec, paragraphs } = this
    const lines: PlacedLine[] = []
    const maxLines = (limit !== Infinity && spec.maxLines) || Infinity
    let top = 0
    let widest = 0
    let cut = false
    for (let p = 0; p < paragraphs.length && !cut; p++) {
      const paragraph = paragraphs[p]
      if (p > 0) {
        const listed = paragraph.list !== 'PLAIN' && paragraphs[p - 1].list !== 'PLAIN'
        top += listed ? spec.listSpacing : spec.paragraphSpacing
      }
      const broken = breakParagraph(paragraph, spec, width)
      for (let i = 0; i < broken.length; i++) {
        const line = broken[i]
        const { above, below } = extentOfWrappedLine(paragraph, line)
        if (
          lines.length >= maxLines ||
          (limit !== null && lines.length && top + above + below > limit + 0.01)
        ) {
          cut = true
          break
        }
        const indent = paragraph.inset + (i === 0 ? firstIndent(paragraph, spec) : 0)
        widest = Math.max(widest, line.width + indent)
        const last = i === broken.length - 1
        const { from, to, inked, width: own } = line
        const height = above + below
        lines.push({ from, to, inked, width: own, paragraph: p, nth: i, last, top, above, height })
        top += above + below
      }
    }
    if (spec.trim) top = this.trimToCapHeight(lines)
    return { width: widest, height: top, lines, cut, baseline: lines[0].top + lines[0].above }
  }

  /** Removes the space above the first line's capitals and below the last line's baseline. */
  private trimToCapHeight(lines: PlacedLine[]): number {
    const first = lines[0]
    const last = lines[lines.length - 1]
    const paragraph = this.paragraphs[first.paragraph]
    let capitals = 0
    for (const piece of piecesOnLine(paragraph, first))
      capitals = Math.max(capitals, piece.instance.face.metrics.capHeight * piece.style.size)
    const cut = first.above - capitals
    for (const line of lines) line.top -= cut
    return last.top + last.above
  }
}

/** Yields the shaped pieces on a line. For an empty line, yields the style of its paragraph's first character. */
function* piecesOnLine(paragraph: Paragraph, line: WrappedLine): Iterable<LineFont> {
  const from = paragraph.from + line.from
  const to = paragraph.from + line.to
  let none = true
  for (const piece of paragraph.pieces) {
    if (piece.from >= to) break
    if (piece.to <= from) continue
    none = false
    yield piece
  }
  if (none) yield paragraph.first
}

function extentOfWrappedLine(paragraph: Paragraph, line: WrappedLine): LineExtent {
  const { pieces, first } = paragraph
  if (pieces.length < 2) return lineExtentOf(first)
  let above = -Infinity
  let below = -Infinity
  for (const piece of piecesOnLine(paragraph, line)) {
    const extent = lineExtentOf(piece)
    if (extent.above > above) above = extent.above
    if (extent.below > below) below = extent.below
  }
  return { above, below }
}
