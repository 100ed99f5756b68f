import { alignTexts, mapPosition } from './alignment.ts'
import { countParagraphs, findDifference, fitParagraphSettings, type StyledText } from './edit-text.ts'
import { type FoldedText, foldPricesToCharacters } from './prices.ts'

/**
 * Merges two people's changes of one text. `base` is the text before both changes, `current` contains one person's
 * changes and `incoming` the other's. The characters of both are kept. A price or a number counts as one character: if
 * both changed it, the one in `incoming` replaces the other. The result is the same on every client.
 */
export const mergeText = <T extends StyledText>(base: T, current: T, incoming: T): T =>
  mergeTextAndCheckPrices(base, current, incoming).text

/** Merges a change that was sent again. If it has already been applied, its characters aren't inserted twice. */
export function mergeResentText<T extends StyledText>(base: T, current: T, incoming: T): T {
  const without = mergeText(incoming, current, base)
  const isThere =
    without.characters !== current.characters &&
    mergeText(base, without, incoming).characters === current.characters
  return isThere ? current : mergeText(base, current, incoming)
}

/**
 * Merges two changes only if they concern different parts of the text. Returns null otherwise, for example if both
 * people have rewritten a headline. The merged headline would be a mixture of their words.
 */
export function mergeSeparateChanges<T extends StyledText>(base: T, current: T, incoming: T): T | null {
  const from = base.characters ?? ''
  const [a, b] = [current, incoming].map(({ characters = '' }) => findDifference(from, characters))
  const isApart =
    current.characters === base.characters ||
    incoming.characters === base.characters ||
    a!.to < b!.from ||
    b!.to < a!.from
  if (!isApart) return null
  const merged = mergeText(base, current, incoming)
  // if both people changed the style of the same character, the result would depend on the order of their changes
  return isEqualIgnoringEmpty(merged, mergeText(base, incoming, current)) ? merged : null
}

// ---------------------------------------------------------------- merging character by character

/**
 * Consecutive characters of the merged text that come from the same source:
 * - "both": characters that both texts have
 * - "priced": a price that both texts have, but that is different in the incoming one
 * - "now": characters that only the current text has
 * - "next": characters that only the incoming text has
 * For "both" and "priced", `at` is an index in the base text, otherwise in the source. A price counts as one character.
 */
interface MergedRun {
  by: 'both' | 'priced' | 'now' | 'next'
  at: number
  count: number
}

interface Merged<T> {
  text: T
  /** Whether both people wrote a price or a number in the same place, so that the incoming one replaced the other. */
  isPriceReplaced: boolean
}

/**
 * Merges two users' changes of a text, see `mergeText`. `foldTexts` decides which parts of the text are treated as one
 * character, by default prices.
 */
