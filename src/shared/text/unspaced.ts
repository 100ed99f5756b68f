/**
 * The characters of scripts that have no spaces between words, for a character class in a pattern with the flag "u".
 */
export const UNSPACED_SCRIPTS =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}\\p{Script=Myanmar}' +
  // characters that Chinese and Japanese share: brackets, commas, long vowels and full-width characters
  '\\u3000-\\u30ff\\ufe30-\\ufe4f\\uff00-\\uffef'

const BEGINS_UNSPACED = new RegExp(`^[${UNSPACED_SCRIPTS}]`, 'u')

export const isUnspacedScript = (letter: string): boolean => BEGINS_UNSPACED.test(letter)
