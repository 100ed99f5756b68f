/*
 * These tests run real engines from end to end: one builds a small library, and its assets are
 * encoded and imported into the engine of a test editor. The changes of that editor are decoded
 * and passed to the usage counting through a stubbed source, whose `record` mock collects the
 * events. Each test gets its own file from `fileWithKit`, runs commands on the copies, and finally
 * calls `counted`, which ends the counting.
 */
import { expect, test, vi } from 'vitest'
import { createTestCards } from '../../../../../engine/components/fixture.ts'
import type { CommandName } from '../../../../../engine/engine.ts'
import { type TestEngine, testEngine } from '../../../../../engine/fixture.ts'
import type { LibraryUsageEvent } from '../../../../shared/library-usage/usage.ts'
import { decodeMessage, type EngineMessage, messageToStoredForm } from '../../../../shared/schema/index.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { EMPTY_DOCUMENT } from '../../samples/empty.ts'
import type { OwnChange } from '../../source/document-source.ts'
import { attachLibraryUsage } from './attach.ts'

const LIBRARY = 'kit-of-an-organisation'
/**
 * Translates the engine's kinds of changes to those of the recorder. Only 'edit' is counted; undo
 * and redo merely update what the recorder knows about the layers.
 */
const KINDS = { USER: 'edit', SYSTEM: 'edit', UNDO: 'undo', REDO: 'redo' } as const

/** Creates a file with copies of all assets of a library: cards, buttons, a style and a variable. */
async function fileWithKit(library = LIBRARY) {
  const kit = testEngine()
  const cards = createTestCards(kit)
  const make = (name: CommandName, args: object) => kit.runCommand(name, args as never).created[0]!
  const collection = make('CREATE_VARIABLE_COLLECTION', { name: 'Theme' })
  const accent = make('CREATE_VARIABLE', {
    collection,
    type: 'COLOR',
    name: 'accent',
    value: { r: 0, g: 0, b: 1, a: 1 },
  })
  const style = make('CREATE_STYLE', { type: 'FILL', name: 'Brand' })
  // The style now contains a reference to the variable. The test of applied styles depends on
  // this: applying Brand must not also count as inserting accent.
  kit.runCommand('BIND_VARIABLE', { refs: [style], target: 'fillPaints[0].color', variable: accent })
  // Maps ids in the kit to asset keys. An imported copy has its own id, so the key is what
  // connects it with its original.
  const keys = new Map(kit.ensureAssetKeys().map(({ id, key }) => [id, key]))
  const assets = kit.encodeAssetsKiwi([...keys.values()]).assets as unknown as {
    key: string
    versionHash: string
    bytes: Uint8Array
  }[]

  const ed = await createTestEditor(EMPTY_DOCUMENT)
  const engine = ed.engine as unknown as TestEngine
  // Does nothing until `attachLibraryUsage` registers its listener, so changes that come earlier
  // are dropped without an error.
  let hear = (_change: OwnChange) => {}
  const record = vi.fn(async (_events: LibraryUsageEvent[]) => {})
  // The stub has to be in place before `attachLibraryUsage` is called below, because that call
  // registers its listener through `onOwnChanges`.
  Object.assign(ed.source, {
    fileKey: 'file',
    libraries: { analytics: { reports: () => true, record } },
    onOwnChanges(listener: typeof hear) {
      hear = listener
      return () => {}
    },
  })
  // A change arrives either as encoded bytes or as a message object. Both are brought to the
  // stored form, so the listener gets the same kind of node changes in either case.
  ed.engine.on('DOCUMENT_CHANGED', ({ kind, label, message, bytes, plain }) => {
    if (plain) return
    const { nodeChanges = [] } = bytes ? decodeMessage(bytes) : messageToStoredForm(message as EngineMessage)
    hear({ kind: KINDS[kind as 'USER'], label, changes: nodeChanges })
  })
  // The clock is fixed at 5000, which the first test expects as `at`. Counting starts before the
  // import, so the exact figures in the tests also show that importing alone adds nothing.
  const end = attachLibraryUsage(ed, () => 5000)
  const imported = engine.importAssets(
    assets.map(({ bytes, ...asset }) => ({ ...asset, message: bytes })) as never,
    { libraryKey: library },
  ).assets as { key: string; id: string }[]
  // Translates an id in the kit to the id of its copy in the editor's file.
  const copyOf = (id: string) => {
    const key = keys.get(id)
    const copy = imported.find((each) => each.key === key)
    if (copy) return copy.id
    // Variants are imported with their component set.
    return engine.libraryUsage().find((each) => each.key === key)!.id as string
  }
  const names = new Map([...keys].map(([id, key]) => [key, kit.readNode(id)!.name]))
  const run = (name: CommandName, args: object) => {
    const { status, created, error } = engine.runCommand(name, args as never)
    // If the command fails with an error, the comparison is made with the error, so that the
    // test's output shows it instead of a bare status.
    expect(error ?? status).toBe(0)
    return created
  }
  return {
    engine,
    cards,
    accent: copyOf(accent),
    style: copyOf(style),
    copyOf,
    record,
    run,
    place: (main: string) => run('INSERT_INSTANCE', { main: copyOf(main), x: 0, y: 0 })[0]!,
    /** Ends the counting and returns all figures. */
    counted() {
      // This must come before the calls are read, because the recorder holds its figures back for
      // a while. Rows with the same action and asset name would overwrite each other here, not add
      // up.
      end()
      const events = record.mock.calls.flatMap(([events]) => events)
      return Object.fromEntries(
        events.map(({ action, assetKey, count }) => [`${action} ${names.get(assetKey)}`, count]),
      )
    },
  }
}

