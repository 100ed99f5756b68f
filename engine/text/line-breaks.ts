import { LineBreaker } from 'linebreak'
import { splitWords } from '../../src/shared/text-rules.ts'
import type { ShapedPiece } from './pieces.ts'

/**
 * The possible line breaks of a paragraph and the glyph widths needed to choose among them. Lengths are in pixels,
 * indexes are relative to the paragraph.
 */
export interface ParagraphMeasures {
  /** Horizontal pen position before each UTF-16 unit in reading order, plus the position at the end. */
  pens: Float64Array
  /** 1 at each UTF-16 unit that starts a glyph cluster. Words can be split and carets placed only at cluster starts. */
  starts: Uint8Array
  /** Indexes at which a line may end, in ascending order. The last one is the end of the paragraph. */
  ends: number[]
  /** For each entry of `ends`: 1 if the line must end there, 0 if it may. */
  required: number[]
  /**
   * For each entry of `ends`: the index at which the trailing spaces before it start. These spaces may overhang the
   * edge of the box.
   */
  inked: number[]
  /** Width of the hyphen that appears when a line ends at a soft hyphen, by index in the paragraph. */
  hyphens: ReadonlyMap<number, number> | null
}

export function measureParagraph(
  text: string,
  paragraphFrom: number,
  paragraphTo: number,
  pieces: readonly ShapedPiece[],
  wraps: boolean,
  hyphenWidths: ReadonlyMap<number, number> | null = null,
): ParagraphMeasures {
  const length = paragraphTo - paragraphFrom
  const pens = new Float64Array(new ArrayBuffer((length + 1) * 9), 0, length + 1)
  const starts = new Uint8Array(pens.buffer, pens.byteLength)
  for (const piece of pieces) {
    const { shaped, map, size, style } = piece
    const offset = piece.from - paragraphFrom
    const { clusters, advances } = shaped
    for (let i = 0; i < clusters.length; i++) {
      const cluster = clusters[i]
      const at = offset + (map ? map[cluster] : cluster)
      pens[at + 1] += advances[i] * size
      starts[at] = 1
    }
    if (style.spacing) {
      const end = piece.to - paragraphFrom
      for (let i = offset; i < end; i++) if (starts[i] && pens[i + 1]) pens[i + 1] += style.spacing
    }
  }
  starts[length] = 1
  // Turns advances into positions. A cluster of several units has its whole width after its first unit
  for (let i = 0, pen = 0; i <= length; i++) pens[i] = pen += pens[i]
  const paragraph = text.slice(paragraphFrom, paragraphTo)
  // A carriage return before the line feed belongs to the same line break
  const alone = paragraph.endsWith('\r') && text[paragraphTo] === '\n' ? paragraph.slice(0, -1) : paragraph
  const { ends, required } = wraps ? findLineBreaks(alone) : findForcedBreaks(alone)
  ends[ends.length - 1] = length
  const inked: number[] = []
  for (let i = 0; i < ends.length; i++) {
    let end = ends[i]
    if (required[i] && end > 0 && isLineEnd(paragraph.charCodeAt(end - 1))) end--
    while (end > 0 && isSpace(paragraph.charCodeAt(end - 1))) end--
    inked.push(end)
  }
  return { pens, starts, ends, required, inked, hyphens: hyphenWidths }
}

export const isSpace = (unit: number) => unit === 32 || unit === 9 || unit === 0x3000
export const isLineEnd = (unit: number) => unit === 0x2028 || unit === 0x2029 || unit === 0x85 || unit === 13

interface Breaks {
  ends: number[]
  required: number[]
}

/**
 * Matches text in which lines can break elsewhere than after spaces, and which therefore needs Unicode's line-breaking
 * rules: unusual characters, punctuation next to a space on its inner side, numbers after a full stop or comma, and
 * brackets that touch the text outside.
 */
