/*
 * Checks how `mergeDocuments` combines a main file and a branch that were both changed from a
 * common base. Many tests clone the shared `base` once for each side with a few edits and pass the
 * clones to the `merge` helper, which returns the conflicts together with the merged table. Tests
 * that need another starting point build their own base and call `mergeDocuments` directly. A
 * conflict is identified by a string such as `field:1:10:opacity` or `removed:1:10`, and the same
 * string is the key under which a resolution picks `main` or `branch`.
 */
import { describe, expect, it } from 'vitest'
import type { NodeTable } from '../document/index.ts'
import { translation } from '../geometry/matrix.ts'
import type { NodeChange, TextData, VariableDataMapEntry, VariableField } from '../schema/index.ts'
import { createAliasData } from '../variables/values.ts'
import { type MergeOptions, type MergeResolutions, mergeDocuments } from './index.ts'
import { cloneWithChanges, createRemovals, createTestDocument, createTestNode, id } from './test-documents.ts'

const base = createTestDocument()
const at = (x: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: 0 })
/**
 * Merges against the shared `base` with the direction `merge`. A test with a different base or
 * direction can't use this helper, because its result would be compared with the wrong starting
 * point.
 */
const merge = (
  main: NodeTable,
  branch: NodeTable,
  resolutions?: MergeResolutions,
  options?: MergeOptions,
) => {
  const { result, merged } = mergeDocuments({ base, main, branch, direction: 'merge', resolutions }, options)
  return { ...result, table: merged.toTable(), ids: result.conflicts.map((conflict) => conflict.id) }
}
const FRAME = ['1:10', '1:11', '1:12', '1:13', '1:14', '1:15'] as const

describe('a frame deleted on the branch and moved on main', () => {
  const branch = cloneWithChanges(base, ...createRemovals(...FRAME), { guid: id('1:2'), opacity: 0.5 })
  const main = cloneWithChanges(base, { guid: id('1:10'), transform: at(40) })

  it('is one conflict, and the frame stays with all its layers until a user decides', () => {
    const { table, conflicts, unresolved, chunks } = merge(main, branch)
    expect(conflicts).toMatchObject([{ id: 'removed:1:10', removedOn: 'branch' }])
    expect(unresolved).toEqual(['removed:1:10'])
    // A conflict refers to its chunk by index, and the chunk lists the ids of its conflicts, so
    // both directions of this link are checked here.
    expect(chunks[conflicts[0].chunk]).toMatchObject({ displayNode: '1:10', conflicts: unresolved })
    expect(FRAME.every((key) => table.get(key))).toBe(true)
    // The branch's edit outside the frame is applied even though the conflict about the frame is
    // still open.
    expect(table.get('1:2')!.opacity).toBe(0.5)
  })

  it('is removed or kept as the user decides', () => {
    // The side names the file whose state wins: `branch` deleted the frame, so choosing it removes
    // the frame, while `main` keeps it at its new place.
    const [gone, kept] = (['branch', 'main'] as const).map((side) =>
      merge(main, branch, { 'removed:1:10': side }),
    )
    expect([gone.unresolved, kept.unresolved]).toEqual([[], []])
    expect(FRAME.some((key) => gone.table.get(key))).toBe(false)
    expect(kept.table.get('1:10')!.transform).toEqual(at(40))
  })

  it('removes layers created in the frame, but not those moved into it', () => {
    // Main now also has a new layer 2:1 inside the frame's child 1:11, and the layer 1:24 moved
    // into the frame. Deleting the frame may take the first with it, but 1:24 existed before and
    // must come out under 1:20, or the merge would lose a layer that nobody deleted.
    const more = cloneWithChanges(main, createTestNode('2:1', '1:11', '~'), {
      guid: id('1:24'),
      parentIndex: { guid: id('1:10'), position: '~' },
    })
    const { table } = merge(more, branch, { 'removed:1:10': 'branch' })
    expect(table.get('2:1')).toBeUndefined()
    expect(table.get('1:24')!.parentIndex!.guid).toEqual(id('1:20'))
  })
})

