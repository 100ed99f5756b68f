/*
 * Checks what a file knows about a library that it hasn't fully copied: the offered variables and
 * styles, the cached previews, and the notice about updates. A real engine produces the library's
 * assets, and a second engine plays the file that uses them. Between the two stands a hand-written
 * library access, whose shared control object lets a test make requests fail, count them, send
 * events and decide when the file is up to date.
 */
import { expect, test, vi } from 'vitest'
import { runCommandOrThrow } from '../../../../engine/components/fixture.ts'
import { type TestEngine, testEngine } from '../../../../engine/fixture.ts'
import type { LibraryAsset, LibraryVersion } from '../../../shared/store/index.ts'
import { currentToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import type { LibraryAccess, LibraryChange } from '../source/document-source.ts'
import { variableIndexOf } from '../variables/variable-index.ts'
import { importAsset } from './import-assets.ts'
import { librariesOf } from './library-index.ts'
import { listRemoteAssets, remoteVariableValue } from './remote-assets.ts'

// Frames run as timers, so a short wait is enough for work that was put off until the next frame.
vi.stubGlobal('requestAnimationFrame', (run: () => void) => setTimeout(run))
vi.stubGlobal('cancelAnimationFrame', clearTimeout)

const blue = { r: 0, g: 0, b: 1, a: 1 }

/**
 * Creates a library with a hidden colour variable, a variable "accent" that refers to it, and a style that uses
 * "accent".
 */
function published() {
  const engine = testEngine()
  const create = (name: 'CREATE_VARIABLE_COLLECTION' | 'CREATE_VARIABLE' | 'CREATE_STYLE', args: object) =>
    runCommandOrThrow(engine, name, args as never)[0]!
  const collection = create('CREATE_VARIABLE_COLLECTION', { name: 'Theme' })
  const base = create('CREATE_VARIABLE', { collection, type: 'COLOR', name: 'base', value: blue })
  const accent = create('CREATE_VARIABLE', {
    collection,
    type: 'COLOR',
    name: 'accent',
    value: { alias: base },
  })
  const style = create('CREATE_STYLE', { type: 'FILL', name: 'Brand' })
  runCommandOrThrow(engine, 'BIND_VARIABLE', {
    refs: [style],
    target: 'fillPaints[0].color',
    variable: accent,
  })
  // Assets need keys before they can be encoded. The map leads from node ids to keys, so tests can
  // ask for an asset by the node they know.
  const keys = new Map(engine.ensureAssetKeys().map(({ id, key }) => [id, key]))
  const all = engine.encodeAssetsKiwi([...keys.values()]).assets as unknown as (LibraryAsset & {
    id: string
    bytes: Uint8Array
  })[]
  // Only the base variable is marked as a mere dependency. It's delivered with the assets that
  // need it but must not be offered by itself.
  const assets = all.map((asset) => ({ ...asset, guid: asset.id, dependencyOnly: asset.id === base }))
  return { assets, key: (id: string) => keys.get(id)!, collection, base, accent, style }
}

/**
 * Sets up a file with the library "kit" already added. The editor is reduced to an engine, a
 * library access and a document that can always be changed.
 */
function fileWith(library: ReturnType<typeof published>) {
  // Engine events are never delivered here, so a test has to invalidate the variable index itself
  // after a change.
  const engine: TestEngine = Object.assign(testEngine(), { on: () => () => {} })
  const asked = {
    payloads: 0,
    fail: false,
    // This and the catch-up function do nothing until the code under test subscribes or waits;
    // then they're replaced by the real listener and the promise's resolver.
    tell: (_news: LibraryChange) => {},
    updated: [] as LibraryAsset[],
    catchUp: () => {},
  }
  const access = {
    libraryKey: 'file',
    inDrafts: () => false,
    available: async () => [],
    record: async () => null,
    diff: async () => ({ latestVersion: 1, updated: asked.updated, removed: [], moved: [] }),
    // The promise stays pending until a test calls the catch-up function, which stands for the
    // file having received its colleagues' changes.
    inStep: () =>
      new Promise((done) => {
        asked.catchUp = done
      }),
    enabled: () => ['kit'],
    fileName: async () => 'Kit',
    version: async () => ({ version: 1, assets: library.assets }) as unknown as LibraryVersion,
    async payloads(_library, wants) {
      // Counted before the failure check, so failed requests count too. Tests compare the number
      // before and after a call to see whether it was answered from the cache.
      asked.payloads++
      if (asked.fail) throw new Error('offline')
      const keys = new Set(wants.map(({ key }) => key))
      // A response also contains what the requested assets need.
      const wanted = library.assets.filter(({ key }) => keys.has(key))
      const needed = new Set([...keys, ...wanted.flatMap(({ dependencies }) => dependencies)])
      return library.assets
        .filter(({ key }) => needed.has(key))
        .map(({ bytes, ...each }) => ({ ...each, message: bytes }))
    },
    org: async () => null,
    blobUrl: (sha1) => `/_blob/${sha1}`,
    onChange: (listener) => {
      asked.tell = listener
      return () => {}
    },
  } satisfies Partial<LibraryAccess>
  const ed = {
    engine,
    source: { libraries: access },
    whenFree: async () => true,
  } as unknown as EditorController
  const [libraries, variables] = [librariesOf(ed), variableIndexOf(ed)]
  const offer = async () => {
    const payloads = await libraries.loadPreviewNodes('kit')
    // Without this, the list would still be built from the variables that the file had before an
    // import.
    variables.invalidate()
    return listRemoteAssets(libraries.get(), variables.get(), new Map([['kit', payloads]]))[0]!
  }
  return { ed, engine, libraries, asked, offer }
}

test('lists a library’s variables and styles with their values, or the file’s copies if there are any', async () => {
  const library = published()
  const { ed, engine, libraries, offer } = fileWith(library)
  await libraries.refresh()
  const before = await offer()
  // The base variable is missing from the list, although its value is needed below.
  expect(before.variables.map(({ name }) => name)).toEqual(['accent'])
  const [accent] = before.variables
  expect(accent).toMatchObject({
    id: `kit/${library.key(library.accent)}`,
    remote: { libraryName: 'Kit', imported: false },
  })
  expect(accent!.collection).toBe(before.collections[0]!.id)
  // The value is found by following the alias from accent to base, while neither is in the file
  // yet.
  expect(remoteVariableValue(accent!.id, before)).toEqual(blue)
  expect(before.styles[0]!.node.fillPaints![0]!.color).toEqual(blue)

  const copy = await importAsset(ed, 'kit', library.key(library.accent))
  // A second import finds the copy and returns the same id instead of adding another one.
  expect(await importAsset(ed, 'kit', library.key(library.accent))).toBe(copy)
  expect(engine.undoState().canUndo).toBe(false)
  const after = await offer()
  expect(after.variables).toMatchObject([{ id: copy, remote: { imported: true } }])
  // Only accent was requested. Its collection came along as a dependency, while the style, which
  // nothing imported needs, is still only offered.
  expect(after.collections).toMatchObject([
    { id: after.variables[0]!.collection, remote: { imported: true } },
  ])
  expect(after.styles).toMatchObject([{ remote: { imported: false } }])
  expect(remoteVariableValue(copy!, after)).toEqual(blue)
})

test('reads a library again after an error, a publication or missed events, and copies no deleted asset', async () => {
  const library = published()
  const { ed, libraries, asked } = fileWith(library)
  asked.fail = true
  // A failed preview gives an empty map, whereas a failed import throws, because the user is
  // waiting for its result.
  expect((await libraries.loadPreviewNodes('kit')).size).toBe(0)
  await expect(importAsset(ed, 'kit', library.key(library.style))).rejects.toThrow('offline')
  asked.fail = false
  // The empty result wasn't cached. The four nodes are the collection, both variables and the
  // style, so previews include the hidden one.
  expect((await libraries.loadPreviewNodes('kit')).size).toBe(4)
  const { payloads } = asked
  await libraries.loadPreviewNodes('kit')
  expect(asked.payloads).toBe(payloads)
  asked.tell({ type: 'published', libraryFileKey: 'kit' })
  await libraries.loadPreviewNodes('kit')
  expect(asked.payloads).toBe(payloads + 1)
  // After missed events, a publication may have gone unnoticed, so the cached previews are dropped
  // as well.
  asked.tell({ type: 'missed' })
  await libraries.loadPreviewNodes('kit')
  expect(asked.payloads).toBe(payloads + 2)
  // The library's list of assets has no such key, so the result is null and not an error.
  expect(await importAsset(ed, 'kit', 'gone')).toBeNull()
})

test('announces updates only when the file is up to date, because colleagues may have applied them', async () => {
  const library = published()
  const { ed, libraries, asked } = fileWith(library)
  // The file needs a copy of its own first, as updates concern copies that it holds.
  await importAsset(ed, 'kit', library.key(library.style))
  const frames = () => new Promise((done) => setTimeout(done, 20))
  const newer = library.assets.map((asset) => ({ ...asset, versionHash: 'f'.repeat(40) }))
  asked.updated = newer
  await libraries.refresh()
  await frames()
  expect(currentToast()).toBeNull()

  // The file catches up and nothing is left to update, as if a colleague had applied it all. The
  // earlier finding must not be announced now.
  asked.updated = []
  asked.catchUp()
  await frames()
  expect(currentToast()).toBeNull()
  // With the file up to date, a newly found update is announced.
  asked.updated = newer
  await libraries.refresh()
  await frames()
  expect(currentToast()?.message).toContain('available')
})
