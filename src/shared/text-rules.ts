/**
 * Returns a function that creates a value on its first call. Creating an `Intl` object loads the system's language
 * data, which takes about 40 ms. This way, it doesn't delay the start of a page.
 */
function lazy<T>(make: () => T): () => T {
  let made: T | undefined
  return () => (made ??= make())
}

const graphemeSegmenter = lazy(() => new Intl.Segmenter('en', { granularity: 'grapheme' }))
const wordSegmenter = lazy(() => new Intl.Segmenter('en', { granularity: 'word' }))
const nameCollator = lazy(() => new Intl.Collator('en', { numeric: true, sensitivity: 'base' }))

export const splitGraphemes = (text: string): Intl.Segments => graphemeSegmenter().segment(text)
/** Returns one dot for each character of a password, as password fields show it. */
export const maskPassword = (password: string): string => '•'.repeat([...splitGraphemes(password)].length)
export const splitWords = (text: string): Intl.Segments => wordSegmenter().segment(text)

/** Compares two names for sorting. Numbers are compared by value: "Icon 2" comes before "icon 10". */
export const compareNames = (a: string, b: string): number => nameCollator().compare(a, b)

/** Loads the language data in advance. All threads of a process share it, so a worker can load it for its page. */
export function warmUpLanguageData(): void {
  nameCollator()
  graphemeSegmenter()
  wordSegmenter()
}
