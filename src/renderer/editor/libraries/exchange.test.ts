/*
 * Checks how library assets travel between files: a test publishes from one editor, inserts or
 * imports the assets in another, and then looks at what the receiving file shows. The files of a
 * test come from one factory and share its workspace, which is how a publication reaches the other
 * editor. The fixture delivers no change events, so a test that expects updates has to publish,
 * refresh the receiver's libraries, and only then read and apply the available updates. The test
 * of simultaneous publications works with a single file and a draft that has become stale.
 */
import { expect, test, vi } from 'vitest'
import { runCommandOrThrow } from '../../../../engine/components/fixture.ts'
import { chosenModes } from '../../../shared/variables/records.ts'
import { codeConnectTargetOf } from '../inspect/code-connect.ts'
import { newStepRunner } from '../social/post-data.ts'
import { addPostToPage } from '../social/posts.ts'
import { applyLibraryUpdates } from './apply-updates.ts'
import { setLibraryEnabled } from './enable-library.ts'
import { createTestFileFactory } from './fixture.ts'
import { importAsset, insertLibraryComponent } from './import-assets.ts'
import { librariesOf } from './library-index.ts'
import { createPublishDraft } from './publishing/publish-draft.ts'
import { publishLibrary } from './publishing/publish-library.ts'
import { restoreRemovedComponent } from './restore-component.ts'
import { planLibrarySwap, swapLibrary } from './swap-library.ts'

vi.stubGlobal('cancelAnimationFrame', clearTimeout)

test('moves assets to another library, swaps libraries, and restores a removed component', async () => {
  const open = await createTestFileFactory()
  const [kit, icons, screens] = [await open('Kit'), await open('Icons'), await open('Screens')]
  const dot = kit.component('Dot')
  const card = kit.component('Card')
  const old = kit.component('Old')
  const first = await kit.publish()
  expect(first).toMatchObject({ version: 1, recorded: true })

  const { ed, engine } = screens
  const libraries = librariesOf(ed)
  await setLibraryEnabled(ed, kit.fileKey, true)
  const used = new Map<string, string>()
  // Each asset is imported and placed once, so the map leads from a name such as Dot to the id of
  // an instance, not of a component.
  for (const asset of first.assets)
    used.set(asset.name, (await insertLibraryComponent(ed, kit.fileKey, asset))!)
  // Goes from the instance to its main component, because the library key is read from there. A
  // component that belongs to the file itself has none and gives undefined.
  const libraryOf = (name: string) =>
    engine.readNode(engine.componentInfo(used.get(name)!)!.main!.ref)!.sourceLibraryKey
  /** Returns where the links and code mappings of a component are stored. */
  const handedOffIn = (name: string) => {
    const id = used.get(name)!
    return codeConnectTargetOf(engine, id, engine.componentInfo(id), ed.source.fileKey ?? null)
  }
  // The node id is the one that the component has in Kit, not the id of its copy in Screens.
  expect(handedOffIn('Card')).toEqual({ fileKey: kit.fileKey, nodeIds: [card] })

  kit.engine.setSelection([dot])
  // Encoding with the cut option leaves Dot in Kit, so a separate command deletes it further down.
  // The pasted component still counts as the same asset, which is why Icons reports a move when it
  // publishes.
  const copy = kit.engine.encodeSelectionKiwi({ cut: true })!
  icons.engine.pasteKiwi(copy)
  const [pasted] = icons.ed.selection
  // This component is created from scratch and shares its name with Kit's Card. The library swap
  // at the end is expected to pick it as the replacement.
  const otherCard = icons.component('Card')
  expect((await icons.publish()).changes.moved).toHaveLength(1)
  // Icons has already published Dot by now, so Kit's next publication can say where it went. Old
  // has no new home and counts as plainly removed.
  runCommandOrThrow(kit.engine, 'DELETE', { refs: [dot, old] })
  expect((await kit.publish()).changes).toMatchObject({ moved: [{ toLibraryFileKey: icons.fileKey }] })

  await libraries.refresh()
  const updates = libraries.availableUpdates()
  expect(updates.map(({ copies, kind }) => `${copies[0]!.name} ${kind}`)).toEqual([
    'Dot moved',
    'Old removed',
  ])
  // Two updates go in but one is counted: Dot's copy now comes from Icons, while the removed Old
  // has nothing to be updated to and stays as it was.
  expect(await applyLibraryUpdates(ed, updates)).toBe(1)
  expect(['Dot', 'Card'].map(libraryOf)).toEqual([icons.fileKey, kit.fileKey])
  expect(handedOffIn('Dot')).toEqual({ fileKey: icons.fileKey, nodeIds: [pasted] })
  // The test added only Kit to the file. Applying the move has added Icons too.
  expect(libraries.get().enabled).toEqual([kit.fileKey, icons.fileKey])

  // The second update is the removal of Old. Restoring turns it into a component of the file's
  // own, so the instance gets a new main component without a library key.
  const restored = restoreRemovedComponent(ed, updates[1]!.copies[0]!.id)!
  expect(engine.componentInfo(used.get('Old')!)!.main!.ref).toBe(restored)
  expect(libraryOf('Old')).toBeUndefined()

  const plan = (await planLibrarySwap(ed, kit.fileKey, icons.fileKey))!
  const keys = new Set(plan.rows.map(({ copy }) => copy.key))
  // One asset is swapped because only Card still comes from Kit: Dot has moved to Icons and Old is
  // local. A single undo step must take the whole swap back.
  expect(await swapLibrary(ed, plan, { keys, swapDefaults: true })).toEqual({ assets: 1, variables: 0 })
  expect(handedOffIn('Card')).toEqual({ fileKey: icons.fileKey, nodeIds: [otherCard] })
  engine.undo()
  expect(libraryOf('Card')).toBe(kit.fileKey)
})

