/*
 * Runs library and user files as separate test engines in one process and checks that components,
 * styles and variables keep their look and overrides as they travel between them. A library engine
 * encodes its assets by key, and that payload goes into a second engine through `importAssets`,
 * `updateAssets` or `applyLibraryUpdate`; the paste tests send an encoded selection through
 * `pasteKiwi` instead. Engines are created inside each test, so tests share no document, but a
 * library engine keeps changing during its test and a payload shows its state at the moment of
 * encoding. Many tests therefore follow a fixed order: publish, import, override in the user's
 * file, change the library, publish again, update, compare. Layers are mostly looked up by name
 * after an update, because ids inside a copy or an instance aren't those of the library.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { COMPONENTS_DOCUMENT } from '../../src/renderer/editor/samples/components.ts'
import { VARIABLES_DOCUMENT } from '../../src/renderer/editor/samples/variables.ts'
import { statusOf } from '../../src/shared/dev/statuses.ts'
import { createTestCards, requireLayerByName, runCommandOrThrow, solidFill } from '../components/fixture.ts'
import { type CommandName, E_READONLY, OK } from '../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { sha1Hex } from './sha1.ts'

/**
 * Its green channel is 0, which the test about deleted variants reads back as the sign that this
 * override is still there.
 */
const red = solidFill(1, 0, 0)
const LIBRARY = 'library'

/**
 * Goes through `ensureAssetKeys` instead of reading the record, because several documents below
 * contain components that have not been given a key yet.
 */
const keyOf = (engine: TestEngine, id: string) => engine.ensureAssetKeys([id])[0]!.key
const publish = (engine: TestEngine, ...keys: string[]) => engine.encodeAssetsKiwi(keys).assets
/**
 * The cast hides that `find` returns undefined if the document has no library copy with this key.
 * Reading `.id` then throws, which is a clear enough failure, and one test expects the undefined
 * itself.
 */
const copyOf = (engine: TestEngine, key: string) =>
  engine.libraryUsage().find((copy) => copy.key === key) as {
    id: string
    usageCount: number
    version: string
  }

/**
 * Creates a file with cards, a style and a variable collection. All files number their ids from 1, so the ids of two
 * files overlap. `skipped` shifts them, so that equal ids name different layers.
 */
