/*
 * Checks what happens to components, styles, variables and links when layers are copied or cut
 * from one file and pasted into another, and often back again. Each file is an engine of its own,
 * and layers travel between two of them as encoded bytes. Most tests list a file's assets before a
 * paste and compare the list afterwards, so an unwanted duplicate shows up as an extra entry. To
 * find out which component or variable a pasted layer really uses, they change the supposed source
 * and read the colour that the layer then shows.
 */
import { expect, test, vi } from 'vitest'
import { withoutLocalPublishingData } from '../../src/shared/document/asset-identity.ts'
import { decodeMessage, encodeMessage, guidKey } from '../../src/shared/schema/index.ts'
import { createTestCards, requireLayerByName, runCommandOrThrow, solidFill } from '../components/fixture.ts'
import { documentOf, layer, page, type TestEngine, testEngine } from '../fixture.ts'
import { legacyAssetKey } from './keys.ts'

/**
 * Each colour has a single channel at 1, so the tests can read one channel: for a layer that is
 * either red or blue, `b` is 1 only after it turned blue.
 */
const [red, green, blue] = [solidFill(1, 0, 0), solidFill(0, 1, 0), solidFill(0, 0, 1)]
const instance = (symbolID: string) => ({ type: 'INSTANCE', symbolData: { symbolID } })

/** Creates a file. All files number their ids from 1, so the ids of two files overlap. */
function fileOf(key: string, ...layers: ReturnType<typeof layer>[]): TestEngine {
  const engine = testEngine(documentOf(...layers), 7)
  engine.setFileKey(key)
  return engine
}

/**
 * Creates a file with a card that contains a button, a style, a colour variable with a dark mode, and a screen that
 * uses all of them.
 */
function kit(key: string) {
  // The components are on page 0:9 and the screen is on page 0:1. The screen's "Ground" is two
  // instances deep: 1:6 shows card 1:3, whose instance 1:4 shows button 1:1, which contains 1:2. A
  // new fill on 1:2 must therefore pass through both components to be seen in the screen.
  const engine = fileOf(
    key,
    page('0:9', 'Kit', '"') as never,
    layer('1:1', '0:9', '!', { type: 'SYMBOL', name: 'Button', description: key }),
    layer('1:2', '1:1', '!', { name: 'Ground', fillPaints: red }),
    layer('1:3', '0:9', '"', { type: 'SYMBOL', name: 'Card' }),
    layer('1:4', '1:3', '!', { ...instance('1:1'), name: 'Button' }),
    layer('1:5', '0:1', '!', { type: 'FRAME', name: 'Screen' }),
    layer('1:6', '1:5', '!', { ...instance('1:3'), name: 'Card' }),
    layer('1:7', '1:5', '"', { name: 'Styled' }),
    layer('1:8', '1:5', '#', { name: 'Bound', fillPaints: red }),
  )
  const [style] = runCommandOrThrow(engine, 'CREATE_STYLE', { type: 'FILL', name: 'Brand' })
  // Like the button's, the style's description is the file key, so the assets of kits A and B
  // differ in content although their ids overlap.
  engine.setProps([style!], { fillPaints: green, description: key })
  runCommandOrThrow(engine, 'APPLY_STYLE', { refs: ['1:7'], style })
  const [collection] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION', { name: 'Theme' })
  const color = { r: 1, g: 1, b: 1, a: 1 }
  const [variable] = runCommandOrThrow(engine, 'CREATE_VARIABLE', {
    collection,
    type: 'COLOR',
    name: 'ground',
    value: color,
  })
  const [dark] = runCommandOrThrow(engine, 'ADD_VARIABLE_MODE', { collection, name: 'Dark' })
  // The default mode is white and the dark one black, so the red channel of "Bound" tells the
  // mode: 1 or 0.
  runCommandOrThrow(engine, 'SET_VARIABLE_VALUE', { variable, mode: dark, value: { r: 0, g: 0, b: 0, a: 1 } })
  runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: ['1:8'], target: 'fillPaints[0].color', variable })
  return { engine, style: style!, collection: collection!, dark: dark! }
}

