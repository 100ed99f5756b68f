/*
 * Runs the item merge the way a client would: `changedItemKeys` compares the values before and
 * after an edit, and `mergeItems` applies just those keys to a value that someone else has changed
 * meanwhile. The last test covers text merging, where marks in the message's texts select the
 * rule.
 */
import { expect, it } from 'vitest'
import { SOCIAL_KEYS, SOCIAL_PLUGIN_ID } from '../social/post-data.ts'
import { changedItemKeys, mergeItems, textMergerFor } from './merge-items.ts'

const post = (value: object) => [
  { pluginID: SOCIAL_PLUGIN_ID, key: SOCIAL_KEYS.post, value: JSON.stringify(value) },
]
const overridden = (...labels: string[]) => ({
  symbolOverrides: [
    { guidPath: { guids: [{ sessionID: 1, localID: 2 }] }, annotations: labels.map((label) => ({ label })) },
  ],
})

// In the second case both people add an annotation, so the merged items are sorted by key: New,
// One, Theirs.
it.each([
  {
    field: 'pluginData',
    before: post({ caption: 'Old', altText: 'Old' }),
    after: post({ caption: 'New', altText: 'Old' }),
    now: post({ caption: 'Old', altText: 'Theirs' }),
    merged: post({ caption: 'New', altText: 'Theirs' }),
  },
  {
    field: 'symbolData',
    before: overridden('One'),
    after: overridden('One', 'New'),
    now: overridden('One', 'Theirs'),
    merged: overridden('New', 'One', 'Theirs'),
  },
])(
  'keeps both changes when two people change different parts of one item in $field',
  ({ field, before, after, now, merged }) => {
    expect(mergeItems(field, now, after, changedItemKeys(field, before, after)!)).toEqual(merged)
  },
)

// Without a key for `brandId`, its null would stay in the merge and keep the record alive.
it('deleting a record also deletes its fields with the value null', () => {
  const before = post({ caption: 'Old', brandId: null })
  const keys = changedItemKeys('pluginData', before, undefined)!
  expect(mergeItems('pluginData', before, undefined, keys)).toBeUndefined()
})

it.each([
  ['today', [], 'Soup 12€'],
  ['before prices were one letter', ['#prices'], 'Soup 14€'],
  ['to mend copies of builds before that', ['#mended'], 'Soup 14€'],
])('a change that was made %s has the same outcome in every copy', (_, marks, is) => {
  const merge = textMergerFor(
    {},
    marks.map((key) => ({ key })),
  )
  // Both sides append "€", but only `now` also turns 12 into 14.
  const [base, now, next] = ['Soup 12', 'Soup 14€', 'Soup 12€'].map((characters) => ({ characters }))
  expect(merge(base!, now!, next!).characters).toBe(is)
})
