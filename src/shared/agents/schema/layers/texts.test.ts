import { expect, test } from 'vitest'
import { MAX_SHOWN_TEXT } from '../limits.ts'
import { convertLayerProperties, readProps } from './index.ts'
import { TEXT_PROPERTIES } from './texts.ts'

/** A long text of which agents see only the beginning. That part ends with a space. */
const story = Array.from({ length: 900 }, (_, at) => `Line ${1000 + at} of it all `).join('')
const told = story.slice(0, MAX_SHOWN_TEXT)
const rest = story.slice(MAX_SHOWN_TEXT)
const lines = (text: string) => text.replaceAll(/Line (\d*[05]) /g, 'Row $1 ')

test.each([
  ['with a word changed in its last line', told.replace(/it all $/, 'this all '), null],
  ['without the space at its end', told.trimEnd(), told],
  ['with words changed everywhere', lines(told), null],
  ['with additional lines', `${told}And a new end. `, null],
  ['with only its first half', `${told.slice(0, 2500)}. `, null],
])('keeps the end of a long text if an agent writes the visible part %s', (_, written, begins) => {
  const node = { type: 'TEXT', textData: { characters: story } } as const
  const { textData } = TEXT_PROPERTIES.characters.toFields(written, { node })
  expect(textData?.characters).toBe((begins ?? written) + rest)
})

test.each([
  ['a text that says something else', 'Soon'],
  ['a text of the same length', 'word '.repeat(1000)],
  ['no text', ''],
  ['the whole text with a changed end', story.replace(/it all $/, 'it.')],
  ['the whole text, shortened', story.slice(0, MAX_SHOWN_TEXT + 200)],
])('%s replaces a long text', (_, written) => {
  const node = { type: 'TEXT', textData: { characters: story } } as const
  expect(TEXT_PROPERTIES.characters.toFields(written, { node }).textData?.characters).toBe(written)
})

test('ranges have their own style, and are read as they were written', () => {
  const looks = { fontFamily: 'Inter', fontSize: 16, fills: '#111111' }
  const styledRanges = [
    { start: 0, end: 3, fontStyle: 'Bold' },
    { start: 8, end: 11, fontStyle: 'Regular', fontSize: 16, textDecoration: 'UNDERLINE', fills: '#0055FF' },
  ]
  const spec = { characters: 'Tea and pot', ...looks, styledRanges }
  const { fields, rejected } = convertLayerProperties(spec, { type: 'TEXT' }, null)
  expect(rejected).toEqual([])
  expect(fields.textData?.characterStyleIDs).toEqual([1, 1, 1, 0, 0, 0, 0, 0, 2, 2, 2])
  const read = readProps({ type: 'TEXT', ...fields }, null, ['styledRanges'])
  expect(read).toMatchObject({
    styledRanges: [
      { start: 0, end: 3, fontFamily: 'Inter', fontStyle: 'Bold' },
      { start: 8, end: 11, textDecoration: 'UNDERLINE', fills: [{ color: '#0055FF' }] },
    ],
  })
  expect(
    convertLayerProperties({ styledRanges: [{ start: 0, end: 99 }] }, { type: 'TEXT', ...fields }, null)
      .rejected,
  ).toHaveLength(1)
})
