/*
 * Checks that two people's changes to different items of the same field both survive. Each case
 * takes two routes: the changes are applied one after the other to a shared table, as in live
 * editing, and they are merged as a main file and a branch. Both routes start from the same base
 * and must arrive at the same items. A separate test covers a change that names a whole post
 * instead of its parts.
 */
import { expect, it } from 'vitest'
import { changedItemKeys, type NodeTable } from '../document/index.ts'
import type { NodeChange } from '../schema/index.ts'
import { createPostData, withSocialRecord } from '../social/index.ts'
import { mergeDocuments } from './index.ts'
import { cloneWithChanges, createTestDocument, id } from './test-documents.ts'

const LAYER = '1:10'
/**
 * Starts from the same default data each time, so two posts differ just in the parts that are
 * passed in.
 */
const post = (more: object) => withSocialRecord([], 'post', { ...createPostData('square'), ...more })
/**
 * The first letter of a name is the id, so 'a' and 'a2' are the same campaign before and after
 * renaming, while 'b' and 'c' are new ones.
 */
const campaigns = (...names: string[]) =>
  withSocialRecord(
    [],
    'campaigns',
    names.map((name) => ({ id: name[0], name })),
  )
/**
 * The value isn't valid JSON, so it can't be split into the parts of a post and has to be kept as
 * it is.
 */
const broken = [{ pluginID: 'quorix.social', key: 'post', value: '[1' }]
const kind = (key: '5:1' | '5:2') => ({ id: id(key), preset: 'CONTENT' as const })
/**
 * The position equals the key, so the tracks have the same order by position as by key.
 */
const track = (key: '5:1' | '5:2' | '5:3') => ({ id: id(key), position: key })
const spec = (key: '5:1' | '5:2', value: string) => ({ propDefId: id(key), value })
const platform = (name: 'WEB' | 'iOS' | 'ANDROID') => ({ platform: name, value: name })

/**
 * The last entry is the expected result. `before` holds the fields in the base, and the other two
 * hold each person's version of them.
 */
type Case = [what: string, before: NodeChange, mine: NodeChange, theirs: NodeChange, both: NodeChange]
/**
 * Some cases also remove items. For the guides, one side removes 5:1 while the other keeps it and
 * adds 5:2, so just 5:2 may remain: an item that one side left untouched must not come back.
 */
const CASES: Case[] = [
  [
    'the texts of a post and its status',
    { pluginData: post({}) },
    { pluginData: post({ caption: 'Sale', hashtags: ['now'] }) },
    { pluginData: post({ status: 'approved' }) },
    { pluginData: post({ caption: 'Sale', hashtags: ['now'], status: 'approved' }) },
  ],
  [
    'two campaigns',
    { pluginData: campaigns('a') },
    { pluginData: campaigns('a', 'b') },
    { pluginData: campaigns('a2', 'c') },
    { pluginData: campaigns('a2', 'b', 'c') },
  ],
  [
    'data that isn’t a post',
    { pluginData: post({}) },
    { pluginData: broken },
    { pluginData: broken },
    { pluginData: broken },
  ],
  [
    'one note on each side',
    {},
    { annotations: [{ labelV2: 'a' }] },
    { annotations: [{ labelV2: 'b' }] },
    { annotations: [{ labelV2: 'a' }, { labelV2: 'b' }] },
  ],
  [
    'categories of notes',
    { annotationCategories: { version: 1, items: [] } },
    { annotationCategories: { version: 1, items: [kind('5:1')] } },
    { annotationCategories: { version: 1, items: [kind('5:2')] } },
    { annotationCategories: { version: 1, items: [kind('5:1'), kind('5:2')] } },
  ],
  [
    'guides and measurements',
    { guides: [{ guid: id('5:1') }], annotationMeasurements: [{ id: id('5:1') }] },
    { guides: [], annotationMeasurements: [{ id: id('5:1') }, { id: id('5:2') }] },
    { guides: [{ guid: id('5:1') }, { guid: id('5:2') }], annotationMeasurements: [] },
    { guides: [{ guid: id('5:2') }], annotationMeasurements: [{ id: id('5:2') }] },
  ],
  [
    'code syntax',
    { codeSyntax: { entries: [platform('WEB')] } },
    { codeSyntax: { entries: [platform('WEB'), platform('ANDROID')] } },
    { codeSyntax: { entries: [platform('iOS')] } },
    { codeSyntax: { entries: [platform('ANDROID'), platform('iOS')] } },
  ],
  [
    'links',
    { symbolLinks: [{ uri: 'a' }] },
    { symbolLinks: [{ uri: 'a' }, { uri: 'b' }] },
    { symbolLinks: [{ uri: 'a', displayName: 'A' }] },
    { symbolLinks: [{ uri: 'a', displayName: 'A' }, { uri: 'b' }] },
  ],
  [
    'tracks of a grid',
    { gridRows: { entries: [track('5:1')] }, gridColumnSizes: { entries: [] } },
    { gridRows: { entries: [track('5:1'), track('5:2')] } },
    { gridRows: { entries: [track('5:1'), track('5:3')] } },
    { gridRows: { entries: [track('5:1'), track('5:2'), track('5:3')] } },
  ],
  [
    'values of a variant',
    { variantPropSpecs: [spec('5:1', 'Small'), spec('5:2', 'Rest')] },
    { variantPropSpecs: [spec('5:1', 'Large'), spec('5:2', 'Rest')] },
    { variantPropSpecs: [spec('5:1', 'Small'), spec('5:2', 'Hover')] },
    { variantPropSpecs: [spec('5:1', 'Large'), spec('5:2', 'Hover')] },
  ],
]