function libraryFile(skipped: number) {
  const engine = testEngine()
  // Must run before the first layer is made. With `skipped` 3, three ids are drawn and left
  // unused, so each layer made afterwards has another id than its counterpart in `libraryFile(0)`.
  for (let i = 0; i < skipped; i++) engine.newGuid()
  const made = createTestCards(engine)
  const [style] = runCommandOrThrow(engine, 'CREATE_STYLE', { type: 'FILL', name: 'Brand' })
  const [collection] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION', { name: 'Theme' })
  const [variable] = runCommandOrThrow(engine, 'CREATE_VARIABLE', {
    collection,
    type: 'FLOAT',
    name: 'radius',
    value: 4,
  })
  // `change` writes its number to this second mode, while the 4 above was set before the mode
  // existed. Tests that read a corner radius therefore choose `modes[1]` first.
  const [round] = runCommandOrThrow(engine, 'ADD_VARIABLE_MODE', { collection, name: 'Round' })
  // the card overrides the button in it
  const button = requireLayerByName(engine, made.card, 'Button').guid
  // These two overrides belong to the library's card, not to the user's instance. `shows` in the
  // first test looks for both: the icon's Shape must be an ELLIPSE and the Label must have an
  // opacity of 0.5.
  runCommandOrThrow(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Icon', value: made.dot })
  engine.setProps([requireLayerByName(engine, button, 'Label').guid], { opacity: 0.5 })
  engine.ensureAssetKeys()
  // The order is a contract: tests pick keys by position, with 0 card, 1 set, 2 star, 3 dot, 4
  // style, 5 collection and 6 variable. Add new assets at the end, or these positions shift. The
  // same order in two library files also lets redirects pair their keys by index.
  const ids = [made.card, made.set, made.star, made.dot, style!, collection!, variable!]
  const keys = ids.map((id) => keyOf(engine, id))
  return {
    ...made,
    engine,
    keys,
    /** Changes the look of buttons, style and variable, so that tests can recognise the version by a number. */
    change(n: number) {
      // The font size changes in the variant Large Red alone, so a button shows the number only
      // after it has been switched to that variant. Small Blue stays as it is, which the status
      // test relies on.
      const large = made.variants['Large Red']
      engine.setProps([requireLayerByName(engine, large, 'Label').guid], { fontSize: n })
      // Dividing by 64 keeps the colour exact in binary: 16 gives 0.25, 24 gives 0.375 and 40
      // gives 0.625. Such values can be compared for equality even after they were stored with
      // lower precision. A number above 64 would leave the colour range of 0 to 1.
      engine.setProps([style!], { fillPaints: solidFill(n / 64, 0, 0) })
      runCommandOrThrow(engine, 'SET_VARIABLE_VALUE', { variable, mode: round, value: n })
    },
    publish() {
      // Calls the function at the top, not this method, since a method's name isn't in scope in
      // its own body. It asks for the seven keys collected above, so a component that a test
      // creates later must be requested separately.
      const assets = publish(engine, ...keys)
      engine.markPublished(assets as never)
      return assets
    },
  }
}

test('overrides on instances of library components survive updates and a switch to another library', () => {
  // Both libraries are built by the same code and so have equally named layers, but their ids are
  // shifted by three. Matching layers of the two by id would therefore put overrides on the wrong
  // layers.
  const [a, c] = [libraryFile(0), libraryFile(3)]
  a.change(16)
  const b = testEngine(documentOf(layer('9:1', '0:1', '!')))
  const imported = b.importAssets(a.publish(), { libraryKey: 'A' })
  // The first import creates a copy for each of the seven keys and leaves nothing to undo. The
  // second import of the same content must find these copies and create none.
  expect(imported.assets.map(({ created }) => created)).toEqual(a.keys.map(() => true))
  expect(b.undoState().canUndo).toBe(false)
  expect(b.importAssets(a.publish(), { libraryKey: 'A' }).assets.some(({ created }) => created)).toBe(false)
  const [main, set, , , style, collection, variable] = a.keys.map((key) => copyOf(b, key).id)
  // Library copies can't be edited in the file that uses them. The end of this test shows the
  // opposite case, after the component was restored.
  expect(b.setProps([set!], { name: 'Mine' })).not.toBe(OK)

  const [card] = runCommandOrThrow(b, 'INSERT_INSTANCE', { main, x: 0, y: 0 })
  // Searches again on each call, because an update or a swapped variant can replace the layers
  // inside the instance and an id kept from before may no longer exist.
  const inside = (name: string) => requireLayerByName(b, card!, name)
  const button = inside('Button').guid
  // Large and Red together select the variant that `change` edits. With another variant, the font
  // size would not follow the number passed to `shows`.
  runCommandOrThrow(b, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Size', value: 'Large' })
  runCommandOrThrow(b, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Tone', value: 'Red' })
  b.setProps([inside('Label').guid], { textData: { characters: 'Mine' } })
  b.setProps([inside('Badge').guid], { fillPaints: red })
  runCommandOrThrow(b, 'APPLY_STYLE', { refs: ['9:1'], style })
  runCommandOrThrow(b, 'BIND_VARIABLE', { refs: ['9:1'], target: 'CORNER_RADIUS', variable })
  const { modes } = b.variableCollections({ includeRemote: true })[0]!
  // Without this mode on the page, the corner radius of 9:1 would not show the value that `change`
  // sets.
  runCommandOrThrow(b, 'SET_VARIABLE_MODE', { page: '0:1', collection, mode: modes[1]!.modeId })
  expect(copyOf(b, a.keys[0]!).usageCount).toBe(1)

  // Checks the user's overrides and the library's current number `n` at the same time. It reads
  // `nodes`, which is declared below it, so it must not be called before that declaration has run.
  const shows = (n: number) => {
    expect(b.componentInfo(inside('Button').guid)!.variantProperties).toEqual({ Size: 'Large', Tone: 'Red' })
    // Three sources meet in one layer: the text is the user's override, the font size comes from
    // the library's variant, and the opacity is the override in the library's card.
    expect(inside('Label')).toMatchObject({ textData: { characters: 'Mine' }, fontSize: n, opacity: 0.5 })
    expect(inside('Badge').fillPaints).toMatchObject(red)
    expect(inside('Shape').type).toBe('ELLIPSE')
    expect(b.readNode('9:1')).toMatchObject({ fillPaints: solidFill(n / 64, 0, 0), cornerRadius: n })
    expect(b.it.doc.size).toBe(nodes)
  }
  // The number of nodes is part of what `shows` checks. An update, a switch or an undo that left
  // old copies behind, or added second ones, would fail here even if the layers looked right.
  const nodes = b.it.doc.size
  shows(16)

  a.change(24)
  // Remembers the length of the history, so that the slice below contains just what the update
  // added. It must be a single entry, so that one undo takes back the whole update.
  const steps = b.it.steps.history().length
  expect(b.updateAssets(a.publish(), { libraryKey: 'A', keys: a.keys }).status).toBe(OK)
  expect(b.it.steps.history().slice(steps)).toMatchObject([{ label: 'Update library assets' }])
  shows(24)

  // Taken while the document still uses library A with the number 24. The two undos further down
  // must lead back to exactly these bytes.
  const updated = b.encodeDocumentKiwi()
  const libraries = () => new Set(b.libraryUsage().map(({ libraryKey }) => libraryKey))
  // Pairs the keys by index, so the card of A leads to the card of C, the style to the style, and
  // so on.
  const redirects = a.keys.map((fromKey, i) => ({ fromKey, toKey: c.keys[i]!, fromLibraryKey: 'A' }))
  // Gives C a number that A never had. If the layers still showed A's copies after the switch,
  // `shows(32)` would find 24.
  c.change(32)
  b.applyLibraryUpdate(c.publish(), { libraryKey: 'C', keys: [], redirects })
  shows(32)
  expect(libraries()).toEqual(new Set(['C']))
  c.change(40)
  b.updateAssets(c.publish(), { libraryKey: 'C', keys: c.keys })
  shows(40)
  // One undo for the update to 40 and one for the switch to C. The changes in `c` itself belong to
  // another engine and have no entries in this history.
  b.undo()
  b.undo()
  shows(24)
  expect(b.encodeDocumentKiwi()).toEqual(updated)

  // if the file already has the other library's assets, layers switch to those and the old copies are deleted
  b.importAssets(c.publish(), { libraryKey: 'C' })
  // After the undos the file uses A again, and the import has put C's assets beside A's. `shows`
  // compares the node count too, so the copies of A must really be gone, not just unused.
  b.applyLibraryUpdate(c.publish(), { libraryKey: 'C', keys: [], redirects })
  shows(40)
  expect(libraries()).toEqual(new Set(['C']))

  // Restoring turns the library copy into a component of this file. It accepts the edit that was
  // refused for a library copy above, and the card that was placed at the start follows it with a
  // corner radius of 1.
  const [restored] = runCommandOrThrow(b, 'RESTORE_COMPONENT', { ref: copyOf(b, c.keys[0]!).id })
  expect(b.setProps([restored!], { cornerRadius: 1 })).toBe(OK)
  expect(b.readNode(card!)!.cornerRadius).toBe(1)
})

// The order of steps matters. The overrides are made on copies of A, the switch to C happens while
// the names in both libraries are still equal, and only then does C rename things. The later
// update can't find the counterparts by name any more.
test('after a switch to another library, renamed layers, properties and modes keep their overrides and values', () => {
  const [a, c] = [libraryFile(0), libraryFile(3)]
  const b = testEngine(documentOf(layer('9:1', '0:1', '!')))
  b.importAssets(a.publish(), { libraryKey: 'A' })
  const [main, , , , , collection, variable] = a.keys.map((key) => copyOf(b, key).id)
  const [card] = runCommandOrThrow(b, 'INSERT_INSTANCE', { main, x: 0, y: 0 })
  b.setProps([requireLayerByName(b, card!, 'Title').guid, requireLayerByName(b, card!, 'Badge').guid], {
    fillPaints: red,
  })
  b.setProps([requireLayerByName(b, card!, 'Label').guid], { textData: { characters: 'Mine' } })
  runCommandOrThrow(b, 'BIND_VARIABLE', { refs: ['9:1'], target: 'CORNER_RADIUS', variable })
  // Finds the mode by its position, since its id differs between files and its name changes from
  // Round to Soft in this test. `includeRemote` is needed for `b`, whose collection is a library
  // copy.
  const roundOf = (engine: TestEngine) =>
    engine.variableCollections({ includeRemote: true })[0]!.modes[1]!.modeId
  runCommandOrThrow(b, 'SET_VARIABLE_MODE', { page: '0:1', collection, mode: roundOf(b) })
  const redirects = a.keys.map((fromKey, i) => ({ fromKey, toKey: c.keys[i]!, fromLibraryKey: 'A' }))
  b.applyLibraryUpdate(c.publish(), { libraryKey: 'C', keys: [], redirects })

  const { engine } = c
  const blue = c.variants['Small Blue']
  engine.setProps([requireLayerByName(engine, c.card, 'Title').guid], { name: 'Heading' })
  engine.setProps([requireLayerByName(engine, blue, 'Badge').guid], { name: 'Mark' })
  runCommandOrThrow(engine, 'EDIT_COMPONENT_PROPERTY', { ref: c.set, prop: 'Words', name: 'Caption' })
  runCommandOrThrow(engine, 'EDIT_COMPONENT_PROPERTY', {
    ref: c.set,
    prop: 'Tone',
    oldValue: 'Blue',
    newValue: 'Sky',
  })
  // No `includeRemote` here: the collection belongs to the library file itself.
  const [theme] = engine.variableCollections()
  runCommandOrThrow(engine, 'RENAME_VARIABLE_MODE', {
    collection: theme!.id,
    mode: roundOf(engine),
    name: 'Soft',
  })
  c.change(32)
  b.updateAssets(c.publish(), { libraryKey: 'C', keys: c.keys })
  // Looks for the new names. The red fills were set on layers then called Title and Badge, so this
  // holds only if the names were updated and the overrides stayed on the same layers.
  for (const name of ['Heading', 'Mark'])
    expect(requireLayerByName(b, card!, name).fillPaints, name).toMatchObject(red)
  expect(requireLayerByName(b, card!, 'Label').textData!.characters).toBe('Mine')
  // 32 was written to the mode that is now called Soft. The page chose it under its old name in
  // library A, so the choice has survived both the switch and the renaming.
  expect(b.readNode('9:1')!.cornerRadius).toBe(32)
})

test('instances keep their look when the library deletes their variant or turns parts of it into components', () => {
  const a = libraryFile(0)
  const b = testEngine()
  b.importAssets(a.publish(), { libraryKey: 'A' })
  // Passes the seven original keys, so the component that the library makes from the group below
  // isn't asked for by its own key.
  const update = () => b.updateAssets(a.publish(), { libraryKey: 'A', keys: a.keys })
  // The main given here is the whole set. The button must show Small Blue for the steps below to
  // have an effect, and the check of the Badge's parent confirms that it does.
  const [button] = runCommandOrThrow(b, 'INSERT_INSTANCE', { main: copyOf(b, a.keys[1]!).id })
  const inside = (name: string) => requireLayerByName(b, button!, name)
  b.setProps([inside('Badge').guid], { fillPaints: red })
  b.setProps([inside('Label').guid], { textData: { characters: 'Mine' } })
  const blue = a.variants['Small Blue']
  const parts = ['Badge', 'Label'].map((name) => requireLayerByName(a.engine, blue, name).guid)
  // The two parts get a frame of their own, and that frame becomes a component. In the variant,
  // Badge and Label then lie one level deeper, inside an instance, so the user's overrides have to
  // move to a longer path.
  const [group] = runCommandOrThrow(a.engine, 'FRAME_SELECTION', { refs: parts })
  runCommandOrThrow(a.engine, 'CREATE_COMPONENT', { refs: [group] })
  update()
  // Reduces the look to one number and one text: a green channel of 0 stands for the red fill, and
  // 'Mine' for the overridden label.
  const look = () => [inside('Badge').fillPaints![0]!.color!.g, inside('Label').textData!.characters]
  expect(look()).toEqual([0, 'Mine'])
  expect(b.readNode(inside('Badge').parentIndex!.guid as string)!.type).toBe('INSTANCE')

  runCommandOrThrow(a.engine, 'DELETE', { refs: [blue] })
  update()
  // The variant is gone from the library, but an instance still shows it. Its main must still be
  // found and still name the set, so the update may not simply delete the copy.
  expect(look()).toEqual([0, 'Mine'])
  expect(b.componentInfo(button!)!.main).toMatchObject({ name: 'Button', set: copyOf(b, a.keys[1]!).id })
  // the restored component isn't part of a set, as the set belongs to the library
  runCommandOrThrow(b, 'RESTORE_COMPONENT', { ref: button })
  expect(b.readNode(b.componentInfo(button!)!.main!.ref)!.parentIndex!.guid).toBe('0:1')
  expect(look()).toEqual([0, 'Mine'])
})

test('variables are imported with their collection and still control layers after an update', () => {
  const library = testEngine(VARIABLES_DOCUMENT)
  library.ensureAssetKeys()
  const key = keyOf(library, '5:20')
  const user = testEngine(documentOf(layer('1:1', '0:1', '!')), 7)
  const { assets } = user.importAssets(publish(library, key), { libraryKey: LIBRARY, keys: [key] })
  // The import returns more than the requested variable, because its collection and the target of
  // its alias come along. So the result is searched by key and not taken from the first place.
  const variable = assets.find((asset) => asset.key === key)!.id as string
  user.runCommand('BIND_VARIABLE', { refs: ['1:1'], target: 'fillPaints[0].color', variable })
  // Turns the channel of 0 to 1 back into a byte, so that rounding in the stored colour doesn't
  // matter: 0xf5 is 245, and 245 / 255 times 255 may be slightly off before rounding.
  const shown = () => Math.round(user.readNode('1:1')!.fillPaints![0]!.color!.r * 255)
  expect(shown()).toBe(0xf5)
  // the variable is an alias of one in another collection, which was imported too
  const grey = keyOf(library, '5:4')
  library.runCommand('SET_VARIABLE_VALUE', { variable: '5:4', mode: '5:100', value: { r: 0, g: 0, b: 0 } })
  // Only the target of the alias is sent. The layer is bound to the alias, so it turns black only
  // if the alias still points to the copy that is updated here.
  user.updateAssets(publish(library, grey), { libraryKey: LIBRARY, keys: [grey] })
  expect(shown()).toBe(0)
  const theme = user.variableCollections({ includeRemote: true }).find(({ name }) => name === 'Theme')!
  user.runCommand('SET_VARIABLE_MODE', { page: '0:1', collection: theme.id, mode: theme.modes[1]!.modeId })
  expect(shown()).toBe(0x1e)
})

test('an update marks exactly the designs with a status that look different afterwards as changed', () => {
  const a = libraryFile(0)
  a.change(16)
  const b = testEngine()
  b.importAssets(a.publish(), { libraryKey: 'A' })
  const [, , , , style, , variable] = a.keys.map((key) => copyOf(b, key).id)
  // The variants have other ids in `b`, so each one's full name is read in the library and then
  // searched for within the imported set.
  const [small, large] = ['Small Blue', 'Large Red'].map((name) => {
    const { name: full } = a.engine.readNode(a.variants[name as 'Small Blue'])!
    return requireLayerByName(b, copyOf(b, a.keys[1]!).id, full!).guid
  })
  // Six frames, one for each way of using the library. The first stays empty and the second gets
  // the unchanged variant, so both must never appear in the list of changed designs.
  const frames = [0, 1, 2, 3, 4, 5].map((i) => {
    const guid = b.newGuid()
    b.applyChanges({ nodeChanges: [layer(guid, '0:1', String(i), { type: 'FRAME' })] } as never, 'user')
    return guid
  })
  const [, smalls, larges, styled, rounded, nested] = frames as [string, ...string[]]
  runCommandOrThrow(b, 'INSERT_INSTANCE', { main: small, parent: smalls })
  runCommandOrThrow(b, 'INSERT_INSTANCE', { main: large, parent: larges })
  runCommandOrThrow(b, 'APPLY_STYLE', { refs: [styled], style })
  runCommandOrThrow(b, 'BIND_VARIABLE', { refs: [rounded], target: 'CORNER_RADIUS', variable })
  // shows the library's button through a component of this file
  const [own] = runCommandOrThrow(b, 'CREATE_COMPONENT', {
    refs: [runCommandOrThrow(b, 'INSERT_INSTANCE', { main: large })[0]],
  })
  runCommandOrThrow(b, 'INSERT_INSTANCE', { main: own, parent: nested })
  // Keeps the order of `frames`, so the expected lists below must name the designs in that order
  // as well.
  const changed = () => frames.filter((ref) => statusOf(b.it.doc.node(ref)!.rec) === 'CHANGED')
  const now = Math.floor(Date.now() / 1000)
  // Sets the status of all six frames in a single change. The time is in whole seconds, not
  // milliseconds, and the second call uses a later one so that it counts as the newer setting.
  const mark = (lastUpdateUnixTimestamp: number, by: 'user' | 'peer') => {
    const sectionStatusInfo = { status: 'BUILD', lastUpdateUnixTimestamp }
    const nodeChanges = frames.map((guid) => ({ guid, sectionStatusInfo }))
    b.applyChanges({ type: 'NODE_CHANGES', sessionID: 5, nodeChanges } as never, by)
  }
  mark(now + 100, 'user')
  // a new mode that no design uses yet changes nothing
  runCommandOrThrow(a.engine, 'ADD_VARIABLE_MODE', {
    collection: a.engine.variableCollections()[0]!.id,
    name: 'Square',
  })
  b.updateAssets(a.publish(), { libraryKey: 'A' })
  expect(changed()).toEqual([])
  a.change(32)
  b.updateAssets(a.publish(), { libraryKey: 'A' })
  // `change` touched the Large Red label, the style and the variable. The nested design is
  // affected through two steps, as it shows a component of this file that in turn shows the
  // library's button.
  expect(changed()).toEqual([larges, styled, rounded, nested])
  // a colleague sets the status again, and then the update is undone
  mark(now + 200, 'peer')
  expect(changed()).toEqual([])
  // Undoing the update changes the look once more, compared with what the colleague marked. The
  // same four designs must therefore be reported again instead of returning to the status from
  // before.
  b.undo()
  expect(changed()).toEqual([larges, styled, rounded, nested])
})

test('a component that wasn’t imported stays missing, even if an own component has the same id', () => {
  const { card, engine, publish } = libraryFile(0)
  // Takes the card's payload alone out of the list, so the button that the card shows is left out
  // on purpose.
  const [payload] = publish().filter(({ key }) => key === keyOf(engine, card))
  const { ref } = engine.componentInfo(requireLayerByName(engine, card, 'Button').guid)!.main!
  // Gives the user's own component the very id that the button has in the library file. If the
  // import kept the unresolved id as it is, the card would show this unrelated component called
  // Mine.
  const user = testEngine(documentOf(layer(ref, '0:1', '!', { type: 'SYMBOL', name: 'Mine' })), 7)
  const { assets } = user.importAssets([payload], { libraryKey: LIBRARY })
  const [instance] = runCommandOrThrow(user, 'INSERT_INSTANCE', { main: assets[0]!.id, parent: '0:1' })
  expect(
    user.componentInfo(requireLayerByName(user, assets[0]!.id as string, 'Button').guid)?.main ?? null,
  ).toBe(null)
  // The missing inner component doesn't prevent the card itself from being inserted.
  expect(user.readNode(instance!)).toMatchObject({ type: 'INSTANCE' })
})

/**
 * Source text of a small program for a separate process. Evaluated code has no path of its own, so
 * the imports are turned into absolute URLs here. It reads the document from file descriptor 0,
 * the standard input, and must print nothing but the JSON, since the whole output is parsed.
 */
const HASHES_OF_INPUT = `
  import { readFileSync } from 'node:fs'
  import { testEngine } from '${new URL('../fixture.ts', import.meta.url)}'
  import { startTextInNode } from '${new URL('../text/fixture.ts', import.meta.url)}'
  // this one has fonts, so its texts have other sizes
  await startTextInNode()
  const engine = testEngine(undefined, 77)
  engine.loadKiwi(new Uint8Array(readFileSync(0)))
  console.log(JSON.stringify(engine.localAssets().map(({ id, versionHash }) => [id, versionHash])))
`

test('a content hash depends on an asset’s content, not on its position or the device', () => {
  const { engine, card, set, star, variants } = libraryFile(0)
  const hashes = () =>
    Object.fromEntries(engine.localAssets().map(({ id, versionHash }) => [id, versionHash]))
  // hashes calculated before the asset had a key must not stay cached
  const key = keyOf(engine, star)
  // Removes the key, calculates the hashes in that state and puts the key back. If a hash from the
  // state without a key were reused, `before` would differ from the result of the other process,
  // which calculates everything afresh.
  engine.setProps([star], { key: null })
  hashes()
  engine.setProps([star], { key })
  const before = hashes()
  // The `tsx` import lets Node load TypeScript modules, and the module input type is needed for
  // the import statements and the top-level await in the evaluated text.
  const args = ['--import', 'tsx', '--input-type=module', '--eval', HASHES_OF_INPUT]
  // Sends the encoded document through standard input and waits for the answer. It throws if the
  // process ends with an error, so a broken script doesn't look like a wrong hash.
  const answer = execFileSync(process.execPath, args, {
    input: engine.encodeDocumentKiwi(),
    encoding: 'utf8',
  })
  expect(Object.fromEntries(JSON.parse(answer))).toEqual(before)

  engine.setProps([card, set, star], { transform: { m00: 1, m01: 0, m02: 50, m10: 0, m11: 1, m12: 70 } })
  engine.moveNodes([requireLayerByName(engine, card, 'Title').guid], card, 0)
  expect(hashes()).toEqual(before)
  // Lists the assets whose hash differs from the one in `before`. `before` is never renewed, so
  // the differences add up over the following steps, which is why the last two checks use
  // `toContain`.
  const changed = () => Object.entries(hashes()).flatMap(([id, hash]) => (hash === before[id] ? [] : [id]))
  // the hash of the card doesn't depend on the size of the button that it shows
  engine.setProps([requireLayerByName(engine, variants['Small Blue'], 'Badge').guid], {
    size: { x: 50, y: 16 },
  })
  // Undoes the locking but not the resized badge, which is an earlier step. The card must then
  // have its old hash again, and only the set and its variant Small Blue remain different.
  engine.setProps([card, requireLayerByName(engine, card, 'Button').guid], { locked: true })
  engine.undo()
  expect(changed()).toEqual([set, variants['Small Blue']])
  // writing the default value is still an override, as the component has another value
  engine.setProps([requireLayerByName(engine, card, 'Label').guid], { opacity: 1 })
  expect(changed()).toContain(card)
  // overriding a layer inside the icon is a change too, whichever icon a property selects
  engine.setProps([requireLayerByName(engine, variants['Large Red'], 'Shape').guid], { opacity: 0.5 })
  expect(changed()).toContain(variants['Large Red'])
}, 120_000)

test('sha1 returns the standard digest', () => {
  // The samples cover the padding of SHA-1, which adds one byte and an 8-byte length to blocks of
  // 64. 55 letters fill one block exactly (55 + 1 + 8 = 64). The ş takes two bytes in UTF-8, so
  // 4000 of them make 8000 bytes, or 125 full blocks, and the padding needs a block of its own.
  for (const text of ['', 'a'.repeat(55), 'ş'.repeat(4000)])
    expect(sha1Hex(text)).toBe(createHash('sha1').update(text).digest('hex'))
})

test('layers copied into another file add their components and variables only once', () => {
  const source = testEngine(COMPONENTS_DOCUMENT)
  source.setSelection(['3:2'])
  const copy = source.encodeSelectionKiwi()!
  const user = testEngine(documentOf(), 7)
  expect(user.pasteKiwi(copy)).toBe(1)
  expect(user.pasteKiwi(copy)).toBe(1)
  const pasted = user.getSelection().refs[0]!
  // The words come from inside the pasted instance, so finding them shows that it is connected to
  // a component and not empty.
  const words = user.readNodes([pasted], { subtree: true }).map(({ textData }) => textData?.characters)
  expect(words).toContain('Save changes')
  const mains = [...user.it.doc.all()].filter(({ type }) => type === 'SYMBOL')
  expect(mains).toHaveLength(1)
  // pasting into the same file adds no components
  const count = source.it.doc.size
  source.pasteKiwi(copy)
  // The one additional node is the pasted layer itself. Its component is already in this file and
  // must be reused.
  expect(source.it.doc.size).toBe(count + 1)
})

test('pasted components show the other components that were copied with them', () => {
  const shows = (symbolID: string) => ({ type: 'INSTANCE', symbolData: { symbolID } })
  const source = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      layer('1:2', '1:1', '!', { type: 'STAR' }),
      layer('1:3', '0:1', '"', { type: 'SYMBOL' }),
      layer('1:4', '1:3', '!', shows('1:1')),
      layer('1:5', '0:1', '#', shows('1:3')),
    ),
  )
  // Copies the component 1:1 and the instance 1:5, but not 1:3, which 1:5 shows. So 1:3 has to
  // come along by itself, and its inner instance of 1:1 must show the pasted component, not
  // another copy of it.
  source.setSelection(['1:1', '1:5'])
  const user = testEngine(documentOf(), 7)
  user.pasteKiwi(source.encodeSelectionKiwi()!)
  const [main, instance] = user.getSelection().refs as [string, string]
  // The subtree is listed from the outside in: the pasted instance, the instance inside it, and
  // the star that this one shows.
  const [, inside, star] = user.readNodes([instance], { subtree: true })
  expect([inside!.symbolData!.symbolID, star?.type]).toEqual([main, 'STAR'])
})

test.each(['the same', 'another'])(
  'layers are pasted into %s file together with an instance of their component',
  (file) => {
    const shows = (symbolID: string) => ({ type: 'INSTANCE', symbolData: { symbolID } })
    const source = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { type: 'FRAME', isStateGroup: true }),
        layer('1:2', '1:1', '!', { type: 'SYMBOL', name: 'Open=No' }),
        layer('1:3', '1:2', '!', { type: 'STAR' }),
        layer('1:4', '1:1', '"', { type: 'SYMBOL', name: 'Open=Yes' }),
        layer('1:5', '1:4', '!', shows('1:2')),
        layer('1:6', '0:1', '"', shows('1:2')),
      ),
    )
    source.setFileKey('A')
    // In the case of the same file, source and target are one engine, so its selection serves both
    // for copying and for the result of pasting.
    const user = file === 'another' ? testEngine(documentOf(), 7) : source
    const pasted = (...refs: string[]) => {
      source.setSelection(refs)
      // The copy must be encoded before the selection is cleared, because in the same file that is
      // the selection being copied. Clearing it keeps the copied layers from staying selected
      // while pasting.
      const copy = source.encodeSelectionKiwi()!
      user.setSelection([])
      user.pasteKiwi(copy)
      return user.readNodes(user.getSelection().refs, { subtree: true }).map(({ type }) => type)
    }
    // Leaves out the type of the pasted variant itself and checks its content. The instance must
    // find the variant Open=No, which wasn't selected, or the star would be missing.
    expect(pasted('1:4').slice(1)).toEqual(['INSTANCE', 'STAR'])
    // The star 1:3 is pasted as a plain layer, and it also belongs to the component that 1:6
    // shows. Both uses must work: a loose star, and an instance that still contains one.
    expect(pasted('1:3', '1:6')).toEqual(['STAR', 'INSTANCE', 'STAR'])
  },
)

