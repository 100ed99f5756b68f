/** A word of a text, and where it stands. */
export interface Word {
  word: string
  from: number
  to: number
}

/** Addresses of pages and mail, and names of files, aren't words. */
const ADDRESS = /\S*(?:@|:\/\/|[\p{L}\d]\.[\p{L}\d])\S*/gu
const LETTERS = /^\p{L}[\p{L}\p{M}'’]+$/u
/** Names of products (iPhone, macOS) and short abbreviations (UX, API). */
const NAME = /^\p{Lu}{2,4}s?$|\p{Ll}\p{Lu}/u

let segmenter: Intl.Segmenter | undefined

/** The words whose spelling can be checked, up to so many. */
export function wordsOf(text: string, most = 2000): Word[] {
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'word' })
  const addresses = [...text.matchAll(ADDRESS)].map(({ index, 0: found }) => [index, index + found.length])
  const words: Word[] = []
  let next = 0
  for (const { segment: word, index: from, isWordLike } of segmenter.segment(text)) {
    if (words.length >= most) break
    const to = from + word.length
    while (next < addresses.length && addresses[next]![1]! <= from) next++
    const inAddress = next < addresses.length && addresses[next]![0]! <= from
    if (isWordLike && !inAddress && LETTERS.test(word) && !NAME.test(word)) words.push({ word, from, to })
  }
  return words
}
