/*
 * Tests the tools with which agents bind variables, edit collections and manage styles. A table
 * first checks how field names are resolved, without an engine. Each of the other tests creates
 * its own agent and passes the ids returned by one call to the next, so the order of the calls
 * within a test matters. `json` gives a parsed result, `text` the message and `call` the result
 * with its error flag.
 */
import { expect, test } from 'vitest'
import { createTestAgent } from '../fixture.ts'
import { resolveBindTargets } from './bind-targets.ts'

// The rows cover a missing member, which defaults to `color`, engine names that pass through,
// ignored spaces, case and underscores, and one name that stands for four fields. The last row
// matches no pattern, isn't in the map and isn't in upper case, so it gives null.
test.each([
  ['fills[2]', ['fillPaints[2].color']],
  ['strokePaints[0].opacity', ['strokePaints[0].opacity']],
  ['fills[0].stops[1]', ['fillPaints[0].stops[1].color']],
  ['effects[0].offsetY', ['effects[0].y']],
  ['layoutGrids[0].count', ['layoutGrids[0].numSections']],
  ['componentProperties.Label', ['componentProperties.Label']],
  [' corner_radius ', ['CORNER_RADIUS']],
  ['padding', ['STACK_PADDING_TOP', 'STACK_PADDING_BOTTOM', 'STACK_PADDING_LEFT', 'STACK_PADDING_RIGHT']],
  ['STACK_SPACING', ['STACK_SPACING']],
  ['colour of it', null],
])('finds the engine’s fields for “%s”', (field, targets) => {
  expect(resolveBindTargets(field)).toEqual(targets)
})

test('switches a screen to dark mode through its colour variables', async () => {
  const { ed, call, text, json } = await createTestAgent()
  // The frame starts with a single fill, so that binding `fills[2]` below has to add two.
  const { created } = await json('create_nodes', { nodes: [{ type: 'FRAME', fills: '#FF0000' }] })
  const [{ id: nodeId }] = created
  const { collection } = await json('create_variable_collection', {
    name: 'Colours',
    modes: ['Light', 'Dark'],
  })
  expect(collection.modes.map(({ name }: { name: string }) => name)).toEqual(['Light', 'Dark'])
  const collectionId = collection.id
  // `values` names only Light, and `value` fills the mode that is left, so Dark becomes black.
  const { variable } = await json('create_variable', {
    collectionId,
    type: 'color',
    name: 'surface',
    values: { Light: '#FFFFFF' },
    value: '#000000',
    codeSyntax: { ios: 'Surface' },
    scopes: ['FILL_COLOR'],
  })
  expect(variable).toMatchObject({ collection: 'Colours', values: { Light: '#FFFFFF', Dark: '#000000' } })
  const variableId = variable.id
  // No mode has been set for the frame, so the variable resolves to Light, the collection's first
  // mode.
  expect(await json('bind_variable', { nodeId, field: 'fills[2]', variableId })).toMatchObject({
    summary: 'bound fills[2] to surface',
    nodes: [{ nodeId, bindings: [{ target: 'fillPaints[2].color', value: '#FFFFFF' }] }],
  })
  // One red fill plus two added white ones, the last of which is bound.
  expect(ed.engine.readNode(nodeId)?.fillPaints).toHaveLength(3)
  // Groups don't show their fills, so a variable can't be bound to the group's fill.
  const children = [{ type: 'ELLIPSE' }]
  const [group] = (await json('create_nodes', { nodes: [{ type: 'GROUP', children }] })).created
  const both = { nodeIds: [nodeId, group.id], field: 'fills[2]', variableId }
  // With a frame and a group the call succeeds for the frame and reports the group.
  expect(await json('bind_variable', both)).toMatchObject({
    nodes: [{ nodeId }],
    notApplied: { nodes: [group.id] },
  })
  // With the group alone no layer is left to bind, so the call is rejected.
  expect(await text('bind_variable', { ...both, nodeIds: [group.id] })).toContain("doesn't fit these layers")
  // The mode is set on `0:1` and not on the frame, whose value follows it. Setting "auto" there
  // brings back the value of Light.
  await json('set_variable_mode', { collectionId, mode: 'Dark', nodeId: '0:1' })
  expect((await json('get_variable_defs', { nodeId })).surface.value).toBe('#000000')
  await json('set_variable_mode', { collectionId, mode: 'auto', nodeId: '0:1' })
  expect((await json('get_variable_defs', { nodeId })).surface.value).toBe('#FFFFFF')

  // An invalid value is reported, and no variable is created.
  expect(await text('create_variable', { collectionId, type: 'COLOR', name: 'half', value: 12 })).toBe(
    'value: a colour "#RRGGBB(AA)" (got 12)',
  )
  expect(ed.engine.variables()).toHaveLength(1)
  const size = await json('create_variable', { collectionId, type: 'FLOAT', name: 'size', value: 8 })
  // A number doesn't fit a paint's colour. The index 9 would also need ten paints, of which the
  // frame has three.
  const wrong = { nodeId, field: 'fills[9]', variableId: size.variable.id }
  expect(await call('bind_variable', wrong)).toMatchObject({ isError: true })
  expect((await json('bind_variable', wrong)).summary).toContain('NOT bound: fillPaints[9].color (status -3')
  // 5000 is over the limit of 32 paints, so the call is rejected before any paint is added.
  expect(await text('bind_variable', { ...wrong, field: 'fills[5000]' })).toContain('at most 32 paints')
  // Still three: the paints that were added for `fills[9]` are undone when the binding fails.
  expect(ed.engine.readNode(nodeId)?.fillPaints).toHaveLength(3)
  expect(await text('edit_variable', { variableId, codeSyntax: { PHP: 'x' } })).toContain('one of WEB')
  // A null variable detaches the one that was bound.
  expect((await json('bind_variable', { nodeId, field: 'fills[2]', variableId: null })).nodes).toEqual([
    { nodeId, bindings: [] },
  ])
})

