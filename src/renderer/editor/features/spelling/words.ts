/** A word in a text. `from` and `to` are the offsets at which it starts and ends. */
export interface Word {
  word: string
  from: number
  to: number
}

const NON_SPACES = /\S+/g
/** Matches URLs, email addresses and file names, whose spelling isn't checked. */
const ADDRESS = /@|:\/\/|[\p{L}\d]\.[\p{L}\d]/u
const WORD_PART = /[\p{L}\p{M}\p{N}_]+(?:['’][\p{L}\p{M}]+)*/gu
/** Matches words in Latin script. There are no dictionaries for other scripts. */
const LATIN_WORD = /^\p{Script=Latin}[\p{Script=Latin}\p{M}'’]+$/u
/**
 * Matches short abbreviations such as "API", and names with a capital letter inside, which dictionaries don't contain.
 */
const NAME_OR_ABBREVIATION = /^\p{Lu}{2,4}s?$|\p{Ll}\p{Lu}/u

/** Returns the words whose spelling can be checked, up to `maxWords` words. */
export function checkableWordsOf(text: string, maxWords = 2000): Word[] {
  const words: Word[] = []
  for (const { index, 0: run } of text.matchAll(NON_SPACES)) {
    if (ADDRESS.test(run)) continue
    for (const { index: at, 0: word } of run.matchAll(WORD_PART)) {
      if (!LATIN_WORD.test(word) || NAME_OR_ABBREVIATION.test(word)) continue
      if (words.length >= maxWords) return words
      words.push({ word, from: index + at, to: index + at + word.length })
    }
  }
  return words
}
