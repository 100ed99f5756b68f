import { normalizeForSearch } from '../../../../shared/store/browse.ts'

/** Scores how well names match a search text. 0 means that a name doesn't match. */

const wordsOf = (text: string): string[] =>
  normalizeForSearch(text)
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)

const wordsByLabel = new Map<string, readonly string[]>()
/** Returns the words of a name. They are cached, because all names are compared again with every typed letter. */
function labelWords(text: string): readonly string[] {
  let words = wordsByLabel.get(text)
  if (!words) wordsByLabel.set(text, (words = wordsOf(text)))
  return words
}

/** The least length of a typed word in which one wrong letter is tolerated. */
const MIN_LENGTH_FOR_TYPO = 4

function wordScore(word: string, typed: string): number {
  if (word === typed) return 1
  if (word.startsWith(typed)) return 0.9
  if (typed.length > 1 && word.includes(typed)) return 0.5
  return typed.length >= MIN_LENGTH_FOR_TYPO && startsWithOneTypo(word, typed) ? 0.4 : 0
}

/**
 * Whether a word starts with the typed text, apart from one letter that is wrong, missing, added or swapped with the
 * next.
 */
function startsWithOneTypo(word: string, typed: string): boolean {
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

/**
 * Scores how well a name matches the typed words. Returns 0 if a typed word matches none of the name's words. A single
 * typed word can also match the initials.
 */
function labelScore(label: string, typedWords: readonly string[]): number {
  const words = labelWords(label)
  let sum = 0
  for (const each of typedWords) {
    const best = Math.max(0, ...words.map((word) => wordScore(word, each)))
    if (best === 0) return typedWords.length === 1 ? initialsScore(words, each) : 0
    sum += best
  }
  const begins = words[0]?.startsWith(typedWords[0] ?? '') ? 0.05 : 0
  return (
    sum / typedWords.length + begins + (0.05 * typedWords.length) / Math.max(words.length, typedWords.length)
  )
}

/** Scores a name by the first letters of its words, so that "aal" finds "Add auto layout". */
const initialsScore = (words: readonly string[], typed: string): number =>
  typed.length > 1 &&
  words
    .map((word) => word[0])
    .join('')
    .startsWith(typed)
    ? 0.6
    : 0

/** The factor for matches with synonyms, which count less than matches with the name on the screen. */
const SYNONYM_FACTOR = 0.85
/**
 * Added to the score if the user has typed the whole name. It is high enough to rank the action above actions that are
 * used more often.
 */
const WHOLE_NAME_BONUS = 0.5

export function matchScore(query: string, label: string, alternates: readonly string[] = []): number {
  const typed = wordsOf(query)
  if (typed.length === 0) return 0
  const whole = labelWords(label).join(' ') === typed.join(' ') ? WHOLE_NAME_BONUS : 0
  return Math.max(
    whole + labelScore(label, typed),
    ...alternates.map((other) => SYNONYM_FACTOR * labelScore(other, typed)),
  )
}

// ---------------------------------------------------------------- fuzzy search for plugins

const isWordStart = (text: string, at: number): boolean =>
  at === 0 || /[^\p{L}\p{N}]/u.test(text[at - 1] as string)

/**
 * Scores a name that contains all letters of the query in the same order. Adjacent letters and first letters of words
 * score higher. Returns 0 if a letter is missing.
 */
export function fuzzyScore(text: string, query: string): number {
  const within = normalizeForSearch(text)
  let sum = 0
  let before = -1
  for (const letter of normalizeForSearch(query)) {
    if (letter === ' ') continue
    const at = within.indexOf(letter, before + 1)
    if (at < 0) return 0
    if (before >= 0 && at === before + 1) sum += 4
    else if (isWordStart(within, at)) sum += 3
    before = at
  }
  return sum
}
