import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { COMPONENTS_DOCUMENT } from '../../src/renderer/editor/samples/components.ts'
import { VARIABLES_DOCUMENT } from '../../src/renderer/editor/samples/variables.ts'
import { statusOf } from '../../src/shared/dev/statuses.ts'
import { buildCards, fill, find, run } from '../components/fixture.ts'
import { type CommandName, E_READONLY, OK } from '../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { sha1 } from './sha1.ts'

const red = fill(1, 0, 0)
const LIBRARY = 'library'

const keyOf = (engine: TestEngine, id: string) => engine.ensureAssetKeys([id])[0]!.key
const publish = (engine: TestEngine, ...keys: string[]) => engine.encodeAssetsKiwi(keys).assets
const copyOf = (engine: TestEngine, key: string) =>
  engine.libraryUsage().find((copy) => copy.key === key) as {
    id: string
    usageCount: number
    version: string
  }

/**
 * A file of cards, a style and a collection. Every file's first session counts from one, so the ids of any two meet;
 * `skipped` ids make them mean other things.
 */
function libraryFile(skipped: number) {
  const engine = testEngine()
  for (let i = 0; i < skipped; i++) engine.newGuid()
  const made = buildCards(engine)
  const [style] = run(engine, 'CREATE_STYLE', { type: 'FILL', name: 'Brand' })
  const [collection] = run(engine, 'CREATE_VARIABLE_COLLECTION', { name: 'Theme' })
  const [variable] = run(engine, 'CREATE_VARIABLE', { collection, type: 'FLOAT', name: 'radius', value: 4 })
  const [round] = run(engine, 'ADD_VARIABLE_MODE', { collection, name: 'Round' })
  // the card itself changes the button in it
  const button = find(engine, made.card, 'Button').guid
  run(engine, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Icon', value: made.dot })
  engine.setProps([find(engine, button, 'Label').guid], { opacity: 0.5 })
  engine.ensureAssetKeys()
  const ids = [made.card, made.set, made.star, made.dot, style!, collection!, variable!]
  const keys = ids.map((id) => keyOf(engine, id))
  return {
    ...made,
    engine,
    keys,
    /** Gives buttons, style and variable a look that a number tells. */
    change(n: number) {
      const large = made.variants['Large Red']
      engine.setProps([find(engine, large, 'Label').guid], { fontSize: n })
      engine.setProps([style!], { fillPaints: fill(n / 64, 0, 0) })
      run(engine, 'SET_VARIABLE_VALUE', { variable, mode: round, value: n })
    },
    publish() {
      const assets = publish(engine, ...keys)
      engine.markPublished(assets as never)
      return assets
    },
  }
}

test('a file keeps what it changed on a library’s assets through updates and a move to another library', () => {
  const [a, c] = [libraryFile(0), libraryFile(3)]
  a.change(16)
  const b = testEngine(documentOf(layer('9:1', '0:1', '!')))
  const imported = b.importAssets(a.publish(), { libraryKey: 'A' })
  expect(imported.assets.map(({ created }) => created)).toEqual(a.keys.map(() => true))
  expect(b.undoState().canUndo).toBe(false)
  expect(b.importAssets(a.publish(), { libraryKey: 'A' }).assets.some(({ created }) => created)).toBe(false)
  const [main, set, , , style, collection, variable] = a.keys.map((key) => copyOf(b, key).id)
  expect(b.setProps([set!], { name: 'Mine' })).not.toBe(OK)

  const [card] = run(b, 'INSERT_INSTANCE', { main, x: 0, y: 0 })
  const inside = (name: string) => find(b, card!, name)
  const button = inside('Button').guid
  run(b, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Size', value: 'Large' })
  run(b, 'SET_COMPONENT_PROPERTY', { ref: button, prop: 'Tone', value: 'Red' })
  b.setProps([inside('Label').guid], { textData: { characters: 'Mine' } })
  b.setProps([inside('Badge').guid], { fillPaints: red })
  run(b, 'APPLY_STYLE', { refs: ['9:1'], style })
  run(b, 'BIND_VARIABLE', { refs: ['9:1'], target: 'CORNER_RADIUS', variable })
  const { modes } = b.variableCollections({ includeRemote: true })[0]!
  run(b, 'SET_VARIABLE_MODE', { page: '0:1', collection, mode: modes[1]!.modeId })
  expect(copyOf(b, a.keys[0]!).usageCount).toBe(1)

  const shows = (n: number) => {
    expect(b.componentInfo(inside('Button').guid)!.variantProperties).toEqual({ Size: 'Large', Tone: 'Red' })
    expect(inside('Label')).toMatchObject({ textData: { characters: 'Mine' }, fontSize: n, opacity: 0.5 })
    expect(inside('Badge').fillPaints).toMatchObject(red)
    expect(inside('Shape').type).toBe('ELLIPSE')
    expect(b.readNode('9:1')).toMatchObject({ fillPaints: fill(n / 64, 0, 0), cornerRadius: n })
    expect(b.it.doc.size).toBe(nodes)
  }
  const nodes = b.it.doc.size
  shows(16)

  a.change(24)
  const steps = b.it.steps.history().length
  expect(b.updateAssets(a.publish(), { libraryKey: 'A', keys: a.keys }).status).toBe(OK)
  expect(b.it.steps.history().slice(steps)).toMatchObject([{ label: 'Update library assets' }])
  shows(24)

  const updated = b.encodeDocumentKiwi()
  const libraries = () => new Set(b.libraryUsage().map(({ libraryKey }) => libraryKey))
  const redirects = a.keys.map((fromKey, i) => ({ fromKey, toKey: c.keys[i]!, fromLibraryKey: 'A' }))
  c.change(32)
  b.applyLibraryUpdate(c.publish(), { libraryKey: 'C', keys: [], redirects })
  shows(32)
  expect(libraries()).toEqual(new Set(['C']))
  c.change(40)
  b.updateAssets(c.publish(), { libraryKey: 'C', keys: c.keys })
  shows(40)
  b.undo()
  b.undo()
  shows(24)
  expect(b.encodeDocumentKiwi()).toEqual(updated)

  // where the file has the other library's assets already, their users move over and the old copies go
  b.importAssets(c.publish(), { libraryKey: 'C' })
  b.applyLibraryUpdate(c.publish(), { libraryKey: 'C', keys: [], redirects })
  shows(40)
  expect(libraries()).toEqual(new Set(['C']))

  const [restored] = run(b, 'RESTORE_COMPONENT', { ref: copyOf(b, c.keys[0]!).id })
  expect(b.setProps([restored!], { cornerRadius: 1 })).toBe(OK)
  expect(b.readNode(card!)!.cornerRadius).toBe(1)
})

test('after a move to another library, what that one renames keeps its changes, values and modes', () => {
  const [a, c] = [libraryFile(0), libraryFile(3)]
  const b = testEngine(documentOf(layer('9:1', '0:1', '!')))
  b.importAssets(a.publish(), { libraryKey: 'A' })
  const [main, , , , , collection, variable] = a.keys.map((key) => copyOf(b, key).id)
  const [card] = run(b, 'INSERT_INSTANCE', { main, x: 0, y: 0 })
  b.setProps([find(b, card!, 'Title').guid, find(b, card!, 'Badge').guid], { fillPaints: red })
  b.setProps([find(b, card!, 'Label').guid], { textData: { characters: 'Mine' } })
  run(b, 'BIND_VARIABLE', { refs: ['9:1'], target: 'CORNER_RADIUS', variable })
  const roundOf = (engine: TestEngine) =>
    engine.variableCollections({ includeRemote: true })[0]!.modes[1]!.modeId
  run(b, 'SET_VARIABLE_MODE', { page: '0:1', collection, mode: roundOf(b) })
  const redirects = a.keys.map((fromKey, i) => ({ fromKey, toKey: c.keys[i]!, fromLibraryKey: 'A' }))
  b.applyLibraryUpdate(c.publish(), { libraryKey: 'C', keys: [], redirects })

  const { engine } = c
  const blue = c.variants['Small Blue']
  engine.setProps([find(engine, c.card, 'Title').guid], { name: 'Heading' })
  engine.setProps([find(engine, blue, 'Badge').guid], { name: 'Mark' })
  run(engine, 'EDIT_COMPONENT_PROPERTY', { ref: c.set, prop: 'Words', name: 'Caption' })
  run(engine, 'EDIT_COMPONENT_PROPERTY', { ref: c.set, prop: 'Tone', oldValue: 'Blue', newValue: 'Sky' })
  const [theme] = engine.variableCollections()
  run(engine, 'RENAME_VARIABLE_MODE', { collection: theme!.id, mode: roundOf(engine), name: 'Soft' })
  c.change(32)
  b.updateAssets(c.publish(), { libraryKey: 'C', keys: c.keys })
  for (const name of ['Heading', 'Mark']) expect(find(b, card!, name).fillPaints, name).toMatchObject(red)
  expect(find(b, card!, 'Label').textData!.characters).toBe('Mine')
  expect(b.readNode('9:1')!.cornerRadius).toBe(32)
})

test('instances keep their look when the library deletes their variant or makes components of its parts', () => {
  const a = libraryFile(0)
  const b = testEngine()
  b.importAssets(a.publish(), { libraryKey: 'A' })
  const update = () => b.updateAssets(a.publish(), { libraryKey: 'A', keys: a.keys })
  const [button] = run(b, 'INSERT_INSTANCE', { main: copyOf(b, a.keys[1]!).id })
  const inside = (name: string) => find(b, button!, name)
  b.setProps([inside('Badge').guid], { fillPaints: red })
  b.setProps([inside('Label').guid], { textData: { characters: 'Mine' } })
  const blue = a.variants['Small Blue']
  const parts = ['Badge', 'Label'].map((name) => find(a.engine, blue, name).guid)
  const [group] = run(a.engine, 'FRAME_SELECTION', { refs: parts })
  run(a.engine, 'CREATE_COMPONENT', { refs: [group] })
  update()
  const look = () => [inside('Badge').fillPaints![0]!.color!.g, inside('Label').textData!.characters]
  expect(look()).toEqual([0, 'Mine'])
  expect(b.readNode(inside('Badge').parentIndex!.guid as string)!.type).toBe('INSTANCE')

  run(a.engine, 'DELETE', { refs: [blue] })
  update()
  expect(look()).toEqual([0, 'Mine'])
  expect(b.componentInfo(button!)!.main).toMatchObject({ name: 'Button', set: copyOf(b, a.keys[1]!).id })
  // back again it lies alone: the set is the library's
  run(b, 'RESTORE_COMPONENT', { ref: button })
  expect(b.readNode(b.componentInfo(button!)!.main!.ref)!.parentIndex!.guid).toBe('0:1')
  expect(look()).toEqual([0, 'Mine'])
})

test('variables come with their collection and go on driving layers after an update', () => {
  const library = testEngine(VARIABLES_DOCUMENT)
  library.ensureAssetKeys()
  const key = keyOf(library, '5:20')
  const user = testEngine(documentOf(layer('1:1', '0:1', '!')), 7)
  const { assets } = user.importAssets(publish(library, key), { libraryKey: LIBRARY, keys: [key] })
  const variable = assets.find((asset) => asset.key === key)!.id as string
  user.runCommand('BIND_VARIABLE', { refs: ['1:1'], target: 'fillPaints[0].color', variable })
  const shown = () => Math.round(user.readNode('1:1')!.fillPaints![0]!.color!.r * 255)
  expect(shown()).toBe(0xf5)
  // an alias into the other collection came along
  const grey = keyOf(library, '5:4')
  library.runCommand('SET_VARIABLE_VALUE', { variable: '5:4', mode: '5:100', value: { r: 0, g: 0, b: 0 } })
  user.updateAssets(publish(library, grey), { libraryKey: LIBRARY, keys: [grey] })
  expect(shown()).toBe(0)
  const theme = user.variableCollections({ includeRemote: true }).find(({ name }) => name === 'Theme')!
  user.runCommand('SET_VARIABLE_MODE', { page: '0:1', collection: theme.id, mode: theme.modes[1]!.modeId })
  expect(shown()).toBe(0x1e)
})

test('an update changes the designs with a status that look different after it, and no others', () => {
  const a = libraryFile(0)
  a.change(16)
  const b = testEngine()
  b.importAssets(a.publish(), { libraryKey: 'A' })
  const [, , , , style, , variable] = a.keys.map((key) => copyOf(b, key).id)
  const [small, large] = ['Small Blue', 'Large Red'].map((name) => {
    const { name: full } = a.engine.readNode(a.variants[name as 'Small Blue'])!
    return find(b, copyOf(b, a.keys[1]!).id, full!).guid
  })
  const frames = [0, 1, 2, 3, 4, 5].map((i) => {
    const guid = b.newGuid()
    b.applyChanges({ nodeChanges: [layer(guid, '0:1', String(i), { type: 'FRAME' })] } as never, 'user')
    return guid
  })
  const [, smalls, larges, styled, rounded, nested] = frames as [string, ...string[]]
  run(b, 'INSERT_INSTANCE', { main: small, parent: smalls })
  run(b, 'INSERT_INSTANCE', { main: large, parent: larges })
  run(b, 'APPLY_STYLE', { refs: [styled], style })
  run(b, 'BIND_VARIABLE', { refs: [rounded], target: 'CORNER_RADIUS', variable })
  // through a component of this file
  const [own] = run(b, 'CREATE_COMPONENT', { refs: [run(b, 'INSERT_INSTANCE', { main: large })[0]] })
  run(b, 'INSERT_INSTANCE', { main: own, parent: nested })
  const changed = () => frames.filter((ref) => statusOf(b.it.doc.node(ref)!.rec) === 'CHANGED')
  const now = Math.floor(Date.now() / 1000)
  const mark = (lastUpdateUnixTimestamp: number, by: 'user' | 'peer') => {
    const sectionStatusInfo = { status: 'BUILD', lastUpdateUnixTimestamp }
    const nodeChanges = frames.map((guid) => ({ guid, sectionStatusInfo }))
    b.applyChanges({ type: 'NODE_CHANGES', sessionID: 5, nodeChanges } as never, by)
  }
  mark(now + 100, 'user')
  // a mode that no design was in before
  run(a.engine, 'ADD_VARIABLE_MODE', { collection: a.engine.variableCollections()[0]!.id, name: 'Square' })
  b.updateAssets(a.publish(), { libraryKey: 'A' })
  expect(changed()).toEqual([])
  a.change(32)
  b.updateAssets(a.publish(), { libraryKey: 'A' })
  expect(changed()).toEqual([larges, styled, rounded, nested])
  // a colleague gives them their status anew, and then the update is taken back
  mark(now + 200, 'peer')
  expect(changed()).toEqual([])
  b.undo()
  expect(changed()).toEqual([larges, styled, rounded, nested])
})

test('what a component needs and didn’t come is nothing, not the layer that has its id here', () => {
  const { card, engine, publish } = libraryFile(0)
  const [payload] = publish().filter(({ key }) => key === keyOf(engine, card))
  const { ref } = engine.componentInfo(find(engine, card, 'Button').guid)!.main!
  const user = testEngine(documentOf(layer(ref, '0:1', '!', { type: 'SYMBOL', name: 'Mine' })), 7)
  const { assets } = user.importAssets([payload], { libraryKey: LIBRARY })
  const [instance] = run(user, 'INSERT_INSTANCE', { main: assets[0]!.id, parent: '0:1' })
  expect(user.componentInfo(find(user, assets[0]!.id as string, 'Button').guid)?.main ?? null).toBe(null)
  expect(user.readNode(instance!)).toMatchObject({ type: 'INSTANCE' })
})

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

test('a content hash names what an asset is, not where it lies or who works it out', () => {
  const { engine, card, set, star, variants } = libraryFile(0)
  const hashes = () =>
    Object.fromEntries(engine.localAssets().map(({ id, versionHash }) => [id, versionHash]))
  // hashes from before an asset had its key don't linger
  const key = keyOf(engine, star)
  engine.setProps([star], { key: null })
  hashes()
  engine.setProps([star], { key })
  const before = hashes()
  const args = ['--import', 'tsx', '--input-type=module', '--eval', HASHES_OF_INPUT]
  const answer = execFileSync(process.execPath, args, {
    input: engine.encodeDocumentKiwi(),
    encoding: 'utf8',
  })
  expect(Object.fromEntries(JSON.parse(answer))).toEqual(before)

  engine.setProps([card, set, star], { transform: { m00: 1, m01: 0, m02: 50, m10: 0, m11: 1, m12: 70 } })
  engine.moveNodes([find(engine, card, 'Title').guid], card, 0)
  expect(hashes()).toEqual(before)
  const changed = () => Object.entries(hashes()).flatMap(([id, hash]) => (hash === before[id] ? [] : [id]))
  // the card only shows the button, whatever size that has
  engine.setProps([find(engine, variants['Small Blue'], 'Badge').guid], { size: { x: 50, y: 16 } })
  engine.setProps([card, find(engine, card, 'Button').guid], { locked: true })
  engine.undo()
  expect(changed()).toEqual([set, variants['Small Blue']])
  // what a layer is anyway is a change where the component says otherwise
  engine.setProps([find(engine, card, 'Label').guid], { opacity: 1 })
  expect(changed()).toContain(card)
  // so is one inside the icon, whichever a property shows there
  engine.setProps([find(engine, variants['Large Red'], 'Shape').guid], { opacity: 0.5 })
  expect(changed()).toContain(variants['Large Red'])
}, 120_000)

test('the digest is the usual one', () => {
  for (const text of ['', 'a'.repeat(55), 'ş'.repeat(4000)])
    expect(sha1(text)).toBe(createHash('sha1').update(text).digest('hex'))
})

test('layers copied into another file bring their components and variables once', () => {
  const source = testEngine(COMPONENTS_DOCUMENT)
  source.setSelection(['3:2'])
  const copy = source.encodeSelectionKiwi()!
  const user = testEngine(documentOf(), 7)
  expect(user.pasteKiwi(copy)).toBe(1)
  expect(user.pasteKiwi(copy)).toBe(1)
  const pasted = user.getSelection().refs[0]!
  const words = user.readNodes([pasted], { subtree: true }).map(({ textData }) => textData?.characters)
  expect(words).toContain('Save changes')
  const mains = [...user.it.doc.all()].filter(({ type }) => type === 'SYMBOL')
  expect(mains).toHaveLength(1)
  // the same file needs nothing new
  const count = source.it.doc.size
  source.pasteKiwi(copy)
  expect(source.it.doc.size).toBe(count + 1)
})

test('what comes along shows the components that are copied with it', () => {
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
  source.setSelection(['1:1', '1:5'])
  const user = testEngine(documentOf(), 7)
  user.pasteKiwi(source.encodeSelectionKiwi()!)
  const [main, instance] = user.getSelection().refs as [string, string]
  const [, inside, star] = user.readNodes([instance], { subtree: true })
  expect([inside!.symbolData!.symbolID, star?.type]).toEqual([main, 'STAR'])
})

test.each(['the same', 'another'])(
  'layers of a component come into %s file beside those that need it',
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
    const user = file === 'another' ? testEngine(documentOf(), 7) : source
    const pasted = (...refs: string[]) => {
      source.setSelection(refs)
      const copy = source.encodeSelectionKiwi()!
      user.setSelection([])
      user.pasteKiwi(copy)
      return user.readNodes(user.getSelection().refs, { subtree: true }).map(({ type }) => type)
    }
    expect(pasted('1:4').slice(1)).toEqual(['INSTANCE', 'STAR'])
    expect(pasted('1:3', '1:6')).toEqual(['STAR', 'INSTANCE', 'STAR'])
  },
)

test('layers copied into another file bring their brush and the layer of their pattern once', () => {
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
  expect([...user.it.doc.all()].filter(({ type }) => type === 'BRUSH' || type === 'STAR')).toHaveLength(2)
})

test('what another file has published stays its library’s, unless the component itself is pasted', () => {
  const { engine, cards, star, keys, publish: publishAll } = libraryFile(0)
  engine.setFileKey('A')
  publishAll()
  engine.setProps([find(engine, cards[0]!, 'Badge').guid], { fillPaints: red })
  const user = testEngine()
  const paste = (ref: string) => {
    engine.setSelection([ref])
    user.setSelection([])
    user.pasteKiwi(engine.encodeSelectionKiwi()!)
    return user.getSelection().refs[0]!
  }
  for (let i = 0; i < 2; i++) expect(find(user, paste(cards[0]!), 'Badge').fillPaints).toMatchObject(red)
  expect(copyOf(user, keys[0]!)).toMatchObject({ libraryKey: 'A', usageCount: 2 })
  expect(user.localAssets()).toEqual([])

  const { key, libraryMoveInfo } = user.readNode(paste(star))!
  expect([key, libraryMoveInfo]).toEqual([undefined, { oldKey: keys[2], pasteFileKey: 'A' }])
})

test('a copied instance keeps changes of a library’s layer whose key is the instance’s own id', () => {
  const library = testEngine(COMPONENTS_DOCUMENT)
  const user = testEngine(documentOf(layer('2:2', '0:1', '!', { type: 'FRAME' })))
  const [copy] = user.importAssets(publish(library, keyOf(library, '2:1')), { libraryKey: LIBRARY }).assets
  const [button] = run(user, 'INSERT_INSTANCE', { main: copy!.id, parent: '2:2' })
  user.setProps([`I${button};2:2`], { fillPaints: red })
  run(user, 'DUPLICATE', { refs: ['2:2'] })
  expect(find(user, user.getSelection().refs[0]!, 'Icon').fillPaints).toMatchObject(red)
})

test('instances that are updated alone share their collection with the others, and doubles become one again', () => {
  const a = libraryFile(0)
  a.change(16)
  const b = testEngine(documentOf(layer('9:1', '0:1', '!')))
  b.importAssets(a.publish(), { libraryKey: 'A' })
  const [card, , , , , collectionKey, variableKey] = a.keys as string[]
  const collections = () => b.libraryUsage().filter(({ key }) => key === collectionKey)
  const variables = () => b.libraryUsage().filter(({ key }) => key === variableKey)
  a.change(24)
  const renewed = b.importAssets(a.publish(), { libraryKey: 'A', asNew: true, keys: a.keys })
  expect(renewed.assets.find(({ key }) => key === card)).toMatchObject({ created: true })
  expect([collections(), variables()].map(({ length }) => length)).toEqual([1, 1])

  // as earlier builds left them: a second collection with its own variable, which drives a layer
  const [set, variable] = [collections()[0]!, variables()[0]!].map(
    (copy) => b.it.doc.node(copy!.id as string)!,
  )
  const [otherSet, otherVariable] = [b.it.doc.newGuid(), b.it.doc.newGuid()]
  b.it.steps.run('', () => {
    b.it.doc.put({ ...set!.rec, guid: otherSet })
    b.it.doc.put({ ...variable!.rec, guid: otherVariable, variableSetID: { guid: otherSet } })
  })
  const double = `${otherVariable.sessionID}:${otherVariable.localID}`
  run(b, 'BIND_VARIABLE', { refs: ['9:1'], target: 'CORNER_RADIUS', variable: double })
  expect([collections(), variables()].map(({ length }) => length)).toEqual([2, 2])
  b.updateAssets(a.publish(), { libraryKey: 'A', keys: [card!] })
  expect([collections(), variables()].map(({ length }) => length)).toEqual([1, 1])
  // the one mode that is chosen reaches what the other collection drove
  const { id: collection, modes } = b.variableCollections({ includeRemote: true })[0]!
  run(b, 'SET_VARIABLE_MODE', { page: '0:1', collection, mode: modes[1]!.modeId })
  expect(b.readNode('9:1')!.cornerRadius).toBe(16)
})

test('a key is the same whoever gives it, and whoever only looks at a file marks nothing in it', () => {
  const [mine, theirs] = [5, 6].map((session) => {
    const engine = testEngine(documentOf(layer('9:1', '0:1', '!', { type: 'SYMBOL' })), session)
    engine.setFileKey('org-library')
    return engine
  }) as [TestEngine, TestEngine]
  const key = keyOf(mine, '9:1')
  expect([key.length, keyOf(theirs, '9:1')]).toEqual([40, key])
  mine.setViewerMode(true)
  expect(mine.markPublished([{ key, versionHash: 'x' }])).toBe(E_READONLY)
  const change = { type: 'NODE_CHANGES', sessionID: 0, nodeChanges: [{ guid: '9:1', name: 'x' }] } as const
  expect(mine.applyChanges(change as never, 'system')).toBe(E_READONLY)
})

test('what is copied out of a file whose library is somebody else’s belongs to no library', () => {
  const { engine, cards, keys, publish: publishAll } = libraryFile(0)
  engine.setFileKey('copy', { isLibrary: false })
  publishAll()
  const user = testEngine()
  engine.setSelection([cards[0]!])
  user.pasteKiwi(engine.encodeSelectionKiwi()!)
  expect(copyOf(user, keys[0]!)).toBeUndefined()
  expect(user.localAssets().length).toBeGreaterThan(0)
})

test('a button keeps its words when its library ends their property, and words that are coloured there come along', () => {
  const kit = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { type: 'TEXT', name: 'Label', textData: { characters: 'Go on' } }),
    ),
  )
  kit.setFileKey(LIBRARY)
  const key = keyOf(kit, '1:1')
  run(kit, 'ADD_COMPONENT_PROPERTY', { refs: ['1:2'], type: 'TEXT', bind: ['1:2'] })
  const prop = kit.componentInfo('1:1')!.properties[0]!.id
  const other = testEngine(undefined, 9)
  const main = other.importAssets(publish(kit, key), { libraryKey: LIBRARY }).assets[0]!.id
  const [plain, own] = [0, 1].map(() => run(other, 'INSERT_INSTANCE', { main, x: 0, y: 0 })[0]!)
  run(other, 'SET_COMPONENT_PROPERTY', { refs: [own!], prop, value: 'Save' })
  const words = (ref: string) => find(other, ref, 'Label').textData!

  const styleOverrideTable = [{ styleID: 1, fillPaints: red }]
  const colored = { characters: 'Go on', characterStyleIDs: [1, 1, 0, 0, 0], styleOverrideTable }
  kit.setProps(['1:2'], { textData: colored } as never)
  other.updateAssets(publish(kit, key), { libraryKey: LIBRARY })
  expect(words(plain!)).toMatchObject({ characterStyleIDs: colored.characterStyleIDs })

  run(kit, 'DELETE_COMPONENT_PROPERTY', { refs: ['1:1'], prop })
  other.updateAssets(publish(kit, key), { libraryKey: LIBRARY })
  expect([plain, own].map((ref) => words(ref!).characters)).toEqual(['Go on', 'Save'])
})