it('puts the layers of a dissolved group back when the group stays', () => {
  // Dissolving a group means that its layers move to the group's parent with new transforms, and
  // the empty group is removed. If the group stays after all, these moves must be undone too, or
  // it would come back without its content. If it goes, the moved layers keep the branch's
  // transform.
  const out = (['1:12', '1:13'] as const).map((key) => ({
    guid: id(key),
    parentIndex: { guid: id('1:10'), position: key },
    transform: at(5),
  }))
  const branch = cloneWithChanges(base, ...out, ...createRemovals('1:11'))
  const main = cloneWithChanges(base, { guid: id('1:11'), transform: at(40) })
  const kept = merge(main, branch, { 'removed:1:11': 'main' }).table
  expect(kept.get('1:12')!.parentIndex!.guid).toEqual(id('1:11'))
  const gone = merge(main, branch, { 'removed:1:11': 'branch' }).table
  expect([gone.get('1:11'), gone.get('1:12')!.transform]).toEqual([undefined, at(5)])
})

it('restores a component of which the other side created an instance', () => {
  const branch = cloneWithChanges(
    base,
    createTestNode('3:1', '0:1', '~', { type: 'INSTANCE', symbolData: { symbolID: id('1:1') } }),
  )
  // Main removed the component 1:1 and its text 1:2, while the branch added an instance that
  // refers to 1:1. No user has to decide here: the component returns with its content, because the
  // instance would otherwise point to nothing.
  const { table, ids } = merge(cloneWithChanges(base, ...createRemovals('1:2', '1:1')), branch)
  expect([ids, table.get('1:1')?.type, table.get('1:2')?.type]).toEqual([[], 'SYMBOL', 'TEXT'])
})

const bindings = (...entries: VariableDataMapEntry[]): NodeChange => ({
  parameterConsumptionMap: { entries },
})
/** Binds a text to a component property. */
const boundText = bindings({
  variableField: 'TEXT_DATA',
  variableData: { dataType: 'PROP_REF', value: { propRefValue: { defId: id('9:9') } } },
})

