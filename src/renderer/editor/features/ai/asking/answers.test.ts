/*
 * Checks how model answers are read, both while they arrive and once they are complete. The
 * partial readers get raw text cut off at some point and must return what is certain so far. The
 * parsers for complete answers get parsed JSON and must throw when nothing in it can be used.
 */
import { expect, test } from 'vitest'
import { parseLayerNames, parseLayerTexts, parsePartialNames, parsePartialTexts } from './answers.ts'

/**
 * The emoji takes two UTF-16 units, and the line break, backslash and quotes become escapes in
 * JSON, so a cut can land inside each of them.
 */
const WORDS = 'Fırın 🥐\nher gün\\taze "çıtır"'

test('partial answers contain only whole characters, and their texts only get longer', () => {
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
      const text = parsePartialTexts(raw.slice(0, cut), ['1:2']).get('1:2') ?? ''
      // With the `u` flag, the pattern matches a lone half of a pair but not a complete pair.
      expect(WORDS.startsWith(text) && !/\p{Surrogate}/u.test(text), JSON.stringify(text)).toBe(true)
      expect(text.length).toBeGreaterThanOrEqual(before.length)
      before = text
    }
    expect(before).toBe(WORDS)
    expect(parsePartialTexts(raw, ['1:3']).get('1:3')).toBe('a\nb')
  }
})

test('reads a name only when it is complete', () => {
  const raw =
    '{"names":[{"id":"1:2","name":" Sign  up\\n button "},{"id":"9:9","name":"No"},{"id":"1:3","name":"Ava'
  expect([...parsePartialNames(raw, ['1:2', '1:3'])]).toEqual([['1:2', 'Sign up button']])
})

test.each<[string, () => unknown, RegExp]>([
  [
    'a name that isn’t a text',
    () => parseLayerNames({ names: [{ id: '1', name: 4 }] }, ['1']),
    /an id and a name/,
  ],
  ['an empty name', () => parseLayerNames({ names: [{ id: '1', name: ' ' }] }, ['1']), /renamed none/],
  ['other layers', () => parseLayerTexts({ texts: [{ id: '2', characters: 'a' }] }, ['1']), /changed none/],
  ['no list', () => parseLayerTexts({}, ['1']), /changed none/],
  [
    'the same text for repeated cards',
    () =>
      parseLayerTexts({ texts: ['1', '2'].map((id) => ({ id, characters: 'a' })) }, ['1', '2'], [['1', '2']]),
    /same text/,
  ],
  [
    'a text that an earlier batch has used',
    () => parseLayerTexts({ texts: [{ id: '1', characters: 'a' }] }, ['1'], [['1']], () => ['a']),
    /same text/,
  ],
])('refuses an answer with %s', (_what, read, reason) => {
  expect(read).toThrow(reason)
})
