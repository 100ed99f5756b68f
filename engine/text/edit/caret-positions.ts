import type { Box } from '../../../src/shared/geometry/matrix.ts'
import { splitGraphemes, splitWords } from '../../../src/shared/text-rules.ts'
import type { GlyphRun, TextLayout } from '../text-types.ts'
import { ligatureCarets } from '../texts.ts'
import { EMOJI_PATTERN } from '../writing-systems.ts'

/** A unit that the caret moves over in one step: a letter with its accents, a whole emoji or a part of a ligature. */
export interface Grapheme {
  from: number
  to: number
  left: number
  right: number
  /** Embedding level of the Unicode bidirectional algorithm; odd levels run right to left. */
  level: number
}

/** Indian scripts, whose fonts may draw one character as several separate glyphs, as in क्ष. */
const PIECEWISE = /[\u0900-\u0dff]/

function collectLineGraphemes(layout: TextLayout, text: string, line: number): Grapheme[] {
  const found: Grapheme[] = []
  for (const run of layout.runs) {
    if (run.line !== line || run.added) continue
    const first = found.length
    addGraphemesOfRun(run, text, found)
    if (PIECEWISE.test(text.slice(run.from, run.to))) mergeSplitGraphemes(run, text, found, first)
  }
  return found
}

function mergeSplitGraphemes(run: GlyphRun, text: string, graphemes: Grapheme[], startIndex: number) {
  const starts = new Set(
    [...splitGraphemes(text.slice(run.from, run.to))].map(({ index }) => run.from + index),
  )
  const pieces = graphemes.splice(startIndex).sort((a, b) => a.from - b.from)
  for (const piece of pieces) {
    const whole = graphemes.at(-1)
    if (starts.has(piece.from) || graphemes.length === startIndex || !whole) graphemes.push(piece)
    else {
      whole.to = piece.to
      whole.left = Math.min(whole.left, piece.left)
      whole.right = Math.max(whole.right, piece.right)
    }
  }
}

/** Returns the graphemes of a line, from left to right. */
export const graphemesOnLine = (layout: TextLayout, text: string, line: number): Grapheme[] =>
  collectLineGraphemes(layout, text, line).sort(
    (a, b) => a.left - b.left || a.right - b.right || a.from - b.from,
  )

const isOdd = (level: number) => (level & 1) === 1
const startOf = (g: Grapheme) => (isOdd(g.level) ? g.right : g.left)
const endOf = (g: Grapheme) => (isOdd(g.level) ? g.left : g.right)

/**
 * Appends the graphemes of a run to `graphemes`. With `onlyAtIndex`, appends just the cluster at that index, which is
 * fast for long left-to-right runs.
 */
function addGraphemesOfRun(run: GlyphRun, text: string, graphemes: Grapheme[], onlyAtIndex?: number) {
  const { clusters, advances, level } = run
  const rtl = isOdd(level)
  let pen = run.x
  for (let i = 0; i < clusters.length; ) {
    let end = i + 1
    let width = advances[i]
    while (end < clusters.length && clusters[end] === clusters[i]) width += advances[end++]
    const from = clusters[i]
    const to = rtl ? (i > 0 ? clusters[i - 1] : run.to) : end < clusters.length ? clusters[end] : run.to
    if (onlyAtIndex !== undefined && to <= onlyAtIndex && end < clusters.length) {
      pen += width
      i = end
      continue
    }
    const cluster = text.slice(from, to)
    const parts = cluster.length === 1 ? [{ segment: cluster, index: 0 }] : [...splitGraphemes(cluster)]
    const edges = clusterPartEdges(run, i, end, parts.length, width)
    parts.forEach(({ segment, index }, p) => {
      const at = rtl ? parts.length - 1 - p : p
      const [left, right] = [pen + edges[at], pen + edges[at + 1]]
      graphemes.push({ from: from + index, to: from + index + segment.length, left, right, level })
    })
    if (onlyAtIndex !== undefined) return
    pen += width
    i = end
  }
}

/**
 * Returns the horizontal positions of the borders between the letters of a ligature. If the font doesn't define them,
 * the ligature is divided into equal parts.
 */
function clusterPartEdges(
  run: GlyphRun,
  firstGlyph: number,
  endGlyph: number,
  partCount: number,
  width: number,
): number[] {
  const even = Array.from({ length: partCount + 1 }, (_, i) => (width * i) / Math.max(1, partCount))
  if (partCount < 2 || endGlyph - firstGlyph > 1) return even
  const carets = ligatureCarets(run.instance, run.ids[firstGlyph], isOdd(run.level))
  return carets.length === partCount - 1 ? [0, ...carets.map((at) => at * run.size), width] : even
}

