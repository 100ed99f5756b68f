import { getLocale } from '../../../../../shared/i18n/index.ts'

/** The codes of the languages into which texts can be translated. */
const TRANSLATE_LANGUAGES = [
  ...['en', 'tr', 'es', 'fr', 'de', 'it', 'pt-BR', 'pt-PT', 'nl', 'sv', 'da', 'nb', 'fi', 'is', 'pl', 'cs'],
  ...['sk', 'hu', 'ro', 'bg', 'el', 'ru', 'uk', 'sr', 'hr', 'sl', 'sq', 'mk', 'lt', 'lv', 'et', 'ar', 'he'],
  ...['fa', 'ur', 'hi', 'bn', 'pa', 'ta', 'te', 'ja', 'ko', 'zh-Hans', 'zh-Hant', 'th', 'vi', 'id', 'ms'],
  ...['fil', 'sw', 'az', 'kk', 'uz', 'ka', 'hy', 'ku', 'af', 'ca', 'eu', 'gl', 'ga', 'cy'],
]

export interface Language {
  code: string
  /** The English name, which is used in the instructions to the model. */
  english: string
  /** The name in the language of the user interface. */
  name: string
}

const languageNamesIn = (locale: string) => {
  const names = new Intl.DisplayNames([locale], { type: 'language' })
  return (code: string) => names.of(code) ?? code
}

/** Returns the languages whose name contains the query, in English or in the language of the user interface. */
export function findLanguages(query: string): Language[] {
  const locale = getLocale()
  const [english, own] = [languageNamesIn('en'), languageNamesIn(locale)]
  const [plain, local] = [query.trim().toLowerCase(), query.trim().toLocaleLowerCase(locale)]
  return TRANSLATE_LANGUAGES.map((code) => ({ code, english: english(code), name: own(code) })).filter(
    (each) =>
      each.english.toLowerCase().includes(plain) || each.name.toLocaleLowerCase(locale).includes(local),
  )
}