const NEEDS_RULES =
  /[^A-Za-z\u00c0-\u00d6\u00d8-\u00f6\u00f8-\u024f\d .,:;!?'’()]|[!?][^ .,:;!?)]|(?:^| )[.,:;!?)’]|\D[.,:;]\d|\( |[.,:;')’]\(|['’] +\(|\)[.,:;]\d/

/** Matches runs of Thai, Lao, Burmese, Khmer and related scripts, which are written without spaces between words. */
const UNSPACED =
  /[\u0e01-\u0e3a\u0e40-\u0e4e\u0e81-\u0ecf\u0edc-\u0edf\u1000-\u103f\u1050-\u108f\u109a-\u109f\u1780-\u17d3\u17d7\u17dc\u17dd\u1950-\u19df\u1a20-\u1aad\ua9e0-\ua9ef\ua9fa-\ua9fe\uaa60-\uaaaf\uaab0-\uaadf]{2,}/g

/**
 * Adds line breaks between words of scripts that are written without spaces. Finding these words takes a dictionary.
 */
function addBreaksInUnspacedScripts(paragraph: string, { ends, required }: Breaks): Breaks {
  const found = new Map(ends.map((end, i) => [end, required[i]]))
  for (const { 0: run, index } of paragraph.matchAll(UNSPACED))
    for (const word of splitWords(run)) if (word.index) found.set(index + word.index, 0)
  const sorted = [...found].sort(([a], [b]) => a - b)
  return { ends: sorted.map(([end]) => end), required: sorted.map(([, must]) => must) }
}

/**
 * Finds the line breaks of a paragraph by Unicode's rules. Plain sentences take a faster path that only looks for
 * spaces.
 */
export function findLineBreaks(paragraph: string): Breaks {
  let ends: number[] = []
  let required: number[] = []
  if (!NEEDS_RULES.test(paragraph)) {
    for (
      let i = paragraph.indexOf(' ') + 1;
      i > 0 && i < paragraph.length;
      i = paragraph.indexOf(' ', i) + 1
    ) {
      if (paragraph.charCodeAt(i) !== 32) {
        ends.push(i)
        required.push(0)
      }
    }
  } else if (paragraph) {
    const breaker = new LineBreaker(paragraph)
    for (let next = breaker.nextBreak(); next; next = breaker.nextBreak()) {
      if (next.position >= paragraph.length) break
      ends.push(next.position)
      required.push(next.required ? 1 : 0)
    }
    if (paragraph.search(UNSPACED) >= 0)
      ({ ends, required } = addBreaksInUnspacedScripts(paragraph, { ends, required }))
  }
  const last = paragraph.charCodeAt(paragraph.length - 1)
  if (isLineEnd(last)) {
    // A line break at the very end of a paragraph starts another, empty line
    ends.push(paragraph.length)
    required.push(1)
  }
  ends.push(paragraph.length)
  required.push(1)
  return { ends, required }
}

function findForcedBreaks(paragraph: string): Breaks {
  const ends: number[] = []
  for (let i = 0; i < paragraph.length; i++) if (isLineEnd(paragraph.charCodeAt(i))) ends.push(i + 1)
  ends.push(paragraph.length)
  return { ends, required: ends.map(() => 1) }
}

/** One line of a paragraph after wrapping. Indexes are relative to the paragraph. */
export interface WrappedLine {
  from: number
  to: number
  /** End of the visible text. Spaces after it overhang and don't count towards the width. */
  inked: number
  /** Width in pixels, including a hyphen at the end of the line. */
  width: number
}

/**
 * Tolerance in pixels when a line's width is compared with its box. Without it, a text could wrap in a box that was
 * sized to fit it, because the width of the box is rounded to 32 bits.
 */
export const WIDTH_TOLERANCE = 0.01

/** Breaks a paragraph into lines of at most `maxWidth` pixels. The first line is shorter by `firstIndent`. */
export function breakLines(
  measures: ParagraphMeasures,
  maxWidth: number,
  firstIndent: number,
): WrappedLine[] {
  const lines: WrappedLine[] = []
  const { pens, ends, required, inked, starts, hyphens } = measures
  let from = 0
  let fitting = -1
  let left = maxWidth - firstIndent
  const emit = (to: number, ink: number) => {
    const end = Math.max(from, ink)
    lines.push({ from, to, inked: end, width: pens[end] - pens[from] + (hyphens?.get(to) ?? 0) })
    from = to
    fitting = -1
    left = maxWidth
  }
  for (let i = 0; i < ends.length; i++) {
    while (pens[Math.max(from, inked[i])] - pens[from] > left + WIDTH_TOLERANCE) {
      if (inked[i] <= from) break
      if (fitting >= 0) {
        emit(ends[fitting], inked[fitting])
        continue
      }
      // A word that is longer than the line is split where the line is full, but after at least one cluster
      let cut = from + 1
      while (!starts[cut]) cut++
      for (let at = cut + 1; at < ends[i] && pens[at] - pens[from] <= left + WIDTH_TOLERANCE; at++)
        if (starts[at]) cut = at
      if (cut >= inked[i]) break
      emit(cut, cut)
    }
    // If the hyphen doesn't fit, the line ends at the previous possible break, unless the next part of the word fits as
    // well
    const hyphen = hyphens?.get(ends[i])
    if (hyphen && fitting >= 0 && pens[inked[i]] - pens[from] + hyphen > left + WIDTH_TOLERANCE) continue
    fitting = i
    if (required[i]) {
      // Trailing spaces of a paragraph count towards the width while they fit, so that the caret moves on while the
      // user types them
      let end = ends[i]
      if (end > from && end !== inked[i] && i < ends.length - 1) end--
      emit(ends[i], pens[end] - pens[from] <= left + WIDTH_TOLERANCE ? end : inked[i])
    }
  }
  return lines
}

/** Returns the smallest width that needs no more lines than `maxWidth` does, which makes the lines similarly long. */
export function balancedWidth(measures: ParagraphMeasures, maxWidth: number, firstIndent: number): number {
  const count = breakLines(measures, maxWidth, firstIndent).length
  if (count < 2) return maxWidth
  let low = 0
  let high = maxWidth
  for (let step = 0; step < 12; step++) {
    const middle = (low + high) / 2
    if (breakLines(measures, middle, firstIndent).length > count) low = middle
    else high = middle
  }
  return high
}

/**
 * Breaks a paragraph so that its last line isn't a single short word. If it would be, narrows the last lines, up to
 * four, until another word moves down. This is only done if it needs no additional line.
 */
export function breakLinesAvoidingOrphan(
  measures: ParagraphMeasures,
  maxWidth: number,
  firstIndent: number,
): WrappedLine[] {
  const lines = breakLines(measures, maxWidth, firstIndent)
  if (lines.length < 2) return lines
  const isStub = (all: WrappedLine[]) => {
    const last = all[all.length - 1]
    const words = measures.ends.filter((end) => end > last.from && end <= last.to).length
    return last.width < maxWidth / 3 && words < 2
  }
  if (!isStub(lines)) return lines
  const first = Math.max(0, lines.length - 4)
  const tail = lines[first].from
  for (let narrower = maxWidth * 0.98; narrower > maxWidth * 0.6; narrower -= maxWidth * 0.02) {
    const again = breakLines(sliceMeasures(measures, tail), narrower, first === 0 ? firstIndent : 0)
    if (again.length !== lines.length - first) return lines
    const moved = again.map((l) => ({ ...l, from: l.from + tail, to: l.to + tail, inked: l.inked + tail }))
    if (!isStub(moved)) return [...lines.slice(0, first), ...moved]
  }
  return lines
}

function sliceMeasures(measures: ParagraphMeasures, from: number): ParagraphMeasures {
  if (!from) return measures
  const first = measures.ends.findIndex((end) => end > from)
  return {
    pens: measures.pens.subarray(from),
    starts: measures.starts.subarray(from),
    ends: measures.ends.slice(first).map((end) => end - from),
    required: measures.required.slice(first),
    inked: measures.inked.slice(first).map((end) => Math.max(0, end - from)),
    hyphens: measures.hyphens && new Map([...measures.hyphens].map(([end, width]) => [end - from, width])),
  }
}