test('keeps instances and their overrides when their components are combined as variants', async () => {
  const open = await createTestFileFactory()
  const [kit, screens] = [await open('Kit'), await open('Screens')]
  const mains = [kit.component('Calm'), kit.component('Loud')]
  // Puts a rectangle into a component through raw node changes and returns its id, so that the
  // test can later change this layer in the library.
  const sign = (main: string) => {
    const guid = kit.engine.newGuid()
    const fields = { guid, phase: 'CREATED', type: 'ROUNDED_RECTANGLE', name: 'Sign', size: { x: 9, y: 9 } }
    kit.engine.applyChanges(
      { nodeChanges: [{ ...fields, parentIndex: { guid: main, position: '!' } }] } as never,
      'user',
    )
    return guid
  }
  const signs = mains.map(sign)
  const { assets } = await kit.publish()
  await setLibraryEnabled(screens.ed, kit.fileKey, true)
  const used: string[] = []
  for (const name of ['Calm', 'Loud'])
    used.push(
      (await insertLibraryComponent(screens.ed, kit.fileKey, assets.find((each) => each.name === name)!))!,
    )
  // The subtree starts with the instance itself, so the second node is the sign inside it.
  const signIn = (ref: string) => screens.engine.readNodes([ref], { subtree: true })[1]!
  // Only Loud's instance gets an override. The update must keep it there and must not carry it
  // over to Calm's.
  screens.engine.setProps([signIn(used[1]!).guid], { opacity: 0.5 })
  runCommandOrThrow(kit.engine, 'COMBINE_AS_VARIANTS', { refs: mains })
  // Both signs get the same new name but different widths. The width then shows which variant an
  // instance has ended up with.
  kit.engine.setProps([signs[0]!], { size: { x: 20, y: 9 }, name: 'Mark' })
  kit.engine.setProps([signs[1]!], { size: { x: 30, y: 9 }, name: 'Mark' })
  await kit.publish()
  const libraries = librariesOf(screens.ed)
  await libraries.refresh()
  expect(await applyLibraryUpdates(screens.ed, libraries.availableUpdates())).toBe(2)
  // Calm's instance shows width 20 and no override, Loud's shows width 30 and keeps its opacity of
  // 0.5. Swapped variants would give 30 and 20.
  expect(used.map((ref) => [signIn(ref).size!.x, signIn(ref).opacity ?? 1])).toEqual([
    [20, 1],
    [30, 0.5],
  ])
})

