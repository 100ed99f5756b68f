/**
 * Matches an ending in the dictionary's affix file: "SFX 14 0 lar ." says that words marked with 14 can end in "lar".
 */
const ENDING = /^SFX (\d+) 0 (\S+) \.$/gm
const [LINE_END, MARKS] = ['\n', '/'].map((sign) => sign.charCodeAt(0)) as [number, number]

/**
 * Looks words up in the bytes of a dictionary file without parsing it, because parsing 370,000 Turkish words takes too
 * long. The lines must be sorted by the bytes of their words, and endings must not change the word before them.
 */
export function createWordLookup(
  affixFile: Uint8Array,
  sortedWordFile: Uint8Array,
  addedWords: readonly string[],
) {
  const decoder = new TextDecoder()
  const marksOf = new Map<string, string[]>()
  for (const [, mark = '', ending = ''] of decoder.decode(affixFile).matchAll(ENDING))
    marksOf.set(ending, [...(marksOf.get(ending) ?? []), mark])
  const own = new Set(addedWords)

  /** Returns the start of the line that contains the byte at position `at`. */
  const lineStart = (at: number) => sortedWordFile.lastIndexOf(LINE_END, at - 1) + 1

  /**
   * Compares a line's word with another word. Returns a negative number if the line's word comes first, and 0 if both
   * are equal.
   */
  const compare = (line: number, word: Uint8Array): number => {
    for (let i = 0; ; i++) {
      const sign = sortedWordFile[line + i] ?? LINE_END
      const ended = sign === LINE_END || sign === MARKS
      if (i === word.length) return ended ? 0 : 1
      if (ended) return -1
      if (sign !== word[i]) return sign - word[i]!
    }
  }

  /**
   * Finds the lines of the dictionary that contain this word, and returns the marks of each. The marks say which
   * endings the word can have.
   */
  const marksOfWord = (word: Uint8Array): string[][] => {
    let [low, high] = [0, sortedWordFile.length]
    while (low < high) {
      const line = lineStart((low + high) >> 1)
      if (compare(line, word) >= 0) high = line
      else low = lineEnd(line) + 1
    }
    const found: string[][] = []
    for (
      let line = low;
      line < sortedWordFile.length && compare(line, word) === 0;
      line = lineEnd(line) + 1
    ) {
      const marks = decoder.decode(sortedWordFile.subarray(line + word.length + 1, lineEnd(line)))
      found.push(marks ? marks.split(',') : [])
    }
    return found
  }
  const lineEnd = (line: number) => {
    const end = sortedWordFile.indexOf(LINE_END, line)
    return end < 0 ? sortedWordFile.length : end
  }

  const has = (word: string): boolean => {
    if (own.has(word)) return true
    const bytes = new TextEncoder().encode(word)
    if (marksOfWord(bytes).length > 0) return true
    for (let at = word.length - 1; at > 0; at--) {
      const marks = marksOf.get(word.slice(at))
      if (!marks) continue
      const begun = new TextEncoder().encode(word.slice(0, at))
      if (marksOfWord(begun).some((line) => line.some((mark) => marks.includes(mark)))) return true
    }
    return false
  }

  return {
    /** Whether the dictionary has the word. Also accepts words with a capital first letter, and words in capitals. */
    knows(word: string): boolean {
      if (has(word)) return true
      const lower = word.toLocaleLowerCase('tr')
      const begun = lower.slice(0, 1).toLocaleUpperCase('tr') + lower.slice(1)
      if (word === begun) return has(lower)
      return word === word.toLocaleUpperCase('tr') && (has(lower) || has(begun))
    },
  }
}
