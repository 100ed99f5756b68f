import { expect, test } from 'vitest'
import { type Language, Speller } from './speller.ts'

const WORDS: Readonly<Record<Language, string>> = {
  en: "the fox jumps don't fat color organizing",
  tr: 'bu tilki Ankara sat yat',
}

function speller(first: Language = 'en') {
  const loaded: Language[] = []
  const load = async (language: Language) => {
    loaded.push(language)
    const words = WORDS[language].split(' ')
    return { knows: (word: string) => words.includes(word), suggest: () => words }
  }
  return { loaded, speller: new Speller(first, load) }
}

test('a word is right when one of the languages has it, and the second is read only when it is needed', async () => {
  const { loaded, speller: checks } = speller()
  expect(await checks.misspelled(['the', 'fox', 'don’t'])).toEqual([false, false, false])
  expect(loaded).toEqual(['en'])
  expect(await checks.misspelled(['the', 'tilki', 'foks', 'Ankara’da', 'Ankarra’da'])).toEqual([
    false,
    false,
    true,
    false,
    true,
  ])
})

test('British spelling is right, and a text in another language isn’t full of mistakes', async () => {
  const { speller: checks } = speller()
  expect(await checks.misspelled(['colour', 'organising', 'coloor'])).toEqual([false, false, true])
  const german = 'der schnelle braune Fuchs springt über den faulen Hund'.split(' ')
  expect(await checks.misspelled(german)).not.toContain(true)
})

test('suggestions come in the language of the text', async () => {
  const { speller: checks } = speller()
  expect((await checks.suggest('fatt'))[0]).toBe('the')
  await checks.misspelled(['bu', 'tilki', 'yatt'])
  expect((await checks.suggest('yatt'))[0]).toBe('bu')
})

test('what is no word, too long or too far down is never wrong', async () => {
  const { speller: checks } = speller()
  const long = 'x'.repeat(64)
  expect(await checks.misspelled([long, long.slice(1), null, 7])).toEqual([false, true, false, false])
  expect(await checks.misspelled(Array(3000).fill('x'))).toHaveLength(2000)
})