test('imports a component completely if a nested one got variants after it was published', async () => {
  const open = await createTestFileFactory()
  const [kit, screens] = [await open('Kit'), await open('Screens')]
  const [button, card] = [kit.component('Button'), kit.component('Card')]
  const [used] = runCommandOrThrow(kit.engine, 'INSERT_INSTANCE', { main: button, parent: card, x: 0, y: 0 })
  await kit.publish()
  // Card was published with a plain Button inside. The added variant changes what Button is in the
  // library, while Card itself isn't edited before the second publication.
  runCommandOrThrow(kit.engine, 'ADD_VARIANT', { refs: [button] })
  const { assets } = await kit.publish()
  await setLibraryEnabled(screens.ed, kit.fileKey, true)
  const asset = assets.find(({ name }) => name === 'Card')!
  const put = (await insertLibraryComponent(screens.ed, kit.fileKey, asset))!
  const [, inside] = screens.engine.readNodes([put], { subtree: true })
  expect(inside!.name).toBe(kit.engine.readNode(used!)!.name)
  // The nested instance must have a main component in the receiving file, under the name that
  // Button had before it got a variant.
  expect(screens.engine.componentInfo(inside!.guid)!.main!.name).toBe('Button')
})

test('links a component that was copied before it was published to the library', async () => {
  const open = await createTestFileFactory()
  const [kit, screens] = [await open('Kit'), await open('Screens')]
  const dot = kit.component('Dot')
  kit.engine.setSelection([runCommandOrThrow(kit.engine, 'INSERT_INSTANCE', { main: dot })[0]!])
  // The paste happens before Kit's first publication, so Screens gets the component without adding
  // any library.
  screens.engine.pasteKiwi(kit.engine.encodeSelectionKiwi()!)
  const [early] = screens.ed.selection
  // The change after copying makes the two states distinguishable: the pasted instance shows
  // opacity 1, the published component 0.5.
  kit.engine.setProps([dot], { opacity: 0.5 })
  const { assets } = await kit.publish()

  const { ed, engine } = screens
  const libraries = librariesOf(ed)
  const looks = (refs: (string | null | undefined)[]) =>
    refs.map((ref) => engine.readNode(ref!)!.opacity ?? 1)
  const put = () => insertLibraryComponent(ed, kit.fileKey, assets[0]!)
  // The second insertion finds the asset already imported by the first. It has to show the
  // published state as well, not the pasted one.
  const late = [await put(), await put()]
  expect(looks([early, ...late])).toEqual([1, 0.5, 0.5])
  await libraries.refresh()
  // One update is left, for the copy that was pasted early. After it, all three instances show
  // 0.5.
  expect(await applyLibraryUpdates(ed, libraries.availableUpdates())).toBe(1)
  expect(looks([early, ...late])).toEqual([0.5, 0.5, 0.5])
})

test('rejects the later of two simultaneous publications, so that nothing is lost', async () => {
  const kit = await (await createTestFileFactory())('Kit')
  kit.component('Dot')
  // This draft is made while Dot is the only component. By the time it's published, version 1 with
  // Dot and Card exists, so its starting point is out of date.
  const late = await createPublishDraft(kit.ed)
  kit.component('Card')
  await kit.publish()
  await expect(publishLibrary(kit.ed, late, { selected: new Set(), description: '' })).rejects.toMatchObject({
    code: 'conflict',
  })
  // The version is still 1, so the rejected attempt has stored nothing and Card is still listed.
  const { version, assets } = await kit.ed.source.libraries!.version(kit.fileKey)
  expect([version, assets.map(({ name }) => name)]).toEqual([1, ['Card', 'Dot']])
})

