import type { Dictionary } from './hunspell.ts'

const LANGUAGES = ['en', 'tr'] as const
export type Language = (typeof LANGUAGES)[number]

/** Longer texts are checked as far as this, and longer words never. */
const MOST_WORDS = 2000
const LONGEST = 63
const MOST_SUGGESTIONS = 5

/** As dictionaries write them: the canvas turns typed apostrophes into curly ones. */
const plain = (word: string) => word.normalize().replaceAll('’', "'")

/** Turkish letters that other keyboards lack. */
const ACCENTED: Readonly<Record<string, string>> = {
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
const MOST_ACCENTS = 10

/** The word with each choice of those letters. */
function accented(word: string): string[] {
  let words = ['']
  let left = MOST_ACCENTS
  for (const letter of word) {
    const other = ACCENTED[letter]
    const both = other && left-- > 0 ? [letter, other] : [letter]
    words = words.flatMap((begun) => both.map((next) => begun + next))
  }
  return words
}

/** Turkish puts the endings of names behind an apostrophe, whatever the name. */
const stem = (word: string) => word.split("'", 1)[0]!

/** The dictionary is of American English, and Britons are right too. */
const BRITISH: readonly [RegExp, string][] = [
  [/our/, 'or'],
  [/([iy])s(e[drs]?|ers|ing|ations?)$/, '$1z$2'],
  [/tre(s?)$/, 'ter$1'],
  [/ll(ed|ing|ers?)$/, 'l$1'],
  [/ogue(s?)$/, 'og$1'],
]
const american = (word: string) =>
  BRITISH.reduce((now, [british, other]) => now.replace(british, other), word)

/** A longer text of which so much is unknown is in another language: nothing in it is wrong. */
const FOREIGN = { words: 6, share: 2 / 3 }

/** Knows words of several languages, since people mix them: a word is right if one of them has it. */
export class Speller {
  /** The language that most words of the last text were in. */
  #leading: Language
  readonly #dictionaries = new Map<Language, Promise<Dictionary>>()

  constructor(
    first: Language,
    private readonly load: (language: Language) => Promise<Dictionary>,
  ) {
    this.#leading = first
  }

  /** One answer for each word. */
  async misspelled(words: readonly unknown[]): Promise<boolean[]> {
    const asked = words.slice(0, MOST_WORDS)
    const texts = asked.filter((word): word is string => typeof word === 'string' && word.length <= LONGEST)
    const all = [...new Set(texts)]
    const [first, second] = this.#order()
    const left = await this.#unknown(first, all)
    // nearly every text has a name in it that the first doesn't know
    void this.#dictionary(second)
    const unknown = new Set(left.length > 0 ? await this.#unknown(second, left) : [])
    if (2 * (left.length - unknown.size) > all.length) this.#leading = second
    if (all.length >= FOREIGN.words && unknown.size > FOREIGN.share * all.length) unknown.clear()
    return asked.map((word) => unknown.has(word as string))
  }

  async suggest(word: string): Promise<string[]> {
    if (word.length > LONGEST) return []
    const written = plain(word)
    const turkish = await this.#dictionary('tr')
    const found = accented(written).filter((each) => turkish.knows(each))
    for (const language of this.#order()) {
      if (found.length > 0 && language !== this.#leading) break
      const dictionary = await this.#dictionary(language)
      found.push(...(await dictionary.suggest(written)))
    }
    return [...new Set(found)].slice(0, MOST_SUGGESTIONS)
  }

  #order(): [Language, Language] {
    return this.#leading === 'en' ? ['en', 'tr'] : ['tr', 'en']
  }

  #dictionary(language: Language): Promise<Dictionary> {
    let dictionary = this.#dictionaries.get(language)
    if (!dictionary) {
      this.#dictionaries.set(language, (dictionary = this.load(language)))
      // whoever asks next tries again
      dictionary.catch(() => this.#dictionaries.delete(language))
    }
    return dictionary
  }

  async #unknown(language: Language, words: readonly string[]): Promise<string[]> {
    const dictionary = await this.#dictionary(language)
    return words.filter((word) => {
      const written = plain(word)
      if (dictionary.knows(written)) return false
      const other = language === 'en' ? american(written) : stem(written)
      return other === written || !dictionary.knows(other)
    })
  }
}