test('counts inserted and detached components, but not what undo does', async () => {
  const { engine, cards, place, run, counted, record } = await fileWithKit()
  // The five insertions are merged into one row with the count 5. Undoing and redoing the
  // detachment changes no figure, so it stays at 1.
  const placed = Array.from({ length: 5 }, () => place(cards.card))
  run('DETACH_INSTANCE', { refs: [placed[0]] })
  engine.undo()
  engine.redo()
  expect(counted()).toEqual({ 'insert Card': 5, 'detach Card': 1 })
  expect(record.mock.calls[0]![0][0]).toMatchObject({
    fileKey: 'file',
    libraryKey: LIBRARY,
    assetType: 'component',
    at: 5000,
  })
})

// Placing Small Blue counts 1, and the swap to Large Red adds nothing. The swap to Star counts 1
// and the duplicate makes it 2, which undo doesn't reduce.
test('counts swapping an instance for another component, but not for another variant', async () => {
  const { cards, place, run, counted, copyOf, engine } = await fileWithKit()
  const button = place(cards.variants['Small Blue'])
  run('SWAP_INSTANCE', { refs: [button], main: copyOf(cards.variants['Large Red']) })
  run('SWAP_INSTANCE', { refs: [button], main: copyOf(cards.star) })
  run('DUPLICATE', { refs: [button] })
  engine.undo()
  // The variant was inserted first, so its entry comes first. Only its count is checked, which
  // leaves open the name under which it is reported.
  const [variant, ...others] = Object.entries(counted())
  expect(variant![1]).toBe(1)
  expect(others).toEqual([['insert Star', 2]])
})

test('counts an applied style without its variables, and counts detached styles and variables', async () => {
  const { engine, run, style, accent, counted } = await fileWithKit()
  // Creates a plain rectangle on the first page without a command. Its new guid also serves as its
  // position among its siblings.
  const layer = () => {
    const guid = engine.newGuid()
    const parentIndex = { guid: engine.pages()[0]!.guid, position: guid }
    const fields = { type: 'RECTANGLE', name: 'Box', size: { x: 10, y: 10 } }
    engine.applyChanges(
      { nodeChanges: [{ guid, phase: 'CREATED', parentIndex, ...fields }] } as never,
      'user',
    )
    return guid
  }
  const [styled, bound] = [layer(), layer()]
  run('APPLY_STYLE', { refs: [styled], style })
  run('DETACH_STYLE', { refs: [styled], target: 'FILL' })
  run('BIND_VARIABLE', { refs: [bound], target: 'fillPaints[0].color', variable: accent })
  run('DETACH_VARIABLE', { refs: [bound], target: 'fillPaints[0].color' })
  expect(counted()).toEqual({
    'insert Brand': 1,
    'detach Brand': 1,
    'insert accent': 1,
    'detach accent': 1,
  })
})

// Only the library key differs from the other tests. This one is taken for the key of a local
// library, so placing a card yields no event.
test('doesn’t report the use of local libraries', async () => {
  const { cards, place, counted } = await fileWithKit('abcdefghijABCDEFGHIJ12')
  place(cards.card)
  expect(counted()).toEqual({})
})
