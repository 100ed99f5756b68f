import { expect, test } from 'vitest'
import { type Language, Speller } from './speller.ts'

const WORDS: Readonly<Record<Language, string>> = {
  en: "the fox jumps don't fat color organizing",
  tr: 'bu tilki Ankara sat yat kuş',
}

const speller = () =>
  new Speller('en', async (language) => {
    const words = WORDS[language].split(' ')
    return { knows: (word) => words.includes(word), suggest: () => words }
  })

test('accepts words that are in the dictionary of any language', async () => {
  const checks = speller()
  expect(await checks.areMisspelled(['the', 'fox', 'don’t'])).toEqual([false, false, false])
  expect(await checks.areMisspelled(['the', 'tilki', 'foks', 'Ankara’da', 'Ankarra’da'])).toEqual([
    false,
    false,
    true,
    false,
    true,
  ])
})

test('accepts British spelling, and reports no mistakes in other languages', async () => {
  const checks = speller()
  expect(await checks.areMisspelled(['colour', 'organising', 'coloor'])).toEqual([false, false, true])
  const german = 'der schnelle braune Fuchs springt über den faulen Hund'.split(' ')
  expect(await checks.areMisspelled(german)).not.toContain(true)
})

test('suggests words in the language of the text', async () => {
  const checks = speller()
  expect((await checks.suggest('fatt'))[0]).toBe('the')
  expect((await checks.suggest('kus'))[0]).toBe('kuş')
  await checks.areMisspelled(['bu', 'tilki', 'yatt'])
  expect((await checks.suggest('yatt'))[0]).toBe('bu')
})

test('never reports invalid or very long words, and checks only the start of long texts', async () => {
  const checks = speller()
  const long = 'x'.repeat(64)
  expect(await checks.areMisspelled([long, long.slice(1), null, 7])).toEqual([false, true, false, false])
  expect(await checks.areMisspelled(Array(3000).fill('x'))).toHaveLength(2000)
})
