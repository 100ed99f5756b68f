import type { Dictionary } from './hunspell.ts'

const LANGUAGES = ['en', 'tr'] as const
export type Language = (typeof LANGUAGES)[number]

/** Maximum number of words to check in a text. The rest isn't checked. */
const MAX_WORDS = 2000
/** Maximum length of a word to check, in characters. */
const MAX_WORD_LENGTH = 63
const MAX_SUGGESTIONS = 5

/**
 * Converts a word to the form used in dictionaries, which have straight apostrophes. The canvas replaces typed
 * apostrophes by curly ones.
 */
const normaliseWord = (word: string) => word.normalize().replaceAll('’', "'")

/**
 * Maps plain letters to the Turkish letters that people may mean by them, because many keyboards don't have the Turkish
 * ones.
 */
const TURKISH_LETTERS: Readonly<Record<string, string>> = {
  c: 'ç',
  g: 'ğ',
  i: 'ı',
  o: 'ö',
  s: 'ş',
  u: 'ü',
  C: 'Ç',
  G: 'Ğ',
  I: 'İ',
  O: 'Ö',
  S: 'Ş',
  U: 'Ü',
}
/** Maximum number of letters to vary in a word. Each doubles the number of spellings to look up. */
const MAX_VARIED_LETTERS = 10

/**
 * Returns all spellings of a word that result from replacing some of its letters by similar Turkish ones: "kus" becomes
 * "kus", "kuş", "küs" and "küş".
 */
function turkishLetterVariants(word: string): string[] {
  let words = ['']
  let left = MAX_VARIED_LETTERS
  for (const letter of word) {
    const other = TURKISH_LETTERS[letter]
    const both = other && left-- > 0 ? [letter, other] : [letter]
    words = words.flatMap((begun) => both.map((next) => begun + next))
  }
  return words
}

/** Removes the ending of a Turkish name, which follows an apostrophe: "Ankara'da" (in Ankara) becomes "Ankara". */
const withoutTurkishEnding = (word: string) => word.split("'", 1)[0]!

/** Replacements that convert British to American spelling, because the English dictionary only has American words. */
const BRITISH: readonly [RegExp, string][] = [
  [/our/, 'or'],
  [/([iy])s(e[drs]?|ers|ing|ations?)$/, '$1z$2'],
  [/tre(s?)$/, 'ter$1'],
  [/ll(ed|ing|ers?)$/, 'l$1'],
  [/ogue(s?)$/, 'og$1'],
]
const toAmericanSpelling = (word: string) =>
  BRITISH.reduce((now, [british, other]) => now.replace(british, other), word)

/**
 * If a text has at least `words` words, and more than this `share` of them is unknown, it is probably in another
 * language. None of its words are reported as wrong then.
 */
const FOREIGN = { words: 6, share: 2 / 3 }

/**
 * Checks spelling in texts that may mix several languages. A word is correct if the dictionary of any language has it.
 */
export class Speller {
  /** The language of most words in the last text. Its dictionary is tried first. */
  #mainLanguage: Language
  readonly #dictionaries = new Map<Language, Promise<Dictionary>>()

  constructor(
    first: Language,
    private readonly load: (language: Language) => Promise<Dictionary>,
  ) {
    this.#mainLanguage = first
  }

  /**
   * Returns for each word whether it is misspelled. The result is shorter than `words` if there are more than
   * `MAX_WORDS`.
   */
  async areMisspelled(words: readonly unknown[]): Promise<boolean[]> {
    const asked = words.slice(0, MAX_WORDS)
    const texts = asked.filter(
      (word): word is string => typeof word === 'string' && word.length <= MAX_WORD_LENGTH,
    )
    const all = [...new Set(texts)]
    const [first, second] = this.#languagesInOrder()
    const left = await this.#findUnknownWords(first, all)
    // load the second dictionary now: nearly every text contains a name that the first one doesn't have
    void this.#dictionary(second)
    const unknown = new Set(left.length > 0 ? await this.#findUnknownWords(second, left) : [])
    if (2 * (left.length - unknown.size) > all.length) this.#mainLanguage = second
    if (all.length >= FOREIGN.words && unknown.size > FOREIGN.share * all.length) unknown.clear()
    return asked.map((word) => unknown.has(word as string))
  }

  async suggest(word: string): Promise<string[]> {
    if (word.length > MAX_WORD_LENGTH) return []
    const written = normaliseWord(word)
    const turkish = await this.#dictionary('tr')
    const found = turkishLetterVariants(written).filter((each) => turkish.knows(each))
    for (const language of this.#languagesInOrder()) {
      if (found.length > 0 && language !== this.#mainLanguage) break
      const dictionary = await this.#dictionary(language)
      found.push(...(await dictionary.suggest(written)))
    }
    return [...new Set(found)].slice(0, MAX_SUGGESTIONS)
  }

  #languagesInOrder(): [Language, Language] {
    return this.#mainLanguage === 'en' ? ['en', 'tr'] : ['tr', 'en']
  }

  #dictionary(language: Language): Promise<Dictionary> {
    let dictionary = this.#dictionaries.get(language)
    if (!dictionary) {
      this.#dictionaries.set(language, (dictionary = this.load(language)))
      // after a failure, the next request tries again
      dictionary.catch(() => this.#dictionaries.delete(language))
    }
    return dictionary
  }

  async #findUnknownWords(language: Language, words: readonly string[]): Promise<string[]> {
    const dictionary = await this.#dictionary(language)
    return words.filter((word) => {
      const written = normaliseWord(word)
      if (dictionary.knows(written)) return false
      const other = language === 'en' ? toAmericanSpelling(written) : withoutTurkishEnding(written)
      return other === written || !dictionary.knows(other)
    })
  }
}
