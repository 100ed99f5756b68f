/*
 * Checks how list entries are matched across an edit, first with letters standing for entries,
 * then with objects, and last through the ids built on that matching.
 */
import { expect, it } from 'vitest'
import { EntryIds, mapOldToNewEntryIndices, mapOldToNewIndices } from './moved-entries.ts'

const GONE = null

// Each result is indexed by old position and holds the new one. In 'abc' to 'Bc', c matches from
// the end, but a and b both get null, because a shorter list leaves no way to tell which of them
// became B.
it.each([
  ['one before it goes', 'abc', 'bc', [GONE, 0, 1]],
  ['the first of several that are alike', 'akk', 'kk', [GONE, 0, 1]],
  ['one among others like it', 'kak', 'ak', [GONE, 0, 1]],
  ['one comes before them', 'ab', 'nab', [1, 2]],
  ['one comes between them', 'ab', 'anb', [0, 2]],
  ['the last one is put first', 'abc', 'cab', [1, 2, 0]],
  ['two change places', 'ab', 'ba', [1, 0]],
  ['one changes', 'abc', 'aBc', [0, 1, 2]],
  ['one becomes like another', 'abab', 'bbab', [0, 1, 2, 3]],
  ['one moves and changes', 'abc', 'acB', [0, 2, 1]],
  ['one changes while another goes', 'abc', 'Bc', [GONE, GONE, 1]],
  ['one comes while another changes', 'abc', 'aBcn', [0, 1, 2]],
  ['all go', 'ab', '', [GONE, GONE]],
])('finds entries again when %s', (_, before, after, to) => {
  expect(mapOldToNewIndices([...before], [...after])).toEqual(to)
})

it('compares entries by their values, where a missing value equals the default', () => {
  const red = { color: { r: 1 } }
  const blue = { color: { b: 1 } }
  expect(mapOldToNewEntryIndices([red, blue], [{ ...blue, visible: true, opacity: 1 }])).toEqual([null, 0])
})

// The calls build on each other, since each list is compared only with the previous one. Once a is
// dropped its id 0 is forgotten, so on return it gets 3.
it('keeps the id of an entry while it changes, and uses no id twice', () => {
  const names = new EntryIds()
  const [a, b, c] = [{ at: 1 }, { at: 2 }, { at: 3 }]
  const [first, second, third] = names.assignIds([a, b, c])
  const changed = { at: 20 }
  expect(names.assignIds([a, changed, c])).toEqual([first, second, third])
  expect(names.assignIds([changed, c])).toEqual([second, third])
  const back = names.assignIds([a, changed, c])
  expect(back.slice(1)).toEqual([second, third])
  expect([first, second, third]).not.toContain(back[0])
})