test('layers copied into another file add their brush and pattern source only once', () => {
  const source = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME' }),
      layer('1:2', '1:1', '!', { type: 'STAR' }),
      layer('1:3', '0:2', '!', { type: 'BRUSH', brushType: 'STRETCH', name: 'Ink' }),
      layer('1:4', '0:1', '"', {
        strokeBrush: '1:3',
        fillPaints: [{ type: 'PATTERN', sourceNodeId: '1:1' }],
      }),
    ),
  )
  source.setSelection(['1:4'])
  const copy = source.encodeSelectionKiwi()!
  const user = testEngine(documentOf(), 7)
  user.pasteKiwi(copy)
  user.pasteKiwi(copy)
  const { strokeBrush, fillPaints } = user.readNode(user.getSelection().refs[0]!)!
  expect(user.readNode(strokeBrush!)).toMatchObject({ type: 'BRUSH', name: 'Ink' })
  const shown = user.readNodes([fillPaints![0]!.sourceNodeId!], { subtree: true })
  expect(shown.map(({ type }) => type)).toEqual(['FRAME', 'STAR'])
  // Two nodes are one brush and one star, where the star belongs to the pattern's source. Adding
  // them again with the second paste would make it four.
  expect([...user.it.doc.all()].filter(({ type }) => type === 'BRUSH' || type === 'STAR')).toHaveLength(2)
})