export function mergeTextAndCheckPrices<T extends StyledText>(
  base: T,
  currentText: T,
  incoming: T,
  foldTexts = foldPricesToCharacters,
): Merged<T> {
  if (isEqualIgnoringEmpty(base, currentText) || isEqualIgnoringEmpty(currentText, incoming))
    return { text: incoming, isPriceReplaced: false }
  if (isEqualIgnoringEmpty(base, incoming)) return { text: currentText, isPriceReplaced: false }
  const folded = foldTexts([base, currentText, incoming].map(({ characters = '' }) => characters))
  const [from, here, there] = folded as [FoldedText, FoldedText, FoldedText]
  const [toHere, toThere] = [alignFolded(from, here), alignFolded(from, there)]
  const typed = findDifference(from.text, there.text)
  const isTyped = typed.from === typed.to
  const runs: MergedRun[] = []
  let isReplaced = false
  const put = (by: MergedRun['by'], from: number, to: number) => appendRun(runs, by, from, to)
  let [hereAt, thereAt] = [0, 0]
  for (let i = 0; i <= from.text.length; i++) {
    // most characters are in both texts, so add them to the result together
    const [first, byHere, byThere] = [i, hereAt - i, thereAt - i]
    while (toHere[i] === i + byHere && toThere[i] === i + byThere) {
      // a price may have been replaced by another one
      const letter = from.hasPrices && from.text[i]
      if (letter && (letter !== here.text[i + byHere] || letter !== there.text[i + byThere])) break
      i++
    }
    put('both', first, i)
    ;[hereAt, thereAt] = [i + byHere, i + byThere]
    const isEnd = i === from.text.length
    const [a, b] = isEnd ? [here.text.length, there.text.length] : [toHere[i]!, toThere[i]!]
    // Add the characters that were inserted before this one. Those of the incoming text come first, so that they
    // directly follow the same character as before.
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
    if (a >= 0 && b >= 0) put(isNewThere ? 'priced' : 'both', i, i + 1)
    // a price that one person changed is kept, although the other deleted it
    else if (isNewHere) put('now', a, a + 1)
    else if (isNewThere) put('next', b, b + 1)
    if (isNewHere && isNewThere && here.text[a] !== there.text[b]) isReplaced = true
  }
  if (isTyped) {
    // The incoming text only has new characters, all in one place. Search the whole current text for that place.
    const twin = typed.end - typed.from === 1 ? there.text[typed.from] : ''
    const place = mapPosition(from.text, here.text, typed.from, toHere, twin)
    insertRun(runs, place, { by: 'next', at: typed.from, count: typed.end - typed.from })
  }
  const left = withoutReplacedPrices(runs, here, there)
  return {
    text: buildMergedText(
      [base, currentText, incoming],
      [from, here, there],
      [toHere, toThere],
      left ?? runs,
    ),
    isPriceReplaced: isReplaced || left !== null,
  }
}

function appendRun(runs: MergedRun[], source: MergedRun['by'], from: number, to: number) {
  const last = runs[runs.length - 1]
  if (from === to) return
  if (last?.by === source && last.at + last.count === from) last.count += to - from
  else runs.push({ by: source, at: from, count: to - from })
}

/** Inserts a run after the first `index` characters. */
function insertRun(runs: MergedRun[], index: number, inserted: MergedRun) {
  let [i, before] = [0, 0]
  while (i < runs.length && before + runs[i]!.count <= index) before += runs[i++]!.count
  const split = runs[i]
  const count = index - before
  if (!split || count === 0) return void runs.splice(i, 0, inserted)
  const rest = { ...split, at: split.at + count, count: split.count - count }
  runs.splice(i, 1, { ...split, count }, inserted, rest)
}

/**
 * Returns for each character of a text its index in a later version of the text. A price that was replaced gets the
 * index of the new price.
 */
function alignFolded(old: FoldedText, current: FoldedText): Int32Array {
  const stayed = alignTexts(old.text, current.text)
  let [free, end] = [0, 0]
  for (let i = 0; i < stayed.length; i++) {
    if (stayed[i]! >= 0) {
      free = stayed[i]! + 1
      continue
    }
    if (!old.isPrice(i)) continue
    if (end <= free) end = stayed.find((place, at) => at > i && place >= 0) ?? current.text.length
    while (free < end && !current.isPrice(free)) free++
    if (free < end) stayed[i] = free++
  }
  return stayed
}

/**
 * Removes prices that were inserted in the current text if the incoming text has a new price in the same place. Returns
 * null if there are none.
 */
function withoutReplacedPrices(
  runs: readonly MergedRun[],
  current: FoldedText,
  incoming: FoldedText,
): readonly MergedRun[] | null {
  const hasPrice = (by: MergedRun['by'], { isPrice }: FoldedText) =>
    runs.some((run) => {
      if (run.by !== by) return false
      for (let i = 0; i < run.count; i++) if (isPrice(run.at + i)) return true
      return false
    })
  if (!hasPrice('now', current) || !hasPrice('next', incoming)) return null
  const units = runs.flatMap(({ by, at, count }) =>
    Array.from({ length: count }, (_, i) => ({ by, at: at + i })),
  )
  const isTheirs = (at: number) => units[at]?.by === 'next'
  const isPrice = (at: number) => isTheirs(at) && incoming.isPrice(units[at]!.at)
  const left: MergedRun[] = []
  let isLess = false
  for (const [at, { by, at: place }] of units.entries()) {
    let first = at
    if (by === 'now' && current.isPrice(place)) {
      while (isTheirs(first - 1)) first--
      if (isPrice(at - 1) || isPrice(at + 1) || isPrice(first)) {
        isLess = true
        continue
      }
    }
    appendRun(left, by, place, place + 1)
  }
  return isLess ? left : null
}

