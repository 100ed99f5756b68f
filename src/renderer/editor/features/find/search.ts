import type { FindFilter } from '../../controller/ui-state.ts'
import { type SearchableLayer, searchCategoryOf } from './searchable-layers.ts'

export interface FindOptions {
  matchCase: boolean
  wholeWords: boolean
  /** Types of layers to search. If empty, all are searched. */
  types?: readonly FindFilter[]
}

/** Start and end of a match in a text. The end is exclusive. */
export type Range = [from: number, to: number]

export interface FindResult extends Omit<SearchableLayer, 'text'> {
  filter: FindFilter
  /** What to show for the result: the layer's text if it matches, otherwise its name. */
  label: string
  /** The matches in `label`, in order. */
  ranges: Range[]
  inText: boolean
}

/**
 * Matches a character of a word. Excludes the invisible character U+FE0F, which follows emoji and would count as an
 * accent.
 */
const WORD = '(?:(?!\\ufe0f)[\\p{L}\\p{M}\\p{N}_])'
const BEGINS_WORD = new RegExp(`^${WORD}`, 'u')
const ENDS_WORD = new RegExp(`${WORD}$`, 'u')
/** Matches invisible characters in a text: soft hyphens, and U+FE0F, which follows emoji. */
const INVISIBLE_CHARACTERS = '[\\u00ad\\ufe0f]*'
/**
 * Matches characters that belong to the preceding letter or emoji: separate accents, keycaps, skin tones and joined
 * emoji. A match must not end in front of them.
 */
const CONTINUATION =
  '\\ufe0f?(?:[\\u0300-\\u036f\\u20e3\\p{Emoji_Modifier}]|\\u200d\\p{Extended_Pictographic})'
const BEGINS_WITH_EMOJI = /^\p{Extended_Pictographic}/u
const NEEDS_ESCAPE = /[\\^$.*+?()[\]{}|/]/

/**
 * Quotation marks that count as equal. The canvas turns typed quotation marks into curly ones, but people type straight
 * ones when they search.
 */
const QUOTES = ["'‘’", '"“”']
/** The Turkish dotted and dotless i, with their capitals. They count as equal unless the search is case-sensitive. */
const LETTERS_I = 'iıIİ'

function characterPattern(character: string, matchCase: boolean): string {
  // All kinds of spaces count as equal, because users can't see the difference between normal, non-breaking and narrow
  // ones.
  if (/\p{Zs}/u.test(character)) return '\\p{Zs}'
  const alike =
    QUOTES.find((each) => each.includes(character)) ??
    (!matchCase && LETTERS_I.includes(character) && LETTERS_I)
  if (alike) return `[${alike}]`
  const apart = character.normalize('NFD')
  return apart !== character
    ? `(?:${character}|${apart})`
    : NEEDS_ESCAPE.test(character)
      ? `\\${character}`
      : character
}

/** Returns the regular expression for a query, or null if the query can't match anything. */
export function createSearchPattern(query: string, { matchCase, wholeWords }: FindOptions): RegExp | null {
  // Only normalise queries with separate accents. Normalising also changes other characters, for example some Chinese
  // ones.
  const composed = /\p{M}/u.test(query) ? query.normalize('NFC') : query
  const wanted = composed.replace(/[\u00ad\ufe0f]/g, '')
  if (!wanted) return null
  const letters = Array.from(wanted, (letter) => characterPattern(letter, matchCase)).join(
    INVISIBLE_CHARACTERS,
  )
  const joined = BEGINS_WITH_EMOJI.test(wanted) ? '(?<!\\u200d)' : ''
  const before = wholeWords && BEGINS_WORD.test(wanted) ? `(?<!${WORD}${INVISIBLE_CHARACTERS})` : joined
  const after =
    wholeWords && ENDS_WORD.test(wanted) ? `(?!${INVISIBLE_CHARACTERS}${WORD})` : `(?!${CONTINUATION})`
  return new RegExp(`${before}${letters}\\ufe0f?${after}`, matchCase ? 'gu' : 'giu')
}

export function findMatches(text: string, pattern: RegExp): Range[] {
  const ranges: Range[] = []
  // Most texts have no match, and `test` finds that out many times faster than `matchAll`.
  pattern.lastIndex = 0
  if (!pattern.test(text)) return ranges
  pattern.lastIndex = 0
  for (const { index, 0: found } of text.matchAll(pattern)) ranges.push([index, index + found.length])
  return ranges
}

export function searchLayers(
  layers: readonly SearchableLayer[],
  query: string,
  options: FindOptions,
): FindResult[] {
  const pattern = createSearchPattern(query, options)
  if (!pattern) return []
  const types = options.types?.length ? new Set<string>(options.types) : null
  const results: FindResult[] = []
  for (const row of layers) {
    const filter = searchCategoryOf(row)
    if (filter === 'other' || (types && !types.has(filter))) continue
    const inside = row.text ? findMatches(row.text, pattern) : []
    const inText = inside.length > 0
    const ranges = inText ? inside : findMatches(row.name, pattern)
    if (ranges.length === 0) continue
    const { text, ...found } = row
    results.push({ ...found, filter, label: inText ? text! : row.name, ranges, inText })
  }
  return results
}