describe('fields and items', () => {
  // Changes the same layer on both sides, the first argument on main and the second on the branch.
  // Callers choose 1:15 for changes to an instance and 1:30 for variable modes.
  const both = (main: NodeChange, branch: NodeChange, key: '1:10' | '1:15' | '1:30' = '1:10') =>
    merge(
      cloneWithChanges(base, { guid: id(key), ...main }),
      cloneWithChanges(base, { guid: id(key), ...branch }),
    )
  // Creates the data of an instance of the component 1:1 that overrides a single layer in it. In
  // conflict ids, the path to this layer appears as `1:2~`.
  const override = (path: '1:2' | '1:9', more: NodeChange): NodeChange => ({
    symbolData: { symbolID: id('1:1'), symbolOverrides: [{ guidPath: { guids: [id(path)] }, ...more }] },
  })
  const plugin = (pluginID: string): NodeChange => ({ pluginData: [{ pluginID, key: 'a', value: pluginID }] })
  // Modes created on the two sides share the name but not the id, so a merge that matched them by
  // name would wrongly treat them as one item.
  const mode = (localID: number) => ({ id: { sessionID: 9, localID }, name: 'Dark' })
  const light = { id: id('1:39'), name: 'Light' }
  const sound = (localID: number) => ({ id: { sessionID: 9, localID }, mediaHash: 'a'.repeat(40) })
  const timeline = (data: object): NodeChange => ({
    timelineDefinitions: { entries: [{ id: id('9:1'), data }] },
  })

  // The columns are a title, the expected conflict ids, the change on main, the change on the
  // branch and the changed layer, 1:10 by default. Conflicts inside a list have ids that start
  // with `item` and contain the key of the list entry and the field in it, so two overrides of
  // different layers don't collide, while two opacities for the layer 1:2 do.
  it.each<[string, string[], NodeChange, NodeChange, ('1:10' | '1:15' | '1:30')?]>([
    ['different fields', [], { opacity: 0.5 }, { name: 'A' }],
    ['equal values', [], { opacity: 0.5 }, { opacity: 0.5 }],
    ['different values', ['field:1:10:opacity'], { opacity: 0.5 }, { opacity: 0.2 }],
    ['edit times', [], { editInfo: { lastEditedAt: 1 } }, { editInfo: { lastEditedAt: 2 } }],
    ['different overrides', [], override('1:2', { opacity: 0.5 }), override('1:9', { opacity: 0.2 }), '1:15'],
    [
      'one override',
      ['item:1:15:symbolData:symbolOverrides#1:2~#opacity'],
      override('1:2', { opacity: 0.5 }),
      override('1:2', { opacity: 0.2 }),
      '1:15',
    ],
    ['one sound on each side', [], { audioFills: [sound(1)] }, { audioFills: [sound(2)] }],
    [
      'a timeline, longer or played otherwise',
      [],
      timeline({ durationUs: 9n }),
      timeline({ autoplay: true }),
    ],
    ['different plugins', [], plugin('a'), plugin('b')],
    [
      'a mode each',
      [],
      { variableSetModes: [light, mode(1)] },
      { variableSetModes: [light, mode(2)] },
      '1:30',
    ],
  ])('%s: %j', (_, expected, main, branch, key) => expect(both(main, branch, key).ids).toEqual(expected))

  const blue = { guid: id('7:7') }
  const paint = (r: number): NodeChange => ({
    fillPaints: [{ type: 'SOLID', color: { r, g: 0, b: 0, a: 1 } }],
  })
  // The last column is the name under which the single conflict is listed. It is a field that both
  // files changed, if there is one: both set `fillPaints` in the first case and `fontSize` in the
  // third. In the second case one file sets the paint and the other only the style, so they have
  // no changed field in common and the name falls back to the style's own field.
  it.each<[string, NodeChange, NodeChange, string]>([
    ['a colour or a style', paint(1), { ...paint(0), styleIdForFill: blue }, 'fillPaints'],
    ['a style that says nothing of its colour', paint(1), { styleIdForFill: blue }, 'styleIdForFill'],
    [
      'a size or a text style',
      { fontSize: 20 },
      { styleIdForText: blue, fontSize: 14, lineHeight: { value: 2, units: 'RAW' } },
      'fontSize',
    ],
  ])('%s is one choice, also inside an instance', (_, main, branch, field) => {
    // Reads the style ids together with the values that they cover. Comparing them as a whole
    // shows that the winner's values arrive without leftovers of the other side, such as the
    // branch's style id on top of main's colour.
    const read = ({ fillPaints, styleIdForFill, fontSize, styleIdForText, lineHeight }: NodeChange) => ({
      fillPaints,
      styleIdForFill,
      fontSize,
      styleIdForText,
      lineHeight,
    })
    // Merges `a` as main with `b` as branch, resolves the conflict in favour of `side` and returns
    // the merged layer. The check of `ids` makes sure that the dependent fields are reported as
    // one conflict and not separately.
    const chosen = (
      a: NodeChange,
      b: NodeChange,
      key: '1:10' | '1:15',
      conflict: string,
      side: 'main' | 'branch',
    ) => {
      const [here, there] = [a, b].map((more) => cloneWithChanges(base, { guid: id(key), ...more }))
      const { ids, table } = merge(here!, there!, { [conflict]: side })
      expect(ids).toEqual([conflict])
      return table.get(key)!
    }
    // Both orders are tried, since the style may come from either file and the conflict must have
    // the same name in both cases.
    for (const [a, b] of [
      [main, branch],
      [branch, main],
    ] as const) {
      for (const side of ['main', 'branch'] as const) {
        const won = read(side === 'main' ? a : b)
        expect(read(chosen(a, b, '1:10', `field:1:10:${field}`, side))).toEqual(won)
        // Repeats the check with the same changes as overrides of the text 1:2 in the instance
        // 1:15, where the conflict id gets a longer prefix but ends in the same field.
        const inner = [override('1:2', a), override('1:2', b), '1:15'] as const
        const instance = chosen(...inner, `item:1:15:symbolData:symbolOverrides#1:2~#${field}`, side)
        expect(read(instance.symbolData!.symbolOverrides![0]!)).toEqual(won)
      }
    }
  })

  // Binds a property to the variable 1:31 without changing the field's own value, so tests can add
  // a new value separately.
  const toVariable = (variableField: VariableField) =>
    bindings({ variableField, variableData: createAliasData('FLOAT', '1:31') })
  const textOf = (characters: string, more?: TextData): NodeChange => ({ textData: { characters, ...more } })
  // Sets the words of the component property 9:9 on an instance. Without a variable, the spread
  // adds nothing and `varValue` is absent, which matters because a difference in `varValue` is
  // what makes the text depend on the rest of the assignment.
  const assignedText = (characters: string, variable?: string): NodeChange => ({
    componentPropAssignments: [
      {
        defID: id('9:9'),
        value: { textValue: { characters } },
        ...(variable && { varValue: createAliasData('STRING', variable) }),
      },
    ],
  })
  // The columns are a title, the state in the base, a change to a value, a change to a binding and
  // the name of the conflict, or `null` if both changes fit together. Whether they do depends on
  // the part that the binding sets. A bound width compares just `x`, so 300 × 300 and 300 × 20
  // don't conflict. A bound rotation compares the angle, which is 0 for both translations. A bound
  // text compares the characters, so new formatting of the same words is kept.
  it.each<[string, NodeChange, NodeChange, NodeChange, string | null]>([
    ['a text and a component property bound to it', textOf('Hi'), textOf('New'), boundText, 'textData'],
    [
      'formatted words and a property',
      textOf('Hi'),
      textOf('Hi', { characterStyleIDs: [1] }),
      boundText,
      null,
    ],
    [
      'a radius or a variable of the same size',
      { cornerRadius: 8 },
      { cornerRadius: 20 },
      toVariable('CORNER_RADIUS'),
      'cornerRadius',
    ],
    [
      'a radius or a variable of another size',
      { cornerRadius: 8 },
      { cornerRadius: 20 },
      { ...toVariable('CORNER_RADIUS'), cornerRadius: 12 },
      'cornerRadius',
    ],
    ['a radius and a variable for the opacity', {}, { cornerRadius: 20 }, toVariable('OPACITY'), null],
    [
      'a position and a variable for the rotation',
      { transform: translation(0, 0) },
      { transform: translation(10, 0) },
      toVariable('ROTATION'),
      null,
    ],
    [
      'a height and a variable for the width',
      { size: { x: 300, y: 300 } },
      { size: { x: 300, y: 20 } },
      toVariable('WIDTH'),
      null,
    ],
    [
      "an instance's words or a variable in their place",
      assignedText('Hi'),
      assignedText('New'),
      assignedText('Hi', '1:31'),
      'componentPropAssignments#9:9#text',
    ],
  ])('%s: one conflict where one hides the other, also in instances', (_, old, value, binding, told) => {
    const fields = Object.keys({ ...old, ...value, ...binding }) as 'name'[]
    // Reduces a layer to the fields that the case mentions, so unrelated fields of the test
    // document don't affect the comparison.
    const pick = (layer: NodeChange) => Object.fromEntries(fields.map((field) => [field, layer[field]]))
    const inLayer = {
      key: '1:14',
      write: (more: NodeChange) => more,
      // Items of a layer separate the field from the item key with a colon, and `replace` changes
      // just the first `#`: `componentPropAssignments#9:9#text` becomes
      // `item:1:14:componentPropAssignments:9:9#text`. Inside an instance the name is appended
      // unchanged, because there the colon follows `symbolData` instead.
      read: (table: NodeTable) => pick(table.get('1:14')!),
      conflict: told && `${told.includes('#') ? 'item' : 'field'}:1:14:${told.replace('#', ':')}`,
    } as const
    const inInstance = {
      key: '1:15',
      write: (more: NodeChange) => override('1:2', more),
      read: (table: NodeTable) => pick(table.get('1:15')!.symbolData!.symbolOverrides![0]!),
      conflict: told && `item:1:15:symbolData:symbolOverrides#1:2~#${told}`,
    } as const
    for (const { key, write, read, conflict } of [inLayer, inInstance]) {
      // The old values have to be in the base of the merge. If they were set only on the two
      // sides, the merge would see them as changes too.
      const former = cloneWithChanges(base, { guid: id(key), ...write(old) })
      // Repeats the old values so that both sides differ from `former` only by what `more` sets.
      // Otherwise an override without an old value could look like one from which a user removed
      // it.
      const [valued, bound] = [value, binding].map((more) =>
        cloneWithChanges(former, { guid: id(key), ...write({ ...old, ...more }) }),
      )
      for (const [main, branch] of [
        [valued!, bound!],
        [bound!, valued!],
      ] as const) {
        // Without a conflict there is nothing to resolve, and both passes must give the same
        // combined result.
        for (const side of ['main', 'branch'] as const) {
          const resolutions = conflict ? { [conflict]: side } : {}
          const input = { base: former, main, branch, direction: 'merge', resolutions } as const
          const { result, merged } = mergeDocuments(input)
          expect(result.conflicts.map((each) => each.id)).toEqual(conflict ? [conflict] : [])
          const picked = read(side === 'main' ? main : branch)
          // In a conflict, value and binding come from the same side. Otherwise the result has
          // both changes on top of the old state.
          expect(read(merged.toTable())).toEqual(conflict ? picked : pick({ ...old, ...binding, ...value }))
        }
      }
    }
  })

  it('keeps interactions that share an id', () => {
    const interaction = (event: 'ON_CLICK' | 'ON_HOVER') => ({
      id: { sessionID: 9, localID: 1 },
      event: { interactionType: event },
    })
    // Both interactions have the id 9:1, so looking items up by id alone would keep just one of
    // them. The branch adds a third one, and all three must be in the result in their order.
    const two = [interaction('ON_CLICK'), interaction('ON_HOVER')]
    const third = { ...interaction('ON_CLICK'), id: { sessionID: 9, localID: 2 } }
    const old = cloneWithChanges(base, { guid: id('1:10'), prototypeInteractions: two })
    const branch = cloneWithChanges(old, { guid: id('1:10'), prototypeInteractions: [...two, third] })
    const main = cloneWithChanges(old, { guid: id('1:10'), name: 'A' })
    const { merged } = mergeDocuments({ base: old, main, branch, direction: 'merge' })
    expect(merged.toTable().get('1:10')!.prototypeInteractions).toEqual([...two, third])
  })

  it('keeps the items of both files, the receiving file’s value and the latest time', () => {
    const modes = both({ variableSetModes: [light, mode(1)] }, { variableSetModes: [light, mode(2)] }, '1:30')
    // The shared mode stays first, then the branch's new mode precedes main's.
    expect(modes.table.get('1:30')!.variableSetModes).toEqual([light, mode(2), mode(1)])
    const frame = both(
      { opacity: 0.5, editInfo: { lastEditedAt: 1 } },
      { opacity: 0.2, editInfo: { lastEditedAt: 2 } },
    )
    // The opacity is an open conflict, for which main's value stands in until a user decides. The
    // edit time takes the higher number instead and is not reported.
    expect(frame.table.get('1:10')).toMatchObject({ opacity: 0.5, editInfo: { lastEditedAt: 2 } })
  })
})

