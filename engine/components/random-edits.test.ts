/*
 * Edits documents at random and checks that an engine with a history of changes shows the same as
 * one that has just loaded its document. `editRandomly` picks targets and performs one of many
 * actions. `compareAfterRandomEdits` calls it on two engines and passes the changes of the acting
 * one to the other. After a number of steps, it compares the layers of `engine` with those of a
 * reopened copy, in content and order, and checks that changes were announced by events. A
 * separate test undoes its edits and compares the document with its first state.
 */
import { expect, test } from 'vitest'
import { createDesignSystemDocument } from '../../src/renderer/editor/samples/design-system.ts'
import { decodeMessage } from '../../src/shared/schema/index.ts'
import type { CommandName, NodeRecord } from '../engine.ts'
import { random, type TestEngine, testEngine } from '../fixture.ts'
import { startTextInNode } from '../text/fixture.ts'
import { createTestCards } from './fixture.ts'
import { createLargeDocument, LARGE_DOCUMENT } from './rows-fixture.ts'

// Awaited at the top level, so this has finished before the first test runs.
await startTextInNode()

/** Rounds numbers before they are compared, because records store 32-bit numbers while layout computes with 64 bits. */
const rounded = (_: string, value: unknown) =>
  typeof value === 'number' ? Math.round(value * 1e4) / 1e4 : value

/** Returns all layers of the document with their visible values, including those inside instances. */
function visibleLayersOf(engine: TestEngine): NodeRecord[] {
  // Reading starts at the pages and includes their subtrees. `editInfo` is removed from each row,
  // so differences in it don't count.
  const pages = engine.pages().map(({ guid }) => guid)
  return engine
    .readNodes(pages, { subtree: true, childIds: true })
    .map(({ editInfo, ...row }) => row as NodeRecord)
}

/** Opens the document in a new engine, which has no cached values from earlier changes. */
function reopen(engine: TestEngine, session = 1): TestEngine {
  // The session number is 50 and 60 for the two engines that edit side by side, and 1 for the
  // copies that are only read.
  const other = testEngine(undefined, session)
  other.loadKiwi(engine.encodeDocumentKiwi())
  return other
}

/**
 * For example, 0.5 with five entries gives index 2. An empty list gives undefined, but still uses
 * up a random number.
 */
const pick = <T>(list: readonly T[], next: () => number): T | undefined =>
  list[Math.floor(next() * list.length)]
const color = (next: () => number) => ({ r: next(), g: next(), b: next(), a: 1 })

/**
 * Whether a layer is one of the many similar rows and boxes in the large test document. Only every thousandth of these
 * is edited, as random edits would otherwise rarely reach any other layer.
 */
const isRepeatedLayer = (id: string) => /^40:\d{4,}$/.test(id) && !id.endsWith('000')

