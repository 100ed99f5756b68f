import type { Shaped } from './harfbuzz.ts'
import { isSpace } from './line-breaks.ts'
import type { ShapeCache, ShapedPiece } from './pieces.ts'

/**
 * Returns the glyphs for a part of a shaped piece of text, for example when a line breaks within it. Returns null if
 * the part must be shaped again, because its glyphs would differ. `isTrailingSpace` is set for trailing spaces that
 * overhang the line, whose glyphs never change.
 */
export function sliceShapedPiece(
  cache: ShapeCache,
  piece: ShapedPiece,
  from: number,
  to: number,
  isTrailingSpace: boolean,
): Shaped | null {
  const { shaped, text } = piece
  const { clusters, unsafe } = shaped
  const rtl = (piece.level & 1) === 1
  const first = rtl ? firstGlyphOf(clusters, to, true) : firstGlyphOf(clusters, from, false)
  const end = rtl ? firstGlyphOf(clusters, from, true) : firstGlyphOf(clusters, to, false)
  const [begins, follows] = rtl ? [end - 1, first - 1] : [first, end]
  // If one of the ends is inside a ligature, the part must be shaped again
  if (clusters[begins] !== from || (clusters[follows] ?? text.length) !== to) return null
  if (unsafe && !isTrailingSpace) {
    if (unsafe[follows] && !isSpace(text.charCodeAt(to))) return null
    if (from > 0 && unsafe[begins] && (rtl || !keepsFirstGlyphs(cache, piece, first, end))) return null
  }
  return new ShapedPart(shaped, first, end)
}

/**
 * Returns the index of the first glyph of a character. In right-to-left text, returns that of the first glyph that
 * belongs to an earlier character.
 */
function firstGlyphOf(clusters: Uint32Array, index: number, rtl: boolean): number {
  let low = 0
  let high = clusters.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (rtl ? clusters[middle] >= index : clusters[middle] < index) low = middle + 1
    else high = middle
  }
  return low
}

/**
 * Whether the first glyphs of a part stay the same without the text before it. They often do, because only the kerning
 * of a preceding space is lost. To find out, only the first few characters are shaped.
 */
function keepsFirstGlyphs(cache: ShapeCache, piece: ShapedPiece, first: number, end: number) {
  const { shaped, text, instance, features, featureKey } = piece
  const { ids, advances, clusters, unsafe, offsets } = shaped
  let safe = first + 1
  while (safe < end && (unsafe?.[safe] || clusters[safe] === clusters[safe - 1])) safe++
  if (offsets || safe === end) return false
  const head = text.slice(clusters[first], clusters[safe])
  const alone = cache.shape(instance, head, false, features, featureKey)
  if (alone.ids.length !== safe - first || alone.offsets) return false
  return alone.ids.every((id, i) => id === ids[first + i] && alone.advances[i] === advances[first + i])
}

/**
 * The shaped glyphs of a part of a longer text. Their arrays are created on first use, since lines that are never
 * painted don't need them.
 */
class ShapedPart implements Shaped {
  readonly unsafe = null
  readonly width: number
  #ids: Uint16Array | null = null

  constructor(
    private readonly whole: Shaped,
    private readonly first: number,
    private readonly end: number,
  ) {
    const { advances } = whole
    let width = 0
    for (let i = first; i < end; i++) width += advances[i]
    this.width = width
  }

  get ids() {
    this.#ids ??= this.whole.ids.subarray(this.first, this.end)
    return this.#ids
  }
  get advances() {
    return this.whole.advances.subarray(this.first, this.end)
  }
  get clusters() {
    return this.whole.clusters.subarray(this.first, this.end)
  }
  get offsets() {
    return this.whole.offsets?.subarray(this.first * 2, this.end * 2) ?? null
  }
}