it('gives layers with the same position different order keys', () => {
  const { table } = merge(
    cloneWithChanges(base, createTestNode('2:1', '0:1', '%')),
    cloneWithChanges(base, createTestNode('3:1', '0:1', '%')),
  )
  // Both new layers ask for the position `%` under the same parent. One of them keeps it and the
  // other gets a key that sorts after it, because equal keys would leave their order undefined.
  const [first, second] = (['2:1', '3:1'] as const).map((key) => table.get(key)!.parentIndex!.position!)
  expect([first, second > first]).toEqual(['%', true])
})

it('merges edits in different places of a text, and reports a conflict if both rewrote it', () => {
  // The name follows the text here, so it must come out of the merge with the same combined words
  // as the text itself.
  const textOf = (characters: string) =>
    cloneWithChanges(base, { guid: id('1:14'), textData: { characters }, autoRename: true, name: characters })
  const { ids, table } = merge(textOf('Oh, Hello'), textOf('Hello you'))
  expect(ids).toEqual([])
  expect(table.get('1:14')).toMatchObject({
    name: 'Oh, Hello you',
    textData: { characters: 'Oh, Hello you' },
  })
  expect(merge(textOf('Good day'), textOf('Good bye')).ids).toContain('field:1:14:textData')
  // Two different words after `Hello` compete for the same place, so this is a conflict just like
  // a complete rewrite.
  expect(merge(textOf('Hello Ada'), textOf('Hello Ben')).ids).toContain('field:1:14:textData')
})

