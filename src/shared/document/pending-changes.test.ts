/*
 * Checks how unacknowledged local changes and another client's changes to the same node combine.
 * The table of cases runs `removePendingFields` on encoded messages and looks at what remains of
 * the incoming one. The longer tests apply messages to a `NodeTable` in sequence and compare the
 * resulting fields. Their item keys are either written by hand or computed by `changedItemKeys`
 * against the state before both changes, as two clients would that haven't seen each other's
 * change.
 */
import { expect, test } from 'vitest'
import { decodeMessage, encodeMessage, type Message, MODEL, type NodeChange } from '../schema/index.ts'
import { changedItemKeys, previousTexts } from './merge-items.ts'
import { NodeTable } from './node-table.ts'
import { collectChangedFields, removePendingFields } from './pending-changes.ts'

/**
 * With the fixed session 1, `id(8)` has the key `1:8`, the form in which item keys are written
 * below.
 */
const id = (localID: number) => ({ sessionID: 1, localID })
const message = (...nodeChanges: NodeChange[]) => ({
  type: 'NODE_CHANGES' as const,
  sessionID: 0,
  nodeChanges,
})
/**
 * `clearedFields` holds the numbers of fields in the schema, not their names, so the cases have to
 * look them up.
 */
const fieldId = (name: string) => MODEL.definition('NodeChange').byName.get(name)?.value as number

/** Returns the part of `incoming` that still applies while the changes in `own` are unacknowledged. */
const left = (own: NodeChange[], incoming: NodeChange[]) => {
  const bytes = encodeMessage(message(...incoming))
  const result = removePendingFields(bytes, collectChangedFields(message(...own)))
  // Compares by identity: an untouched message must come back as the same array, not as an equal
  // copy that was encoded again. Undefined passes through and means that nothing remains.
  return result === bytes ? 'the same bytes' : result && decodeMessage(result).nodeChanges
}

/**
 * Both sides of a case are unordered in time: `own` still waits for the service, which will apply
 * it after `incoming`, so `own` wins wherever both set or clear a field.
 */
const CASES: [what: string, own: NodeChange[], incoming: NodeChange[], expected: unknown][] = [
  ['nothing waits', [], [{ guid: id(1), name: 'b' }], 'the same bytes'],
  [
    'other nodes and fields',
    [{ guid: id(1), name: 'a' }],
    [
      { guid: id(1), opacity: 1 },
      { guid: id(2), name: 'b' },
    ],
    'the same bytes',
  ],
  [
    'a field that waits',
    [{ guid: id(1), name: 'a' }],
    [{ guid: id(1), name: 'b', opacity: 1 }],
    [{ guid: id(1), opacity: 1 }],
  ],
  [
    'a field that waits to be cleared',
    [{ guid: id(1), clearedFields: [fieldId('opacity')] }],
    [{ guid: id(1), opacity: 1 }],
    undefined,
  ],
  [
    'a clearing of a field that waits',
    [{ guid: id(1), opacity: 1 }],
    [{ guid: id(1), clearedFields: [fieldId('opacity')] }],
    undefined,
  ],
  [
    'a removal of a changed node',
    [{ guid: id(1), name: 'a' }],
    [{ guid: id(1), phase: 'REMOVED' }],
    'the same bytes',
  ],
  [
    'a removal of a node that this copy makes anew',
    [{ guid: id(1), phase: 'CREATED', name: 'a' }],
    [
      { guid: id(1), phase: 'REMOVED' },
      { guid: id(2), phase: 'REMOVED' },
    ],
    [{ guid: id(2), phase: 'REMOVED' }],
  ],
  [
    'a node that this copy removes',
    [{ guid: id(1), phase: 'REMOVED' }],
    [{ guid: id(1), name: 'b' }],
    undefined,
  ],
]

test.each(CASES)('%s', (_, own, incoming, expected) => {
  expect(left(own, incoming)).toEqual(expected)
})

