// Prepares the Turkish dictionary. The spell checker searches it without reading it completely, so its lines must be
// sorted by the bytes of their words.

/**
 * Replaces the slash after a word while sorting. It comes before all other characters, so that a word is sorted before
 * longer words that begin with it.
 */
const END = '\u0001'

/**
 * Sorts the words of a dictionary. The first line of `text` is the number of words, and each other line has one word.
 */
export function sortedDictionary(text) {
  const lines = text.replaceAll('/', END).split('\n').slice(1).filter(Boolean).sort()
  return `${lines.length}\n${lines.join('\n').replaceAll(END, '/')}\n`
}
