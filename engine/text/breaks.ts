import { LineBreaker } from 'linebreak'
import { cutWords } from '../../src/shared/text-rules.ts'
import type { Piece } from './items.ts'

/** Where the lines of a paragraph can end, with the widths that decide it. Lengths in pixels, indexes in the paragraph. */
export interface Measures {
  /** Pen position in reading order before each UTF-16 unit, and one more at the end. */
  pens: Float64Array
  /** 1 where a cluster begins: only there can a word be cut or a caret stand. */
  starts: Uint8Array
  /** Ends of the stretches that must stay together, ascending; the last is the paragraph's end. */
  ends: number[]
  /** 1 where the line ends in any case. */
  required: number[]
  /** For each end: where the spaces before it begin, which may hang over the line's edge. */
  inked: number[]
  /** By end: the width of the hyphen that shows when a line ends there. */
  hyphens: ReadonlyMap<number, number> | null
}

export function measureParagraph(
  text: string,
  from: number,
  to: number,
  pieces: readonly Piece[],
  wraps: boolean,
  hyphens: ReadonlyMap<number, number> | null = null,
): Measures {
  const length = to - from
  const pens = new Float64Array(new ArrayBuffer((length + 1) * 9), 0, length + 1)
  const starts = new Uint8Array(pens.buffer, pens.byteLength)
  for (const piece of pieces) {
    const { shaped, map, size, style } = piece
    const offset = piece.from - from
    const { clusters, advances } = shaped
    for (let i = 0; i < clusters.length; i++) {
      const cluster = clusters[i]
      const at = offset + (map ? map[cluster] : cluster)
      pens[at + 1] += advances[i] * size
      starts[at] = 1
    }
    if (style.spacing) {
      const end = piece.to - from
      for (let i = offset; i < end; i++) if (starts[i] && pens[i + 1]) pens[i + 1] += style.spacing
    }
  }
  starts[length] = 1
  // Summed up only now; a cluster of several units has all its width behind its first one
  for (let i = 0, pen = 0; i <= length; i++) pens[i] = pen += pens[i]
  const paragraph = text.slice(from, to)
  // some systems end a line with two signs, which are one end
  const alone = paragraph.endsWith('\r') && text[to] === '\n' ? paragraph.slice(0, -1) : paragraph
  const { ends, required } = wraps ? breaksOf(alone) : forcedBreaks(alone)
  ends[ends.length - 1] = length
  const inked: number[] = []
  for (let i = 0; i < ends.length; i++) {
    let end = ends[i]
    if (required[i] && end > 0 && isLineEnd(paragraph.charCodeAt(end - 1))) end--
    while (end > 0 && isSpace(paragraph.charCodeAt(end - 1))) end--
    inked.push(end)
  }
  return { pens, starts, ends, required, inked, hyphens }
}

export const isSpace = (unit: number) => unit === 32 || unit === 9 || unit === 0x3000
export const isLineEnd = (unit: number) => unit === 0x2028 || unit === 0x2029 || unit === 0x85 || unit === 13

interface Breaks {
  ends: number[]
  required: number[]
}

/**
 * What has other breaks than those behind spaces: any sign but the commonest, a space on the inner side of one, a
 * number behind a full stop or a comma, brackets that touch what stands outside.
 */