test('what a file changed in a card’s button stays when the library makes a plain frame of that', () => {
  const kit = libraryFile(0)
  const other = testEngine(undefined, 9)
  const key = keyOf(kit.engine, kit.card)
  const copies = other.importAssets(kit.publish(), { libraryKey: LIBRARY }).assets
  const main = copies.find((each) => each.key === key)!.id
  const [put] = run(other, 'INSERT_INSTANCE', { main, x: 0, y: 0 })
  const label = () => find(other, put!, 'Label')
  other.setProps([label().guid], { opacity: 0.25 })
  run(kit.engine, 'DETACH_INSTANCE', { refs: [find(kit.engine, kit.card, 'Button').guid] })
  other.updateAssets(kit.publish(), { libraryKey: LIBRARY })
  expect(find(other, put!, 'Button').type).toBe('FRAME')
  expect(label().opacity).toBe(0.25)
})

test('what a file put into a slot in a card stays when the library makes a plain frame of the panel that has it', () => {
  const frame = { type: 'FRAME', size: { x: 100, y: 100 } }
  const library = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...frame, name: 'Panel' }),
      layer('1:2', '1:1', '!', { ...frame, name: 'Place', stackMode: 'VERTICAL' }),
      layer('1:3', '0:1', '"', { ...frame, name: 'Card' }),
    ),
  )
  run(library, 'CREATE_COMPONENT', { refs: ['1:1'] })
  run(library, 'CONVERT_TO_SLOT', { refs: ['1:2'] })
  run(library, 'CREATE_COMPONENT', { refs: ['1:3'] })
  const [panel] = run(library, 'INSERT_INSTANCE', { main: '1:1', parent: '1:3', x: 0, y: 0 })
  const keys = ['1:1', '1:3'].map((id) => keyOf(library, id))
  const other = testEngine(documentOf(layer('3:1', '0:1', '!', { name: 'Own' })), 9)
  other.importAssets(publish(library, ...keys), { libraryKey: LIBRARY })
  const [put] = run(other, 'INSERT_INSTANCE', { main: copyOf(other, keys[1]!).id, x: 0, y: 0 })
  other.moveNodes(['3:1'], find(other, put!, 'Place').guid, 0)
  const names = () => other.readNodes([put!], { subtree: true }).map(({ name }) => name)
  expect(names()).toEqual(['Card', 'Panel', 'Place', 'Own'])
  run(library, 'DETACH_INSTANCE', { refs: [panel] })
  other.updateAssets(publish(library, ...keys), { libraryKey: LIBRARY })
  expect(find(other, put!, 'Panel').type).toBe('FRAME')
  expect(names()).toEqual(['Card', 'Panel', 'Place', 'Own'])
})

