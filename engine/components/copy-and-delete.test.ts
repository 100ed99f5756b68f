/*
 * Exercises what happens to components, styles and variables when they are deleted, cut, pasted or
 * undone while something still uses them. Each test builds a small document in memory, runs
 * commands on the engine, and then reads single layers or compares the whole encoded document with
 * an earlier encoding. Layers shown by an instance are found by name below that instance. The
 * agent tests depend on order: work between actorBegin and actorEnd belongs to the agent, later
 * steps stand for the user, and actorUndo then takes back only what the user doesn't need.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, page, type TestEngine, testEngine } from '../fixture.ts'
import { requireLayerByName, runCommandOrThrow, solidFill } from './fixture.ts'

/**
 * Instances can be chained: in the kit, 1:10 shows the button 1:4, whose layer 1:5 shows the star
 * 1:2, so the layer Ray is reached through two components.
 */
const instance = (symbolID: string) => ({ type: 'INSTANCE', symbolData: { symbolID } })

/**
 * Creates a page with three components on a board: a star, a button that contains the only instance of the star, and an
 * unused one. The first page contains an instance of the button.
 */
const kit = () =>
  testEngine(
    documentOf(
      page('0:9', 'Kit', '"'),
      layer('1:1', '0:9', '!', { type: 'FRAME', name: 'Board' }),
      layer('1:2', '1:1', '!', { type: 'SYMBOL', name: 'Star' }),
      layer('1:3', '1:2', '!', { name: 'Ray', fillPaints: solidFill(1, 0, 0) }),
      layer('1:4', '1:1', '"', { type: 'SYMBOL', name: 'Button' }),
      layer('1:5', '1:4', '!', instance('1:2')),
      layer('1:6', '1:1', '#', { type: 'SYMBOL', name: 'Unused' }),
      layer('1:10', '0:1', '!', instance('1:4')),
    ),
    7,
  )

test.each<[string, (engine: TestEngine) => unknown]>([
  ['its frame is deleted', (engine) => runCommandOrThrow(engine, 'DELETE', { refs: ['1:1'] })],
  ['its page is deleted', (engine) => runCommandOrThrow(engine, 'DELETE_PAGE', { page: '0:9' })],
])('instances still show their component, including nested ones, when %s', (_, act) => {
  const engine = kit()
  const start = engine.encodeDocumentKiwi()
  act(engine)
  // Both components are inside the deleted board, and the only instance of the star is inside the
  // button. The star therefore survives only if the button is kept first and its contents then
  // count as remaining users.
  expect(requireLayerByName(engine, '1:10', 'Ray').fillPaints).toMatchObject(solidFill(1, 0, 0))
  // Nothing shows this component, so it must really be gone and not merely hidden.
  expect(engine.readNode('1:6')).toBeNull()
  engine.undo()
  // Comparing the full encoding also catches leftovers of hiding, such as a wrong parent or a flag
  // that stays set.
  expect(engine.encodeDocumentKiwi()).toEqual(start)
})

test('components and component sets can’t be ungrouped, as this would empty their instances', () => {
  const engine = kit()
  const [set] = runCommandOrThrow(engine, 'COMBINE_AS_VARIANTS', { refs: ['1:2'] })
  for (const name of ['UNGROUP', 'REMOVE_KEEP_CONTENTS'] as const)
    expect(engine.runCommand(name, { refs: ['1:4', set] }).error).toEqual({ code: 'nothing-to-apply' })
})

test('of a published component that is cut and pasted twice, only one copy keeps the asset’s key', () => {
  const engine = kit()
  engine.setFileKey('own')
  engine.setCurrentPage('0:9')
  const { key } = engine.ensureAssetKeys(['1:6'])[0]!
  engine.setSelection(['1:6'])
  const bytes = engine.encodeSelectionKiwi({ cut: true })!
  // Encoding with the cut option doesn't replace the deletion, so the layer is removed in a
  // separate step before pasting.
  runCommandOrThrow(engine, 'DELETE')
  engine.pasteKiwi(bytes)
  engine.pasteKiwi(bytes)
  // The first paste brings the asset back, as its original is gone. The second paste finds that
  // the key belongs to the first copy, so it becomes a new asset. A count of 0 would mean that the
  // published component had lost its identity.
  expect(engine.localAssets().filter((asset) => asset.key === key)).toHaveLength(1)
})

