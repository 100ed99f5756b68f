import { difference, isHigh } from './text-data.ts'

/** Letters in front of a place by which it is known again, and how far off it is looked for. */
const KNOWN_BY = 3
const CONTEXT = 16
const AROUND = 64

/** Where places of a text are in what others made of it. */
export function placesIn(old: string, now: string): (at: number) => number {
  const { from, to, end } = difference(old, now)
  return (at) => (at <= from ? at : at >= to ? at + end - to : placeIn(old, now, at))
}

/**
 * Where a place of the old text lies in the one that was made of it: behind the letter that it stood behind. Where others
 * wrote all anew meanwhile, a typist's own last letters tell. `typed` there, a letter may as well stand before its twins.
 */
export function placeIn(
  old: string,
  now: string,
  at: number,
  stayed = matches(old, now),
  typed = '',
): number {
  let before = at - 1
  while (before >= 0 && stayed[before]! < 0) before--
  const place = before < 0 ? 0 : stayed[before]! + 1
  const alike = (from: number, to: number) => {
    let count = 0
    while (count < CONTEXT && count < from && count < to && old[from - 1 - count] === now[to - 1 - count])
      count++
    return count
  }
  const known = alike(at, place)
  if (known >= Math.min(at, KNOWN_BY)) return place
  // behind a letter of their own it takes more to call that one another's
  let [best, most] = [place, known && known + KNOWN_BY - 1]
  const kept = new Set(stayed)
  for (let from = at; from >= 0; from--) {
    for (let by = 0; by <= AROUND; by++)
      for (const to of by ? [place + by, place - by] : [place])
        if (to >= 0 && to <= now.length && alike(from, to) > most) {
          const count = alike(from, to)
          // a few letters that are others of the old text say nothing
          if (count >= KNOWN_BY || !kept.has(to - 1)) [best, most] = [to, count]
        }
    if (!typed || old[from - 1] !== typed) break
  }
  return best
}

/** Cells of the table in which letters are compared with each other. */
const MOST_CELLS = 1_000_000
/** Long texts are first tied together where so many letters stand once in each. */
const GRAM = 12

/** For each letter of a text, where it stands in another one that was made of it; -1 for those that went. */
export function matches(old: string, now: string): Int32Array {
  const found = new Int32Array(old.length).fill(-1)
  const { from, to, end } = difference(old, now)
  for (let i = 0; i < from; i++) found[i] = i
  for (let i = to; i < old.length; i++) found[i] = i - to + end
  align(old, now, from, to, from, end, found)
  // two halves of one sign stay together
  for (let i = 0; i + 1 < old.length; i++)
    if (isHigh(old.charCodeAt(i)) && (found[i]! < 0 || found[i + 1] !== found[i]! + 1))
      found[i] = found[i + 1] = -1
  return found
}

function align(
  old: string,
  now: string,
  from: number,
  to: number,
  start: number,
  end: number,
  found: Int32Array,
) {
  if (from === to || start === end) return
  if ((to - from) * (end - start) <= MOST_CELLS) return alignLetters(old, now, from, to, start, end, found)
  const places = new Map<string, number>()
  for (let at = start; at + GRAM <= end; at++) {
    const gram = now.slice(at, at + GRAM)
    places.set(gram, places.has(gram) ? -1 : at)
  }
  let [i, j] = [from, start]
  for (let at = from; at + GRAM <= to; at++) {
    const place = places.get(old.slice(at, at + GRAM)) ?? -1
    if (place < j) continue
    if ((at - i) * (place - j) <= MOST_CELLS) alignLetters(old, now, i, at, j, place, found)
    for (j = place; at < to && j < end && old[at] === now[j]; at++, j++) found[at] = j
    i = at--
  }
  if ((to - i) * (end - j) <= MOST_CELLS) alignLetters(old, now, i, to, j, end, found)
}

const MATCH = 2
const NONE = -1e9

/** As many letters as possible stay, and in as few pieces: a word that somebody put in isn't taken apart. */
function alignLetters(
  old: string,
  now: string,
  from: number,
  to: number,
  start: number,
  end: number,
  found: Int32Array,
) {
  const [rows, columns] = [to - from, end - start]
  if (!rows || !columns) return
  const width = columns + 1
  // the best that ends with a letter that stayed, and with one that went or came
  const stays = new Int32Array((rows + 1) * width).fill(NONE)
  const breaks = new Int32Array((rows + 1) * width).fill(NONE)
  stays[0] = 0
  for (let i = 0; i <= rows; i++)
    for (let j = 0; j <= columns; j++) {
      const at = i * width + j
      if (i && j && old[from + i - 1] === now[start + j - 1])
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
      found[from + --i] = start + --j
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
