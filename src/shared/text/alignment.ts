import { findDifference, isHighSurrogate } from './edit-text.ts'

/** A position in a changed text is recognised if at least this many characters before it are the same. */
const MIN_MATCHING_CHARACTERS = 3
/** At most this many characters before a position are compared. */
const MAX_COMPARED_CHARACTERS = 16
/** How far around the expected position the search goes, in characters. */
const SEARCH_DISTANCE = 64

/** Returns a function that converts positions in a text to positions in a later version of it. */
export function createPositionMapper(oldText: string, newText: string): (at: number) => number {
  const { from, to, end } = findDifference(oldText, newText)
  let stayed: Int32Array | undefined
  return (at) => {
    if (at <= from) return at
    if (at >= to) return at + end - to
    stayed ??= alignTexts(oldText, newText)
    return mapPosition(oldText, newText, at, stayed)
  }
}

/**
 * Converts a position in a text to the corresponding position in a changed version. Normally, this is the position
 * after the same character as before. If others have rewritten the text there, the position is found by comparing the
 * characters before it.
 * `typedCharacter` is the character that will be inserted, if it is a single one. If it follows equal characters, it
 * may also be inserted in front of them.
 */
export function mapPosition(
  oldText: string,
  newText: string,
  oldPosition: number,
  newIndices = alignTexts(oldText, newText),
  typedCharacter = '',
): number {
  let before = oldPosition - 1
  while (before >= 0 && newIndices[before]! < 0) before--
  const place = before < 0 ? 0 : newIndices[before]! + 1
  const alike = (from: number, to: number) => {
    let count = 0
    while (
      count < MAX_COMPARED_CHARACTERS &&
      count < from &&
      count < to &&
      oldText[from - 1 - count] === newText[to - 1 - count]
    )
      count++
    return count
  }
  const known = alike(oldPosition, place)
  if (known >= Math.min(oldPosition, MIN_MATCHING_CHARACTERS)) return place
  // If some characters before the expected position match, another position is only chosen if clearly more characters
  // match there.
  let [best, most] = [place, known && known + MIN_MATCHING_CHARACTERS - 1]
  for (let from = oldPosition; from >= 0; from--) {
    for (let by = 0; by <= SEARCH_DISTANCE; by++)
      for (const to of by ? [place + by, place - by] : [place])
        if (to >= 0 && to <= newText.length && alike(from, to) > most) {
          const count = alike(from, to)
          // one or two equal characters don't identify the position if they come from another part of the old text
          if (count >= MIN_MATCHING_CHARACTERS || !newIndices.includes(to - 1)) [best, most] = [to, count]
        }
    if (!typedCharacter || oldText[from - 1] !== typedCharacter) break
  }
  return best
}

/** Maximum number of cells in the table that compares each character of one text with each character of the other. */
const MAX_TABLE_CELLS = 1_000_000
/** Long texts are first matched by pieces of this many characters that occur exactly once in each text. */
const UNIQUE_PIECE_LENGTH = 12

/** Returns for each character of a text its index in a later version of the text, or -1 if it was deleted. */
export function alignTexts(oldText: string, newText: string): Int32Array {
  const found = new Int32Array(oldText.length).fill(-1)
  const { from, to, end } = findDifference(oldText, newText)
  for (let i = 0; i < from; i++) found[i] = i
  for (let i = to; i < oldText.length; i++) found[i] = i - to + end
  alignRange(oldText, newText, from, to, from, end, found)
  // both halves of a surrogate pair must stay together
  for (let i = from; i < to && i + 1 < oldText.length; i++)
    if (isHighSurrogate(oldText.charCodeAt(i)) && (found[i]! < 0 || found[i + 1] !== found[i]! + 1))
      found[i] = found[i + 1] = -1
  return found
}