const NEEDS_RULES =
  /[^A-Za-z\u00c0-\u00d6\u00d8-\u00f6\u00f8-\u024f\d .,:;!?'’()]|[!?][^ .,:;!?)]|(?:^| )[.,:;!?)’]|\D[.,:;]\d|\( |[.,:;')’]\(|['’] +\(|\)[.,:;]\d/

/** Letters of Thai, Lao, Burmese, Khmer and their neighbours, which put no spaces between words. */
const UNSPACED =
  /[\u0e01-\u0e3a\u0e40-\u0e4e\u0e81-\u0ecf\u0edc-\u0edf\u1000-\u103f\u1050-\u108f\u109a-\u109f\u1780-\u17d3\u17d7\u17dc\u17dd\u1950-\u19df\u1a20-\u1aad\ua9e0-\ua9ef\ua9fa-\ua9fe\uaa60-\uaaaf\uaab0-\uaadf]{2,}/g

/** Between the words of scripts without spaces, which only a dictionary knows. */
function addWordEnds(paragraph: string, { ends, required }: Breaks): Breaks {
  const found = new Map(ends.map((end, i) => [end, required[i]]))
  for (const { 0: run, index } of paragraph.matchAll(UNSPACED))
    for (const word of cutWords(run)) if (word.index) found.set(index + word.index, 0)
  const sorted = [...found].sort(([a], [b]) => a - b)
  return { ends: sorted.map(([end]) => end), required: sorted.map(([, must]) => must) }
}

/** Unicode's rules; plain sentences need no table. */
export function breaksOf(paragraph: string): Breaks {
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
    if (paragraph.search(UNSPACED) >= 0) ({ ends, required } = addWordEnds(paragraph, { ends, required }))
  }
  const last = paragraph.charCodeAt(paragraph.length - 1)
  if (isLineEnd(last)) {
    // The line after a break at the very end is there, but empty
    ends.push(paragraph.length)
    required.push(1)
  }
  ends.push(paragraph.length)
  required.push(1)
  return { ends, required }
}

function forcedBreaks(paragraph: string): Breaks {
  const ends: number[] = []
  for (let i = 0; i < paragraph.length; i++) if (isLineEnd(paragraph.charCodeAt(i))) ends.push(i + 1)
  ends.push(paragraph.length)
  return { ends, required: ends.map(() => 1) }
}

/** One line as reading order gives it, relative to its paragraph. */
export interface BrokenLine {
  from: number
  to: number
  /** End of what counts for the width; the spaces behind it hang. */
  inked: number
  /** A hyphen at its end included */
  width: number
}

/** Widths are compared with this much patience: a box rounded to 32 bits must still hold its own text. */
export const SLACK = 0.01

/** Fills lines of `room` one after the other; the first has `indent` less. */
export function breakLines(m: Measures, room: number, indent: number): BrokenLine[] {
  const lines: BrokenLine[] = []
  const { pens, ends, required, inked, starts, hyphens } = m
  let from = 0
  let fitting = -1
  let left = room - indent
  const emit = (to: number, ink: number) => {
    const end = Math.max(from, ink)
    lines.push({ from, to, inked: end, width: pens[end] - pens[from] + (hyphens?.get(to) ?? 0) })
    from = to
    fitting = -1
    left = room
  }
  for (let i = 0; i < ends.length; i++) {
    while (pens[Math.max(from, inked[i])] - pens[from] > left + SLACK) {
      if (inked[i] <= from) break
      if (fitting >= 0) {
        emit(ends[fitting], inked[fitting])
        continue
      }
      // One word is longer than the line: cut it where it is full, after at least one cluster
      let cut = from + 1
      while (!starts[cut]) cut++
      for (let at = cut + 1; at < ends[i] && pens[at] - pens[from] <= left + SLACK; at++)
        if (starts[at]) cut = at
      if (cut >= inked[i]) break
      emit(cut, cut)
    }
    // no room for the hyphen: the word may still go on, or ends at the place before
    const hyphen = hyphens?.get(ends[i])
    if (hyphen && fitting >= 0 && pens[inked[i]] - pens[from] + hyphen > left + SLACK) continue
    fitting = i
    if (required[i]) {
      // Spaces at the end of a paragraph count as long as they fit, so that a caret walks on while typing
      let end = ends[i]
      if (end > from && end !== inked[i] && i < ends.length - 1) end--
      emit(ends[i], pens[end] - pens[from] <= left + SLACK ? end : inked[i])
    }
  }
  return lines
}

/** The least room that needs no more lines than `room` does. */
export function balancedRoom(m: Measures, room: number, indent: number): number {
  const count = breakLines(m, room, indent).length
  if (count < 2) return room
  let low = 0
  let high = room
  for (let step = 0; step < 12; step++) {
    const middle = (low + high) / 2
    if (breakLines(m, middle, indent).length > count) low = middle
    else high = middle
  }
  return high
}

/** Moves words down until the last line isn't a single short one, when the lines above can give them. */
export function prettyLines(m: Measures, room: number, indent: number): BrokenLine[] {
  const lines = breakLines(m, room, indent)
  if (lines.length < 2) return lines
  const isStub = (all: BrokenLine[]) => {
    const last = all[all.length - 1]
    const words = m.ends.filter((end) => end > last.from && end <= last.to).length
    return last.width < room / 3 && words < 2
  }
  if (!isStub(lines)) return lines
  const first = Math.max(0, lines.length - 4)
  const tail = lines[first].from
  for (let narrower = room * 0.98; narrower > room * 0.6; narrower -= room * 0.02) {
    const again = breakLines(tailOf(m, tail), narrower, first === 0 ? indent : 0)
    if (again.length !== lines.length - first) return lines
    const moved = again.map((l) => ({ ...l, from: l.from + tail, to: l.to + tail, inked: l.inked + tail }))
    if (!isStub(moved)) return [...lines.slice(0, first), ...moved]
  }
  return lines
}

function tailOf(m: Measures, from: number): Measures {
  if (!from) return m
  const first = m.ends.findIndex((end) => end > from)
  return {
    pens: m.pens.subarray(from),
    starts: m.starts.subarray(from),
    ends: m.ends.slice(first).map((end) => end - from),
    required: m.required.slice(first),
    inked: m.inked.slice(first).map((end) => Math.max(0, end - from)),
    hyphens: m.hyphens && new Map([...m.hyphens].map(([end, width]) => [end - from, width])),
  }
}