/** Performs a random edit of the document and returns a description of it. */
function editRandomly(engine: TestEngine, next: () => number): string {
  // The filter applies to direct children of the page, and the subtrees of skipped ones are never
  // read here. For example, "40:1234" is skipped, while "40:999" and "40:2000" can be edited.
  const tops = engine
    .readNode('0:1', { fields: [], childIds: true })!
    .childIds!.filter((id) => !isRepeatedLayer(id))
  const rows = engine.readNodes(tops, { subtree: true, fields: [] })
  const layers = rows.map(({ guid }) => guid)
  // Ids that start with "I" belong to layers inside instances. Edits that resize, move, cut or
  // convert a layer use `own`, which is picked from the others.
  const stored = layers.filter((id) => !id.startsWith('I'))
  const of = (...types: string[]) => rows.filter(({ type }) => types.includes(type)).map(({ guid }) => guid)
  // These targets are picked before the action is chosen, whether or not it uses them. Some can be
  // undefined, for example if the document has no instance at this point.
  const layer = pick(layers, next)!
  const own = pick(stored, next)!
  const instance = pick(of('INSTANCE'), next)
  const main = pick(of('SYMBOL'), next)
  const slots = rows.filter(({ slotHost }) => slotHost).map(({ guid }) => guid)
  const variables = engine.variables()
  const variable = pick(variables, next)
  const other = pick(variables, next)
  // Called from within the actions, so it only draws a random number if the chosen action needs a
  // variable of this type.
  const ofType = (type: string) =>
    pick(
      variables.filter(({ resolvedType }) => resolvedType === type),
      next,
    )?.id
  const target = pick(
    ['CORNER_RADIUS', 'WIDTH', 'X_POSITION', 'ROTATION', 'STACK_SPACING', 'TEXT_DATA', 'FONT_SIZE'],
    next,
  )
  const collection = pick(engine.variableCollections(), next)
  const mode = collection && pick(collection.modes, next)?.modeId
  const style = pick(engine.styles(), next)
  const fills = [{ type: 'SOLID', color: color(next), opacity: 1, visible: true }]
  // The command's result is ignored, so an edit that is refused with an error counts as a step
  // too. Undefined arguments don't appear in the description, because JSON leaves them out.
  const run = (name: CommandName, args: Record<string, unknown>) => {
    engine.runCommand(name, args)
    return `${name} ${JSON.stringify(args)}`
  }
  const set = (ref: string, fields: Record<string, unknown>) => {
    engine.setProps([ref], fields)
    return `${ref} ${JSON.stringify(fields)}`
  }
  // Each entry is a function, so nothing happens until one is picked, and random values inside it
  // are drawn only then. Adding, removing or moving an entry changes which edits a seed leads to.
  const actions: (() => string)[] = [
    () => set(layer, { fillPaints: fills }),
    () => set(layer, { opacity: Math.fround(next()) }),
    () => set(layer, { visible: next() < 0.5 }),
    () => set(layer, { cornerRadius: Math.round(next() * 20) }),
    () => set(layer, { textData: { characters: `Text ${Math.round(next() * 99)}` } }),
    () => set(own, { size: { x: 20 + Math.round(next() * 200), y: 20 + Math.round(next() * 200) } }),
    () => run('BIND_VARIABLE', { refs: [layer], target: 'fillPaints[0].color', variable: variable?.id }),
    () => run('BIND_VARIABLE', { refs: [layer], target, variable: ofType('FLOAT') }),
    () => run('BIND_VARIABLE', { refs: [own], target, variable: ofType('FLOAT') }),
    () => run('BIND_VARIABLE', { refs: [layer], target: 'VISIBLE', variable: ofType('BOOLEAN') }),
    () =>
      run('BIND_VARIABLE', {
        refs: [instance],
        target: 'componentProperties.Words',
        variable: ofType('STRING'),
      }),
    () =>
      run('BIND_VARIABLE', {
        refs: [instance],
        target: 'componentProperties.Tone',
        variable: ofType('STRING'),
      }),
    () => run('DETACH_VARIABLE', { refs: [layer], target }),
    () => run('SET_VARIABLE_MODE', { refs: [layer], collection: collection?.id, mode }),
    () =>
      run('SET_VARIABLE_MODE', { page: '0:1', collection: collection?.id, mode: next() < 0.3 ? '' : mode }),
    () => run('SET_VARIABLE_VALUE', { variable: variable?.id, mode, value: Math.round(next() * 30) }),
    () => run('SET_VARIABLE_VALUE', { variable: variable?.id, mode, value: color(next) }),
    () =>
      run('SET_VARIABLE_VALUE', { variable: ofType('STRING'), mode, value: pick(['Red', 'Green'], next) }),
    () => run('SET_VARIABLE_VALUE', { variable: variable?.id, mode, value: { alias: other?.id } }),
    () => run('DELETE_VARIABLES', { variables: [variable?.id] }),
    () => run('DELETE_VARIABLE_COLLECTION', { collection: collection?.id }),
    () => run('DELETE_VARIABLE_MODE', { collection: collection?.id, mode }),
    () => run('EXTEND_VARIABLE_COLLECTION', { collection: collection?.id }),
    () => run('MOVE_VARIABLE_MODE', { collection: collection?.id, mode, index: 0 }),
    () => run('APPLY_STYLE', { refs: [layer], style: style?.id }),
    () => run('DETACH_STYLE', { refs: [layer], target: 'FILL' }),
    () => run('DELETE_STYLE', { style: style?.id }),
    () => (style ? set(style.id, { fillPaints: fills }) : ''),
    () => run('CREATE_COMPONENT', { refs: [own] }),
    () =>
      run('INSERT_INSTANCE', {
        main,
        x: next() * 500,
        y: next() * 500,
        ...(next() < 0.5 && { parent: layer }),
      }),
    () => run('SWAP_INSTANCE', { ref: instance, main }),
    () => run('ADD_VARIANT', { ref: main }),
    () => run('RESET_OVERRIDES', { ref: instance }),
    () => run('PUSH_CHANGES_TO_MAIN', { ref: instance }),
    () => run('DETACH_INSTANCE', { refs: [instance] }),
    () => run('ADD_COMPONENT_PROPERTY', { ref: main, type: 'BOOL', bind: [own] }),
    () => run('EDIT_COMPONENT_PROPERTY', { ref: main, prop: 'Label', defaultValue: `New ${next()}` }),
    () => run('EDIT_COMPONENT_PROPERTY', { ref: main, prop: 'Icon', defaultValue: next() < 0.5 }),
    () => run('DELETE_COMPONENT_PROPERTY', { ref: main, prop: pick(['Label', 'Icon', 'Size'], next) }),
    () => run('CONVERT_TO_SLOT', { refs: [own] }),
    () => run('INSERT_INSTANCE', { main, parent: pick(slots, next) }),
    () => set(pick(slots, next) ?? layer, { fillPaints: fills, stackMode: 'VERTICAL' }),
    () => run('CLEAR_SLOT', { ref: pick(slots, next) }),
    () => run('RESET_SLOT', { ref: pick(slots, next) }),
    () =>
      run('SET_COMPONENT_PROPERTY', { ref: instance, prop: 'Size', value: next() < 0.5 ? 'Small' : 'Large' }),
    () =>
      run('SET_COMPONENT_PROPERTY', {
        ref: instance,
        prop: 'Label',
        value: `Word ${Math.round(next() * 9)}`,
      }),
    () => run('SET_COMPONENT_PROPERTY', { ref: instance, prop: 'Icon', value: next() < 0.5 }),
    () => run('FRAME_SELECTION', { refs: [own] }),
    () => run('DELETE', { refs: [layer] }),
    () => run('DUPLICATE', { refs: [own] }),
    () => {
      // The destination can be any stored layer, including `own` itself or a layer inside it.
      engine.moveNodes([own], pick(stored, next)!, 0)
      return `move ${own}`
    },
    () => {
      // The selection has to be encoded before it is deleted. The paste happens while the
      // description is built, and is skipped if nothing was encoded.
      engine.setSelection([own])
      const bytes = engine.encodeSelectionKiwi({ cut: true })
      engine.runCommand('DELETE')
      engine.setSelection(next() < 0.5 ? [layer] : [])
      return `cut ${own}, paste ${bytes && engine.pasteKiwi(bytes)} at ${layer}`
    },
    () => run('RESET_OVERRIDES', { ref: layer }),
    () => run('SET_COMPONENT_PROPERTY', { ref: instance, prop: 'Tone', value: pick(['Red', 'Green'], next) }),
    () => run('SET_COMPONENT_PROPERTY', { ref: instance, prop: 'Icon', value: main }),
    () => `undo ${engine.undo()}`,
    () => `redo ${engine.redo()}`,
  ]
  return pick(actions, next)!()
}

