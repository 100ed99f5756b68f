/*
 * Checks how style ids and paragraph settings follow their characters when a text is edited or
 * restyled. Inputs are small texts with one id per UTF-16 unit, where 0 means the layer's own
 * style. Expected lists are empty when all ids would be 0.
 */
import { expect, test } from 'vitest'
import {
  fitStyleListsToText,
  removeStyleFields,
  replaceChangedCharacters,
  replaceTextRange,
  type StyledText,
  styleTextRange,
} from './edit-text.ts'

/**
 * Id 0 gets no table entry; id 2, for example, gets font size 20.
 */
const text = (characters: string, ids: number[] = [], lines?: StyledText['lines']): StyledText => ({
  characters,
  characterStyleIDs: ids,
  styleOverrideTable: [...new Set(ids)]
    .filter(Boolean)
    .map((styleID) => ({ styleID, fontSize: styleID * 10 })),
  ...(lines && { lines }),
})

// Inserted characters take the style of the first replaced one. Pure insertions take it from the
// character before, but at the start of a paragraph from the one after, if any: 5 rather than 4 in
// `a\nb`.
test.each([
  ['the second of three characters by two', text('abc', [1, 2, 3]), 1, 2, 'xy', [1, 2, 2, 3]],
  ['nothing at the end', text('ab', [4, 0]), 2, 2, 'x', [4, 0, 0]],
  ['nothing after a last empty line', text('ab\n', [0, 4, 4]), 3, 3, 'x', [0, 4, 4, 4]],
  ['nothing where a paragraph begins', text('a\nb', [4, 4, 5]), 2, 2, 'x', [4, 4, 5, 5]],
  ['everything', text('abc', [2, 2, 2]), 0, 3, 'xy', [2, 2]],
  ['everything in the own style', text('abc', [0, 2, 2]), 0, 3, 'xy', []],
])('replacing %s', (_, data, from, to, insert, ids) => {
  expect(replaceTextRange(data, from, to, insert).characterStyleIDs).toEqual(ids)
})

test('paragraphs keep their settings', () => {
  const bullet = { lineType: 'UNORDERED_LIST', indentationLevel: 1 }
  const plain = { lineType: 'PLAIN' }
  const list = text('a\nb\nc', [], [bullet, bullet, plain])
  expect(replaceChangedCharacters(list, 'b\nc').lines).toEqual([bullet, plain])
  expect(replaceTextRange(list, 3, 3, '\nnew').lines).toEqual([bullet, bullet, bullet, plain])
  expect(replaceChangedCharacters(list, 'ab\nc').lines).toEqual([bullet, plain])
  // Only one setting is given for two paragraphs, so the last one also covers the rest.
  expect(replaceChangedCharacters(text('a\nb', [], [bullet]), 'a\nb\nc').lines).toEqual([
    bullet,
    bullet,
    bullet,
  ])
})

test('a change never splits a surrogate pair', () => {
  // Both emoji start with the same high surrogate, so comparing single units would find a change
  // only in the second half.
  const data = text('😀', [1, 1])
  expect(replaceChangedCharacters(data, '😁')).toMatchObject({ characters: '😁', characterStyleIDs: [1, 1] })
})

test('equal styles share an entry, and unused ones are removed', () => {
  const layer = { fontSize: 16 }
  const once = styleTextRange(text('abcdef'), layer, 0, 2, { fontSize: 20 })
  const twice = styleTextRange(once, layer, 4, 6, { fontSize: 20 })
  expect(twice.characterStyleIDs).toEqual([1, 1, 0, 0, 1, 1])
  expect(twice.styleOverrideTable).toEqual([{ styleID: 1, fontSize: 20 }])
  const mixed = styleTextRange(twice, layer, 1, 5, { textCase: 'UPPER' })
  // Characters 1 and 4 combine both overrides as id 2, while 2 and 3 only have the new one.
  expect(mixed.characterStyleIDs).toEqual([1, 2, 3, 3, 2, 1])
  expect(styleTextRange(twice, layer, 0, 6, { fontSize: 16 })).toMatchObject({
    characterStyleIDs: [],
    styleOverrideTable: [],
  })
  // Without the font size, id 1 has no overrides left and becomes 0, and id 2 equals id 3.
  expect(removeStyleFields(mixed, ['fontSize']).characterStyleIDs).toEqual([0, 3, 3, 3, 3, 0])
})

// Cutting five ids to three leaves only zeros, hence the empty list.
test('shortens lists to the length of the text, and repeats the last settings for paragraphs without any', () => {
  const bullet = { lineType: 'UNORDERED_LIST' }
  expect(
    fitStyleListsToText({ characters: 'a\nb', characterStyleIDs: [0, 0, 0, 4, 4], lines: [bullet] }),
  ).toEqual({
    characters: 'a\nb',
    characterStyleIDs: [],
    lines: [bullet, bullet],
  })
})
