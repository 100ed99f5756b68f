import { tokenize } from '../../../../../shared/prototype/expressions/index.ts'

/** How a condition's words are read while somebody types them. */

/** Strings are of one piece; an apostrophe within a word begins none. */
const WORD = /(?:(?<![\p{L}\p{N}_])(?:"[^"]*"|'[^']*')|[^\s"']|(?<=[\p{L}\p{N}_])["'])+/gu

/** The words of a text that ends with a space; none while a string is open, whose spaces are its own. */
export const finishedWords = (text: string): string[] =>
  /\S\s+$/.test(text) && !text.replace(WORD, '').trim() ? text.match(WORD)! : []

/**
 * Which of the listed names Enter takes for what is typed: that very name before longer ones. None (-1) for numbers,
 * strings, true and false, which mean themselves.
 */
export function suggested(typed: string, names: readonly string[]): number {
  const tokens = tokenize(typed, [])
  if (!('error' in tokens) && tokens.some(({ kind }) => kind === 'num' || kind === 'str' || kind === 'bool'))
    return -1
  return names.length > 0 ? Math.max(0, names.indexOf(typed.trim())) : -1
}
