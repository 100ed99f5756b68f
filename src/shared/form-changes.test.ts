/*
 * Checks that one user's edits of a form can be combined with what others stored in the meantime:
 * first which fields count as changed, then how lists merge, then both together. The list cases
 * are written as words separated by spaces, so item order is tested along with content.
 */
import { expect, test } from 'vitest'
import { applyFormChanges, findChangedFields, findFormChanges, mergeListChanges } from './form-changes.ts'

test('returns only the fields that were changed in a form', () => {
  interface Rules {
    links?: boolean
    hours: number | null
    seats: { full: string }
  }
  const opened: Rules = { links: true, hours: 24, seats: { full: 'admin' } }
  // The copy of `seats` is a new object with the same content, so this fails if fields are
  // compared by reference.
  expect(findChangedFields(opened, { ...opened, seats: { full: 'admin' } })).toEqual({})
  // toEqual tells a null from a missing key but not an undefined, so the next check compares
  // entries.
  expect(findChangedFields(opened, { ...opened, hours: null })).toEqual({ hours: null })
  // `undefined` removes the field's own value, so that an inherited one applies again
  expect(Object.entries(findChangedFields(opened, { ...opened, links: undefined }))).toEqual([
    ['links', undefined],
  ])
})

// The lists are the stored one, the one before the edit, the one after it and the result. In
// "others added", y is kept because it wasn't in the old list, then x goes in at its own index 2,
// which gives a b x y.
test.each([
  ['nobody else changed it', 'a b c', 'a b c', 'c x a', 'c x a'],
  ['others added', 'a b y', 'a b', 'a b x', 'a b x y'],
  ['others removed', 'a', 'a b', 'a b x', 'a x'],
  ['both added the same', 'a x', 'a', 'a x', 'a x'],
  ['one was removed here, one there', 'b c', 'a b c', 'a b', 'b'],
  ['nothing was touched here', 'z y', 'a b', 'a b', 'z y'],
])('merges a changed list with other users’ changes: %s', (_, now, before, after, next) => {
  expect(mergeListChanges(now.split(' '), before.split(' '), after.split(' '))).toEqual(next.split(' '))
})

test('changes items with an id without moving them', () => {
  // The first character is the id. A "?" gets an empty one, so such items are matched by their
  // content.
  const items = (...texts: string[]) =>
    texts.map((each) => ({ id: each[0] === '?' ? '' : each[0], text: each }))
  const after = items('a+', 'b', 'c+', '?', '?')
  // in the meantime, another user has changed "b" and removed "c"
  expect(mergeListChanges(items('a', 'b*', 'd'), items('a', 'b', 'c'), after, ({ id }) => id)).toEqual(
    items('a+', 'b*', 'c+', '?', '?', 'd'),
  )
})

test.each([
  ['other users’ changes', { title: 'Theirs' }, {}, { title: 'Theirs' }],
  ['the user’s own changes', { title: 'Theirs' }, { title: 'Mine' }, { title: 'Mine' }],
  [
    'both if they are in different fields',
    { title: 'Theirs' },
    { text: 'Mine' },
    { title: 'Theirs', text: 'Mine' },
  ],
  [
    'both if they are in the same list',
    { people: ['a', 'c'] },
    { people: ['a', 'b', 'd'] },
    { people: ['a', 'c', 'd'] },
  ],
])('a form that is opened again shows %s', (_, theirs, mine, shown) => {
  const opened = { title: 'Old', text: 'Old', people: ['a', 'b'] }
  // The changes must survive being stored as JSON text.
  const kept = JSON.parse(JSON.stringify(findFormChanges(opened, { ...opened, ...mine })))
  expect(applyFormChanges({ ...opened, ...theirs }, kept)).toEqual({ ...opened, ...shown })
})
