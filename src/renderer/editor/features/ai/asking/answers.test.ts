import { expect, test } from 'vitest'
import { readNamesSoFar, readRename, readTexts, readTextsSoFar } from './answers.ts'

const WORDS = 'Fırın 🥐\nher gün\\taze "çıtır"'

test('wherever an answer is cut, its texts hold whole signs only and grow towards what they say in the end', () => {
  const escaped = [...JSON.stringify(WORDS)]
    .map((sign) =>
      sign > '~'
        ? [...sign.split('')].map((half) => `\\u${half.charCodeAt(0).toString(16).padStart(4, '0')}`).join('')
        : sign,
    )
    .join('')
  for (const value of [JSON.stringify(WORDS), escaped]) {
    const raw = `Here: {"texts": [{"id": "1:2", "characters": ${value}}, {"id": "1:3", "characters": "a\\r\\nb"}]}`
    let before = ''
    for (let cut = 0; cut <= raw.length; cut++) {
      const text = readTextsSoFar(raw.slice(0, cut), ['1:2']).get('1:2') ?? ''
      expect(WORDS.startsWith(text) && !/\p{Surrogate}/u.test(text), JSON.stringify(text)).toBe(true)
      expect(text.length).toBeGreaterThanOrEqual(before.length)
      before = text
    }
    expect(before).toBe(WORDS)
    expect(readTextsSoFar(raw, ['1:3']).get('1:3')).toBe('a\nb')
  }
})

test('names count once their last letter has come', () => {
  const raw =
    '{"names":[{"id":"1:2","name":" Sign  up\\n button "},{"id":"9:9","name":"No"},{"id":"1:3","name":"Ava'
  expect([...readNamesSoFar(raw, ['1:2', '1:3'])]).toEqual([['1:2', 'Sign up button']])
})

test.each<[string, () => unknown, RegExp]>([
  ['a name that is none', () => readRename({ names: [{ id: '1', name: 4 }] }, ['1']), /an id and a name/],
  ['nothing but blanks', () => readRename({ names: [{ id: '1', name: ' ' }] }, ['1']), /renamed none/],
  ['other layers', () => readTexts({ texts: [{ id: '2', characters: 'a' }] }, ['1']), /changed none/],
  ['no list', () => readTexts({}, ['1']), /changed none/],
  [
    'cards that say the same',
    () => readTexts({ texts: ['1', '2'].map((id) => ({ id, characters: 'a' })) }, ['1', '2'], [['1', '2']]),
    /same text/,
  ],
  [
    'what another part of the list was given',
    () => readTexts({ texts: [{ id: '1', characters: 'a' }] }, ['1'], [['1']], () => ['a']),
    /same text/,
  ],
])('an answer with %s is refused', (_what, read, reason) => {
  expect(read).toThrow(reason)
})