const NO_STYLE = { lineType: 'PLAIN', indentationLevel: 0 }

/** Returns functions that look up the styles of a text's characters and the settings of its paragraphs. */
function createTextStyleLookup({
  characters: text = '',
  characterStyleIDs: ids,
  styleOverrideTable,
  lines,
}: StyledText) {
  const styles = new Map<number | undefined, object>()
  for (const entry of styleOverrideTable ?? []) styles.set(entry.styleID, entry)
  const settings = fitParagraphSettings<object>(lines?.length ? lines : [NO_STYLE], countParagraphs(text))
  /** The settings of each paragraph except the first, by the index of the line feed before it. */
  const paragraphs = new Map<number, object>()
  let count = 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1))
    paragraphs.set(at, settings[++count]!)
  return {
    first: settings[0]!,
    idAt: (at: number): number => ids?.[at] ?? 0,
    /** Returns the style with this id, or null if the characters have the layer's own style. */
    styleOf: (id: number): object | null => styles.get(id || undefined) ?? null,
    lineAt: (at: number) => paragraphs.get(at),
  }
}

/** Builds the merged text from its runs, with the styles of its characters and the settings of its paragraphs. */
function buildMergedText<T extends StyledText>(
  texts: readonly [base: T, now: T, next: T],
  folded: readonly [FoldedText, FoldedText, FoldedText],
  [toHere, toThere]: readonly [Int32Array, Int32Array],
  runs: readonly MergedRun[],
): T {
  const [, now, next] = texts
  const [from, here, there] = folded
  const merged: T = { ...now, ...next }
  /** Returns where a run's characters are in `now` or `next`. */
  const placeOf = ({ by, at, count }: MergedRun) => {
    const isOwn = by === 'next' || by === 'priced'
    const { starts } = isOwn ? there : here
    const first = by === 'both' ? toHere[at]! : by === 'priced' ? toThere[at]! : at
    return { isOwn, start: starts[first]!, end: starts[first + count]! }
  }
  merged.characters = runs
    .map((run) => {
      const { isOwn, start, end } = placeOf(run)
      return (isOwn ? next : now).characters?.slice(start, end) ?? ''
    })
    .join('')
  const isStyled =
    now.characterStyleIDs || next.characterStyleIDs || now.styleOverrideTable || next.styleOverrideTable
  const isLined = now.lines?.length || next.lines?.length
  if (!isStyled && !isLined) return merged

  const [was, is, own] = texts.map(createTextStyleLookup) as [TextStyles, TextStyles, TextStyles]
  const table = new StyleTable()
  const ids: number[] = []
  // Chooses the settings of a paragraph that both texts contain: the incoming ones if they were changed, otherwise the
  // current ones.
  const changedLine = (a: object | undefined, b: object | undefined, c: object | undefined) =>
    isEqualIgnoringEmpty(a, c) ? b : c
  const lines = [changedLine(was.first, is.first, own.first)]
  const isFeed = (at: number) => merged.characters!.charCodeAt(at) === LINE_FEED
  for (const run of runs) {
    const { isOwn, start, end } = placeOf(run)
    if (run.by === 'now' || run.by === 'next') {
      const { idAt, styleOf, lineAt } = isOwn ? own : is
      for (let at = start; at < end; at++) {
        if (isFeed(ids.length)) lines.push(lineAt(at))
        ids.push(table.getOrAddId(styleOf(idAt(at))))
      }
      continue
    }
    // neighbouring characters mostly have the same style, so the last result is reused
    let [oldId, nowId, nextId, id] = [-1, -1, -1, 0]
    const lookOf = (a: number, b: number, c: number) => {
      if (a === oldId && b === nowId && c === nextId) return id
      ;[oldId, nowId, nextId] = [a, b, c]
      const style = own.styleOf(c)
      id = table.getOrAddId(isSameStyle(was.styleOf(a), style) ? is.styleOf(b) : style)
      return id
    }
    if (!from.hasPrices) {
      const offset = start - run.at
      for (let at = now.characters!.indexOf('\n', start); at >= 0 && at < end; ) {
        const i = at - offset
        lines.push(changedLine(was.lineAt(i), is.lineAt(at), own.lineAt(toThere[i]!)))
        at = now.characters!.indexOf('\n', at + 1)
      }
      const [oldIds, nowIds, nextIds] = texts.map(({ characterStyleIDs = [] }) => characterStyleIDs)
      for (let i = run.at; i < run.at + run.count; i++)
        ids.push(lookOf(oldIds![i] ?? 0, nowIds![i + offset] ?? 0, nextIds![toThere[i]!] ?? 0))
      continue
    }
    for (let i = run.at; i < run.at + run.count; i++) {
      const [a, b] = [toHere[i]!, toThere[i]!]
      const count = isOwn ? there.starts[b + 1]! - there.starts[b]! : here.starts[a + 1]! - here.starts[a]!
      for (let of = 0; of < count; of++) {
        // if the prices have different lengths, the last character of the shorter one is used for the missing ones
        const old = Math.min(from.starts[i]! + of, from.starts[i + 1]! - 1)
        const mine = Math.min(here.starts[a]! + of, here.starts[a + 1]! - 1)
        const theirs = Math.min(there.starts[b]! + of, there.starts[b + 1]! - 1)
        if (isFeed(ids.length)) lines.push(changedLine(was.lineAt(old), is.lineAt(mine), own.lineAt(theirs)))
        ids.push(lookOf(was.idAt(old), is.idAt(mine), own.idAt(theirs)))
      }
    }
  }
  const { entries } = table
  if (now.characterStyleIDs || next.characterStyleIDs) merged.characterStyleIDs = entries.length ? ids : []
  if (now.styleOverrideTable || next.styleOverrideTable) merged.styleOverrideTable = entries
  if (isLined) merged.lines = lines as T['lines']
  return merged
}

