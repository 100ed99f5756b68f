import { countParagraphs, difference, fitLines, isHigh, replaceText, type StyledText } from './text-data.ts'

/**
 * Two people's changes of one text, three ways: what one did to `base`, as `next` has it, is done to `now`, which has
 * what the other did. No letter goes that nobody took away, but for numbers: of two in one place the last stands whole.
 * Everybody who merges the same gets the same.
 */
export function mergeText<T extends StyledText>(base: T, now: T, next: T, isPart = isOfPrice): T {
  if (isSame(base, now) || isSame(now, next)) return next
  if (isSame(base, next)) return now
  const met = numbersMet(base, now, next, isPart)
  if (!met) return mergeLetters(base, now, next)
  const { was, own, is, from, to } = met
  const behind = signsBehind(was, own)
  // no sentence ends behind a price that stands alone: its point is typed on the way to the cents
  const signs = is === now.characters ? is : /\D*$/.exec(is)![0]
  if (behind) return signs.includes(behind) ? now : replaceText(now, to, to, behind)
  // what one only took away comes back with the other's number
  return /\d/.test(own) ? mergeLetters(base, replaceText(now, from, to, was), next) : now
}

/** The same as earlier builds do it, to which the money's name is no part of a price. */
export const mergeNumbers = <T extends StyledText>(base: T, now: T, next: T): T =>
  mergeText(base, now, next, isOfNumber)

/** The same for whoever goes on typing `next`: of two numbers in one place theirs stands, be it only a sign of money yet. */
export function mergeTyped<T extends StyledText>(base: T, now: T, next: T): T {
  const met = numbersMet(base, now, next)
  return met?.own && !signsBehind(met.was, met.own)
    ? mergeLetters(base, replaceText(now, met.from, met.to, met.was), next)
    : mergeText(base, now, next)
}

/** The same letter by letter, numbers too. Other builds do it, too: with another outcome here, copies of one file would differ. */
export function mergeLetters<T extends StyledText>(base: T, now: T, next: T): T {
  if (isSame(base, now) || isSame(now, next)) return next
  if (isSame(base, next)) return now
  const [from, here, there] = [lettersOf(base), lettersOf(now), lettersOf(next)]
  const [toHere, toThere] = [matches(from.text, here.text), matches(from.text, there.text)]
  const typed = difference(from.text, there.text)
  const isTyped = typed.from === typed.to
  const out: Letter[] = []
  const put = (side: Letters, from: number, to: number) => {
    for (let at = from; at < to; at++) out.push(side.at(at))
  }
  let [hereAt, thereAt] = [0, 0]
  for (let i = 0; i <= from.text.length; i++) {
    const isEnd = i === from.text.length
    const [a, b] = isEnd ? [here.text.length, there.text.length] : [toHere[i]!, toThere[i]!]
    // what was put in before this letter; the last who wrote stands first, right behind their own letter before
    if (b >= 0) {
      if (!isTyped) put(there, thereAt, b)
      thereAt = b + 1
    }
    if (a >= 0) {
      put(here, hereAt, a)
      hereAt = a + 1
    }
    if (!isEnd && a >= 0 && b >= 0) out.push(changed(from.at(i), here.at(a), there.at(b)))
  }
  if (isTyped) {
    // nothing went, so what was typed finds its place among all that is here
    const letters = Array.from({ length: typed.end - typed.from }, (_, i) => there.at(typed.from + i))
    const twin = letters.length === 1 ? letters[0]!.unit : ''
    const behind = out.splice(placeIn(from.text, here.text, typed.from, toHere, twin))
    for (const each of [...letters, ...behind]) out.push(each)
  }
  const first = changed(from.first, here.first, there.first)
  return written(now, next, first, out)
}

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

/**
 * The same where the two changed different places, so that both get what they meant; null where one of them would find
 * words among their own, such as a headline that both wrote anew.
 */
export function mergeApart<T extends StyledText>(base: T, now: T, next: T): T | null {
  const from = base.characters ?? ''
  const [a, b] = [now, next].map(({ characters = '' }) => difference(from, characters))
  const isApart =
    now.characters === base.characters ||
    next.characters === base.characters ||
    a!.to < b!.from ||
    b!.to < a!.from
  if (!isApart) return null
  const merged = mergeText(base, now, next)
  // two looks of one letter: whoever comes last would win
  return isSame(merged, mergeText(base, next, now)) ? merged : null
}

/**
 * Whether one wrote in the very words that the other changed, or words would come back right where new ones stand: merged
 * letter by letter they would make no sense.
 */
export function isTakenApart(base: StyledText, now: StyledText, next: StyledText): boolean {
  if (numbersMet(base, now, next)) return true
  const from = base.characters ?? ''
  const isMet = (a: Change, b: Change) => {
    if (a.from < b.to && b.from < a.to) return true
    // whole paragraphs make sense wherever they stand
    const isWords = b.from === b.to && a.text !== '' && !b.text.includes('\n')
    return isWords && a.from <= b.to && b.from <= a.to
  }
  const [here, there] = [now, next].map(({ characters = '' }) => characters)
  const whole = [here!, there!].map((text) => changeIn(from, text, 0))
  if (!isMet(whole[0]!, whole[1]!)) return false
  // each may have written in several places
  const theirs = changesOf(from, there!)
  return changesOf(from, here!).some((a) => theirs.some((b) => isMet(a, b)))
}