test('a button that got variants and a component for its label keeps its words, and cards show it', () => {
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
  // a card that is as it once was comes as it was published then, with the button of that time
  const former = publish(kit, card)
  kit.setProps(['1:3'], { opacity: 0.5 })
  const other = testEngine(undefined, 9)
  const { assets } = other.importAssets(publish(kit, fromKey, card), { libraryKey: LIBRARY })
  const [button, put] = [fromKey, card].map((key) => {
    const main = assets.find((each) => each.key === key)!.id
    return run(other, 'INSERT_INSTANCE', { main, x: 0, y: 0 })[0]!
  }) as [string, string]
  other.setProps([find(other, button, 'Label').guid], { textData: { characters: 'Save' } })

  run(kit, 'ADD_VARIANT', { refs: ['1:1'] })
  run(kit, 'CREATE_COMPONENT', { refs: ['1:2'] })
  const toKey = keyOf(kit, kit.readNode('1:1')!.parentIndex!.guid as string)
  other.updateAssets([...publish(kit, toKey), ...former], {
    libraryKey: LIBRARY,
    keys: [toKey, card],
    redirects: [{ fromKey, toKey, fromLibraryKey: LIBRARY }],
  })
  const words = (ref: string) =>
    other.readNodes([ref], { subtree: true }).flatMap(({ textData }) => textData?.characters ?? [])
  expect([button, put].map(words)).toEqual([['Save'], ['Go']])
})

