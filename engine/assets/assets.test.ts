import { expect, test } from 'vitest'
import { COMPONENTS_DOCUMENT } from '../../src/renderer/editor/samples/components.ts'
import { VARIABLES_DOCUMENT } from '../../src/renderer/editor/samples/variables.ts'
import { OK } from '../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'

const red = [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 }, opacity: 1, visible: true }]
const LIBRARY = 'library'

const keyOf = (engine: TestEngine, id: string) => engine.ensureAssetKeys([id])[0]!.key
const publish = (engine: TestEngine, ...keys: string[]) => engine.encodeAssetsKiwi(keys).assets
const copyOf = (engine: TestEngine, key: string) =>
  engine.libraryUsage().find((copy) => copy.key === key) as {
    id: string
    usageCount: number
    version: string
  }

test('a component set goes to another file, is updated there and keeps what was changed', () => {
  const library = testEngine(COMPONENTS_DOCUMENT)
  const key = keyOf(library, '2:10')
  library.ensureAssetKeys()
  const user = testEngine(documentOf(), 7)
  const imported = user.importAssets(publish(library, key), { libraryKey: LIBRARY })
  expect(imported).toMatchObject({ status: OK, assets: [{ key, kind: 'COMPONENT_SET', created: true }] })
  expect(user.undoState().canUndo).toBe(false)
  expect(user.importAssets(publish(library, key), { libraryKey: LIBRARY }).assets[0]).toMatchObject({
    created: false,
  })
  const set = copyOf(user, key).id
  expect(user.setProps([set], { name: 'Mine' })).not.toBe(OK)

  const [chip] = user.runCommand('INSERT_INSTANCE', { main: set, x: 0, y: 0 }).created
  const text = user.readNode(chip!, { childIds: true })!.childIds![0]!
  user.setProps([text], { fillPaints: red })
  expect(copyOf(user, key).usageCount).toBe(1)

  library.setProps(['2:111'], { fontSize: 30 })
  library.setProps(['2:11'], { fillPaints: [] })
  const update = publish(library, key)
  expect(update[0]!.versionHash).not.toBe(copyOf(user, key).version)
  expect(user.updateAssets(update, { libraryKey: LIBRARY, keys: [key] }).status).toBe(OK)
  expect(user.undoState().undoLabel).toBe('Update library assets')
  expect(user.readNode(text)).toMatchObject({ fontSize: 30, fillPaints: [{ color: { r: 1 } }] })
  expect(user.readNode(chip!)!.fillPaints ?? []).toEqual([])
  user.undo()
  expect(user.readNode(text)).toMatchObject({ fontSize: 14, fillPaints: [{ color: { r: 1 } }] })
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

test('an asset that takes another’s place keeps choices and changes', () => {
  const [first, second] = [testEngine(COMPONENTS_DOCUMENT), testEngine(COMPONENTS_DOCUMENT)]
  for (const engine of [first, second]) engine.ensureAssetKeys()
  const [from, to] = [keyOf(first, '2:1'), keyOf(second, '2:1')]
  second.setProps(['2:1'], { cornerRadius: 20 })
  const user = testEngine(documentOf(), 7)
  user.importAssets(publish(first, from), { libraryKey: LIBRARY })
  const [button] = user.runCommand('INSERT_INSTANCE', { main: copyOf(user, from).id }).created
  const label = user.readNode(button!, { childIds: true })!.childIds![1]!
  user.setProps([label], { textData: { characters: 'Mine' }, fontSize: 22 })
  user.applyLibraryUpdate(publish(second, to), {
    libraryKey: 'other',
    keys: [],
    redirects: [{ fromKey: from, toKey: to, fromLibraryKey: LIBRARY }],
  })
  expect(user.readNode(button!)!.cornerRadius).toBe(20)
  expect(user.readNode(label)).toMatchObject({ textData: { characters: 'Mine' }, fontSize: 22 })
  expect(user.libraryUsage()).toMatchObject([{ key: to, libraryKey: 'other' }])
})

test('a content hash names what an asset is, not where it lies or which ids it has', () => {
  const hashes = (engine: TestEngine) =>
    Object.fromEntries(engine.localAssets().map(({ id, versionHash }) => [id, versionHash]))
  const engine = testEngine(COMPONENTS_DOCUMENT)
  const before = hashes(engine)
  expect(hashes(testEngine(COMPONENTS_DOCUMENT, 9))).toEqual(before)
  engine.setProps(['2:1'], { transform: { m00: 1, m01: 0, m02: 50, m10: 0, m11: 1, m12: 70 } })
  engine.moveNodes(['2:2'], '2:1', 0)
  engine.ensureAssetKeys()
  expect(hashes(engine)).toEqual(before)
  engine.setProps(['2:2'], { opacity: 0.5 })
  const after = hashes(engine)
  expect(Object.keys(after).filter((id) => after[id] !== before[id])).toEqual(['2:1'])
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
  expect(mains.length).toBeLessThanOrEqual(2)
  // the same file needs nothing new
  const count = source.it.doc.size
  source.pasteKiwi(copy)
  expect(source.it.doc.size).toBe(count + 1)
})