test('pasted instances use a published component as a library copy, but a pasted component belongs to this file', () => {
  // `publish` is renamed, since the function of that name at the top of the module would otherwise
  // be hidden.
  const { engine, cards, star, keys, publish: publishAll } = libraryFile(0)
  // The file key has to be set before publishing and copying, because the pasted copy is expected
  // to name library A.
  engine.setFileKey('A')
  publishAll()
  engine.setProps([requireLayerByName(engine, cards[0]!, 'Badge').guid], { fillPaints: red })
  const user = testEngine()
  const paste = (ref: string) => {
    engine.setSelection([ref])
    user.setSelection([])
    user.pasteKiwi(engine.encodeSelectionKiwi()!)
    return user.getSelection().refs[0]!
  }
  // Pastes the same card twice. Both instances must keep the red badge, and together they must
  // count as two uses of one library copy.
  for (let i = 0; i < 2; i++)
    expect(requireLayerByName(user, paste(cards[0]!), 'Badge').fillPaints).toMatchObject(red)
  expect(copyOf(user, keys[0]!)).toMatchObject({ libraryKey: 'A', usageCount: 2 })
  expect(user.localAssets()).toEqual([])

  // Here the component itself is selected, not an instance of it. It becomes the user's own
  // component without a key, and merely remembers its old key and the file it came from.
  const { key, libraryMoveInfo } = user.readNode(paste(star))!
  expect([key, libraryMoveInfo]).toEqual([undefined, { oldKey: keys[2], pasteFileKey: 'A' }])
})