/**
 * Performs random edits, including undos and edits by another user. After every few steps, compares all layers with
 * those in a newly opened engine.
 */
function compareAfterRandomEdits(start: TestEngine, seed: number, steps: number, every: number) {
  const next = random(seed)
  // The cards are added before the document is copied, so both engines start with them.
  createTestCards(start)
  const [engine, colleague] = [reopen(start, 50), reopen(start, 60)]
  for (const each of [engine, colleague]) each.setFileKey('own')
  const done: string[] = []
  // Comparing rows as text is quick but depends on the order of fields. Rows whose text differs
  // are parsed and compared again with `toEqual`, which ignores that order and names the differing
  // fields.
  const textsOf = (rows: NodeRecord[]) => new Map(rows.map((row) => [row.guid, JSON.stringify(row, rounded)]))
  let known = textsOf(visibleLayersOf(engine))
  const told = new Set<string | null>()
  // Takes the events from before the first edit, so that they don't count as reports of later
  // changes.
  engine.events()
  for (let step = 1; step <= steps; step++) {
    // About one in ten edits is made by the colleague, and `engine` receives it as a change from a
    // peer.
    const [actor, other] = next() < 0.1 ? [colleague, engine] : [engine, colleague]
    done.push(`${actor === colleague ? 'peer ' : ''}${editRandomly(actor, next)}`)
    const events = actor.events()
    for (const event of events)
      if (event.type === 'DOCUMENT_CHANGED') other.applyChangesKiwi(event.bytes, 'peer')
    // Read after the changes were applied, so that it includes what the receiving engine reports
    // about them.
    const heard = other.events()
    // Only reports by `engine` count, because its layers are the ones compared: its own events if
    // it acted, otherwise those it raised on receiving the change.
    for (const event of actor === engine ? events : heard) {
      if (event.type === 'NODES_CHANGED') for (const ref of event.refs) told.add(ref)
      // An event without `parents` doesn't say where the structure changed. It is noted as null,
      // which turns off the check for unreported changes until the next comparison.
      if (event.type === 'STRUCTURE_CHANGED') for (const ref of event.parents ?? [null]) told.add(ref)
    }
    // With `every` = 4 and 120 steps, the comparison runs after steps 4, 8 and so on up to 120, so
    // 30 times.
    if (step % every) continue
    const after = `step ${step}, after ${done.slice(-every).join('\n')}`
    const [live, fresh] = [textsOf(visibleLayersOf(engine)), textsOf(visibleLayersOf(reopen(engine)))]
    // A layer missing from `live` is compared as null and fails here. One that exists only in
    // `live` is found by the check of the order below.
    for (const [id, row] of fresh)
      if (live.get(id) !== row) expect(JSON.parse(live.get(id) ?? 'null'), after).toEqual(JSON.parse(row))
    // Maps keep the order of insertion, so this compares the order in which layers were read.
    // Comparing a boolean keeps long lists of ids out of the failure message.
    expect([...live.keys()].join() === [...fresh.keys()].join(), `order at ${after}`).toBe(true)
    // every change of a layer that was read before must have been reported
    const unheard = [...live].filter(([id, row]) => (known.get(id) ?? row) !== row && !told.has(id))
    // Layers that weren't in the previous reading are left out, because `known` has no row for
    // them.
    if (!told.has(null) && live.size < MOST_TOLD) expect(unheard, `unheard at ${after}`).toEqual([])
    // The next comparison starts from this reading, so a change has to be reported in the same
    // group of steps in which it happens.
    known = live
    told.clear()
  }
}

