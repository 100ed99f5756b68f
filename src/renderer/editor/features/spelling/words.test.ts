/*
 * Checks which words of a text are picked for spell checking, and that their offsets cut exactly
 * these words out of it.
 */
import { expect, test } from 'vitest'
import { checkableWordsOf } from './words.ts'

test.each([
  ['Don’t pay twice!', ['Don’t', 'pay', 'twice']],
  ['Ankara’da 3 günde, e-posta ile', ['Ankara’da', 'günde', 'posta', 'ile']],
  ['mail me@example.com or https://a.b/see?q=this, or www.site.com now', ['mail', 'or', 'or', 'now']],
  ['The UX of iPhone APIs at 20px: WELCOME', ['The', 'of', 'at', 'WELCOME']],
])('%s', (text, words) => {
  const found = checkableWordsOf(text)
  expect(found.map(({ word }) => word)).toEqual(words)
  expect(found.map(({ from, to }) => text.slice(from, to))).toEqual(words)
})

// Runs of 90,000 and 100,000 characters would make a slow pattern noticeable. `a1` repeated is
// refused for its digits.
test('quickly finds no words in long texts without spaces or in other scripts', () => {
  expect(checkableWordsOf(`${'日本語'.repeat(30_000)} привет ${'a1'.repeat(50_000)}`)).toEqual([])
})