/** Copies or cuts layers and pastes them onto another file's page. Returns the pasted layers. */
function carry(from: TestEngine, refs: readonly string[], to: TestEngine, { cut = false } = {}): string[] {
  // Encoding comes before the deletion, because deleted layers could no longer be selected and
  // encoded.
  from.setSelection(refs)
  const bytes = from.encodeSelectionKiwi({ cut })!
  if (cut) runCommandOrThrow(from, 'DELETE', { refs })
  to.setSelection([])
  to.pasteKiwi(bytes)
  // Pasting leaves the new layers selected, which is how their ids are found. The spread takes a
  // copy, so later selections don't change the result.
  return [...to.getSelection().refs]
}

/** Gives everything that was pasted from file A the keys that earlier versions of the application created. */
function nameAsBefore(engine: TestEngine) {
  // Assets without a `layerKey` are the file's own and keep their keys. The key is built from the
  // same three values that `isUnpublishedCopyOfAsset` uses to recognise such a copy: library key,
  // original id and name. Without `version`, it is also unknown which content was copied.
  for (const { rec, key } of engine
    .localAssets({ listOnly: true })
    .map(({ id }) => engine.it.doc.node(id as string)!))
    if (rec.layerKey)
      engine.setProps([key], { key: legacyAssetKey('A', guidKey(rec.layerKey), rec.name), version: null })
}

/**
 * Contains ids as well as names, so an asset that was replaced by an equal one with another id is
 * noticed too.
 */
const assetsOf = (engine: TestEngine) =>
  engine.localAssets({ listOnly: true }).map(({ id, name }) => [id, name])
const shown = (engine: TestEngine, screen: string, name: string) =>
  requireLayerByName(engine, screen, name).fillPaints![0]!.color!

test.each([
  ['unchanged', () => {}],
  [
    'after its assets were renamed, and published',
    ({ engine, style }: ReturnType<typeof kit>) => {
      // The copies in the other file still have the old names, so they can't be matched by name.
      engine.setProps(['1:1', style], { name: 'New name' })
      engine.markPublished(
        engine.encodeAssetsKiwi(engine.ensureAssetKeys().map(({ key }) => key)).assets as never,
      )
    },
  ],
  [
    'after it moved to an organisation',
    ({ engine }: ReturnType<typeof kit>) => engine.setFileKey('org-file', { others: ['A'] }),
  ],
  ['copied by an earlier version', (_: ReturnType<typeof kit>, there: TestEngine) => nameAsBefore(there)],
])('a file recognises its own assets when they are pasted back, %s', (_, meanwhile) => {
  // Both files are full kits, so the pasted assets arrive in a file where ids such as 1:1 are
  // already taken.
  const a = kit('A')
  const b = kit('B')
  const [screen] = carry(a.engine, ['1:5'], b.engine)
  meanwhile(a, b.engine)
  // Listed only after `meanwhile`, which may have renamed assets in this file.
  const before = assetsOf(a.engine)
  const [back] = carry(b.engine, [screen!], a.engine)
  expect(assetsOf(a.engine)).toEqual(before)
  // An unchanged asset list doesn't prove that the pasted screen uses these assets. So the file's
  // own variable switches to dark and its own button turns blue, and the pasted screen must follow
  // both: "Bound" goes from r = 1 to 0, "Ground" from b = 0 to 1.
  runCommandOrThrow(a.engine, 'SET_VARIABLE_MODE', { page: '0:1', collection: a.collection, mode: a.dark })
  a.engine.setProps(['1:2'], { fillPaints: blue })
  expect(shown(a.engine, back!, 'Bound').r).toBe(0)
  expect(shown(a.engine, back!, 'Ground').b).toBe(1)
})

test('a component that is cut to another file and back is still the main component of its instances', () => {
  const { engine: a } = kit('A')
  const b = kit('B').engine
  const { key } = a.ensureAssetKeys(['1:3'])[0]!
  // The card has a key and the button has none, so the round trip is tested for both cases.
  a.setProps(['1:1'], { key: null })
  const before = assetsOf(a)
  a.setCurrentPage('0:9')
  const there = carry(a, ['1:1', '1:3'], b, { cut: true })
  // Cutting doesn't shorten the list: instances in the screen still use both components, which
  // stay in the file as hidden ones.
  expect(assetsOf(a)).toHaveLength(before.length)
  // An edit made while the component is away shows later whether the version that comes back
  // replaces the hidden one.
  b.setProps([requireLayerByName(b, there[0]!, 'Ground').guid], { fillPaints: blue })
  const back = carry(b, there, a, { cut: true })
  expect(back).toEqual(['1:1', '1:3'])
  // The order of the list may change on the way, so both sides are sorted.
  expect(assetsOf(a).sort()).toEqual(before.sort())
  expect(a.ensureAssetKeys(['1:3'])[0]!.key).toBe(key)
  expect(shown(a, '1:5', 'Ground').b).toBe(1)
  // One undo must take back the whole paste, including the change that it made to the existing
  // component.
  a.undo()
  expect(shown(a, '1:5', 'Ground').r).toBe(1)
})