test.each([
  ['that handed them on to a part of it', true, false],
  ['and makes a component of the part that has them', false, false],
  ['and makes a component of that part, and variants', false, true],
])('a button keeps its words when its library ends their property %s', (_, isPart, isSet) => {
  const kit = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { type: 'FRAME', name: 'Part' }),
      layer('1:3', '1:2', '!', { type: 'TEXT', name: 'Label', textData: { characters: 'Go' } }),
    ),
  )
  run(kit, 'ADD_COMPONENT_PROPERTY', { refs: ['1:1'], type: 'TEXT', name: 'Words', bind: ['1:3'] })
  const fromKey = keyOf(kit, '1:1')
  const keys = [fromKey]
  const makePart = () => keys.push(keyOf(kit, run(kit, 'CREATE_COMPONENT', { refs: ['1:2'] })[0]!))
  if (isPart) makePart()
  const other = testEngine(undefined, 9)
  other.importAssets(publish(kit, ...keys), { libraryKey: LIBRARY })
  const [own] = run(other, 'INSERT_INSTANCE', { main: copyOf(other, keys[0]!).id, x: 0, y: 0 })
  run(other, 'SET_COMPONENT_PROPERTY', { refs: [own!], prop: 'Words', value: 'Save' })
  run(kit, 'DELETE_COMPONENT_PROPERTY', { refs: ['1:1'], prop: 'Words' })
  if (!isPart) makePart()
  if (isSet) {
    run(kit, 'ADD_VARIANT', { refs: ['1:1'] })
    keys[0] = keyOf(kit, kit.readNode('1:1')!.parentIndex!.guid as string)
  }
  const redirects = isSet ? [{ fromKey, toKey: keys[0]!, fromLibraryKey: LIBRARY }] : []
  other.updateAssets(publish(kit, ...keys), { libraryKey: LIBRARY, redirects })
  expect(find(other, own!, 'Label').textData!.characters).toBe('Save')
})