it.each<[string, NodeChange]>([
  ['rewrote the same text', { textData: { characters: 'Hello you' } }],
  ['bound the text to a property', boundText],
])('reports a conflict if one file renamed a text layer and the other one %s', (_, more) => {
  // The name and `autoRename` belong together: `Title` with `autoRename` still on could be
  // replaced by the layer's text. That is why the resolution for the name must also bring the
  // branch's `false`.
  const named = (name: string, autoRename: boolean): NodeChange => ({ guid: id('1:14'), name, autoRename })
  const former = cloneWithChanges(base, named('Hello', true))
  const main = cloneWithChanges(former, {
    ...named('Oh, Hello', true),
    textData: { characters: 'Oh, Hello' },
  })
  const branch = cloneWithChanges(former, { ...named('Title', false), ...more })
  // The resolution says `branch` in both directions, so its meaning must not depend on which file
  // receives the changes.
  for (const direction of ['merge', 'update'] as const) {
    const resolutions = { 'field:1:14:name': 'branch' } as const
    const input = { base: former, main, branch, direction, resolutions }
    const { result, merged } = mergeDocuments(input)
    expect(result.conflicts.map((each) => each.id)).toContain('field:1:14:name')
    expect(merged.toTable().get('1:14')).toMatchObject({ name: 'Title', autoRename: false })
  }
})

