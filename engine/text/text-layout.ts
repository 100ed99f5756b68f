import { isUnspacedScript } from '../../src/shared/text/unspaced.ts'
import { decorationsAndLinksOf } from './decorations.ts'
import type { Shaped } from './harfbuzz.ts'
import { isSpace, WIDTH_TOLERANCE } from './line-breaks.ts'
import { firstIndent, hasLetterSpacing, measuresOf, type Paragraph, widthOf } from './paragraphs.ts'
import { changesCase, type ShapeCache, type ShapedPiece } from './pieces.ts'
import { sliceShapedPiece } from './shaped-parts.ts'
import type { PlacedLine, TextBlock } from './text-block.ts'
import type { GlyphRun, TextLayout, TextLine } from './text-types.ts'

/** The part of a shaped piece that is on one line, with its horizontal position. */
export interface LinePiece {
  piece: ShapedPiece
  shaped: Shaped
  /** The text to which the cluster indexes of `shaped` refer. */
  text: string
  /** Index in the whole text at which `text` starts. */
  base: number
  map: Uint32Array | null
  from: number
  to: number
  x: number
  width: number
}

/**
 * Computes the lines and glyph positions of a text in its box. With `ignoreTruncation`, lines that would be truncated
 * are included.
 */
export function layOutText(
  block: TextBlock,
  boxWidth: number,
  boxHeight: number,
  ignoreTruncation = false,
): TextLayout {
  const { spec, paragraphs, cache } = block
  const measured = block.measure(boxWidth, ignoreTruncation ? Infinity : boxHeight)
  const placed = measured.lines
  const free = boxHeight - measured.height
  const down = spec.alignVertical === 'CENTER' ? free / 2 : spec.alignVertical === 'BOTTOM' ? free : 0
  const lines: TextLine[] = []
  const runs: GlyphRun[] = []
  const slices: LinePiece[][] = []
  let truncatedAt = -1
  for (let i = 0; i < placed.length; i++) {
    const paragraph = paragraphs[placed[i].paragraph]
    const cut =
      measured.cut && i === placed.length - 1
        ? truncateWithEllipsis(block, paragraph, placed[i], boxWidth)
        : null
    const tail = cut ?? splitOffHyphen(paragraph, placed[i])
    const line = tail ? tail.line : placed[i]
    if (cut) truncatedAt = paragraph.from + line.inked
    const baseline = line.top + line.above + down
    const indent = line.nth === 0 ? firstIndent(paragraph, spec) : 0
    const room = boxWidth - paragraph.inset - indent
    const { rtl } = paragraph.levels
    const width = line.width + (tail?.width ?? 0)
    const justify =
      spec.align === 'JUSTIFIED' &&
      !line.last &&
      !cut &&
      hasGaps(spec.characters.slice(paragraph.from + line.from, paragraph.from + line.inked))
    const stretch = justify ? Math.max(0, room - width) : 0
    const align = spec.align === 'JUSTIFIED' ? (rtl ? 'RIGHT' : 'LEFT') : spec.align
    const over = align === 'RIGHT' ? room - width - stretch : align === 'CENTER' ? (room - width) / 2 : 0
    const x = over + (rtl ? 0 : paragraph.inset + indent)
    const left = x + (tail && rtl ? tail.width : 0)
    const all = piecesOfLine(cache, spec.characters, paragraph, line, left, stretch)
    for (const slice of all) runs.push(new SlicedRun(slice, baseline, i, false))
    if (tail) addGeneratedRuns(tail.pieces, rtl ? x : x + line.width + stretch, baseline, i, runs)
    if (paragraph.marker && line.nth === 0) {
      const gap = MARKER_GAP * paragraph.first.style.size
      const start = rtl ? x + width + gap : x - gap - widthOf(paragraph.marker)
      addGeneratedRuns(paragraph.marker, start, baseline, i, runs)
    }
    slices.push(all)
    lines.push({
      from: paragraph.from + line.from,
      to: endIndexOf(block, paragraph, line),
      x,
      width: width + stretch,
      top: line.top + down,
      height: line.height,
      baseline,
      ascent: line.above,
      paragraph: line.paragraph,
      rtl,
      last: line.last,
    })
  }
  const decorated = spec.styles.some(({ decoration, link }) => decoration || link)
  const { decorations, links } = decorated ? decorationsAndLinksOf(cache, lines, slices) : UNDECORATED
  return {
    width: measured.width,
    height: measured.height,
    lines,
    runs,
    decorations,
    links,
    truncatedAt,
    substituted: block.hasSubstituteFont,
    awaitsFallback: block.awaitsFallback,
  }
}

