// The Turkish dictionary is searched where it lies: its lines have to stand in the order of their words' bytes.

/** Marks follow a word behind a slash, which counts as the word's end. */
const END = '\u0001'

/** @param {string} text a dictionary: the number of its lines, then a word on each */
export function sortedDictionary(text) {
  const lines = text.replaceAll('/', END).split('\n').slice(1).filter(Boolean).sort()
  return `${lines.length}\n${lines.join('\n').replaceAll(END, '/')}\n`
}
