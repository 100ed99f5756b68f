// Somebody undoes what they wrote in a text, or does it again, while others have written there, too: so `base` is the text as
// they left it, `now` what others made of that, and `next` what was before.
import { matches } from './letters-stayed.ts'
import { merge } from './merge-text.ts'
import { type Folded, foldPrices } from './prices.ts'
import { difference, isHigh, type StyledText } from './text-data.ts'

/**
 * Whether one wrote in the very words that the other changed, or words would come back right where new ones stand: merged
 * letter by letter they would make no sense. Who does `again` what they undid means to have theirs beside the new ones.
 */
export function isTakenApart(base: StyledText, now: StyledText, next: StyledText, again = false): boolean {
  if (merge(base, now, next).isPriceReplaced) return true
  return !tellApart(
    [base, now, next].map(({ characters = '' }) => characters),
    again,
  )
}

/** Does `next` to `now` where it isn't taken apart. */
export const mergeUndone = <T extends StyledText>(base: T, now: T, next: T): T =>
  merge(base, now, next, foldApart).text

/** What stood in [from, to) of a text became another one. */
interface Change {
  from: number
  to: number
  text: string
}

type Changes = readonly [theirs: Change[], own: Change[]]

/** The changes of both in places of their own; null where they met. */
function tellApart([base, ...texts]: readonly string[], again: boolean): Changes | null {
  const whole = texts.map((text) => [changeIn(base!, text, 0)])
  // each may have written in several places
  return (
    parted(base!, whole as unknown as Changes, again) ??
    parted(base!, texts.map((text) => changesOf(base!, text)) as unknown as Changes, again)
  )
}

const overlap = (a: Change, b: Change) => a.from < b.to && b.from < a.to

function parted(base: string, changes: Changes, again: boolean): Changes | null {
  const [theirs, own] = changes.map((each) => [...each]) as [Change[], Change[]]
  const isMet = (a: Change, b: Change) => {
    // where both took words away, the blank between them went with either
    if (overlap(a, b))
      return !!(a.text || b.text || base.slice(Math.max(a.from, b.from), Math.min(a.to, b.to)).trim())
    // whole paragraphs make sense wherever they stand
    const isWords = !again && b.from === b.to && a.text !== '' && !b.text.includes('\n')
    return isWords && a.from <= b.to && b.from <= a.to
  }
  const slideApart = (left: Change[], at: number, right: Change) => {
    const slid = slidBack(base, left[at]!, left[at]!.to - right.from)
    if (!slid || slid.from <= (left[at - 1]?.to ?? -1)) return
    // two halves of one word don't stand by themselves
    const meeting = [lettersOf(base, slid).at(-1), lettersOf(base, right)[0]]
    if (meeting.some((letter = ' ') => /\s/.test(letter))) left[at] = slid
  }
  for (const i of theirs.keys())
    for (const j of own.keys()) {
      if (overlap(theirs[i]!, own[j]!)) slideApart(theirs, i, own[j]!)
      if (overlap(theirs[i]!, own[j]!)) slideApart(own, j, theirs[i]!)
    }
  return theirs.some((a) => own.some((b) => isMet(a, b))) ? null : [theirs, own]
}

/**
 * The same change so many letters further in front; null where it would be another. Of "Soup Ada" and "Soup Ben Ada" nobody
 * can tell whether the blank in front of "Ben" is new or the one behind it.
 */
function slidBack(base: string, change: Change, by: number): Change | null {
  let { from, to, text } = change
  if (text && from < to) return null
  for (let i = 0; i < by; i++, from--, to--) {
    const letter = base[from - 1]
    if (letter === undefined || letter !== lettersOf(base, { from, to, text }).at(-1)) return null
    if (text) text = letter + text.slice(0, -1)
  }
  return isHigh(base.charCodeAt(from - 1)) ? null : { from, to, text }
}

/** What came or, where nothing did, what went. */
const lettersOf = (base: string, { from, to, text }: Change) => text || base.slice(from, to)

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

/** Letters are told by numbers of 16 bits, but for those that are halves of one sign. */
const MOST_LETTERS = 0xd800

/**
 * The texts with a letter of its own for each that stayed or came: so those stay that do where both changes are told apart,
 * whichever of its twins each may be.
 */
function foldApart(texts: readonly string[]): Folded[] {
  const folded = foldPrices(texts)
  const [base = '', ...others] = folded.map(({ text }) => text)
  const changes = tellApart([base, ...others], true)
  if (!changes || texts.join('').length >= MOST_LETTERS) return folded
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
