/** Letters and signs of the scripts that set no spaces between words, as a part of a pattern with the flag "u". */
export const UNSPACED =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}\\p{Script=Myanmar}' +
  // what Chinese and Japanese share: brackets, commas, long vowels, signs as wide as theirs
  '\\u3000-\\u30ff\\ufe30-\\ufe4f\\uff00-\\uffef'

const BEGINS_UNSPACED = new RegExp(`^[${UNSPACED}]`, 'u')

export const isUnspaced = (letter: string): boolean => BEGINS_UNSPACED.test(letter)