test('a button keeps its words when its library makes a property of them and a component of the part that has them', () => {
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
  const [own] = run(other, 'INSERT_INSTANCE', { main: copyOf(other, key).id, x: 0, y: 0 })
  other.setProps([find(other, own!, 'Label').guid], { textData: { characters: 'Save' } })
  run(kit, 'ADD_COMPONENT_PROPERTY', { refs: ['1:1'], type: 'TEXT', name: 'Words', bind: ['1:3'] })
  const [part] = run(kit, 'CREATE_COMPONENT', { refs: ['1:2'] })
  other.updateAssets(publish(kit, key, keyOf(kit, part!)), { libraryKey: LIBRARY })
  expect(find(other, own!, 'Label').textData!.characters).toBe('Save')
})

test('a button goes on showing what a property gave it when its library ends that and gives the button variants', () => {
  const kit = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', { name: 'Dot', visible: false }),
    ),
  )
  const fromKey = keyOf(kit, '1:1')
  run(kit, 'ADD_COMPONENT_PROPERTY', { refs: ['1:1'], type: 'BOOL', name: 'Dotted', bind: ['1:2'] })
  const other = testEngine(undefined, 9)
  other.importAssets(publish(kit, fromKey), { libraryKey: LIBRARY })
  const [own] = run(other, 'INSERT_INSTANCE', { main: copyOf(other, fromKey).id, x: 0, y: 0 })
  run(other, 'SET_COMPONENT_PROPERTY', { refs: [own!], prop: 'Dotted', value: true })
  run(kit, 'DELETE_COMPONENT_PROPERTY', { refs: ['1:1'], prop: 'Dotted' })
  run(kit, 'ADD_VARIANT', { refs: ['1:1'] })
  const toKey = keyOf(kit, kit.readNode('1:1')!.parentIndex!.guid as string)
  const redirects = [{ fromKey, toKey, fromLibraryKey: LIBRARY }]
  other.updateAssets(publish(kit, toKey), { libraryKey: LIBRARY, redirects })
  expect(find(other, own!, 'Dot').visible).not.toBe(false)
})