test('a component that was cut to a library receives that library’s updates', () => {
  const { engine: a, collection } = kit('A')
  const { engine: b } = kit('B')
  const [variable] = a.variables()
  // The stroke has to exist first, as the variable is bound to the colour of `strokePaints[0]`.
  a.setProps(['1:2'], { strokePaints: red })
  runCommandOrThrow(a, 'BIND_VARIABLE', {
    refs: ['1:2'],
    target: 'strokePaints[0].color',
    variable: variable!.id,
  })
  a.ensureAssetKeys()
  a.setCurrentPage('0:9')
  const [there] = carry(a, ['1:1'], b, { cut: true }) as [string]
  const ground = requireLayerByName(b, there, 'Ground').guid
  // Encodes the assets anew on each call, so every call delivers the edits made since the previous
  // one.
  const publish = () => {
    const { assets } = b.encodeAssetsKiwi(b.ensureAssetKeys().map(({ key }) => key))
    b.markPublished(assets as never)
    return assets
  }
  b.setProps([ground], { fillPaints: blue })
  const [used] = runCommandOrThrow(b, 'INSERT_INSTANCE', { main: there, x: 0, y: 0 })
  // Pasted before this file has imported anything from library B, so the component comes along
  // with the instance.
  const [drafted] = carry(b, [used!], a)
  expect(shown(a, drafted!, 'Ground').b).toBe(1)
  const { key } = b.ensureAssetKeys([there])[0]!
  const { assets } = a.importAssets(publish(), { libraryKey: 'B', keys: [key] })
  const main = assets.find((each) => each.key === key)!.id
  // the component uses this file's variable, so no second collection was added
  expect(a.variableModes('0:1').map(({ collectionId }) => collectionId)).toEqual([collection])
  // With this one there are three instances that arrived in different ways: `drafted` was pasted
  // before the import, `put` is inserted from the imported component and `pasted` is copied after
  // the import. A single update must turn all three green.
  const [put] = runCommandOrThrow(a, 'INSERT_INSTANCE', { main, x: 0, y: 0 })
  const [pasted] = carry(b, [used!], a)
  b.setProps([ground], { fillPaints: green })
  a.updateAssets(publish(), { libraryKey: 'B' })
  for (const ref of [drafted, put, pasted]) expect(shown(a, ref!, 'Ground').g).toBe(1)
  // The old screen stays red, because its instances use the hidden component that the cut left
  // here, not the library's copy.
  expect(shown(a, '1:5', 'Ground').r).toBe(1)
  // pasting it back restores this file's own component, which the instances that remained use again
  expect(carry(b, [there], a, { cut: true })).toEqual(['1:1'])
  expect(shown(a, '1:5', 'Ground').g).toBe(1)
})

test('undo removes a pasted component, even if an override of another file refers to the same id', () => {
  const a = fileOf(
    'A',
    layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
    layer('7:4', '1:1', '!'),
    layer('1:2', '0:1', '"', instance('1:1')),
  )
  // The override addresses layer 7:4 of file A. Its id travels to file B as part of the instance's
  // data, without being the id of a layer there.
  a.setProps(['I1:2;7:4'], { opacity: 0.5 })
  const b = fileOf('B')
  carry(a, ['1:2'], b)
  const count = b.it.doc.size
  // Makes sure that the ids really collide: in file B, the pasted component gets the very id that
  // the override mentions. Otherwise the undo below would prove nothing.
  expect(carry(a, ['1:1'], b)).toEqual(['7:4'])
  b.undo()
  expect(b.it.doc.size).toBe(count)
})

test('a deleted asset that is pasted back belongs to its own file again', () => {
  const a = kit('A').engine
  const b = fileOf('B')
  // Only the button is published, while the card that contains it isn't, so one pasted instance
  // brings back assets of both sorts.
  const { assets } = a.encodeAssetsKiwi(a.ensureAssetKeys(['1:1']).map(({ key }) => key))
  a.markPublished(assets as never)
  const [there] = carry(a, ['1:6'], b)
  runCommandOrThrow(a, 'DELETE', { refs: ['1:1', '1:3', '1:5'] })
  const [back] = carry(b, [there!], a)
  expect(shown(a, back!, 'Ground').r).toBe(1)
  // The restored assets must not count as copies from a library, although the button was published
  // under this file's own key.
  expect(a.libraryUsage()).toEqual([])
})