test('a whole list from another client keeps items with unacknowledged changes, as the store will', () => {
  const given = (n: number, boolValue: boolean) => ({ defID: id(n), value: { boolValue } })
  const change = (...componentPropAssignments: ReturnType<typeof given>[]) =>
    message({ guid: id(1), componentPropAssignments })
  // Only `1:8` is listed as changed, so item 7 is in this list merely as context and doesn't count
  // as a local change.
  const mine = {
    ...change(given(7, true), given(8, false)),
    itemChanges: [{ guid: id(1), field: 'componentPropAssignments', keys: ['1:8'] }],
  }
  // Without `itemChanges`, this list stands for all items, so leaving out item 7 removes it.
  const theirs = change(given(8, true), given(9, true))
  const after = (...messages: Message[]) => {
    const start = { guid: id(1), phase: 'CREATED' as const, componentPropAssignments: [given(7, true)] }
    const table = NodeTable.fromMessage(message(start))
    for (const each of messages) table.apply(each)
    return table.get(id(1))!.componentPropAssignments
  }
  // This client has applied its own change first, so the incoming list must spare item 8 but still
  // remove 7 and add 9.
  const here = after(
    mine,
    decodeMessage(removePendingFields(encodeMessage(theirs), collectChangedFields(mine))!),
  )
  expect(here).toEqual([given(8, false), given(9, true)])
  // The service applies the two in the opposite order and must arrive at the same list, or the
  // copies would drift apart.
  expect(after(theirs, mine)).toEqual(here)
})

test('keeps the changes of two people to a timeline, its sounds and plugin data', () => {
  const kept = (key: string, value: string) => ({ pluginID: 'p', key, value })
  const timeline = (data: object) => ({ timelineDefinitions: { entries: [{ id: id(1), data }] } })
  const start = { guid: id(1), phase: 'CREATED' as const, ...timeline({ durationUs: 5n }) }
  const before = { ...start, audioFills: [{ id: id(2) }], pluginData: [kept('a', '1')] }
  // Each change repeats the old values of what it didn't touch: the second still has a duration of
  // 5 and the value '1' for key 'a'.
  const changes = [
    {
      ...timeline({ durationUs: 9n }),
      audioFills: [{ id: id(2), mute: true }],
      pluginData: [kept('a', '2')],
    },
    {
      ...timeline({ durationUs: 5n, playbackStyle: 'ONCE' as const }),
      audioFills: [{ id: id(2) }, { id: id(3) }],
      pluginData: [kept('a', '1'), kept('b', '3')],
    },
  ]
  const table = NodeTable.fromMessage(message(before))
  for (const fields of changes) {
    // Keys come from comparing with `before`, not with the table's current state. So the second
    // change doesn't name its stale values, and they can't undo the first change.
    const itemChanges = (['timelineDefinitions', 'audioFills', 'pluginData'] as const).map((field) => ({
      guid: id(1),
      field,
      keys: changedItemKeys(field, before[field], fields[field])!,
    }))
    table.apply({ ...message({ guid: id(1), ...fields }), itemChanges })
  }
  expect(table.get(id(1))).toMatchObject({
    ...timeline({ durationUs: 9n, playbackStyle: 'ONCE' }),
    audioFills: [{ id: id(2), mute: true }, { id: id(3) }],
    pluginData: [kept('a', '2'), kept('b', '3')],
  })
})

test('keeps the characters of two people who type in the text of one component property', () => {
  const given = (characters: string) => [{ defID: id(7), value: { textValue: { characters } } }]
  const defined = (characters: string) => [
    { id: id(7), name: 'Label', initialValue: { textValue: { characters } } },
  ]
  const bound = [{ defID: id(7), varValue: { dataType: 'ALIAS' as const } }]
  const after = (before: Partial<NodeChange>, ...changes: Partial<NodeChange>[]) => {
    const table = NodeTable.fromMessage(message({ guid: id(1), phase: 'CREATED', ...before }))
    const [field] = Object.keys(before) as ['componentPropAssignments']
    for (const change of changes) {
      const keys = changedItemKeys(field, before[field], change[field])!
      // The text before the change goes along, so that merging can tell which characters were
      // typed and which were already there.
      const texts = previousTexts(field, before[field], keys)
      const itemChanges = [{ guid: id(1), field, keys, texts }]
      table.apply({ ...message({ guid: id(1), ...change }), itemChanges })
    }
    return table.get(id(1))![field]
  }
  for (const [field, text] of [
    ['componentPropAssignments', given],
    ['componentPropDefs', defined],
  ] as const) {
    // One person types at the start and the other at the end, so both insertions must survive in
    // 'my start end there'.
    const [before, mine, theirs] = ['start end', 'my start end', 'start end there'].map((characters) => ({
      [field]: text(characters),
    }))
    expect(after(before, mine, theirs)).toEqual(text('my start end there'))
  }
  // a variable replaces the text, no matter which change comes first
  const [before, typed] = [given('start'), given('start again')]
  const changes = [{ componentPropAssignments: typed }, { componentPropAssignments: bound }]
  expect(after({ componentPropAssignments: before }, ...changes)).toEqual(bound)
  // `reverse` turns the array around in place, which is harmless here because the line above has
  // already used the first order.
  expect(after({ componentPropAssignments: before }, ...changes.reverse())).toEqual(bound)
})