/** Above this number of layers, the engine no longer reports all changes inside instances. */
const MOST_TOLD = 20_000

test.each([1, 2, 3, 4, 5, 6])(
  'after random edits, all layers look the same as in a newly opened engine (%i)',
  (seed) => compareAfterRandomEdits(testEngine(createDesignSystemDocument()), seed, 120, 4),
  120_000,
)

// The edits include undo and redo, so the number of steps left to undo isn't known in advance. The
// loop therefore runs until `undo` returns a falsy value.
test.each([9, 17, 30])('undoing random edits restores the original document (%i)', (seed) => {
  const next = random(seed)
  const start = testEngine()
  createTestCards(start)
  const engine = reopen(start, 50)
  engine.setFileKey('own')
  const first = engine.encodeDocumentKiwi()
  for (let step = 0; step < 60; step++) editRandomly(engine, next)
  while (engine.undo());
  // Compares the decoded messages rather than their bytes.
  expect(decodeMessage(engine.encodeDocumentKiwi())).toEqual(decodeMessage(first))
})

test('after 500 random edits among 50,000 layers, all look the same as in a newly opened engine', () => {
  const engine = testEngine()
  engine.loadKiwi(createLargeDocument())
  engine.applyChanges(createDesignSystemDocument(), 'load')
  // Makes sure that the large document was really loaded, as the comparison would otherwise pass
  // on a small one without testing much.
  expect(visibleLayersOf(engine).length).toBeGreaterThan(
    LARGE_DOCUMENT.instances * LARGE_DOCUMENT.layers + LARGE_DOCUMENT.boxes,
  )
  // Compares only every 100 steps, so five times, because each comparison reads all layers of two
  // engines.
  compareAfterRandomEdits(engine, 7, 500, 100)
}, 600_000)
