/*
 * Checks how sources turn into list lines, and how arrow keys move through the positions derived
 * from such lines. The sources hold only colour variables in one collection.
 */
import { expect, test } from 'vitest'
import {
  type AssetSource,
  assetListLines,
  indexAfterArrowKey,
  itemPositions,
  type ListLine,
} from './asset-list.ts'

const source = (libraryName: string | undefined, names: string[]): AssetSource => ({
  libraryName,
  collections: [{ id: 'c', name: 'Theme' }] as never,
  variables: names.map((name) => ({ id: name, name, collection: 'c', type: 'COLOR', scopes: null })) as never,
  styles: [],
})
const told = (line: ListLine) =>
  'library' in line
    ? `[${line.library}]`
    : 'head' in line
      ? `${line.head}/${line.group}`
      : line.items.map(({ id }) => id).join(' ')

test('the file’s own variables come first, then each library with matches under its name', () => {
  const sources = [
    source(undefined, ['red', 'ink/blue']),
    source('Kit', ['ink/red']),
    source('Icons', ['line']),
  ]
  const lines = (query: string) => assetListLines(sources, { types: ['COLOR'] }, query, false).map(told)
  expect(lines('red')).toEqual(['Theme/', 'red', '[Kit]', 'Theme/ink', 'ink/red'])
  // Both words must occur in the name, in any case, so `ink/red` is left out.
  expect(lines('ink BL')).toEqual(['Theme/ink', 'ink/blue'])
})

test('arrow keys move along a row of colours and to the row below', () => {
  // As tiles, these fill a line of 8 (indexes 0 to 7) and one of 3 (8 to 10). The library's `b`
  // gets index 11.
  const names = Array.from({ length: 11 }, (_, i) => `a${i}`)
  const places = itemPositions(
    assetListLines([source(undefined, names), source('Kit', ['b'])], { types: ['COLOR'] }, '', true),
  )
  const walk = (from: number, ...keys: string[]) =>
    keys.reduce<number | null>((at, key) => indexAfterArrowKey(places, at ?? -1, `Arrow${key}`), from)
  expect(walk(-1, 'Down', 'Right', 'Down')).toBe(9)
  // Down lands on index 10, the short line's last item in column 2, so Up leads to 2, not back to
  // 7.
  expect(walk(7, 'Down', 'Up')).toBe(2)
  expect(walk(9, 'Down', 'Down')).toBe(11)
  expect(walk(7, 'Right')).toBeNull()
})