it('reports a conflict for sizes set by users, but not for those that follow the text', () => {
  // Returns the conflicts between two sizes, main's first, for a text that measures 100 × 10 in
  // the base. The base has the same `textAutoResize`, so the mode itself doesn't count as a
  // change.
  const idsOf = (textAutoResize: NodeChange['textAutoResize'], ...sizes: [number, number][]) => {
    const sized = ([x, y]: [number, number]) =>
      cloneWithChanges(base, { guid: id('1:14'), textAutoResize, size: { x, y } })
    const [main, branch] = sizes.map(sized)
    const input = { base: sized([100, 10]), main: main!, branch: branch!, direction: 'merge' } as const
    return mergeDocuments(input).result.conflicts.map((conflict) => conflict.id)
  }
  // With `HEIGHT`, the height results from the text and can be computed again, so 20 against 40 is
  // no decision for a user. The width is still set by hand, and 80 against 120 is a conflict. With
  // `NONE`, this applies to the height as well.
  expect(idsOf('HEIGHT', [100, 20], [100, 40])).toEqual([])
  expect(idsOf('HEIGHT', [80, 20], [120, 20])).toEqual(['field:1:14:size'])
  expect(idsOf('NONE', [100, 20], [100, 40])).toEqual(['field:1:14:size'])
})

it('reports a conflict if one file outlined a text that the other one rewrote', () => {
  const main = cloneWithChanges(base, { guid: id('1:14'), textData: { characters: 'New' } })
  const branch = cloneWithChanges(base, { guid: id('1:14'), type: 'VECTOR', clearedFields: [15] })
  // The new words can't be put into an outline, so the change of type and the change of text
  // exclude each other. Until a user decides, main's text layer stays as it is.
  expect(merge(main, branch).ids).toEqual(['type:1:14:type'])
  expect(merge(main, branch).table.get('1:14')).toMatchObject({
    type: 'TEXT',
    textData: { characters: 'New' },
  })
  expect(merge(main, branch, { 'type:1:14:type': 'branch' }).table.get('1:14')!.type).toBe('VECTOR')
})