test('an instance pasted from another file doesn’t show a component that has the same id and name here', () => {
  const [here, there] = [kit(), kit()]
  here.setFileKey('here')
  there.setFileKey('there')
  // Both files come from the same kit, so ids and names are equal. Only this green fill shows
  // which file's component the pasted instance uses; a match by id would give red.
  there.setProps(['1:3'], { fillPaints: solidFill(0, 1, 0) })
  there.setSelection(['1:10'])
  here.pasteKiwi(there.encodeSelectionKiwi()!)
  expect(requireLayerByName(here, here.getSelection().refs[0]!, 'Ray').fillPaints).toMatchObject(
    solidFill(0, 1, 0),
  )
})

test('undoing an agent’s work keeps the components, styles and variables that the user has used since', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { fillPaints: solidFill(1, 0, 0) }),
      layer('1:2', '0:1', '"', { type: 'FRAME', name: 'Row' }),
    ),
    7,
  )
  engine.actorBegin(4, { label: 'Agent', merge: true, undoTo: 4 })
  const add = (ref: string, parent: string, more: object) =>
    engine.applyChanges({ nodeChanges: [layer(ref, parent, '#', more)] } as never, 'user')
  add('5:1', '0:1', { type: 'FRAME', name: 'Board' })
  // The user will insert an instance of 5:2 only, so 5:4 shows that unused work is still undone.
  for (const main of ['5:2', '5:4']) add(main, '5:1', { type: 'SYMBOL', name: main })
  add('5:3', '5:2', { type: 'TEXT', name: 'Label', textData: { characters: 'Buy' } })
  const [collection] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION', { name: 'Brand' })
  const [red, unused] = ['Red', 'Blue'].flatMap((name) =>
    runCommandOrThrow(engine, 'CREATE_VARIABLE', { collection, name, type: 'COLOR' }),
  )
  const [style] = runCommandOrThrow(engine, 'CREATE_STYLE', { type: 'FILL', name: 'Sale', from: '1:1' })
  // This makes a chain: a layer uses the style, the style uses the variable, and the variable
  // belongs to the collection.
  runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: [style], target: 'fillPaints[0].color', variable: red })
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:2'] })
  engine.actorEnd(false)

  const [button] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '5:2', x: 500, y: 0 })
  const [row] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '1:2', x: 900, y: 0 })
  // The override applies to a layer inside the component, so keeping the component without its
  // Label would lose this text.
  engine.setProps([requireLayerByName(engine, button!, 'Label').guid!], { textData: { characters: 'Sell' } })
  runCommandOrThrow(engine, 'APPLY_STYLE', { refs: ['1:1'], style })
  engine.actorUndo(4, false)

  engine.setProps([button!], { name: 'Moved' })
  expect(requireLayerByName(engine, button!, 'Label').textData).toMatchObject({ characters: 'Sell' })
  expect(engine.readNode(row!)).toMatchObject({ symbolData: { symbolID: '1:2' } })
  const isThere = (ref: string | undefined) => !!engine.readNode(ref!)
  // Only the style is applied to a layer directly. The variable and its collection have to be kept
  // because of the style.
  expect(['5:2', style, red, collection].map(isThere)).toEqual([true, true, true, true])
  expect(['5:4', unused].map(isThere)).toEqual([false, false])

  engine.actorBegin(5, { label: 'Agent', merge: true, undoTo: 5 })
  add('5:6', '0:1', { type: 'SYMBOL' })
  engine.actorEnd(false)
  expect(engine.actorInfo(5).canUndo).toBe(true)
  runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: '5:6', x: 500, y: 0 })
  // The agent's only work was this component. Now that an instance uses it, there is nothing left
  // to undo.
  expect(engine.actorInfo(5).canUndo).toBe(false)
})

