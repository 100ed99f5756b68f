/*
 * Sorts the packaged Turkish word list with `sortedDictionary`, then looks words up in it together
 * with the package's file of endings.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createWordLookup } from '../src/renderer/workers/word-list.ts'
import { sortedDictionary } from './dictionaries.mjs'

test('finds Turkish words with endings, with a capital first letter and in capitals', () => {
  const file = (part: string) => readFileSync(`node_modules/dictionary-tr/index.${part}`, 'utf8')
  const bytes = (text: string) => new TextEncoder().encode(text)
  const { knows } = createWordLookup(bytes(file('aff')), bytes(sortedDictionary(file('dic'))), ['eposta'])
  const right = "a zırhlı abajurlar edildiğimin İstanbul İstanbul'da İSTANBUL Işık ışık ILIK eposta"
  const wrong = 'istanbul Isık abajurlarr abajr qqq ıİ'
  // Joining the known words again makes a failure show which word was missed in `right` or
  // accepted from `wrong`.
  expect([right, wrong].map((words) => words.split(' ').filter(knows).join(' '))).toEqual([right, ''])
})