function alignRange(
  oldText: string,
  newText: string,
  oldStart: number,
  oldEnd: number,
  newStart: number,
  newEnd: number,
  newIndices: Int32Array,
) {
  if (oldStart === oldEnd || newStart === newEnd) return
  if ((oldEnd - oldStart) * (newEnd - newStart) <= MAX_TABLE_CELLS)
    return alignCharacters(oldText, newText, oldStart, oldEnd, newStart, newEnd, newIndices)
  const placeOf = createUniquePieceFinder(newText, newStart, newEnd)
  let [i, j] = [oldStart, newStart]
  for (let at = oldStart; at + UNIQUE_PIECE_LENGTH <= oldEnd; at++) {
    const place = placeOf(oldText.slice(at, at + UNIQUE_PIECE_LENGTH))
    if (place < j) continue
    if ((at - i) * (place - j) <= MAX_TABLE_CELLS)
      alignCharacters(oldText, newText, i, at, j, place, newIndices)
    for (j = place; at < oldEnd && j < newEnd && oldText[at] === newText[j]; at++, j++) newIndices[at] = j
    i = at--
  }
  if ((oldEnd - i) * (newEnd - j) <= MAX_TABLE_CELLS)
    alignCharacters(oldText, newText, i, oldEnd, j, newEnd, newIndices)
}

/** For up to this many pieces, searching the text is faster than building a table of all its pieces. */
const MAX_DIRECT_SEARCHES = 64

/**
 * Returns a function that finds a piece of `UNIQUE_PIECE_LENGTH` characters between `start` and `end`. The function
 * returns the index of the piece, or -1 unless the piece occurs exactly once.
 */
function createUniquePieceFinder(text: string, start: number, end: number): (gram: string) => number {
  let searches = 0
  let table: Map<string, number> | undefined
  const search = (gram: string, from: number) => {
    const at = text.indexOf(gram, from)
    return at + UNIQUE_PIECE_LENGTH <= end ? at : -1
  }
  return (gram) => {
    if (searches++ < MAX_DIRECT_SEARCHES) {
      const at = search(gram, start)
      return at < 0 || search(gram, at + 1) >= 0 ? -1 : at
    }
    if (!table) {
      table = new Map()
      for (let at = start; at + UNIQUE_PIECE_LENGTH <= end; at++) {
        const each = text.slice(at, at + UNIQUE_PIECE_LENGTH)
        table.set(each, table.has(each) ? -1 : at)
      }
    }
    return table.get(gram) ?? -1
  }
}

const MATCH = 2
const NONE = -1e9

/**
 * Finds the alignment that keeps as many characters as possible. If there are several, the one with the fewest pieces
 * is chosen, so that an inserted word isn't split.
 */
function alignCharacters(
  oldText: string,
  newText: string,
  oldStart: number,
  oldEnd: number,
  newStart: number,
  newEnd: number,
  newIndices: Int32Array,
) {
  const [rows, columns] = [oldEnd - oldStart, newEnd - newStart]
  if (
    !rows ||
    !columns ||
    tryAlignSimilarTexts(oldText, newText, oldStart, oldEnd, newStart, newEnd, newIndices)
  )
    return
  const width = columns + 1
  // The best score for each pair of positions: `stays` if the last character was kept, `breaks` if it was inserted or
  // deleted.
  const stays = new Int32Array((rows + 1) * width).fill(NONE)
  const breaks = new Int32Array((rows + 1) * width).fill(NONE)
  stays[0] = 0
  for (let i = 0; i <= rows; i++)
    for (let j = 0; j <= columns; j++) {
      const at = i * width + j
      if (i && j && oldText[oldStart + i - 1] === newText[newStart + j - 1])
        stays[at] = Math.max(stays[at - width - 1]!, breaks[at - width - 1]!) + MATCH
      const up = i ? Math.max(breaks[at - width]!, stays[at - width]! - 1) : NONE
      const left = j ? Math.max(breaks[at - 1]!, stays[at - 1]! - 1) : NONE
      breaks[at] = Math.max(up, left)
    }
  let [i, j] = [rows, columns]
  let isStay = stays[i * width + j]! >= breaks[i * width + j]!
  while (i || j) {
    const at = i * width + j
    if (isStay) {
      newIndices[oldStart + --i] = newStart + --j
      isStay = stays[at - width - 1]! >= breaks[at - width - 1]!
      continue
    }
    const best = breaks[at]!
    const isUp = i > 0 && Math.max(breaks[at - width]!, stays[at - width]! - 1) === best
    const before = isUp ? at - width : at - 1
    if (isUp) i--
    else j--
    isStay = stays[before]! - 1 === best
  }
}

/**
 * The highest cost that `tryAlignSimilarTexts` tries before it gives up. Texts that differ more are compared with the
 * complete table.
 */
