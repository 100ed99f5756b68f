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

test('a word is right when one of the languages has it', async () => {
  const checks = speller()
  expect(await checks.misspelled(['the', 'fox', 'don’t'])).toEqual([false, false, false])
  expect(await checks.misspelled(['the', 'tilki', 'foks', 'Ankara’da', 'Ankarra’da'])).toEqual([
    false,
    false,
    true,
    false,
    true,
  ])
})

test('British spelling is right, and a text in another language isn’t full of mistakes', async () => {
  const checks = speller()
  expect(await checks.misspelled(['colour', 'organising', 'coloor'])).toEqual([false, false, true])
  const german = 'der schnelle braune Fuchs springt über den faulen Hund'.split(' ')
  expect(await checks.misspelled(german)).not.toContain(true)
})

test('suggestions come in the language of the text', async () => {
  const checks = speller()
  expect((await checks.suggest('fatt'))[0]).toBe('the')
  expect((await checks.suggest('kus'))[0]).toBe('kuş')
  await checks.misspelled(['bu', 'tilki', 'yatt'])
  expect((await checks.suggest('yatt'))[0]).toBe('bu')
})

test('what is no word, too long or too far down is never wrong', async () => {
  const checks = speller()
  const long = 'x'.repeat(64)
  expect(await checks.misspelled([long, long.slice(1), null, 7])).toEqual([false, true, false, false])
  expect(await checks.misspelled(Array(3000).fill('x'))).toHaveLength(2000)
})