export interface CaretPosition {
  x: number
  top: number
  height: number
  line: number
}

/**
 * Returns the line on which the caret is. Where a line wraps, the same index is at the end of one line and the start of
 * the next; `atLineEnd` chooses the upper one.
 */
export function lineIndexOfCaret(layout: TextLayout, index: number, atLineEnd = false): number {
  const { lines } = layout
  for (let i = 0; i < lines.length; i++) {
    if (index < lines[i].to || (atLineEnd && index === lines[i].to && !lines[i].last)) return i
  }
  return lines.length - 1
}

export function caretPositionAt(
  layout: TextLayout,
  text: string,
  index: number,
  atLineEnd = false,
): CaretPosition {
  const line = lineIndexOfCaret(layout, index, atLineEnd)
  const { top, height, x, width, rtl } = layout.lines[line]
  // Other users' changes can leave the caret inside a grapheme; it is then shown before the grapheme
  const at =
    caretXInLtrLine(layout, text, line, index) ??
    caretStopsOf(layout, text, line).findLast((each) => each.index <= index)?.x
  return { x: at ?? (rtl ? x + width : x), top, height, line }
}

/**
 * Returns the caret's horizontal position in a line that runs left to right, or undefined for others. Only looks at the
 * letter at the caret, because a line may have thousands and this runs on every key press.
 */
function caretXInLtrLine(layout: TextLayout, text: string, line: number, index: number): number | undefined {
  let around: GlyphRun | undefined
  let isLast = true
  for (const run of layout.runs) {
    if (run.line !== line || run.added) continue
    if (run.level !== 0 || layout.lines[line].rtl) return undefined
    if (run.from > index) isLast = false
    else if (!around || run.from > around.from) around = run
  }
  if (!around || PIECEWISE.test(text.slice(around.from, around.to))) return undefined
  const found: Grapheme[] = []
  addGraphemesOfRun(around, text, found, index)
  const letter = found.findLast(({ from }) => from <= index)
  return letter && (isLast && index >= letter.to ? letter.right : letter.left)
}

interface CaretStop {
  index: number
  x: number
}

/** Caret positions by line, cached because each key press and frame needs them several times. */
const kept = new WeakMap<TextLayout, Map<number, readonly CaretStop[]>>()

function caretStopsOf(layout: TextLayout, text: string, line: number): readonly CaretStop[] {
  const lines = kept.get(layout) ?? new Map<number, readonly CaretStop[]>()
  kept.set(layout, lines)
  let stops = lines.get(line)
  if (!stops) lines.set(line, (stops = findCaretStops(layout, text, line)))
  return stops
}

/**
 * Returns the caret positions of a line in the order of the text. Where left-to-right and right-to-left text meet, an
 * index has two possible positions. Like browsers, this function uses the position that belongs to the outer text, so
 * that no two indexes share a position.
 */
function findCaretStops(layout: TextLayout, text: string, line: number): CaretStop[] {
  const read = collectLineGraphemes(layout, text, line).sort((a, b) => a.from - b.from)
  if (!read.length) return []
  const { rtl } = layout.lines[line]
  const left = read.reduce((least, g) => Math.min(least, g.left), Number.POSITIVE_INFINITY)
  const right = read.reduce((most, g) => Math.max(most, g.right), Number.NEGATIVE_INFINITY)
  const edge = { level: Number(rtl), left, right }
  const stops = read.map((next, i) => {
    const before = read[i - 1]
    if (!before)
      return { index: next.from, x: next.level > edge.level ? (rtl ? right : left) : startOf(next) }
    return { index: next.from, x: before.level < next.level ? endOf(before) : startOf(next) }
  })
  const last = read[read.length - 1]
  stops.push({ index: last.to, x: last.level > edge.level ? (rtl ? left : right) : endOf(last) })
  return stops
}

/**
 * Returns the caret position nearest to a point. `before`: whether the caret is at the end of a wrapped line, and not
 * at the start of the next one.
 */
export function nearestCaret(
  layout: TextLayout,
  text: string,
  x: number,
  y: number,
): { index: number; before: boolean } {
  const { lines, bent } = layout
  if (bent) return { index: nearestCaretOnPath(layout, text, x, y), before: false }
  let line = lines.findIndex((each) => y < each.top + each.height)
  if (line < 0) line = lines.length - 1
  return nearestCaretOnLine(layout, text, line, x)
}

function nearestCaretOnPath(layout: TextLayout, text: string, x: number, y: number): number {
  let index = 0
  let nearest = Infinity
  for (const { from, to, left, right } of graphemesOnLine(layout, text, 0)) {
    for (const [edge, at] of [
      [left, from],
      [right, to],
    ]) {
      const place = layout.bent?.(edge)
      const distance = place ? Math.hypot(place.x - x, place.y - y) : Infinity
      if (distance < nearest) {
        nearest = distance
        index = at
      }
    }
  }
  return index
}