test('imports a collection in the organisation’s default mode on every page', async () => {
  const open = await createTestFileFactory()
  const [kit, screens] = [await open('Kit'), await open('Screens')]
  const collection = runCommandOrThrow(kit.engine, 'CREATE_VARIABLE_COLLECTION', { name: 'Theme' })[0]!
  const value = { r: 1, g: 0, b: 0, a: 1 }
  runCommandOrThrow(kit.engine, 'CREATE_VARIABLE', { collection, type: 'COLOR', name: 'accent', value })
  runCommandOrThrow(kit.engine, 'ADD_VARIABLE_MODE', { collection, name: 'Dark' })
  const version = await kit.publish()
  const { key } = version.assets.find(({ kind }) => kind === 'VARIABLE_COLLECTION')!
  // A new collection already has one mode, so the added Dark is the second.
  const dark = kit.ed.engine.variableCollections()[0]!.modes[1]!.modeId

  const access = screens.ed.source.libraries!
  // The original method is bound before it's replaced, because the replacement calls it and adds
  // the organisation's choice to each library. This has to happen before the library is added:
  // that ends with a refresh, and the import looks for default modes in the refreshed list.
  const available = access.available.bind(access)
  access.available = async () =>
    (await available()).map((library) => ({
      ...library,
      org: {
        name: 'Kit',
        scope: 'org',
        via: ['org'],
        defaultModes: [{ collectionKey: key, modeId: dark }],
      },
    }))
  await setLibraryEnabled(screens.ed, kit.fileKey, true)
  const copy = await importAsset(screens.ed, kit.fileKey, key)
  const pages = screens.ed.engine.readNodes(
    screens.ed.engine.pages().map(({ guid }) => guid),
    { fields: ['variableModeBySetMap'] },
  )
  // Every page has exactly one choice. It's stored under the id of the collection's copy in this
  // file, whereas the mode keeps the id that it has in Kit.
  expect(pages.map((page) => [...chosenModes(page)])).toEqual(pages.map(() => [[copy, dark]]))
})

test('fits a brand’s logo into finished posts after its shape has changed', async () => {
  const open = await createTestFileFactory()
  const [brands, board] = [await open('Brands'), await open('Posts')]
  const logos = [brands.component('Brand=Ada'), brands.component('Brand=Bora')]
  const [set] = runCommandOrThrow(brands.engine, 'COMBINE_AS_VARIANTS', { refs: logos })
  brands.engine.setProps([set!], { name: 'Logo' })
  // Changes the natural size of the first variant only, then publishes the set again.
  const reshape = (x: number, y: number) => {
    brands.engine.setProps([logos[0]!], { size: { x, y } })
    return brands.publish()
  }
  const { assets } = await reshape(400, 100)
  const { ed, engine } = board
  await setLibraryEnabled(ed, brands.fileKey, true)
  const post = addPostToPage(ed, newStepRunner(ed), { formatId: 'instagram.post' })
  const logo = (await insertLibraryComponent(ed, brands.fileKey, assets[0]!))!
  engine.moveNodes([logo], post, 0)
  // The placed logo is scaled to half its natural size of 400 by 100.
  engine.setProps([logo], { size: { x: 200, y: 50 } })
  const libraries = librariesOf(ed)
  // The expected heights fit a logo that keeps its area of 200 × 50 = 10000. When the natural
  // shape becomes a square of 400 by 400, that area gives 100 by 100. Back at 400 by 100, it gives
  // 200 by 50 again.
  for (const [natural, shown] of [
    [400, 100],
    [100, 50],
  ] as const) {
    await reshape(400, natural)
    await libraries.refresh()
    await applyLibraryUpdates(ed, libraries.availableUpdates())
    expect(engine.readNode(logo)!.size!.y).toBe(shown)
  }
})