test('a component set that is cut to another file and back keeps its variants', () => {
  const a = testEngine(documentOf(), 1)
  const b = testEngine(documentOf(), 1)
  a.setFileKey('A')
  b.setFileKey('B')
  const { set, card, variants } = createTestCards(a)
  const before = assetsOf(a)
  const there = carry(a, [set], b, { cut: true })
  // The variant is renamed while it is away, so its old name can't be used to find it on return.
  b.setProps([requireLayerByName(b, there[0]!, 'Size=Small, Tone=Blue').guid], {
    name: 'Size=Small, Tone=Sky',
  })
  expect(carry(b, there, a, { cut: true })).toEqual([set])
  expect(assetsOf(a)).toHaveLength(before.length)
  // Uses the variant's id from before the cut. The card's instance only follows if the returned
  // variant still has that id and is still its main component.
  a.setProps([variants['Small Blue']], { opacity: 0.5 })
  expect(requireLayerByName(a, card, 'Button').opacity).toBe(0.5)
})

test('a library component is painted with its own brushes and patterns', () => {
  const a = fileOf(
    'A',
    layer('7:1', '0:1', '!', { type: 'FRAME', name: 'Tile' }),
    layer('7:2', '7:1', '!', { ...instance('7:8'), name: 'Dot' }),
    layer('7:3', '0:2', '!', { type: 'BRUSH', brushType: 'STRETCH', name: 'Ink' }),
    layer('7:4', '0:1', '"', { type: 'SYMBOL', name: 'Card' }),
    layer('7:5', '7:4', '!', {
      name: 'Ground',
      strokeBrush: '7:3',
      fillPaints: [{ type: 'PATTERN', sourceNodeId: '7:1' }],
    }),
    layer('7:8', '0:1', '#', { type: 'SYMBOL', name: 'Dot' }),
    layer('7:9', '7:8', '!', { name: 'Shape', fillPaints: red }),
  )
  const b = fileOf('B')
  // Only the card's key is requested. The brush, the tile and the component inside the tile must
  // come along because the card's layer refers to them.
  const { key } = a.ensureAssetKeys(['7:4'])[0]!
  // Imports and updates with the same payload, then follows the ids in file B from the card's
  // layer to its brush and tile. The last value is read through the instance in the tile, so it is
  // 1 only if that nested component arrived too.
  const put = () => {
    const { assets } = a.encodeAssetsKiwi([key])
    b.importAssets(assets, { libraryKey: 'A' })
    b.updateAssets(assets, { libraryKey: 'A' })
    const { strokeBrush, fillPaints } = requireLayerByName(
      b,
      b.libraryUsage().find(({ name }) => name === 'Card')!.id as string,
      'Ground',
    )
    const tile = fillPaints![0]!.sourceNodeId!
    return [b.readNode(strokeBrush!)!.name, b.readNode(tile)!.name, shown(b, tile, 'Shape').r]
  }
  expect(put()).toEqual(['Ink', 'Tile', 1])
  // Repeating the same import and update must reuse the brush and the tile. The node count would
  // reveal a second, unused copy that the names don't show.
  const count = b.it.doc.size
  expect(put()).toEqual(['Ink', 'Tile', 1])
  expect(b.it.doc.size).toBe(count)
  a.setProps(['7:1'], { name: 'New tile' })
  expect(put()).toEqual(['Ink', 'New tile', 1])
  // What came along with the card doesn't appear among this file's own assets.
  expect(b.localAssets()).toEqual([])
})