const MAX_COST = 400
/** Cells for each cost: one for each diagonal, and some unreachable ones on both sides. */
const CELLS_PER_COST = 2 * MAX_COST + 7
/**
 * The furthest table row that can be reached on each diagonal at each cost. `breaking` only contains rows that are
 * reached by inserting or deleting a character, `reaching` contains rows that are reached in any way. Both start with
 * the cost -1. The arrays are kept because the next call reuses them.
 */
let breaking: Int32Array | undefined
let reaching: Int32Array | undefined

/**
 * Finds the same alignment as `alignCharacters`, but much faster for similar texts. The time depends on the number of
 * changes instead of the length of the texts. Returns false if the texts differ too much.
 * Each inserted or deleted character costs 1, and each group of them 1 more. Along a diagonal of the table, costs never
 * decrease. It is therefore enough to store the furthest row that each cost reaches.
 */
function tryAlignSimilarTexts(
  oldText: string,
  newText: string,
  oldStart: number,
  oldEnd: number,
  newStart: number,
  newEnd: number,
  newIndices: Int32Array,
): boolean {
  const [rows, columns] = [oldEnd - oldStart, newEnd - newStart]
  const most = Math.min(MAX_COST, Math.floor(Math.sqrt(rows * columns) / 2))
  // The number of a diagonal is its column minus its row. Here, the diagonal at the end of both texts already costs too
  // much.
  if (Math.abs(columns - rows) >= most) return false
  const breaks = (breaking ??= new Int32Array((MAX_COST + 2) * CELLS_PER_COST))
  const any = (reaching ??= new Int32Array((MAX_COST + 2) * CELLS_PER_COST))
  const indexOf = (cost: number, diagonal: number) => (cost + 1) * CELLS_PER_COST + MAX_COST + 3 + diagonal
  const isSame = (i: number, j: number) =>
    i > 0 && j > 0 && oldText.charCodeAt(oldStart + i - 1) === newText.charCodeAt(newStart + j - 1)
  breaks.fill(NONE, indexOf(-1, -2), indexOf(-1, 3))
  any.fill(NONE, indexOf(-1, -2), indexOf(-1, 3))

  let cost = 0
  for (; ; cost++) {
    if (cost > most) return false
    const [lowest, highest] = [Math.max(-cost, -rows), Math.min(cost, columns)]
    // mark the cells on both sides as unreachable, because the next two costs read them
    for (let by = 1; by <= 3; by++)
      for (const at of [indexOf(cost, lowest - by), indexOf(cost, highest + by)]) breaks[at] = any[at] = NONE
    for (let diagonal = lowest; diagonal <= highest; diagonal++) {
      const at = indexOf(cost, diagonal)
      const [before, twoBefore] = [at - CELLS_PER_COST, at - 2 * CELLS_PER_COST]
      const last = Math.min(rows, columns - diagonal)
      let row = NONE
      if (cost) {
        const up = Math.max(breaks[before + 1]!, any[twoBefore + 1]!) + 1
        const left = Math.max(breaks[before - 1]!, any[twoBefore - 1]!)
        row = Math.min(last, Math.max(up, left))
      }
      breaks[at] = row
      const known = cost && diagonal > -cost && diagonal < cost ? any[before]! : NONE
      if (known >= row && known >= 0) row = known
      else {
        if (!cost) row = 0
        while (row >= 0 && row < last && isSame(row + 1, row + diagonal + 1)) row++
      }
      any[at] = row
    }
    const end = columns - rows
    if (Math.abs(end) <= cost && any[indexOf(cost, end)]! >= rows) break
  }

  let [i, j] = [rows, columns]
  /** Whether this cost reaches a cell by keeping a character. */
  const stays = (i: number, j: number, cost: number) =>
    cost >= 0 && (i || j ? isSame(i, j) && reaches(any, i - 1, j - 1, cost) : true)
  const reaches = (by: Int32Array, i: number, j: number, cost: number) =>
    Math.abs(j - i) <= cost && by[indexOf(cost, j - i)]! >= i
  let isStay = isSame(i, j)
  while (i > 0 || j > 0) {
    if (isStay) {
      newIndices[oldStart + --i] = newStart + --j
      isStay = isSame(i, j)
      continue
    }
    const isUp = i > 0 && (j === 0 || reaches(breaks, i - 1, j, cost - 1) || stays(i - 1, j, cost - 2))
    if (isUp) i--
    else j--
    isStay = stays(i, j, cost - 2)
    cost -= isStay ? 2 : 1
  }
  return true
}