const UNDECORATED = { decorations: [], links: [] }

/** Distance between a list marker and its item, relative to the font size. */
const MARKER_GAP = 0.5

/**
 * If a line breaks at a soft hyphen, returns the hyphen, and the line without the hyphen's width. Returns null for
 * other lines.
 */
function splitOffHyphen(paragraph: Paragraph, line: PlacedLine) {
  const hyphen = line.last ? undefined : paragraph.hyphens?.get(line.to)
  if (!hyphen) return null
  const width = widthOf([hyphen])
  return { line: { ...line, width: line.width - width }, pieces: [hyphen], width }
}

/** Returns the index at which a line ends in the whole text, including a line feed at its end. */
function endIndexOf(block: TextBlock, paragraph: Paragraph, line: PlacedLine): number {
  const end = paragraph.from + line.to
  return line.last && end < block.spec.characters.length ? end + 1 : end
}

/** Returns the pieces of text on a line, from left to right, with their positions. Trailing spaces come last. */
function piecesOfLine(
  cache: ShapeCache,
  text: string,
  paragraph: Paragraph,
  line: PlacedLine,
  x: number,
  extraWidth: number,
): LinePiece[] {
  const from = paragraph.from + line.from
  const to = paragraph.from + line.to
  const inked = paragraph.from + line.inked
  const slices: LinePiece[] = []
  for (const piece of paragraph.pieces) {
    if (piece.from >= to) break
    if (piece.to <= from) continue
    // Trailing spaces overhang the line's end, so they are cut off before pieces of mixed direction are reordered
    const a = Math.max(piece.from, from)
    const b = Math.min(piece.to, to)
    if (a < inked && b > inked)
      slices.push(slicePiece(cache, piece, a, inked), slicePiece(cache, piece, inked, b, true))
    else slices.push(slicePiece(cache, piece, a, b))
  }
  if (extraWidth) justifyLine(slices, extraWidth, text.slice(0, inked))
  const shown =
    paragraph.levels.levels || paragraph.levels.rtl
      ? toVisualOrder(slices.filter((s) => s.from < inked))
      : slices
  let pen = x
  for (const slice of shown) {
    slice.x = pen
    pen += slice.width
  }
  if (shown === slices) return slices
  const hanging = slices.filter((slice) => slice.from >= inked)
  let left = x
  for (const slice of hanging) {
    if (paragraph.levels.rtl) slice.x = left -= slice.width
    else {
      slice.x = pen
      pen += slice.width
    }
  }
  return [...shown, ...hanging]
}

/**
 * Puts pieces of mixed direction into visual order: reverses each sequence at or above a level, from the highest
 * embedding level down to 1.
 */
function toVisualOrder(slices: LinePiece[]): LinePiece[] {
  let highest = 0
  for (const { piece } of slices) highest = Math.max(highest, piece.level)
  for (let level = highest; level > 0; level--) {
    for (let i = 0; i < slices.length; i++) {
      if (slices[i].piece.level < level) continue
      let end = i
      while (end < slices.length && slices[end].piece.level >= level) end++
      slices.splice(i, end - i, ...slices.slice(i, end).reverse())
      i = end
    }
  }
  return slices
}

