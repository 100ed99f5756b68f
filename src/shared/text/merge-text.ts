import { matches, placeIn } from './letters-stayed.ts'
import { type Folded, foldPrices } from './prices.ts'
import { countParagraphs, difference, fitLines, type StyledText } from './text-data.ts'

/**
 * Two people's changes of one text, three ways: what one did to `base`, as `next` has it, is done to `now`, which has
 * what the other did. The letters of both stand. A price or a number counts as one letter: of two in one place the last
 * stands whole. Everybody who merges the same gets the same.
 */
export const mergeText = <T extends StyledText>(base: T, now: T, next: T): T => merge(base, now, next).text

/** The same for a change that somebody repeats, as others may have done already: letters that are in their place stay once. */
export function mergeRepeated<T extends StyledText>(base: T, now: T, next: T): T {
  const without = mergeText(next, now, base)
  const isThere =
    without.characters !== now.characters && mergeText(base, without, next).characters === now.characters
  return isThere ? now : mergeText(base, now, next)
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

// ---------------------------------------------------------------- letter by letter

/** A letter or a price of the merged text: one that both have, by its place in `base`, or one that somebody put in. */
interface Unit {
  by: 'both' | 'now' | 'next'
  at: number
}

interface Merged<T> {
  text: T
  /** Both wrote a price or a number in one place: that of `now` went. */
  isPriceReplaced: boolean
}

export function merge<T extends StyledText>(base: T, now: T, next: T, fold = foldPrices): Merged<T> {
  if (isSame(base, now) || isSame(now, next)) return { text: next, isPriceReplaced: false }
  if (isSame(base, next)) return { text: now, isPriceReplaced: false }
  const folded = fold([base, now, next].map(({ characters = '' }) => characters))
  const [from, here, there] = folded as [Folded, Folded, Folded]
  const [toHere, toThere] = [stayedIn(from, here), stayedIn(from, there)]
  const typed = difference(from.text, there.text)
  const isTyped = typed.from === typed.to
  const units: Unit[] = []
  let isReplaced = false
  const put = (by: Unit['by'], from: number, to: number) => {
    for (let at = from; at < to; at++) units.push({ by, at })
  }
  let [hereAt, thereAt] = [0, 0]
  for (let i = 0; i <= from.text.length; i++) {
    const isEnd = i === from.text.length
    const [a, b] = isEnd ? [here.text.length, there.text.length] : [toHere[i]!, toThere[i]!]
    // what was put in before this letter; the last who wrote stands first, right behind their own letter before
    if (b >= 0) {
      if (!isTyped) put('next', thereAt, b)
      thereAt = b + 1
    }
    if (a >= 0) {
      put('now', hereAt, a)
      hereAt = a + 1
    }
    if (isEnd) break
    const isNewHere = a >= 0 && here.text[a] !== from.text[i]
    const isNewThere = b >= 0 && there.text[b] !== from.text[i]
    if (a >= 0 && b >= 0) units.push({ by: 'both', at: i })
    // a price that one wrote anew was taken away by nobody
    else if (isNewHere) put('now', a, a + 1)
    else if (isNewThere) put('next', b, b + 1)
    if (isNewHere && isNewThere && here.text[a] !== there.text[b]) isReplaced = true
  }
  if (isTyped) {
    // nothing went, so what was typed finds its place among all that is here
    const twin = typed.end - typed.from === 1 ? there.text[typed.from] : ''
    const behind = units.splice(placeIn(from.text, here.text, typed.from, toHere, twin))
    put('next', typed.from, typed.end)
    // a novel has more letters than a call can take
    for (const unit of behind) units.push(unit)
  }
  const left = withoutReplaced(units, here, there)
  return {
    text: written([base, now, next], [from, here, there], [toHere, toThere], left),
    isPriceReplaced: isReplaced || left.length < units.length,
  }
}

/** Where each letter of a text is in what was made of it. In the place of a price another one may stand. */
function stayedIn(old: Folded, now: Folded): Int32Array {
  const stayed = matches(old.text, now.text)
  let [free, end] = [0, 0]
  for (let i = 0; i < stayed.length; i++) {
    if (stayed[i]! >= 0) {
      free = stayed[i]! + 1
      continue
    }
    if (!old.isPrice(i)) continue
    if (end <= free) end = stayed.find((place, at) => at > i && place >= 0) ?? now.text.length
    while (free < end && !now.isPrice(free)) free++
    if (free < end) stayed[i] = free++
  }
  return stayed
}

/** Without the prices that one put in where the other did, too. */
function withoutReplaced(units: readonly Unit[], here: Folded, there: Folded): readonly Unit[] {
  const isTheirs = (at: number) => units[at]?.by === 'next'
  const isPrice = (at: number) => isTheirs(at) && there.isPrice(units[at]!.at)
  return units.filter(({ by, at: place }, at) => {
    if (by !== 'now' || !here.isPrice(place)) return true
    let first = at
    while (isTheirs(first - 1)) first--
    return !isPrice(at - 1) && !isPrice(at + 1) && !isPrice(first)
  })
}

interface Letter {
  /** Its run's fields; null for the layer's own. */
  style: object | null
  /** Of the paragraph that a line feed begins. */
  line: object | null
}

const PLAIN = { lineType: 'PLAIN', indentationLevel: 0 }

/** How a text's letters look, those of a price one by one, and what its first paragraph begins with. */
function lettersOf(
  { characters: text = '', characterStyleIDs: ids, styleOverrideTable, lines }: StyledText,
  { starts }: Folded,
) {
  const styles = new Map((styleOverrideTable ?? []).map((entry) => [entry.styleID, entry]))
  const settings = fitLines<object>(lines?.length ? lines : [PLAIN], countParagraphs(text))
  const paragraphs = new Map<number, object>()
  let count = 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1))
    paragraphs.set(at, settings[++count]!)
  const first: Letter = { style: null, line: settings[0]! }
  const letter = (unit: number, of = 0): Letter => {
    const at = Math.min(starts[unit]! + of, starts[unit + 1]! - 1)
    return { style: styles.get(ids?.[at] || undefined) ?? null, line: paragraphs.get(at) ?? null }
  }
  return { first, letter }
}