test('edits collections, and checks values against the variable’s own collection', async () => {
  const { text, json } = await createTestAgent()
  // Without a name, the collection is called "Collection", which a check below relies on.
  const one = (await json('create_variable_collection', { modes: ['A', 'B'] })).collection
  const other = (await json('create_variable_collection', { name: 'Other', modes: ['A'] })).collection
  const first = (await json('create_variable', { collectionId: one.id, type: 'STRING', value: 'x' })).variable
  const second = (await json('create_variable', { collectionId: one.id, type: 'STRING' })).variable
  // The call names the other collection, which has no mode B. It succeeds because the mode is
  // looked up in the variable's own collection.
  const set = await json('set_variable_value', {
    variableId: second.id,
    collectionId: other.id,
    mode: 'B',
    value: { alias: first.id },
  })
  // A has no value of its own yet, and B refers to the first variable.
  expect(set.variable).toMatchObject({ collection: 'Collection', values: { A: '', B: { id: first.id } } })
  const moved = await json('edit_variable_collection', {
    collectionId: one.id,
    action: 'set_default_mode',
    mode: 'B',
  })
  // The default mode is the first one, so making B the default moves it ahead of A.
  expect(moved.collection.modes.map(({ name }: { name: string }) => name)).toEqual(['B', 'A'])
  const { collections } = await json('edit_variable_collection', { collectionId: one.id, action: 'extend' })
  // The result lists the collections without marking the new one, so it is found by leaving out
  // the two known ids.
  const extension = collections.find(({ id }: { id: string }) => id !== one.id && id !== other.id)
  // Setting A through the extension gives "y" there, while B still comes from the original
  // collection.
  const through = { variableId: first.id, collectionId: extension.id, values: { A: 'y' } }
  expect((await json('set_variable_value', through)).variable.values).toEqual({ B: 'x', A: 'y' })
  // Read without the extension, A is still "x", so the override didn't reach the original
  // collection.
  expect((await json('edit_variable', { variableId: first.id, name: 'z' })).variable.values.A).toBe('x')
  // `toString` exists on plain objects by inheritance, so this checks that only the actions in the
  // table are accepted.
  expect(await text('edit_variable_collection', { collectionId: one.id, action: 'toString' })).toMatch(
    /^action: /,
  )
  expect(await json('edit_variable_collection', { collectionId: other.id, action: 'delete' })).toMatchObject({
    collection: 'deleted',
  })
  expect(await json('edit_variable', { variableId: second.id, delete: true })).toEqual({ deleted: second.id })
})

test('creates a style from a layer, changes it and applies it', async () => {
  const { ed, text, json } = await createTestAgent()
  const { created } = await json('create_nodes', {
    nodes: [
      { type: 'TEXT', characters: 'Title', fontSize: 32 },
      { type: 'TEXT', characters: 'Other' },
    ],
  })
  const [from, to] = created.map(({ id }: { id: string }) => id)
  // The font size comes from the layer and the letter spacing from the argument. `layoutMode`
  // isn't a text property, so it is rejected while the style is still created.
  const made = await json('create_text_style', {
    name: 'Title',
    fromNodeId: from,
    letterSpacing: 2,
    layoutMode: 'VERTICAL',
  })
  expect(made.style).toMatchObject({ name: 'Title', type: 'TEXT' })
  expect(made.nodes[0]).toMatchObject({
    applied: ['letterSpacing'],
    rejected: [
      { property: 'layoutMode', reason: expect.stringMatching(/^not part of a text style \(takes font/) },
    ],
  })
  const styleId = made.style.id
  const boxes = await json('create_nodes', { nodes: [{ type: 'RECTANGLE' }] })
  const box = boxes.created[0].id
  // A rectangle can't take a text style, so it is reported while the text gets the style.
  expect(await json('apply_style', { nodeIds: [to, box], slot: 'text', styleId })).toMatchObject({
    applied: { nodes: [to] },
    notApplied: { nodes: [box] },
  })
  // Both sources arrive at the layer: 32 from the original text and 2 from the argument.
  expect(ed.engine.readNode(to)).toMatchObject({ fontSize: 32, letterSpacing: { value: 2 } })
  expect(await text('apply_style', { nodeIds: [to], slot: 'fill', styleId })).toContain("fill doesn't take")
  // `applyTo` applies the new style in the same call, so the text turns green without
  // `apply_style`.
  const fill = await json('create_paint_style', { fills: '#00FF00', applyTo: [to] })
  expect(fill.summary).toBe('create_paint_style: everything applied.')
  expect(ed.engine.readNode(to)?.fillPaints?.[0]?.color).toMatchObject({ r: 0, g: 1, b: 0 })
  const guides = await json('create_grid_style', { name: 'Columns', layoutGrids: [{ pattern: 'COLUMNS' }] })
  expect(await text('apply_style', { nodeIds: [box], slot: 'grid', styleId: guides.style.id })).toContain(
    'only frames take layout guides',
  )
  // A null style id removes the style from the slot.
  await json('apply_style', { nodeIds: [to], slot: 'fill', styleId: null })
  expect(ed.engine.readNode(to)?.styleIdForFill?.guid).toBeFalsy()
})
