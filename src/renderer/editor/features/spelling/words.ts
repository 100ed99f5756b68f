/** A word of a text, and where it stands. */
export interface Word {
  word: string
  from: number
  to: number
}

const RUN = /\S+/g
/** Addresses of pages and mail, and names of files, aren't words. */
const ADDRESS = /@|:\/\/|[\p{L}\d]\.[\p{L}\d]/u
const PART = /[\p{L}\p{M}\p{N}_]+(?:['’][\p{L}\p{M}]+)*/gu
/** The dictionaries know languages of this script alone. */
const LATIN = /^\p{Script=Latin}[\p{Script=Latin}\p{M}'’]+$/u
/** Names of products (iPhone, macOS) and short abbreviations (UX, API). */
const NAME = /^\p{Lu}{2,4}s?$|\p{Ll}\p{Lu}/u

/** The words whose spelling can be checked, up to so many. */
export function wordsOf(text: string, most = 2000): Word[] {
  const words: Word[] = []
  for (const { index, 0: run } of text.matchAll(RUN)) {
    if (ADDRESS.test(run)) continue
    for (const { index: at, 0: word } of run.matchAll(PART)) {
      if (!LATIN.test(word) || NAME.test(word)) continue
      if (words.length >= most) return words
      words.push({ word, from: index + at, to: index + at + word.length })
    }
  }
  return words
}