type TextStyles = ReturnType<typeof createTextStyleLookup>

const LINE_FEED = 10

/** Collects the styles that a merged text uses, and gives each style a unique id. */
class StyleTable {
  readonly entries: { styleID?: number }[] = []
  readonly #known = new Map<object, number>()

  getOrAddId(style: object | null): number {
    if (!style) return 0
    let id = this.#known.get(style)
    if (id === undefined) this.#known.set(style, (id = this.#addStyle(style)))
    return id
  }

  #addStyle(style: { styleID?: number }): number {
    const { entries } = this
    const same = entries.find((entry) => isSameStyle(entry, style))
    if (same) return same.styleID!
    const id = entries.some(({ styleID }) => styleID === style.styleID)
      ? 1 + Math.max(...entries.map(({ styleID }) => styleID!))
      : style.styleID!
    entries.push({ ...style, styleID: id })
    return id
  }
}

function isSameStyle(a: object | null, b: object | null): boolean {
  if (a === b || !a || !b) return a === b
  return isEqualIgnoringEmpty({ ...a, styleID: 0 }, { ...b, styleID: 0 })
}

/** Whether a value is missing or an empty list, which means the same. */
const isEmptyValue = (value: unknown) => value === undefined || (Array.isArray(value) && value.length === 0)

export function isEqualIgnoringEmpty(a: unknown, b: unknown): boolean {
  if (a === b || (isEmptyValue(a) && isEmptyValue(b))) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  if (Array.isArray(a) && Array.isArray(b)) {
    for (let i = 0; i < Math.max(a.length, b.length); i++) if (!isEqualIgnoringEmpty(a[i], b[i])) return false
    return true
  }
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>]
  for (const key in left) if (!isEqualIgnoringEmpty(left[key], right[key])) return false
  for (const key in right) if (left[key] === undefined && !isEmptyValue(right[key])) return false
  return true
}