function slicePiece(
  cache: ShapeCache,
  piece: ShapedPiece,
  from: number,
  to: number,
  isTrailingSpace = false,
): LinePiece {
  const { shaped, map, style, size } = piece
  let slice: LinePiece
  if (from === piece.from && to === piece.to) {
    slice = { piece, shaped, text: piece.text, base: piece.from, map, from, to, x: 0, width: 0 }
  } else {
    const inText = (at: number) => {
      if (!map) return at - piece.from
      const found = map.findIndex((i) => i >= at - piece.from)
      return found < 0 ? piece.text.length : found
    }
    const a = inText(from)
    const b = inText(to)
    const part = sliceShapedPiece(cache, piece, a, b, isTrailingSpace)
    const text = part ? piece.text : piece.text.slice(a, b)
    const own =
      part ?? cache.shape(piece.instance, text, (piece.level & 1) === 1, piece.features, piece.featureKey)
    const first = map ? map[a] : 0
    slice = {
      piece,
      shaped: own,
      text,
      base: part ? piece.from : from,
      map: map && !part ? map.slice(a, b).map((i) => i - first) : map,
      from,
      to,
      x: 0,
      width: 0,
    }
  }
  let width = slice.shaped.width * size
  if (style.spacing) {
    const { shaped } = slice
    for (let i = 0; i < shaped.ids.length; i++) if (hasLetterSpacing(shaped, i)) width += style.spacing
  }
  slice.width = width
  return slice
}

/**
 * Justifies a line: distributes the remaining width `extraWidth` among its spaces, and among characters of scripts that
 * are written without spaces.
 */
function justifyLine(slices: LinePiece[], extraWidth: number, visibleText: string) {
  const gaps = slices.map((slice) =>
    slice.from >= visibleText.length ? [] : glyphsBeforeGaps(slice, visibleText),
  )
  const count = gaps.reduce((sum, own) => sum + own.length, 0)
  if (!count) return
  slices.forEach((slice, i) => {
    if (!gaps[i].length) return
    const advances = slice.shaped.advances.slice()
    for (const at of gaps[i]) advances[at] += extraWidth / count / slice.piece.size
    const { ids, clusters, offsets, width } = slice.shaped
    slice.shaped = { ids, clusters, offsets, advances, width, unsafe: null }
    slice.width += (extraWidth / count) * gaps[i].length
  })
}

/** Whether a line can be justified. A single word has no gaps to widen. */
const hasGaps = (inked: string): boolean => inked.includes(' ') || [...inked].some(isUnspacedScript)

/** Returns the indexes of the glyphs after which space can be added to justify the line. */
function glyphsBeforeGaps({ shaped, text, base, map, to, piece }: LinePiece, visibleText: string): number[] {
  const { clusters } = shaped
  const placeOf = (cluster: number) => base + (map ? map[cluster] : cluster)
  const stands = (at: number) => isUnspacedScript(visibleText.slice(at, at + 2))
  return [...clusters.keys()].filter((i) => {
    if (clusters[i] === clusters[i + 1]) return false
    if (text.charCodeAt(clusters[i]) === 32) return true
    if ((piece.level & 1) === 1) return false
    const next = i + 1 < clusters.length ? placeOf(clusters[i + 1]) : to
    return next < visibleText.length && (stands(placeOf(clusters[i])) || stands(next))
  })
}

/**
 * A run of glyphs for painting and editing. Positions and other arrays are computed on first use, because many texts
 * are only measured.
 */
class SlicedRun implements GlyphRun {
  readonly rotations = null
  #positions: Float32Array | null = null
  #advances: Float32Array | null = null
  #clusters: Uint32Array | null = null

  constructor(
    private readonly slice: LinePiece,
    private readonly baseline: number,
    readonly line: number,
    readonly added: boolean,
  ) {}

