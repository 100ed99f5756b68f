/*
 * Checks how a condition is read while it's being typed: when its words count as finished, and
 * which variable name is suggested.
 */
import { expect, test } from 'vitest'
import { finishedWords, suggestedNameIndex } from './expression-typing.ts'

test('splits a condition at spaces, except for those inside strings', () => {
  // Each row is a text followed by its expected words. A row without words expects the trimmed
  // text as the only word.
  for (const [text, ...words] of [
    ['count '],
    ['a == b ', 'a', '==', 'b'],
    ['name == "two  count" ', 'name', '==', '"two  count"'],
    ["name=='a b' ", "name=='a b'"],
    ['"it\'s here" ', '"it\'s here"'],
    ["user's ", "user's"],
    ['"" ', '""'],
  ] as const)
    expect(finishedWords(text)).toEqual(words.length > 0 ? words : [text.trim()])
  // These either don't end in a space after a word or still have an open quotation mark.
  for (const open of ['', ' ', 'count', '"two ', 'name == "two  ', '"a b" == \'c '])
    expect(finishedWords(open)).toEqual([])
})

test('suggests a variable by a part of its name, prefers an exact match, and suggests none for values', () => {
  const names = ['Heading 3', 'isTrue', 'counter', 'count']
  for (const value of ['3', '-3', '3)', 'true', '"count"']) expect(suggestedNameIndex(value, names)).toBe(-1)
  // 'counter' comes earlier in the list, but the exact name at index 3 wins. Without an exact
  // match, the first name is taken.
  expect(suggestedNameIndex('count', names)).toBe(3)
  expect(suggestedNameIndex('coun', names)).toBe(0)
  expect(suggestedNameIndex('coun', [])).toBe(-1)
})