/** What both have: each setting as whoever changed it has it. */
const changed = (base: Letter, now: Letter, next: Letter): Letter => ({
  style: isSameStyle(base.style, next.style) ? now.style : next.style,
  line: isSame(base.line, next.line) ? now.line : next.line,
})

function written<T extends StyledText>(
  texts: readonly [base: T, now: T, next: T],
  folded: readonly [Folded, Folded, Folded],
  [toHere, toThere]: readonly [Int32Array, Int32Array],
  units: readonly Unit[],
): T {
  const [, now, next] = texts
  const [from, here, there] = folded
  const isStyled =
    now.characterStyleIDs || next.characterStyleIDs || now.styleOverrideTable || next.styleOverrideTable
  const isLined = now.lines?.length || next.lines?.length
  const merged: T = { ...now, ...next }
  const [was, is, own] = texts.map((text, i) => lettersOf(text, folded[i]!))
  const letters: Letter[] = []
  let characters = ''
  for (const { by, at } of units) {
    const [a, b] = by === 'both' ? [toHere[at]!, toThere[at]!] : [at, at]
    const isOwn = by === 'next' || (by === 'both' && there.text[b] !== from.text[at])
    const [{ characters: text = '' }, { starts }, unit] = isOwn ? [next, there, b] : [now, here, a]
    characters += text.slice(starts[unit], starts[unit + 1])
    if (!isStyled && !isLined) continue
    for (let of = 0; of < starts[unit + 1]! - starts[unit]!; of++)
      letters.push(
        by === 'both'
          ? changed(was!.letter(at, of), is!.letter(a, of), own!.letter(b, of))
          : (isOwn ? own! : is!).letter(unit, of),
      )
  }
  merged.characters = characters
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
  if (isLined)
    merged.lines = [changed(was!.first, is!.first, own!.first), ...letters].flatMap(
      ({ line }) => line ?? [],
    ) as T['lines']
  return merged
}

function isSameStyle(a: object | null, b: object | null): boolean {
  if (a === b || !a || !b) return a === b
  return isSame({ ...a, styleID: 0 }, { ...b, styleID: 0 })
}

/** An empty list, such as that of runs, says as much as none. */
const isNothing = (value: unknown) => value === undefined || (Array.isArray(value) && value.length === 0)

export function isSame(a: unknown, b: unknown): boolean {
  if (a === b || (isNothing(a) && isNothing(b))) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>]
  for (const key in left) if (!isSame(left[key], right[key])) return false
  for (const key in right) if (left[key] === undefined && !isNothing(right[key])) return false
  return true
}