test('a copied instance keeps the override of a library layer whose key equals the instance’s id', () => {
  const library = testEngine(COMPONENTS_DOCUMENT)
  const user = testEngine(documentOf(layer('2:2', '0:1', '!', { type: 'FRAME' })))
  const [copy] = user.importAssets(publish(library, keyOf(library, '2:1')), { libraryKey: LIBRARY }).assets
  const [button] = runCommandOrThrow(user, 'INSERT_INSTANCE', { main: copy!.id, parent: '2:2' })
  // The id of a layer in an instance consists of the instance's id and the layer's key in the
  // library, here 2:2. The frame around the instance has that id too. Duplicating the frame gives
  // it a new id, and the 2:2 in the override's path must not be replaced along with it.
  user.setProps([`I${button};2:2`], { fillPaints: red })
  runCommandOrThrow(user, 'DUPLICATE', { refs: ['2:2'] })
  expect(requireLayerByName(user, user.getSelection().refs[0]!, 'Icon').fillPaints).toMatchObject(red)
})

test('updating single instances adds no second collection, and existing duplicates are joined', () => {
  const a = libraryFile(0)
  a.change(16)
  const b = testEngine(documentOf(layer('9:1', '0:1', '!')))
  b.importAssets(a.publish(), { libraryKey: 'A' })
  const [card, , , , , collectionKey, variableKey] = a.keys as string[]
  const collections = () => b.libraryUsage().filter(({ key }) => key === collectionKey)
  const variables = () => b.libraryUsage().filter(({ key }) => key === variableKey)
  a.change(24)
  // `asNew` makes a second copy of the card, so that single instances can be updated while others
  // stay. The collection and its variable must not be doubled, as a mode chosen for one copy would
  // have no effect on the other.
  const renewed = b.importAssets(a.publish(), { libraryKey: 'A', asNew: true, keys: a.keys })
  expect(renewed.assets.find(({ key }) => key === card)).toMatchObject({ created: true })
  expect([collections(), variables()].map(({ length }) => length)).toEqual([1, 1])

  // recreate a fault of earlier versions: the document contains a second copy of the collection and of its variable,
  // and a layer uses this second variable
  const [set, variable] = [collections()[0]!, variables()[0]!].map(
    (copy) => b.it.doc.node(copy!.id as string)!,
  )
  const [otherSet, otherVariable] = [b.it.doc.newGuid(), b.it.doc.newGuid()]
  // Writes the records directly, as no import would produce this state. The second variable must
  // point to the second collection, or there would be nothing to join for it.
  b.it.steps.run('', () => {
    b.it.doc.putRecord({ ...set!.rec, guid: otherSet })
    b.it.doc.putRecord({ ...variable!.rec, guid: otherVariable, variableSetID: { guid: otherSet } })
  })
  // Records hold ids as objects, while commands expect them as text.
  const double = `${otherVariable.sessionID}:${otherVariable.localID}`
  runCommandOrThrow(b, 'BIND_VARIABLE', { refs: ['9:1'], target: 'CORNER_RADIUS', variable: double })
  expect([collections(), variables()].map(({ length }) => length)).toEqual([2, 2])
  // Only the card is updated, yet the duplicates must disappear, and 9:1 must move to the variable
  // that remains.
  b.updateAssets(a.publish(), { libraryKey: 'A', keys: [card!] })
  expect([collections(), variables()].map(({ length }) => length)).toEqual([1, 1])
  // choosing a mode for the remaining collection changes the layer that used the second one
  const { id: collection, modes } = b.variableCollections({ includeRemote: true })[0]!
  runCommandOrThrow(b, 'SET_VARIABLE_MODE', { page: '0:1', collection, mode: modes[1]!.modeId })
  // The number is 16, not 24: the values of the variable stay those of the first import, since
  // neither the import with `asNew` nor the update of the card replaced them.
  expect(b.readNode('9:1')!.cornerRadius).toBe(16)
})

