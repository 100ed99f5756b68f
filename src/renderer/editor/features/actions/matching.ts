import { searchKey } from '../../../../shared/store/browse.ts'

/** How well a text fits what somebody typed. 0 is no fit at all. */

const wordsOf = (text: string): string[] =>
  searchKey(text)
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)

const known = new Map<string, readonly string[]>()
/** Labels and synonyms stay the same while somebody types. */
function labelWords(text: string): readonly string[] {
  let words = known.get(text)
  if (!words) known.set(text, (words = wordsOf(text)))
  return words
}

/** What a typed word must have, in letters, before one wrong letter is forgiven. */
const FORGIVING = 4

function wordScore(word: string, typed: string): number {
  if (word === typed) return 1
  if (word.startsWith(typed)) return 0.9
  if (typed.length > 1 && word.includes(typed)) return 0.5
  return typed.length >= FORGIVING && oneApart(word, typed) ? 0.4 : 0
}

/** Whether the word begins with what was typed but for one letter that is wrong, too much, missing or swapped. */
function oneApart(word: string, typed: string): boolean {
  let at = 0
  while (at < typed.length && word[at] === typed[at]) at++
  const rest = typed.slice(at + 1)
  return (
    word.startsWith(rest, at + 1) ||
    word.startsWith(rest, at) ||
    word.startsWith(typed.slice(at), at + 1) ||
    (typed[at] === word[at + 1] && typed[at + 1] === word[at] && word.startsWith(typed.slice(at + 2), at + 2))
  )
}

/** Every typed word has to be found. */
function score(label: string, typed: readonly string[]): number {
  const words = labelWords(label)
  let sum = 0
  for (const each of typed) {
    const best = Math.max(0, ...words.map((word) => wordScore(word, each)))
    if (best === 0) return typed.length === 1 ? initialsScore(words, each) : 0
    sum += best
  }
  const begins = words[0]?.startsWith(typed[0] ?? '') ? 0.05 : 0
  return sum / typed.length + begins + (0.05 * typed.length) / Math.max(words.length, typed.length)
}

/** "aal" for "Add auto layout". */
const initialsScore = (words: readonly string[], typed: string): number =>
  typed.length > 1 &&
  words
    .map((word) => word[0])
    .join('')
    .startsWith(typed)
    ? 0.6
    : 0

/** Other names of a thing count for less than the one that is shown. */
const ALTERNATE = 0.85
/** Whoever typed a whole name means it, whatever they use more often. */
const WHOLE = 0.5

export function matchScore(query: string, label: string, alternates: readonly string[] = []): number {
  const typed = wordsOf(query)
  if (typed.length === 0) return 0
  const whole = labelWords(label).join(' ') === typed.join(' ') ? WHOLE : 0
  return Math.max(whole + score(label, typed), ...alternates.map((other) => ALTERNATE * score(other, typed)))
}

// ---------------------------------------------------------------- plugins

/** Whether a word begins there. */
const wordStart = (text: string, at: number): boolean =>
  at === 0 || /[^\p{L}\p{N}]/u.test(text[at - 1] as string)

/** The letters of the query in their order, more for those that stand together or begin words. */
export function fuzzyRaw(text: string, query: string): number {
  const within = searchKey(text)
  let sum = 0
  let before = -1
  for (const letter of searchKey(query)) {
    if (letter === ' ') continue
    const at = within.indexOf(letter, before + 1)
    if (at < 0) return 0
    if (before >= 0 && at === before + 1) sum += 4
    else if (wordStart(within, at)) sum += 3
    before = at
  }
  return sum
}
