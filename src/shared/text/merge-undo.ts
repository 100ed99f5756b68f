// Merges a text when a user undoes or redoes their own change after others have edited the text too. The functions take
// three texts: the one right after the user's change, the current one with the others' edits, and the one to restore.
import { alignTexts } from './alignment.ts'
import { findDifference, isHighSurrogate, type StyledText } from './edit-text.ts'
import { mergeTextAndCheckPrices } from './merge-text.ts'
import { type FoldedText, foldPricesToCharacters } from './prices.ts'

/**
 * Whether restoring the text would mix words in a way that makes no sense. This happens if others have changed the same
 * words, or if restored words would end up right next to words that others have written. The latter is allowed when
 * redoing a change (`isRedo`).
 */
export function wouldMergeMixWords(
  base: StyledText,
  current: StyledText,
  incoming: StyledText,
  isRedo = false,
): boolean {
  if (mergeTextAndCheckPrices(base, current, incoming).isPriceReplaced) return true
  return !findDisjointChanges(
    [base, current, incoming].map(({ characters = '' }) => characters),
    isRedo,
  )
}

/**
 * Restores `next` in the current text and keeps the others' edits. Use it only if `wouldMergeMixWords` returns false.
 */
export const mergeUndoneText = <T extends StyledText>(base: T, now: T, next: T): T =>
  mergeTextAndCheckPrices(base, now, next, assignCharacterIds).text

/** A change of a text: the characters in [from, to) were replaced by `text`. */
interface Change {
  from: number
  to: number
  text: string
}

type Changes = readonly [theirs: Change[], own: Change[]]

/** Returns the changes of both people, or null if they concern the same part of the text. */
function findDisjointChanges([base, ...texts]: readonly string[], isRedo: boolean): Changes | null {
  const whole = texts.map((text) => [singleChange(base!, text, 0)])
  // First treat each person's edit as a single change. If these overlap, compare word by word, since each person may
  // have edited several places.
  return (
    separateIfDisjoint(base!, whole as unknown as Changes, isRedo) ??
    separateIfDisjoint(base!, texts.map((text) => findWordChanges(base!, text)) as unknown as Changes, isRedo)
  )
}

const doOverlap = (a: Change, b: Change) => a.from < b.to && b.from < a.to

function separateIfDisjoint(base: string, changes: Changes, isRedo: boolean): Changes | null {
  const [theirs, own] = changes.map((each) => [...each]) as [Change[], Change[]]
  const isMet = (a: Change, b: Change) => {
    // If both people only deleted words, their changes may overlap in the space between the words. That isn't a
    // conflict.
    if (doOverlap(a, b))
      return !!(a.text || b.text || base.slice(Math.max(a.from, b.from), Math.min(a.to, b.to)).trim())
    // whole paragraphs make sense wherever they are inserted
    const isWords = !isRedo && b.from === b.to && a.text !== '' && !b.text.includes('\n')
    return isWords && a.from <= b.to && b.from <= a.to
  }
  const slideApart = (left: Change[], at: number, right: Change) => {
    const slid = shiftChangeLeft(base, left[at]!, left[at]!.to - right.from)
    if (!slid || slid.from <= (left[at - 1]?.to ?? -1)) return
    // the changes may only touch where a space separates their words
    const meeting = [changedCharacters(base, slid).at(-1), changedCharacters(base, right)[0]]
    if (meeting.some((letter = ' ') => /\s/.test(letter))) left[at] = slid
  }
  for (const i of theirs.keys())
    for (const j of own.keys()) {
      if (doOverlap(theirs[i]!, own[j]!)) slideApart(theirs, i, own[j]!)
      if (doOverlap(theirs[i]!, own[j]!)) slideApart(own, j, theirs[i]!)
    }
  return theirs.some((a) => own.some((b) => isMet(a, b))) ? null : [theirs, own]
}

/**
 * Returns an equivalent change that starts `distance` characters earlier, or null if there is none. For example, if
 * "Soup Ada" becomes "Soup Ben Ada", either "Ben " or " Ben" may have been inserted.
 */
function shiftChangeLeft(base: string, change: Change, distance: number): Change | null {
  let { from, to, text } = change
  if (text && from < to) return null
  for (let i = 0; i < distance; i++, from--, to--) {
    const letter = base[from - 1]
    if (letter === undefined || letter !== changedCharacters(base, { from, to, text }).at(-1)) return null
    if (text) text = letter + text.slice(0, -1)
  }
  return isHighSurrogate(base.charCodeAt(from - 1)) ? null : { from, to, text }
}

/** Returns the inserted characters, or the deleted ones if none were inserted. */
const changedCharacters = (base: string, { from, to, text }: Change) => text || base.slice(from, to)

function singleChange(old: string, now: string, at: number): Change {
  const { from, to, end } = findDifference(old, now)
  return { from: at + from, to: at + to, text: now.slice(from, end) }
}

/** Finds the changed places of a text by comparing whole words, since single characters often match by chance. */
function findWordChanges(oldText: string, newText: string): Change[] {
  const numbers = new Map<string, string>()
  const wordsOf = (text: string) => text.match(/\s|\S+/g) ?? []
  const [left, right] = [oldText, newText].map(wordsOf)
  const [before, after] = [left!, right!].map((words) =>
    words
      .map((word) => {
        if (!numbers.has(word)) numbers.set(word, String.fromCharCode(numbers.size + 1))
        return numbers.get(word)
      })
      .join(''),
  )
  const changes: Change[] = []
  const stayed = alignTexts(before!, after!)
  let [at, i, j] = [0, 0, 0]
  for (let next = 0; next <= left!.length; next++) {
    const to = next < left!.length ? stayed[next]! : right!.length
    if (to < 0) continue
    const [gone, come] = [left!.slice(i, next).join(''), right!.slice(j, to).join('')]
    if (gone !== come) changes.push(singleChange(gone, come, at))
    at += gone.length + (left![next]?.length ?? 0)
    ;[i, j] = [next + 1, to + 1]
  }
  return changes
}

/**
 * The maximum number of characters that can be numbered. Numbers have 16 bits, and the codes of surrogate pairs can't
 * be used.
 */
const MAX_NUMBERED_CHARACTERS = 0xd800

/**
 * Gives each character a unique code, including inserted characters. Characters that neither change touches are then
 * recognised, even if the text contains the same character several times.
 */
function assignCharacterIds(texts: readonly string[]): FoldedText[] {
  const folded = foldPricesToCharacters(texts)
  const [base = '', ...others] = folded.map(({ text }) => text)
  const changes = findDisjointChanges([base, ...others], true)
  if (!changes || texts.join('').length >= MAX_NUMBERED_CHARACTERS) return folded
  let letters = base.length
  const written = [[], ...changes].map((each) => {
    let [told, at] = ['', 0]
    for (const { from, to, text } of [...each, { from: base.length, to: base.length, text: '' }]) {
      while (at < from) told += String.fromCharCode(at++)
      for (let i = 0; i < text.length; i++) told += String.fromCharCode(letters++)
      at = to
    }
    return told
  })
  return folded.map((each, i) => ({ ...each, text: written[i]! }))
}