test('two users give an asset the same key, and a viewer writes none', () => {
  // The two engines differ in their session and share the file key and the layer's id. Equal keys
  // show that the session has no influence, so two people who publish at the same time don't
  // create two assets.
  const [mine, theirs] = [5, 6].map((session) => {
    const engine = testEngine(documentOf(layer('9:1', '0:1', '!', { type: 'SYMBOL' })), session)
    engine.setFileKey('org-library')
    return engine
  }) as [TestEngine, TestEngine]
  const key = keyOf(mine, '9:1')
  expect([key.length, keyOf(theirs, '9:1')]).toEqual([40, key])
  mine.setViewerMode(true)
  // Even a change that claims to come from the system is refused in viewer mode, not just the
  // marking after publishing.
  expect(mine.markPublished([{ key, versionHash: 'x' }])).toBe(E_READONLY)
  const change = { type: 'NODE_CHANGES', sessionID: 0, nodeChanges: [{ guid: '9:1', name: 'x' }] } as const
  expect(mine.applyChanges(change as never, 'system')).toBe(E_READONLY)
})

test('assets copied from a file that isn’t its own library belong to no library', () => {
  const { engine, cards, keys, publish: publishAll } = libraryFile(0)
  // The file is published like any other, but is declared not to be a library. Its key must then
  // not appear as the library of pasted assets, and the components arrive as the user's own.
  engine.setFileKey('copy', { isLibrary: false })
  publishAll()
  const user = testEngine()
  engine.setSelection([cards[0]!])
  user.pasteKiwi(engine.encodeSelectionKiwi()!)
  expect(copyOf(user, keys[0]!)).toBeUndefined()
  expect(user.localAssets().length).toBeGreaterThan(0)
})

test('a button keeps its text when the library deletes the text property, and receives coloured text', () => {
  const kit = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { type: 'TEXT', name: 'Label', textData: { characters: 'Go on' } }),
    ),
  )
  kit.setFileKey(LIBRARY)
  const key = keyOf(kit, '1:1')
  runCommandOrThrow(kit, 'ADD_COMPONENT_PROPERTY', { refs: ['1:2'], type: 'TEXT', bind: ['1:2'] })
  const prop = kit.componentInfo('1:1')!.properties[0]!.id
  const other = testEngine(undefined, 9)
  const main = other.importAssets(publish(kit, key), { libraryKey: LIBRARY }).assets[0]!.id
  // `plain` stays untouched and has to follow the library, while `own` gets a text through the
  // property and has to keep it.
  const [plain, own] = [0, 1].map(() => runCommandOrThrow(other, 'INSERT_INSTANCE', { main, x: 0, y: 0 })[0]!)
  runCommandOrThrow(other, 'SET_COMPONENT_PROPERTY', { refs: [own!], prop, value: 'Save' })
  const words = (ref: string) => requireLayerByName(other, ref, 'Label').textData!

  const styleOverrideTable = [{ styleID: 1, fillPaints: red }]
  // One style number for each of the five characters of "Go on": the first two use entry 1 of the
  // table and are red, and 0 leaves the others in the text's own style.
  const colored = { characters: 'Go on', characterStyleIDs: [1, 1, 0, 0, 0], styleOverrideTable }
  kit.setProps(['1:2'], { textData: colored } as never)
  other.updateAssets(publish(kit, key), { libraryKey: LIBRARY })
  expect(words(plain!)).toMatchObject({ characterStyleIDs: colored.characterStyleIDs })

  // Until now 'Save' was the value of this property. Without the property it has to live on as an
  // override of the label itself.
  runCommandOrThrow(kit, 'DELETE_COMPONENT_PROPERTY', { refs: ['1:1'], prop })
  other.updateAssets(publish(kit, key), { libraryKey: LIBRARY })
  expect([plain, own].map((ref) => words(ref!).characters)).toEqual(['Go on', 'Save'])
})