test.each([
  ['by this build', () => {}, 1],
  ['by an earlier one', nameAsBefore, 2],
])('what was copied %s before its library had it is the library’s from then on', (_, rename, cards) => {
  const a = kit('A').engine
  const b = fileOf('B')
  const [first] = carry(a, ['1:6'], b)
  rename(b)
  const publish = () => {
    const { assets } = a.encodeAssetsKiwi(a.ensureAssetKeys().map(({ key }) => key))
    a.markPublished(assets as never)
    return assets
  }
  const keyOf = (id: string) => a.ensureAssetKeys([id])[0]!.key
  // Imports just one asset from a fresh publication and inserts an instance of it, as a user of
  // the library would.
  const put = (id: string) => {
    const { assets } = b.importAssets(publish(), { libraryKey: 'A', keys: [keyOf(id)] })
    const main = assets.find(({ key }) => key === keyOf(id))!.id
    return runCommandOrThrow(b, 'INSERT_INSTANCE', { main, x: 0, y: 0 })[0]!
  }
  a.setProps(['1:2'], { fillPaints: blue })
  // the library changed since then: a new instance shows its new version, and the old one waits for the update
  expect([shown(b, put('1:1'), 'Ground').b, shown(b, first!, 'Ground').r]).toEqual([1, 1])
  b.updateAssets(publish(), { libraryKey: 'A', keys: [keyOf('1:1')] })
  expect(shown(b, first!, 'Ground').b).toBe(1)
  // the card is still in its former version, if that is known
  put('1:3')
  expect(b.localAssets()).toEqual([])
  // Without a `version`, as `nameAsBefore` leaves it, the old card can't be identified as the
  // published one. Both then remain, which makes two.
  expect(b.libraryUsage().filter(({ name }) => name === 'Card')).toHaveLength(cards)
})

test('pasted layers keep their look, even if their components changed since the last copy', () => {
  const a = kit('A').engine
  const b = fileOf('B')
  const [first] = carry(a, ['1:5'], b)
  const count = assetsOf(b).length
  // Nothing changed since the first paste, so this one must share its components and add no
  // assets.
  const [same] = carry(a, ['1:5'], b)
  expect(assetsOf(b)).toHaveLength(count)
  a.setProps(['1:2'], { fillPaints: blue })
  const [second] = carry(a, ['1:5'], b)
  const looks = () => [first, same, second].map((screen) => shown(b, screen!, 'Ground').b)
  // The third screen is blue, while the first two stay red: a newer version is added beside the
  // old one and doesn't replace it.
  expect(looks()).toEqual([0, 0, 1])
  carry(a, ['1:5'], b)
  // the button, and the card that contains it
  expect(assetsOf(b)).toHaveLength(count + 2)
  // Both versions of a component come from the same original, yet each needs a key of its own in
  // this file.
  const keys = b.ensureAssetKeys().map(({ key }) => key)
  expect(new Set(keys).size).toBe(keys.length)
  const before = assetsOf(a)
  // Both versions go back at once, and neither may add an asset to the file that they came from.
  carry(b, [first!, second!], a)
  expect(assetsOf(a)).toEqual(before)
})

test('pasting between a branch and its main file adds no assets that both have', () => {
  const main = kit('M')
  const branch = testEngine(undefined, 9)
  // Publishes the two components but not the style or the variables, so the pastes below cover
  // published and unpublished assets.
  const { assets } = main.engine.encodeAssetsKiwi(
    main.engine.ensureAssetKeys(['1:1', '1:3']).map(({ key }) => key),
  )
  main.engine.markPublished(assets as never)
  branch.loadKiwi(main.engine.encodeDocumentKiwi())
  // The branch shares the main file's key and differs only in its address.
  branch.setFileKey('M', { address: 'branch', isLibrary: true })
  // Valid for both files, as the branch was loaded from the main one and nothing was changed
  // since.
  const before = assetsOf(main.engine)
  for (const [from, to] of [
    [branch, main.engine],
    [main.engine, branch],
  ] as const) {
    const [screen] = carry(from, ['1:5'], to)
    expect(assetsOf(to)).toEqual(before)
    expect(shown(to, screen!, 'Ground').r).toBe(1)
  }
  // a component that only the branch has is added to the main file
  const [star] = runCommandOrThrow(branch, 'CREATE_COMPONENT', {
    refs: [requireLayerByName(branch, '1:5', 'Styled').guid],
  })
  const [used] = runCommandOrThrow(branch, 'INSERT_INSTANCE', { main: star, x: 0, y: 0 })
  // The second paste must find the component that the first one added, so the count grows by one
  // and not by two.
  for (let i = 0; i < 2; i++) {
    const [screen] = carry(branch, [used!], main.engine)
    expect(main.engine.componentInfo(screen!)!.main!.name).toBe('Styled')
    expect(assetsOf(main.engine)).toHaveLength(before.length + 1)
  }
  const third = fileOf('C')
  const [card] = carry(branch, ['1:6'], third)
  // In an unrelated file, the published card counts as an asset of the main file's library, even
  // when it was copied from the branch.
  expect(third.readNode(third.componentInfo(card!)!.main!.ref)!.sourceLibraryKey).toBe('M')
})

