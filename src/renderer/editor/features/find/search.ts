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

const WORD = '[\\p{L}\\p{M}\\p{N}_]'
const BEGINS_WORD = new RegExp(`^${WORD}`, 'u')
const ENDS_WORD = new RegExp(`${WORD}$`, 'u')
const ESCAPED = /[\\^$.*+?()[\]{}|/]/

/** Typed quotes become curly ones on the canvas, and people search with the keys they have. */
const QUOTES = ["'‘’", '"“”']
/** Turkish has two letters i, whose capitals other languages take for each other. */
const LETTERS_I = 'iıIİ'

function letterPattern(letter: string, matchCase: boolean): string {
  const alike =
    QUOTES.find((each) => each.includes(letter)) ?? (!matchCase && LETTERS_I.includes(letter) && LETTERS_I)
  return alike ? `[${alike}]` : ESCAPED.test(letter) ? `\\${letter}` : letter
}

/** Null for a query that matches nothing. */
export function findPattern(query: string, { matchCase, wholeWords }: FindOptions): RegExp | null {
  if (!query) return null
  const letters = [...query].map((letter) => letterPattern(letter, matchCase)).join('')
  const before = wholeWords && BEGINS_WORD.test(query) ? `(?<!${WORD})` : ''
  const after = wholeWords && ENDS_WORD.test(query) ? `(?!${WORD})` : ''
  return new RegExp(before + letters + after, matchCase ? 'gu' : 'giu')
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