test('overrides in a nested button survive when the library detaches that button', () => {
  const kit = libraryFile(0)
  const other = testEngine(undefined, 9)
  const key = keyOf(kit.engine, kit.card)
  const copies = other.importAssets(kit.publish(), { libraryKey: LIBRARY }).assets
  const main = copies.find((each) => each.key === key)!.id
  const [put] = runCommandOrThrow(other, 'INSERT_INSTANCE', { main, x: 0, y: 0 })
  const label = () => requireLayerByName(other, put!, 'Label')
  // Differs from the 0.5 that the library's card gives the same label, so a lost override can't be
  // mistaken for a kept one.
  other.setProps([label().guid], { opacity: 0.25 })
  runCommandOrThrow(kit.engine, 'DETACH_INSTANCE', {
    refs: [requireLayerByName(kit.engine, kit.card, 'Button').guid],
  })
  other.updateAssets(kit.publish(), { libraryKey: LIBRARY })
  // The button is a plain frame now, so the label is no longer a layer of a nested instance. The
  // override needs a shorter path to reach it.
  expect(requireLayerByName(other, put!, 'Button').type).toBe('FRAME')
  expect(label().opacity).toBe(0.25)
})

test('layers in a nested slot survive when the library detaches the panel with the slot', () => {
  const frame = { type: 'FRAME', size: { x: 100, y: 100 } }
  const library = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...frame, name: 'Panel' }),
      layer('1:2', '1:1', '!', { ...frame, name: 'Place', stackMode: 'VERTICAL' }),
      layer('1:3', '0:1', '"', { ...frame, name: 'Card' }),
    ),
  )
  runCommandOrThrow(library, 'CREATE_COMPONENT', { refs: ['1:1'] })
  runCommandOrThrow(library, 'CONVERT_TO_SLOT', { refs: ['1:2'] })
  runCommandOrThrow(library, 'CREATE_COMPONENT', { refs: ['1:3'] })
  // The card contains the panel as an instance, so the slot lies two levels deep when the user
  // inserts the card.
  const [panel] = runCommandOrThrow(library, 'INSERT_INSTANCE', { main: '1:1', parent: '1:3', x: 0, y: 0 })
  const keys = ['1:1', '1:3'].map((id) => keyOf(library, id))
  const other = testEngine(documentOf(layer('3:1', '0:1', '!', { name: 'Own' })), 9)
  other.importAssets(publish(library, ...keys), { libraryKey: LIBRARY })
  const [put] = runCommandOrThrow(other, 'INSERT_INSTANCE', { main: copyOf(other, keys[1]!).id, x: 0, y: 0 })
  // Puts the user's own layer into the slot. It exists in no library, so an update that rebuilds
  // the instance from the library alone would lose it.
  other.moveNodes(['3:1'], requireLayerByName(other, put!, 'Place').guid, 0)
  const names = () => other.readNodes([put!], { subtree: true }).map(({ name }) => name)
  expect(names()).toEqual(['Card', 'Panel', 'Place', 'Own'])
  runCommandOrThrow(library, 'DETACH_INSTANCE', { refs: [panel] })
  other.updateAssets(publish(library, ...keys), { libraryKey: LIBRARY })
  expect(requireLayerByName(other, put!, 'Panel').type).toBe('FRAME')
  // The same order as before the update also shows that the layer is still inside Place, and not
  // moved to the end of another parent.
  expect(names()).toEqual(['Card', 'Panel', 'Place', 'Own'])
})

test('a button keeps its text when the library adds variants and turns its label into a component', () => {
  const kit = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { type: 'TEXT', name: 'Label', textData: { characters: 'Go' } }),
      layer('1:3', '0:1', '"', { type: 'SYMBOL', name: 'Card' }),
      layer('1:4', '1:3', '!', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
    ),
  )
  kit.setFileKey(LIBRARY)
  const [fromKey, card] = ['1:1', '1:3'].map((id) => keyOf(kit, id)) as [string, string]
  // import the card in its former version, which shows the button of that time
  const former = publish(kit, card)
  // Makes the card differ from the payload encoded just before, so that the update below really
  // has to replace the card with its former version.
  kit.setProps(['1:3'], { opacity: 0.5 })
  const other = testEngine(undefined, 9)
  const { assets } = other.importAssets(publish(kit, fromKey, card), { libraryKey: LIBRARY })
  const [button, put] = [fromKey, card].map((key) => {
    const main = assets.find((each) => each.key === key)!.id
    return runCommandOrThrow(other, 'INSERT_INSTANCE', { main, x: 0, y: 0 })[0]!
  }) as [string, string]
  other.setProps([requireLayerByName(other, button, 'Label').guid], { textData: { characters: 'Save' } })

  runCommandOrThrow(kit, 'ADD_VARIANT', { refs: ['1:1'] })
  runCommandOrThrow(kit, 'CREATE_COMPONENT', { refs: ['1:2'] })
  // Adding a variant wraps the button in a set. That set is the button's parent now, and its key
  // is the one that the old button's key has to lead to.
  const toKey = keyOf(kit, kit.readNode('1:1')!.parentIndex!.guid as string)
  // Mixes payloads of two times: the new set, and the card that still refers to the button by its
  // old key. The redirect has to apply to the card's content as well as to the user's instances.
  other.updateAssets([...publish(kit, toKey), ...former], {
    libraryKey: LIBRARY,
    keys: [toKey, card],
    redirects: [{ fromKey, toKey, fromLibraryKey: LIBRARY }],
  })
  // Layers without text give an empty list and drop out, so the result also proves that each
  // instance shows exactly one text.
  const words = (ref: string) =>
    other.readNodes([ref], { subtree: true }).flatMap(({ textData }) => textData?.characters ?? [])
  expect([button, put].map(words)).toEqual([['Save'], ['Go']])
})

// The two flags choose when the part becomes a component, before the first import or after the
// property was deleted, and whether the button also becomes a set.
test.each([
  ['that handed them on to a part of it', true, false],
  ['and makes a component of the part that has them', false, false],
  ['and makes a component of that part, and variants', false, true],
])('a button keeps its text when the library deletes the text property %s', (_, isPart, isSet) => {
  const kit = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { type: 'FRAME', name: 'Part' }),
      layer('1:3', '1:2', '!', { type: 'TEXT', name: 'Label', textData: { characters: 'Go' } }),
    ),
  )
  runCommandOrThrow(kit, 'ADD_COMPONENT_PROPERTY', {
    refs: ['1:1'],
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  const fromKey = keyOf(kit, '1:1')
  const keys = [fromKey]
  // Adds the new component's key to `keys`, so the following publish includes it. It runs once in
  // each case, either before the import or after the deletion.
  const makePart = () =>
    keys.push(keyOf(kit, runCommandOrThrow(kit, 'CREATE_COMPONENT', { refs: ['1:2'] })[0]!))
  if (isPart) makePart()
  const other = testEngine(undefined, 9)
  other.importAssets(publish(kit, ...keys), { libraryKey: LIBRARY })
  const [own] = runCommandOrThrow(other, 'INSERT_INSTANCE', { main: copyOf(other, keys[0]!).id, x: 0, y: 0 })
  runCommandOrThrow(other, 'SET_COMPONENT_PROPERTY', { refs: [own!], prop: 'Words', value: 'Save' })
  runCommandOrThrow(kit, 'DELETE_COMPONENT_PROPERTY', { refs: ['1:1'], prop: 'Words' })
  if (!isPart) makePart()
  if (isSet) {
    runCommandOrThrow(kit, 'ADD_VARIANT', { refs: ['1:1'] })
    // Replaces the button's key with that of its new set. `fromKey` keeps the old one for the
    // redirect.
    keys[0] = keyOf(kit, kit.readNode('1:1')!.parentIndex!.guid as string)
  }
  const redirects = isSet ? [{ fromKey, toKey: keys[0]!, fromLibraryKey: LIBRARY }] : []
  other.updateAssets(publish(kit, ...keys), { libraryKey: LIBRARY, redirects })
  expect(requireLayerByName(other, own!, 'Label').textData!.characters).toBe('Save')
})

