/**
 * The characters of scripts without spaces between words, such as Chinese and Thai. To be inserted into a character
 * class of a regular expression with the flag "u".
 */
export const UNSPACED_SCRIPTS =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}\\p{Script=Myanmar}' +
  // characters that Chinese and Japanese share: brackets, commas, long vowels and full-width characters
  '\\u3000-\\u30ff\\ufe30-\\ufe4f\\uff00-\\uffef'

const BEGINS_UNSPACED = new RegExp(`^[${UNSPACED_SCRIPTS}]`, 'u')

export const isUnspacedScript = (letter: string): boolean => BEGINS_UNSPACED.test(letter)