/**
 * Whether both wrote another number in the place of one: their digits together make a number that nobody wrote. Who only puts
 * something behind it, such as the end of a sentence or the money's name, makes no other of it.
 */
export function isSameNumber(base: StyledText, now: StyledText, next: StyledText): boolean {
  const met = numbersMet(base, now, next)
  if (!met || signsBehind(met.own, met.is)) return false
  // a point may be on the way to the cents
  return !/^[\s\p{Sc}%A-Z]+$/u.test(signsBehind(met.was, met.own))
}

/** What `was` a number became `next`'s `own`, while it `is` another one in `now`, in [from, to). */
interface NumbersMet {
  was: string
  own: string
  is: string
  from: number
  to: number
}

function numbersMet(
  base: StyledText,
  now: StyledText,
  next: StyledText,
  isPart = isOfPrice,
): NumbersMet | null {
  const [old = '', here = '', there = ''] = [base, now, next].map(({ characters }) => characters)
  const change = numberIn(old, there, isPart)
  if (!change) return null
  const stayed = matches(old, here)
  const from = change.from > 0 ? stayed[change.from - 1]! + 1 : 0
  const to = change.to < old.length ? stayed[change.to]! : here.length
  if ((change.from > 0 && from === 0) || to < from) return null
  const [was, is, own] = [old.slice(change.from, change.to), here.slice(from, to), change.text]
  const isMet =
    is !== was && is !== own && isNumber(is, isPart) && !signsBehind(was, is) && /\d/.test(is + own)
  return isMet && !areApart(was, is, own) ? { was, own, is, from, to } : null
}

/** Capitals behind a number may be a room's or a size's: who changes only those leaves the number to whoever changes that. */
function areApart(...texts: [was: string, is: string, own: string]): boolean {
  const [was, is, own] = texts.map((text) => {
    const name = /[A-Z]*$/.exec(text)![0]
    return { name, number: text.slice(0, text.length - name.length) }
  }) as [Price, Price, Price]
  if (!was.name || !is.name || !own.name) return false
  return is.name === was.name ? own.number === was.number : own.name === was.name && is.number === was.number
}

interface Price {
  number: string
  name: string
}

/** What was only put behind a number, such as the end of a sentence. */
const signsBehind = (was: string, is: string): string =>
  is.startsWith(was) && !/\d/.test(is.slice(was.length)) ? is.slice(was.length) : ''

/** The number that was changed in a text, as a whole; null where that was something else. */
function numberIn(old: string, now: string, isPart: IsPart): Change | null {
  let { from, to, end } = difference(old, now)
  while (isPart(old, from - 1)) from--
  for (; isPart(old, to); to++) end++
  const text = now.slice(from, end)
  return isNumber(text, isPart) ? { from, to, text } : null
}

function isNumber(text: string, isPart: IsPart): boolean {
  for (let at = 0; at < text.length; at++) if (!isPart(text, at)) return false
  return true
}

/** Whether a letter belongs to a number. All builds must say the same: see `mergeText`. */
type IsPart = (text: string, at: number) => boolean