test('a button keeps its text when the library adds a text property and turns the text’s frame into a component', () => {
  const kit = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { type: 'FRAME', name: 'Part' }),
      layer('1:3', '1:2', '!', { type: 'TEXT', name: 'Label', textData: { characters: 'Go' } }),
    ),
  )
  const key = keyOf(kit, '1:1')
  const other = testEngine(undefined, 9)
  other.importAssets(publish(kit, key), { libraryKey: LIBRARY })
  const [own] = runCommandOrThrow(other, 'INSERT_INSTANCE', { main: copyOf(other, key).id, x: 0, y: 0 })
  // The text is overridden before any property exists. Afterwards the library binds the same text
  // to a property and moves it into a nested component, so the override has to find its place
  // through both changes.
  other.setProps([requireLayerByName(other, own!, 'Label').guid], { textData: { characters: 'Save' } })
  runCommandOrThrow(kit, 'ADD_COMPONENT_PROPERTY', {
    refs: ['1:1'],
    type: 'TEXT',
    name: 'Words',
    bind: ['1:3'],
  })
  const [part] = runCommandOrThrow(kit, 'CREATE_COMPONENT', { refs: ['1:2'] })
  other.updateAssets(publish(kit, key, keyOf(kit, part!)), { libraryKey: LIBRARY })
  expect(requireLayerByName(other, own!, 'Label').textData!.characters).toBe('Save')
})

test('a button keeps a property’s value when the library deletes the property and adds variants', () => {
  const kit = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { name: 'Dot', visible: false }),
    ),
  )
  const fromKey = keyOf(kit, '1:1')
  runCommandOrThrow(kit, 'ADD_COMPONENT_PROPERTY', {
    refs: ['1:1'],
    type: 'BOOL',
    name: 'Dotted',
    bind: ['1:2'],
  })
  const other = testEngine(undefined, 9)
  other.importAssets(publish(kit, fromKey), { libraryKey: LIBRARY })
  const [own] = runCommandOrThrow(other, 'INSERT_INSTANCE', { main: copyOf(other, fromKey).id, x: 0, y: 0 })
  runCommandOrThrow(other, 'SET_COMPONENT_PROPERTY', { refs: [own!], prop: 'Dotted', value: true })
  runCommandOrThrow(kit, 'DELETE_COMPONENT_PROPERTY', { refs: ['1:1'], prop: 'Dotted' })
  runCommandOrThrow(kit, 'ADD_VARIANT', { refs: ['1:1'] })
  const toKey = keyOf(kit, kit.readNode('1:1')!.parentIndex!.guid as string)
  const redirects = [{ fromKey, toKey, fromLibraryKey: LIBRARY }]
  other.updateAssets(publish(kit, toKey), { libraryKey: LIBRARY, redirects })
  // A visible layer may have no `visible` field at all, so the check rules out false instead of
  // asking for true.
  expect(requireLayerByName(other, own!, 'Dot').visible).not.toBe(false)
})

test('overridden text survives when the library turns two nested parts of a button into components', () => {
  const kit = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { type: 'FRAME', name: 'Part' }),
      layer('1:3', '1:2', '!', { type: 'FRAME', name: 'Middle' }),
      layer('1:4', '1:3', '!', { type: 'TEXT', name: 'Label', textData: { characters: 'Go' } }),
    ),
  )
  const key = keyOf(kit, '1:1')
  const other = testEngine(undefined, 9)
  other.importAssets(publish(kit, key), { libraryKey: LIBRARY })
  const [own] = runCommandOrThrow(other, 'INSERT_INSTANCE', { main: copyOf(other, key).id, x: 0, y: 0 })
  other.setProps([requireLayerByName(other, own!, 'Label').guid], { textData: { characters: 'Save' } })
  // The outer part is converted first, and the inner frame can still be addressed as 1:3
  // afterwards. The label ends up two instances deeper than when the user changed it.
  const made = ['1:2', '1:3'].flatMap((ref) => runCommandOrThrow(kit, 'CREATE_COMPONENT', { refs: [ref] }))
  other.updateAssets(publish(kit, key, ...made.map((id) => keyOf(kit, id))), { libraryKey: LIBRARY })
  expect(requireLayerByName(other, own!, 'Label').textData!.characters).toBe('Save')
})

test('a nested button’s text survives when the library detaches the button and changes more', () => {
  const kit = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { type: 'FRAME', name: 'Part' }),
      layer('1:3', '1:2', '!', { type: 'TEXT', name: 'Label', textData: { characters: 'Go' } }),
      layer('2:1', '0:1', '"', { type: 'SYMBOL', name: 'Card' }),
      layer('2:2', '2:1', '!', { type: 'INSTANCE', name: 'Button', symbolData: { symbolID: '1:1' } }),
    ),
  )
  const [button, card] = ['1:1', '2:1'].map((id) => keyOf(kit, id)) as [string, string]
  const detach: [CommandName, string] = ['DETACH_INSTANCE', '2:2']
  const component: [CommandName, string] = ['CREATE_COMPONENT', '1:2']
  // The same two changes in both orders, and then a detached button in a card that became a set.
  // The saved text must not depend on which step came first.
  for (const steps of [
    [detach, component],
    [component, detach],
    [['ADD_VARIANT', '2:1'] as const, detach],
  ]) {
    // Each round needs a fresh user file, as the previous one has already received the changed
    // library.
    const other = testEngine(undefined, 9)
    other.importAssets(publish(kit, button, card), { libraryKey: LIBRARY })
    const [own] = runCommandOrThrow(other, 'INSERT_INSTANCE', { main: copyOf(other, card).id, x: 0, y: 0 })
    other.setProps([requireLayerByName(other, own!, 'Label').guid], { textData: { characters: 'Save' } })
    for (const [name, ref] of steps) runCommandOrThrow(kit, name, { refs: [ref] })
    const set = kit.readNode('2:1')!.parentIndex!.guid as string
    // The card lies directly on the page 0:1 unless a variant was added. Only in that third case
    // is its parent a set, whose key then takes the place of the card's key.
    const toKey = set === '0:1' ? card : keyOf(kit, set)
    other.updateAssets(publish(kit, button, toKey), {
      libraryKey: LIBRARY,
      redirects: toKey === card ? [] : [{ fromKey: card, toKey, fromLibraryKey: LIBRARY }],
    })
    expect(requireLayerByName(other, own!, 'Label').textData!.characters).toBe('Save')
    // Takes the library back to its first state for the next round. This counts on each command
    // being one undo step.
    for (const _ of steps) kit.undo()
  }
})
