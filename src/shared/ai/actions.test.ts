/*
 * Checks the credit prices of sample runs, and that `costsCredits` agrees with whether each price
 * is above zero.
 */
import { expect, test } from 'vitest'
import { costsCredits, creditsFor } from './actions.ts'

test.each([
  ['rewrite', { input: 10_000, output: 500 }, 3],
  ['rewrite', {}, 1],
  ['remove-background', { megapixels: 0 }, 1],
  ['remove-background', { megapixels: 12.2 }, 5],
  ['vectorize', { colors: 16 }, 5],
  ['vectorize', { colors: 2 }, 2],
  ['make-image', { model: 'gpt-image-1' }, 2],
  ['make-image', { model: 'gemini-3-pro-image' }, 16],
  ['make-image', { model: 'gemini-2.5-flash-image' }, 8],
  ['erase-object', { megapixels: 4.2 }, 9],
  ['rename-layers', { input: 90_000 }, 0],
])('%s with %o costs %i', (action, measures, credits) => {
  expect(creditsFor(action, measures)).toBe(credits)
  expect(costsCredits(action)).toBe(credits > 0)
})