/** Signs of money and of hundredths belong to it, with the gap before or behind them, and so do gaps between thousands. */
function isOfNumber(text: string, at: number): boolean {
  const [before = '', sign = '', after = ''] = [text[at - 1], text[at], text[at + 1]]
  if (/[\d\p{Sc}%.,:'’]/u.test(sign)) return true
  if (!/[^\S\n]/.test(sign)) return false
  // whoever types one may not have come to the sign yet
  if (/\d/.test(before) && /^$|[\p{Sc}%]/u.test(after)) return true
  return /\p{Sc}/u.test(before) || (/\d/.test(before) && /^\d{3}(?!\d)/.test(text.slice(at + 1, at + 5)))
}

/** Behind it the money's name does as well, such as EUR, and a point that is typed on the way to the cents. */
function isOfPrice(text: string, at: number): boolean {
  if (isOfNumber(text, at)) return true
  if (at < 0) return false
  const [before, rest] = [text.slice(Math.max(0, at - 5), at), text.slice(at, at + 5)]
  if (/^[A-Z]/.test(rest)) return /\d[.,]?[^\S\n]?[A-Z]{0,2}$/.test(before) && /^[A-Z]{1,3}(?!\w)/.test(rest)
  return /[\d.,]$/.test(before) && /^[^\S\n]([\p{Sc}%]|[A-Z]{1,3}(?!\w))/u.test(rest)
}

/** What stood in [from, to) of a text became another one. */
interface Change {
  from: number
  to: number
  text: string
}

function changeIn(old: string, now: string, at: number): Change {
  const { from, to, end } = difference(old, now)
  return { from: at + from, to: at + to, text: now.slice(from, end) }
}

/** The places in which a text was changed, found by its words: letters alone stay by chance, too. */
function changesOf(old: string, now: string): Change[] {
  const numbers = new Map<string, string>()
  const wordsOf = (text: string) => text.match(/\s|\S+/g) ?? []
  const [left, right] = [old, now].map(wordsOf)
  const [before, after] = [left!, right!].map((words) =>
    words
      .map((word) => {
        if (!numbers.has(word)) numbers.set(word, String.fromCharCode(numbers.size + 1))
        return numbers.get(word)
      })
      .join(''),
  )
  const changes: Change[] = []
  const stayed = matches(before!, after!)
  let [at, i, j] = [0, 0, 0]
  for (let next = 0; next <= left!.length; next++) {
    const to = next < left!.length ? stayed[next]! : right!.length
    if (to < 0) continue
    const [gone, come] = [left!.slice(i, next).join(''), right!.slice(j, to).join('')]
    if (gone !== come) changes.push(changeIn(gone, come, at))
    at += gone.length + (left![next]?.length ?? 0)
    ;[i, j] = [next + 1, to + 1]
  }
  return changes
}

interface Letter {
  unit: string
  /** Its run's fields; null for the layer's own. */
  style: object | null
  /** Of the paragraph that a line feed begins. */
  line: object | null
}

interface Letters {
  text: string
  /** What the first paragraph begins with. */
  first: Letter
  at(index: number): Letter
}

const PLAIN = { lineType: 'PLAIN', indentationLevel: 0 }

function lettersOf({ characters: text = '', characterStyleIDs: ids, styleOverrideTable, lines }: StyledText) {
  const styles = new Map((styleOverrideTable ?? []).map((entry) => [entry.styleID, entry]))
  const settings = fitLines<object>(lines?.length ? lines : [PLAIN], countParagraphs(text))
  const paragraphs = new Map<number, object>()
  let count = 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1))
    paragraphs.set(at, settings[++count]!)
  const letters: Letters = {
    text,
    first: { unit: '', style: null, line: settings[0]! },
    at: (index) => ({
      unit: text[index]!,
      style: styles.get(ids?.[index] || undefined) ?? null,
      line: paragraphs.get(index) ?? null,
    }),
  }
  return letters
}

/** A letter that both have: each setting as whoever changed it has it. */
function changed(base: Letter, now: Letter, next: Letter): Letter {
  return {
    unit: now.unit,
    style: isSameStyle(base.style, next.style) ? now.style : next.style,
    line: isSame(base.line, next.line) ? now.line : next.line,
  }
}

function written<T extends StyledText>(now: T, next: T, first: Letter, letters: readonly Letter[]): T {
  const merged: T = { ...now, ...next, characters: letters.map(({ unit }) => unit).join('') }
  const table: { styleID?: number }[] = []
  const known = new Map<object, number>()
  const idOf = (style: object | null): number => {
    if (!style) return 0
    let id = known.get(style)
    if (id !== undefined) return id
    const same = table.find((entry) => isSameStyle(entry, style))
    if (same) id = same.styleID!
    else {
      const own = (style as { styleID?: number }).styleID!
      id = table.some(({ styleID }) => styleID === own)
        ? 1 + Math.max(...table.map(({ styleID }) => styleID!))
        : own
      table.push({ ...style, styleID: id })
    }
    known.set(style, id)
    return id
  }
  const ids = letters.map(({ style }) => idOf(style))
  if (now.characterStyleIDs || next.characterStyleIDs) merged.characterStyleIDs = table.length ? ids : []
  if (now.styleOverrideTable || next.styleOverrideTable) merged.styleOverrideTable = table
  if (now.lines?.length || next.lines?.length)
    merged.lines = [first, ...letters].flatMap(({ line }) => line ?? []) as T['lines']
  return merged
}

function isSameStyle(a: object | null, b: object | null): boolean {
  if (a === b || !a || !b) return a === b
  return isSame({ ...a, styleID: 0 }, { ...b, styleID: 0 })
}

/** An empty list, such as that of runs, says as much as none. */
const isNothing = (value: unknown) => value === undefined || (Array.isArray(value) && value.length === 0)

function isSame(a: unknown, b: unknown): boolean {
  if (a === b || (isNothing(a) && isNothing(b))) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>]
  for (const key in left) if (!isSame(left[key], right[key])) return false
  for (const key in right) if (left[key] === undefined && !isNothing(right[key])) return false
  return true
}

// ---------------------------------------------------------------- which letters stayed

/** Cells of the table in which letters are compared with each other. */
const MOST_CELLS = 1_000_000
/** Long texts are first tied together where so many letters stand once in each. */
const GRAM = 12

/** For each letter of a text, where it stands in another one that was made of it; -1 for those that went. */
function matches(old: string, now: string): Int32Array {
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

/** The same for a change that somebody repeats, as others may have done already: letters that are in their place stay once. */
export function mergeRepeated<T extends StyledText>(base: T, now: T, next: T): T {
  const without = mergeLetters(next, now, base)
  const isThere =
    without.characters !== now.characters && mergeLetters(base, without, next).characters === now.characters
  return isThere ? now : mergeLetters(base, now, next)
}