test.each([
  ['several layers', ['1:1', '1:2']],
  ['a frame that got a layer more', ['1:3']],
])(
  'a component that an agent created from %s keeps its layers after an undo while an instance shows it',
  (_, refs) => {
    const engine = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { type: 'TEXT', name: 'Label', textData: { characters: 'Buy' } }),
        layer('1:2', '0:1', '"'),
        layer('1:3', '0:1', '#', { type: 'FRAME' }),
      ),
      7,
    )
    engine.actorBegin(4, { label: 'Agent', merge: true, undoTo: 4 })
    // In the frame case the agent also moves the label into the frame. Undoing that move would
    // take the label out of the component that the instance shows.
    if (refs[0] === '1:3') engine.moveNodes(['1:1'], '1:3', 0)
    const [main] = runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs })
    engine.actorEnd(false)
    // Measured after the agent's work, so that the undo can be checked for shifting the layer on
    // the page.
    const place = engine.pageBox(['1:1'])
    const [copy] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main, x: 500, y: 0 })
    engine.setProps([requireLayerByName(engine, copy!, 'Label').guid!], { textData: { characters: 'Sell' } })
    engine.actorUndo(4, false)
    expect(requireLayerByName(engine, copy!, 'Label').textData).toMatchObject({ characters: 'Sell' })
    expect(engine.pageBox(['1:1'])).toEqual(place)
  },
)

test('undo removes a component and a style that only the undone step used', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      layer('1:2', '0:1', '"', { type: 'FRAME', fillPaints: solidFill(1, 0, 0) }),
      layer('1:3', '0:1', '#', {
        type: 'INSTANCE',
        symbolData: { symbolID: { sessionID: 1, localID: 1 } },
      }),
    ),
    7,
  )
  // The transaction makes one undo step of all four commands, so the uses of the new style and
  // component disappear together with them.
  engine.txnBegin('Renew the button')
  const [style] = runCommandOrThrow(engine, 'CREATE_STYLE', { type: 'FILL', name: 'Sale', from: '1:2' })
  runCommandOrThrow(engine, 'APPLY_STYLE', { refs: ['1:2'], style })
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:2'] })
  engine.command('SWAP_INSTANCE', { refs: ['1:3'], main: '1:2' })
  engine.txnCommit()
  const made = () => [
    engine.readNode('1:2')!.type,
    engine.readNode('1:3')!.symbolData!.symbolID,
    engine.styles('FILL').length,
  ]
  expect(made()).toEqual(['SYMBOL', '1:2', 1])
  engine.undo()
  // The swapped instance and the styled frame are reverted in the same step, so they don't count
  // as remaining users.
  expect(made()).toEqual(['FRAME', '1:1', 0])
  engine.redo()
  expect(made()).toEqual(['SYMBOL', '1:2', 1])
})

test('undo turns a component back into a frame, even if components inside it are in use', () => {
  const engine = kit()
  const start = engine.encodeDocumentKiwi()
  // The board contains the button, which 1:10 shows. That use belongs to the button alone and must
  // not keep the board a component.
  runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
  expect(engine.readNode('1:1')!.type).toBe('SYMBOL')
  engine.undo()
  expect(engine.encodeDocumentKiwi()).toEqual(start)
})

test('a selected layer inside an instance stays selected when another user deletes an unrelated component', () => {
  const engine = kit()
  const { guid } = requireLayerByName(engine, '1:10', 'Ray')
  engine.setSelection([guid])
  // The instance doesn't show 1:6, so this removal must leave the id of the selected inner layer
  // valid.
  engine.applyChanges({ nodeChanges: [{ guid: '1:6', phase: 'REMOVED' }] } as never, 'remote')
  expect(engine.getSelection().refs).toEqual([guid])
})
