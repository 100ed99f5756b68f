import type { FindFilter } from '../../controller/ui-state.ts'
import { type FindRow, filterOf } from './rows.ts'

export interface FindOptions {
  matchCase: boolean
  wholeWords: boolean
  /** None means all. */
  types?: readonly FindFilter[]
}

/** From and to, the latter not included. */
export type Range = [from: number, to: number]

export interface FindResult extends Omit<FindRow, 'text'> {
  filter: FindFilter
  /** What is shown of it: its text when that matches, else its name. */
  label: string
  /** Of the label, in order. */
  ranges: Range[]
  inText: boolean
}

/** The sign that asks for a picture in colour counts as a mark, but makes no word. */
const WORD = '(?:(?!\\ufe0f)[\\p{L}\\p{M}\\p{N}_])'
const BEGINS_WORD = new RegExp(`^${WORD}`, 'u')
const ENDS_WORD = new RegExp(`${WORD}$`, 'u')
/** Soft hyphens, which show at the end of a line only, and the sign that asks for a picture in colour. */
const UNSEEN = '[\\u00ad\\ufe0f]*'
/** What changes the letter or picture before it: accents that are signs of their own, keys, skin tones, further pictures. */
const GOES_ON = '\\ufe0f?(?:[\\u0300-\\u036f\\u20e3\\p{Emoji_Modifier}]|\\u200d\\p{Extended_Pictographic})'
const BEGINS_PICTURE = /^\p{Extended_Pictographic}/u
const ESCAPED = /[\\^$.*+?()[\]{}|/]/

/** Typed quotes become curly ones on the canvas, and people search with the keys they have. */
const QUOTES = ["'‘’", '"“”']
/** Turkish has two letters i, whose capitals other languages take for each other. */
const LETTERS_I = 'iıIİ'

function letterPattern(letter: string, matchCase: boolean): string {
  // fixed and narrow spaces look like any other
  if (/\p{Zs}/u.test(letter)) return '\\p{Zs}'
  const alike =
    QUOTES.find((each) => each.includes(letter)) ?? (!matchCase && LETTERS_I.includes(letter) && LETTERS_I)
  if (alike) return `[${alike}]`
  const apart = letter.normalize('NFD')
  return apart !== letter ? `(?:${letter}|${apart})` : ESCAPED.test(letter) ? `\\${letter}` : letter
}

/** Null for a query that matches nothing. */
export function findPattern(query: string, { matchCase, wholeWords }: FindOptions): RegExp | null {
  // normalizing changes more than accents, such as Chinese signs that exist twice
  const composed = /\p{M}/u.test(query) ? query.normalize('NFC') : query
  const wanted = composed.replace(/[\u00ad\ufe0f]/g, '')
  if (!wanted) return null
  const letters = Array.from(wanted, (letter) => letterPattern(letter, matchCase)).join(UNSEEN)
  const joined = BEGINS_PICTURE.test(wanted) ? '(?<!\\u200d)' : ''
  const before = wholeWords && BEGINS_WORD.test(wanted) ? `(?<!${WORD}${UNSEEN})` : joined
  const after = wholeWords && ENDS_WORD.test(wanted) ? `(?!${UNSEEN}${WORD})` : `(?!${GOES_ON})`
  return new RegExp(`${before}${letters}\\ufe0f?${after}`, matchCase ? 'gu' : 'giu')
}

export function matchRanges(text: string, pattern: RegExp): Range[] {
  const ranges: Range[] = []
  // most texts have none, and asking for all takes many times longer
  pattern.lastIndex = 0
  if (!pattern.test(text)) return ranges
  pattern.lastIndex = 0
  for (const { index, 0: found } of text.matchAll(pattern)) ranges.push([index, index + found.length])
  return ranges
}

export function findLayers(rows: readonly FindRow[], query: string, options: FindOptions): FindResult[] {
  const pattern = findPattern(query, options)
  if (!pattern) return []
  const types = options.types?.length ? new Set<string>(options.types) : null
  const results: FindResult[] = []
  for (const row of rows) {
    const filter = filterOf(row)
    if (filter === 'other' || (types && !types.has(filter))) continue
    const inside = row.text ? matchRanges(row.text, pattern) : []
    const inText = inside.length > 0
    const ranges = inText ? inside : matchRanges(row.name, pattern)
    if (ranges.length === 0) continue
    const { text, ...found } = row
    results.push({ ...found, filter, label: inText ? text! : row.name, ranges, inText })
  }
  return results
}