test('pasting between a file and its duplicate adds no assets that are equal in both', () => {
  const a = kit('A').engine
  const copy = testEngine(undefined, 9)
  // Keys are created before the file is duplicated, so both files have the same ones.
  a.ensureAssetKeys()
  a.setProps(['1:2'], { opacity: 0.3 })
  copy.loadKiwi(encodeMessage(withoutLocalPublishingData(decodeMessage(a.encodeDocumentKiwi()!))))
  copy.setFileKey('copy')
  const before = assetsOf(a)
  for (const [from, to] of [
    [copy, a],
    [a, copy],
  ] as const) {
    carry(from, ['1:5'], to)
    expect(assetsOf(to)).toEqual(before)
  }
  // layers pasted from the duplicate keep the look that they had there
  copy.setProps(['1:2'], { fillPaints: blue })
  const [screen] = carry(copy, ['1:5'], a)
  // The pasted screen is blue as in the duplicate, while this file's own screen must stay as it
  // was.
  expect([shown(a, screen!, 'Ground').b, shown(a, '1:5', 'Ground').b]).toEqual([1, 0])
  // the button, and the card that contains it
  expect(assetsOf(a)).toHaveLength(before.length + 2)
})

test('equal assets of two unrelated files stay separate, even if they have the same ids', () => {
  // Only the date is faked. The two files are made in the same way but ten seconds apart, so the
  // time of creation is what tells their assets apart.
  vi.useFakeTimers({ toFake: ['Date'] })
  try {
    const [a, b] = [50, 60].map((second) => {
      vi.setSystemTime(second * 1000)
      const engine = fileOf(`file ${second}`, layer('1:1', '0:1', '!', { type: 'FRAME', fillPaints: red }))
      runCommandOrThrow(engine, 'CREATE_COMPONENT', { refs: ['1:1'] })
      const [style] = runCommandOrThrow(engine, 'CREATE_STYLE', { type: 'FILL', name: 'Brand', from: '1:1' })
      return { engine, style: style! }
    }) as [{ engine: TestEngine; style: string }, { engine: TestEngine; style: string }]
    const [used] = runCommandOrThrow(a.engine, 'INSERT_INSTANCE', { main: '1:1', x: 0, y: 0 }) as [string]
    runCommandOrThrow(a.engine, 'APPLY_STYLE', { refs: [used], style: a.style })
    // A precondition: the styles do have the same id, so a paste that went by ids alone would
    // confuse them.
    expect(b.style).toBe(a.style)
    const [pasted] = carry(a.engine, [used], b.engine) as [string]
    // Changes file B's own component and style. If the pasted instance had been attached to them,
    // it would show radius 9 and blue instead of 0 and red.
    b.engine.setProps(['1:1'], { cornerRadius: 9 })
    b.engine.setProps([b.style], { fillPaints: blue })
    const { cornerRadius = 0, fillPaints } = b.engine.readNode(pasted)!
    expect([cornerRadius, fillPaints![0]!.color!.r]).toEqual([0, 1])
  } finally {
    // Runs even if an expectation fails, as the tests after this one would otherwise get the fake
    // date.
    vi.useRealTimers()
  }
})

