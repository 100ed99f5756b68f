import { tokenize } from '../../../../../shared/prototype/expressions/index.ts'

/**
 * Matches one word of a condition. Text in quotes belongs to a single word, but an apostrophe inside a word doesn't
 * start a quoted text.
 */
const EXPRESSION_WORD = /(?:(?<![\p{L}\p{N}_])(?:"[^"]*"|'[^']*')|[^\s"']|(?<=[\p{L}\p{N}_])["'])+/gu

/**
 * Splits a text into words once the user has finished the last one by typing a space. Before that, and while a
 * quotation mark is still open, the result is empty.
 */
export const finishedWords = (text: string): string[] =>
  /\S\s+$/.test(text) && !text.replace(EXPRESSION_WORD, '').trim() ? text.match(EXPRESSION_WORD)! : []

/**
 * Returns the index of the variable name that Enter inserts for the typed text, or -1 for none. An exact match takes
 * precedence. Numbers, strings, `true` and `false` are values, so no variable is suggested for them.
 */
export function suggestedNameIndex(typed: string, variableNames: readonly string[]): number {
  const tokens = tokenize(typed, [])
  if (!('error' in tokens) && tokens.some(({ kind }) => kind === 'num' || kind === 'str' || kind === 'bool'))
    return -1
  return variableNames.length > 0 ? Math.max(0, variableNames.indexOf(typed.trim())) : -1
}