test('words written into a button stay when its library makes components of two parts, one in the other', () => {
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
  const [own] = run(other, 'INSERT_INSTANCE', { main: copyOf(other, key).id, x: 0, y: 0 })
  other.setProps([find(other, own!, 'Label').guid], { textData: { characters: 'Save' } })
  const made = ['1:2', '1:3'].flatMap((ref) => run(kit, 'CREATE_COMPONENT', { refs: [ref] }))
  other.updateAssets(publish(kit, key, ...made.map((id) => keyOf(kit, id))), { libraryKey: LIBRARY })
  expect(find(other, own!, 'Label').textData!.characters).toBe('Save')
})

test('a button’s words in a card stay when its library makes a plain frame of the button, whatever it changes besides', () => {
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
  for (const steps of [
    [detach, component],
    [component, detach],
    [['ADD_VARIANT', '2:1'] as const, detach],
  ]) {
    const other = testEngine(undefined, 9)
    other.importAssets(publish(kit, button, card), { libraryKey: LIBRARY })
    const [own] = run(other, 'INSERT_INSTANCE', { main: copyOf(other, card).id, x: 0, y: 0 })
    other.setProps([find(other, own!, 'Label').guid], { textData: { characters: 'Save' } })
    for (const [name, ref] of steps) run(kit, name, { refs: [ref] })
    const set = kit.readNode('2:1')!.parentIndex!.guid as string
    const toKey = set === '0:1' ? card : keyOf(kit, set)
    other.updateAssets(publish(kit, button, toKey), {
      libraryKey: LIBRARY,
      redirects: toKey === card ? [] : [{ fromKey: card, toKey, fromLibraryKey: LIBRARY }],
    })
    expect(find(other, own!, 'Label').textData!.characters).toBe('Save')
    for (const _ of steps) kit.undo()
  }
})