test('links to layers survive pasting into another file and back', () => {
  const to = (transitionNodeID: string) => ({
    prototypeInteractions: [
      {
        id: '5:1',
        event: { interactionType: 'ON_CLICK' },
        actions: [{ connectionType: 'INTERNAL_NODE', transitionNodeID }],
      },
    ],
  })
  const word = (guid: string) => ({
    type: 'TEXT',
    textData: {
      characters: 'a',
      characterStyleIDs: [1],
      styleOverrideTable: [{ styleID: 1, hyperlink: { guid } }],
    },
  })
  const layers = [
    layer('7:9', '0:1', '!', { type: 'FRAME', name: 'Screen' }),
    layer('7:2', '7:9', '!', { name: 'Out', ...to('7:1') }),
    layer('7:3', '7:9', '"', { name: 'In', ...to('7:9'), annotations: [{ label: 'a', categoryId: '7:1' }] }),
    layer('7:4', '7:9', '#', { name: 'Word', ...word('7:1') }),
    layer('7:8', '0:1', '"', { type: 'SYMBOL', name: 'Button', ...to('7:1') }),
    layer('7:1', '0:1', '#', { type: 'FRAME', name: 'Detail' }),
  ]
  const leadsTo = (engine: TestEngine, ref: string) =>
    engine.readNode(ref)!.prototypeInteractions![0]!.actions![0]!.transitionNodeID
  const a = fileOf('A', ...layers)
  // in the other file, the pasted layers get ids that belong to other layers in file A
  const b = fileOf('B')
  const [there] = carry(a, ['7:9'], b)
  const links = (engine: TestEngine, screen: string) => [
    ...['Out', 'In'].map((name) => leadsTo(engine, requireLayerByName(engine, screen, name).guid)),
    requireLayerByName(engine, screen, 'Word').textData!.styleOverrideTable![0]!.hyperlink,
  ]
  // Without its target, the prototype link is empty, whereas the text link becomes an address with
  // file key and layer id. The link within the screen follows the screen to its new id.
  expect(links(b, there!)).toEqual([undefined, there, { url: 'quorix://file/A?node-id=7-1' }])
  expect(requireLayerByName(b, there!, 'In').annotations).toEqual([{ label: 'a' }])
  const [back] = carry(b, [there!], a)
  // Even the link that seemed empty in the other file leads to 7:1 again, so its target must
  // survive the trip.
  expect(links(a, back!)).toEqual(['7:1', back, { guid: '7:1' }])

  const { key } = a.ensureAssetKeys(['7:8'])[0]!
  const [copy] = b.importAssets(a.encodeAssetsKiwi([key]).assets, { libraryKey: 'A' }).assets
  // A component imported from a library must not lead to a layer that was left behind either.
  expect(leadsTo(b, copy!.id as string)).toBeUndefined()

  // a layer that only the branch has: links to it point to the branch after pasting into the main file
  const branch = fileOf('A', ...layers, layer('9:9', '0:1', '$', { type: 'FRAME' }))
  branch.setFileKey('A', { address: 'branch' })
  branch.setProps(['7:4'], word('9:9') as never)
  branch.setProps(['7:2'], to('9:9') as never)
  const [merged] = carry(branch, ['7:9'], a)
  // Unlike the paste into file B, the prototype link keeps the id 9:9 here, though this file has
  // no such layer. The text link uses the branch's address, not the key "A" that both files share.
  expect(links(a, merged!)).toEqual(['9:9', merged, { url: 'quorix://file/branch?node-id=9-9' }])
  const [again] = carry(a, [merged!], branch)
  expect(links(branch, again!)).toEqual(['9:9', again, { guid: '9:9' }])
})

test('a component that was added with a pasted screen can be restored and edited for all its instances', () => {
  const [a, b] = [kit('A'), kit('B')]
  const [screen] = carry(a.engine, ['1:5'], b.engine) as [string]
  // A second paste, to show later that restoring the component through one screen also affects the
  // other.
  const [other] = carry(a.engine, ['1:5'], b.engine) as [string]
  const card = requireLayerByName(b.engine, screen, 'Card').guid
  // The component came along hidden, so there is no main component to go to until it is restored.
  expect(b.engine.runCommand('GO_TO_MAIN_COMPONENT', { refs: [card] }).error?.code).toBe('main-elsewhere')
  const [main] = runCommandOrThrow(b.engine, 'RESTORE_COMPONENT', { ref: card }) as [string]
  expect(b.engine.readNode(main)!.parentIndex!.guid).toBe('0:1')
  // The component is an ordinary one by now, so there is nothing left to restore.
  expect(b.engine.runCommand('RESTORE_COMPONENT', { ref: card }).error?.code).toBe('nothing-to-apply')
  b.engine.setProps([requireLayerByName(b.engine, main, 'Ground').guid], { fillPaints: blue })
  for (const ref of [screen, other]) expect(shown(b.engine, ref, 'Ground').b).toBe(1)
  // if the screen is pasted back into the original file, the changed component becomes a separate component there
  const [back] = carry(b.engine, [screen], a.engine) as [string]
  expect(shown(a.engine, back, 'Ground').b).toBe(1)
  expect(shown(a.engine, '1:5', 'Ground').b).toBe(0)
  // Two undos, as the restoring and the repainting were separate commands. The screen must be red
  // again and still have a component to show.
  b.engine.undo()
  b.engine.undo()
  expect(shown(b.engine, screen, 'Ground').r).toBe(1)
})