export function nearestCaretOnLine(layout: TextLayout, text: string, line: number, x: number) {
  const { from, to, last } = layout.lines[line]
  let index = from
  let nearest = Infinity
  for (const stop of caretStopsOf(layout, text, line)) {
    const distance = Math.abs(stop.x - x)
    if (distance < nearest) {
      nearest = distance
      index = stop.index
    }
  }
  return { index, before: index === to && !last }
}

/**
 * Returns the index of the next caret position to the left or right on the screen. In right-to-left text, moving right
 * decreases the index.
 */
export function adjacentCaretIndex(
  layout: TextLayout,
  text: string,
  index: number,
  toRight: boolean,
): number {
  const line = lineIndexOfCaret(layout, index)
  const { rtl, from, to } = layout.lines[line]
  const at = caretPositionAt(layout, text, index).x
  let ahead: { index: number; x: number } | null = null
  // Skip characters without width, which would need an extra key press
  for (const stop of caretStopsOf(layout, text, line)) {
    const isAhead = toRight ? stop.x > at + 0.01 : stop.x < at - 0.01
    if (isAhead && (!ahead || Math.abs(stop.x - at) < Math.abs(ahead.x - at))) ahead = stop
  }
  if (ahead) return ahead.index
  return toRight !== rtl
    ? Math.min(text.length, nextGraphemeIndex(text, Math.max(index, to - 1)))
    : previousGraphemeIndex(text, Math.min(index, from))
}

export function nextGraphemeIndex(text: string, index: number): number {
  if (index >= text.length) return text.length
  const [first] = splitGraphemes(text.slice(index, index + 64))
  return index + (first?.segment.length ?? 1)
}

export function previousGraphemeIndex(text: string, index: number): number {
  if (index <= 0) return 0
  const start = Math.max(0, index - 64)
  const all = [...splitGraphemes(text.slice(start, index))]
  return start + (all.at(-1)?.index ?? 0)
}

export function nextWordEnd(text: string, index: number): number {
  let at = index
  while (at < text.length) {
    const { to, isWord } = segmentAt(text, at)
    at = to
    if (isWord) break
  }
  return at
}

export function previousWordStart(text: string, index: number): number {
  let at = index
  while (at > 0) {
    const { from, isWord } = segmentAt(text, at - 1)
    at = from
    if (isWord) break
  }
  return at
}

/** Returns the word at a character, or the text between two words. Searches only the character's paragraph. */
function segmentAt(text: string, index: number) {
  const [start, end] = paragraphRangeAt(text, index)
  const found = splitWords(text.slice(start, end + 1)).containing(index - start)
  const from = found ? start + found.index : index
  const { segment = '', isWordLike = false } = found ?? {}
  return { from, to: from + segment.length, isWord: isWordLike || EMOJI_PATTERN.test(segment) }
}

export function wordRangeAt(text: string, index: number): [from: number, to: number] {
  // At the end of a paragraph, choose its last word
  const [start, end] = paragraphRangeAt(text, index)
  const { from, to } = segmentAt(text, index === end && end > start ? index - 1 : index)
  return [from, to]
}

export function paragraphRangeAt(text: string, index: number): [from: number, to: number] {
  const end = text.indexOf('\n', index)
  return [index > 0 ? text.lastIndexOf('\n', index - 1) + 1 : 0, end < 0 ? text.length : end]
}

/** Returns the boxes that highlight a range of text. Adjacent characters share one box. */
export function textRangeBoxes(layout: TextLayout, text: string, from: number, to: number) {
  const boxes: Box[] = []
  for (let i = 0; i < layout.lines.length; i++) {
    const line = layout.lines[i]
    if (line.to <= from && !(line.from === line.to && line.from === from)) continue
    if (line.from >= to) break
    let last: (typeof boxes)[number] | null = null
    // On a path, each character is rotated differently and needs a separate box
    const joins = !layout.bent
    for (const g of graphemesOnLine(layout, text, i)) {
      if (g.to <= from || g.from >= to) continue
      if (joins && last && Math.abs(last.x + last.width - g.left) < 0.5) last.width = g.right - last.x
      else boxes.push((last = { x: g.left, y: line.top, width: g.right - g.left, height: line.height }))
    }
    // A selected line break gets a narrow box, so that the selection is visible on empty lines
    if (line.last && line.to <= to && text[line.to - 1] === '\n' && line.to - 1 >= from) {
      const end = last ? last.x + last.width : line.x
      boxes.push({ x: end, y: line.top, width: line.height / 4, height: line.height })
    }
  }
  return boxes
}