it('keeps a layer outlined on one side and renamed on the other', () => {
  const main = cloneWithChanges(base, {
    guid: id('1:12'),
    type: 'VECTOR',
    vectorData: { styleOverrideTable: [] },
  })
  const branch = cloneWithChanges(base, { guid: id('1:12'), name: 'Dot' })
  // Unlike new words in an outlined text, a new name fits a layer of any type. Both edits
  // therefore survive, whichever file made them.
  for (const { ids, table } of [merge(main, branch), merge(branch, main)]) {
    expect(ids).toEqual([])
    expect(table.get('1:12')).toMatchObject({ type: 'VECTOR', name: 'Dot' })
  }
})

it('reports a conflict if one file deleted a component with instances and the other one changed it', () => {
  // Here the component is not removed from the table but marked as deleted and moved to 0:2. The
  // merge must still treat this as a removal, with an id that starts with `removed`.
  const gone = cloneWithChanges(base, {
    guid: id('1:1'),
    isSoftDeleted: true,
    parentIndex: { guid: id('0:2'), position: '~' },
  })
  // The edit is to the text inside the component, not to the component's own node, and still
  // counts as a change of the component.
  const changed = cloneWithChanges(base, { guid: id('1:2'), opacity: 0.5 })
  for (const [main, branch, keeper] of [
    [gone, changed, 'branch'],
    [changed, gone, 'main'],
  ] as const) {
    const remover = keeper === 'main' ? 'branch' : 'main'
    const conflict = 'removed:1:1'
    expect(merge(main, branch).conflicts).toMatchObject([{ id: conflict, removedOn: remover }])
    // Keeping the component has to undo both parts of the deletion, the mark and the move, and
    // must also retain the edit that caused the conflict.
    const kept = merge(main, branch, { [conflict]: keeper }).table
    expect(kept.get('1:1')!.isSoftDeleted).toBeUndefined()
    expect(kept.get('1:1')!.parentIndex!.guid).toEqual(id('0:1'))
    expect(kept.get('1:2')!.opacity).toBe(0.5)
    const removed = merge(main, branch, { [conflict]: remover }).table
    expect(removed.get('1:1')).toMatchObject({ isSoftDeleted: true, parentIndex: { guid: id('0:2') } })
  }
  // An edit outside the component doesn't get in the way of its deletion.
  expect(merge(gone, cloneWithChanges(base, { guid: id('1:10'), opacity: 0.5 })).ids).toEqual([])
})

it('takes the newer of two library versions completely', () => {
  // Creates a copy of the same library component in one of two versions. The copies share the node
  // 9:1 but differ in a field and in their child, 9:2 for `v2` and 9:3 for `v3`, so a mixture of
  // both versions would show in the result.
  const copy = (version: string, more: NodeChange) =>
    cloneWithChanges(
      base,
      createTestNode('9:1', '0:2', '!', {
        type: 'SYMBOL',
        sourceLibraryKey: 'L',
        key: 'K',
        version,
        ...more,
      }),
      createTestNode(version === 'v2' ? '9:2' : '9:3', '9:1', '!'),
    )
  const [main, branch] = [copy('v2', { opacity: 0.5 }), copy('v3', { cornerRadius: 4 })]
  // Turns `v3` into 3, so that the merge can tell which version is newer.
  const libraryVersion = (_: string, __: string, version: string) => Number(version.slice(1))
  // Merging field by field would combine the opacity of `v2` with the radius of `v3` without a
  // conflict, and give a component that neither library version contains. The result must have no
  // trace of `v2`, including its child.
  const { table, ids } = merge(main, branch, undefined, { libraryVersion })
  expect([ids, table.get('9:1')!.opacity, table.get('9:2'), table.get('9:3')?.name]).toEqual([
    [],
    undefined,
    undefined,
    '9:3',
  ])
  // With the sides swapped, main already has the newer version, so there is nothing to change in
  // it and the batch is empty.
  const older = merge(branch, main, undefined, { libraryVersion })
  expect([older.table.get('9:1')!.version, older.batch.nodeChanges]).toEqual(['v3', []])
})