  get instance() {
    return this.slice.piece.instance
  }
  get size() {
    return this.slice.piece.size
  }
  get style() {
    return this.slice.piece.style.id
  }
  get from() {
    return this.slice.from
  }
  get to() {
    return this.slice.to
  }
  get says() {
    const { text, piece } = this.slice
    // Small capitals are lower-case letters in the text, so they need no replacement text
    return this.added || changesCase(piece.style) ? text.slice(0, this.#end) : undefined
  }
  get signs() {
    return this.slice.shaped.clusters
  }
  get ids() {
    return this.slice.shaped.ids
  }
  get x() {
    return this.slice.x
  }
  get level() {
    return this.slice.piece.level
  }

  get positions(): Float32Array {
    if (this.#positions) return this.#positions
    const { shaped, piece, x } = this.slice
    const { offsets, advances, ids } = shaped
    const { size } = piece
    const { spacing } = piece.style
    const positions = new Float32Array(ids.length * 2)
    let pen = x
    for (let i = 0; i < ids.length; i++) {
      positions[i * 2] = offsets ? pen + offsets[i * 2] * size : pen
      positions[i * 2 + 1] = offsets ? this.baseline + offsets[i * 2 + 1] * size : this.baseline
      pen += advances[i] * size
      if (spacing && hasLetterSpacing(shaped, i)) pen += spacing
    }
    this.#positions = positions
    return positions
  }

  get advances(): Float32Array {
    const { shaped, piece } = this.slice
    const { spacing } = piece.style
    this.#advances ??= shaped.advances.map(
      (advance, i) => advance * piece.size + (spacing && hasLetterSpacing(shaped, i) ? spacing : 0),
    )
    return this.#advances
  }

  /** End of this run in the shaped text `slice.text`. */
  get #end(): number {
    const { text, base, map, to } = this.slice
    if (this.added) return text.length
    let end = text.length
    while (end > 0 && base + (map ? map[end - 1] : end - 1) >= to) end--
    return end
  }

  get clusters(): Uint32Array {
    const { shaped, base, map } = this.slice
    this.#clusters ??= shaped.clusters.map((cluster) => base + (map ? map[cluster] : cluster))
    return this.#clusters
  }
}

/** Adds glyphs that represent no characters of the text: list markers, hyphens and ellipses. */
function addGeneratedRuns(
  pieces: readonly ShapedPiece[],
  x: number,
  baseline: number,
  line: number,
  runs: GlyphRun[],
) {
  let pen = x
  for (const piece of pieces) {
    const { shaped, map, from, to, size } = piece
    const width = shaped.width * size
    const slice = { piece, shaped, text: piece.text, base: 0, map, from, to, x: pen, width }
    runs.push(new SlicedRun(slice, baseline, line, true))
    pen += width
  }
}

/**
 * Shortens the last visible line so that an ellipsis fits after it. The ellipsis has the style of the character before
 * it.
 */
function truncateWithEllipsis(block: TextBlock, paragraph: Paragraph, line: PlacedLine, boxWidth: number) {
  const { cache, spec } = block
  const { pens, starts } = measuresOf(paragraph, spec.characters, paragraph.wraps)
  const { rtl } = paragraph.levels
  const room = boxWidth - paragraph.inset - (line.nth === 0 ? firstIndent(paragraph, spec) : 0)
  const dots = (end: number): ShapedPiece => {
    const at = paragraph.from + Math.max(0, end - 1)
    const { style } = paragraph.pieces.find((p) => p.to > at) ?? paragraph.first
    const { family, size, variations, ownOpticalSize, features, featureKey } = style
    const { instance } = cache.fonts.resolveInstance(family, style.style, size, variations, ownOpticalSize)
    const shaped = cache.shape(instance, '…', rtl, features, featureKey)
    const level = rtl ? 1 : 0
    return {
      from: 0,
      to: 1,
      style,
      instance,
      primary: instance,
      size,
      features,
      featureKey,
      text: '…',
      map: null,
      shaped,
      level,
      tab: false,
    }
  }
  const widthOf = (piece: ShapedPiece) => piece.shaped.width * piece.size + piece.style.spacing
  let end = line.inked
  let piece = dots(end)
  const isFull = () => pens[end] - pens[line.from] + widthOf(piece) > room + WIDTH_TOLERANCE
  while (end > line.from && isFull()) {
    do end--
    while (end > line.from && !starts[end])
    piece = dots(end)
  }
  while (end > line.from && isSpace(spec.characters.charCodeAt(paragraph.from + end - 1))) end--
  const width = pens[end] - pens[line.from]
  return { line: { ...line, to: end, inked: end, width }, pieces: [piece], width: widthOf(piece) }
}