/** Applies a change as a colleague's editor receives it, with the keys of the changed items. */
function hear(table: NodeTable, before: NodeChange, after: NodeChange) {
  // The keys come from a comparison with the common start, not with the table's current content.
  // The second change therefore names just its own items, although its value lacks what the first
  // change added.
  const itemChanges = Object.entries(after).map(([field, value]) => ({
    guid: id(LAYER),
    field,
    keys: changedItemKeys(field, before[field as keyof NodeChange], value)!,
  }))
  table.apply({ nodeChanges: [{ guid: id(LAYER), ...after }], itemChanges })
}

it.each(CASES)(
  '%s: keeps both changes, in a shared file and after merging a branch',
  (_, before, mine, theirs, both) => {
    const base = cloneWithChanges(createTestDocument(), { guid: id(LAYER), ...before })
    // Both orders of arrival are tried, because the result must not depend on whose change comes
    // first.
    for (const changes of [
      [mine, theirs],
      [theirs, mine],
    ]) {
      const room = base.clone()
      for (const each of changes) hear(room, before, each)
      // Lists are compared position by position here, so the shared table must also give the same
      // item order for both orders of arrival. Fields that the case doesn't mention are ignored.
      expect(room.get(LAYER)).toMatchObject(both)
    }
    const [main, branch] = [mine, theirs].map((fields) =>
      cloneWithChanges(base, { guid: id(LAYER), ...fields }),
    )
    const { result, merged } = mergeDocuments({ base, main: main!, branch: branch!, direction: 'merge' })
    // Different items of one field must not lead to a question for the user.
    expect(result.conflicts).toEqual([])
    // the order of the items doesn't matter
    for (const [field, value] of Object.entries(both))
      expect(changedItemKeys(field, value, merged.get(LAYER)![field as keyof NodeChange])).toEqual([])
  },
)

it('accepts a complete post from older versions, which don’t list its changed items', () => {
  const table = cloneWithChanges(createTestDocument(), {
    guid: id(LAYER),
    pluginData: post({ altText: 'Shoes' }),
  })
  // The key names the whole post and none of its parts, so the post is replaced completely and the
  // earlier alt text 'Shoes' must not survive.
  const itemChanges = [{ guid: id(LAYER), field: 'pluginData', keys: ['quorix.social/post'] }]
  // The second record isn't among the listed keys, so the table must not take it over.
  const pluginData = [...post({ caption: 'Sale' }), { pluginID: 'other', key: 'a', value: '1' }]
  table.apply({ nodeChanges: [{ guid: id(LAYER), pluginData }], itemChanges })
  expect(table.get(LAYER)!.pluginData).toEqual(post({ caption: 'Sale' }))
})
