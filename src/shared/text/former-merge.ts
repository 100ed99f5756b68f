// Merges texts by the rules of earlier versions of the application. Changes that were made under these rules are still
// stored in journals and at the service, with a mark. Clients that have already merged them used the old rule, so all
// others have to use it too. Otherwise their texts would differ.
import { alignTexts } from './alignment.ts'
import { findDifference, replaceTextRange, type StyledText } from './edit-text.ts'
import { isEqualIgnoringEmpty, mergeTextAndCheckPrices } from './merge-text.ts'
import { toUnfoldedTexts } from './prices.ts'

/**
 * Returns the function that merges a change by the rule under which the change was made. A mark in `texts` identifies
 * the rule. Returns undefined if the present rule applies.
 */
export function formerMergeRuleFor(
  texts: readonly { key?: string }[],
  isRepeat: boolean,
): typeof mergeByFormerRule | undefined {
  const isMarked = (by: string) => texts.some(({ key }) => key === by)
  // changes with this mark only corrected texts for even older versions, so the current text stays as it is
  if (isMarked('#mended')) return isRepeat ? mergeRepeatedByFormerRule : (_, now) => now
  if (isMarked('#prices')) return isRepeat ? mergeRepeatedByFormerRule : mergeByFormerRule
  return undefined
}

function mergeByFormerRule<T extends StyledText>(base: T, current: T, incoming: T): T {
  const met = isEqualIgnoringEmpty(base, incoming) ? null : findNumberConflict(base, current, incoming)
  if (!met) return mergeCharacters(base, current, incoming)
  const { was, own, is, from, to } = met
  const behind = addedAfterNumber(was, own)
  // If a price is followed by a point but no further text, the point doesn't end a sentence: the user is about to type
  // the cents.
  const signs = is === current.characters ? is : /\D*$/.exec(is)![0]
  if (behind) return signs.includes(behind) ? current : replaceTextRange(current, to, to, behind)
  // if `incoming` only deleted the number, the other person's number stays
  return /\d/.test(own) ? mergeCharacters(base, replaceTextRange(current, from, to, was), incoming) : current
}

function mergeRepeatedByFormerRule<T extends StyledText>(base: T, current: T, incoming: T): T {
  const without = mergeCharacters(incoming, current, base)
  const isThere =
    without.characters !== current.characters &&
    mergeCharacters(base, without, incoming).characters === current.characters
  return isThere ? current : mergeCharacters(base, current, incoming)
}

const mergeCharacters = <T extends StyledText>(base: T, now: T, next: T): T =>
  mergeTextAndCheckPrices(base, now, next, toUnfoldedTexts).text

/**
 * A number that both people have changed. `was` is the number in the base text, and `own` the one in the incoming text.
 * `is` is the one in the current text, at [from, to).
 */
interface NumberConflict {
  was: string
  own: string
  is: string
  from: number
  to: number
}

function findNumberConflict(
  base: StyledText,
  current: StyledText,
  incoming: StyledText,
): NumberConflict | null {
  const [old = '', here = '', there = ''] = [base, current, incoming].map(({ characters }) => characters)
  const change = findChangedNumber(old, there)
  if (!change) return null
  const stayed = alignTexts(old, here)
  const from = change.from > 0 ? stayed[change.from - 1]! + 1 : 0
  const to = change.to < old.length ? stayed[change.to]! : here.length
  if ((change.from > 0 && from === 0) || to < from) return null
  const [was, is, own] = [old.slice(change.from, change.to), here.slice(from, to), change.text]
  const isMet = is !== was && is !== own && isNumber(is) && !addedAfterNumber(was, is) && /\d/.test(is + own)
  return isMet && !affectDifferentPriceParts(was, is, own) ? { was, own, is, from, to } : null
}

/**
 * Whether one person changed only the capital letters after a number and the other only the number, for example in
 * "Room 12 A". Both changes are kept then.
 */
function affectDifferentPriceParts(...texts: [was: string, is: string, own: string]): boolean {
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

/**
 * Returns the text that was added after a number, such as the full stop of a sentence. Returns an empty text if the
 * number itself was changed.
 */
const addedAfterNumber = (was: string, is: string): string =>
  is.startsWith(was) && !/\d/.test(is.slice(was.length)) ? is.slice(was.length) : ''

/** Returns the complete number that was changed in a text. Returns null if the change concerns anything else. */
function findChangedNumber(
  oldText: string,
  newText: string,
): { from: number; to: number; text: string } | null {
  let { from, to, end } = findDifference(oldText, newText)
  while (isPartOfPrice(oldText, from - 1)) from--
  for (; isPartOfPrice(oldText, to); to++) end++
  const text = newText.slice(from, end)
  return isNumber(text) ? { from, to, text } : null
}

function isNumber(text: string): boolean {
  for (let at = 0; at < text.length; at++) if (!isPartOfPrice(text, at)) return false
  return true
}

function isPartOfPrice(text: string, index: number): boolean {
  if (isPartOfNumber(text, index)) return true
  if (index < 0) return false
  const [before, rest] = [text.slice(Math.max(0, index - 5), index), text.slice(index, index + 5)]
  if (/^[A-Z]/.test(rest)) return /\d[.,]?[^\S\n]?[A-Z]{0,2}$/.test(before) && /^[A-Z]{1,3}(?!\w)/.test(rest)
  return /[\d.,]$/.test(before) && /^[^\S\n]([\p{Sc}%]|[A-Z]{1,3}(?!\w))/u.test(rest)
}

function isPartOfNumber(text: string, index: number): boolean {
  const [before = '', sign = '', after = ''] = [text[index - 1], text[index], text[index + 1]]
  if (/[\d\p{Sc}%.,:'’]/u.test(sign)) return true
  if (!/[^\S\n]/.test(sign)) return false
  // the user may be about to type a currency sign after this space
  if (/\d/.test(before) && /^$|[\p{Sc}%]/u.test(after)) return true
  return (
    /\p{Sc}/u.test(before) || (/\d/.test(before) && /^\d{3}(?!\d)/.test(text.slice(index + 1, index + 5)))
  )
}
