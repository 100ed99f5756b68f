/**
 * The system's rules for cutting and ordering text. The first use of any of them reads the language data, which takes
 * a process some 40 ms: so none is made while a page's code loads.
 */
function once<T>(make: () => T): () => T {
  let made: T | undefined
  return () => (made ??= make())
}

const graphemes = once(() => new Intl.Segmenter('en', { granularity: 'grapheme' }))
const words = once(() => new Intl.Segmenter('en', { granularity: 'word' }))
const names = once(() => new Intl.Collator('en', { numeric: true, sensitivity: 'base' }))

export const cutGraphemes = (text: string): Intl.Segments => graphemes().segment(text)
/** What a field for passwords shows of one. */
export const dotsFor = (password: string): string => '•'.repeat([...cutGraphemes(password)].length)
export const cutWords = (text: string): Intl.Segments => words().segment(text)

/** As people order names: "Icon 2" before "icon 10". */
export const compareNames = (a: string, b: string): number => names().compare(a, b)

/** All threads of a process share the language data: a worker can read it for its page. */
export function readLanguageData(): void {
  names()
  graphemes()
  words()
}
