/*
 * Checks that a library component ends up in a shared document once when two simulated people
 * bring it in at the same moment, by updating, inserting or pasting. Each test encodes a component
 * from a library engine and starts both people from the same encoded document, so their copies
 * differ only by what they do themselves. Changes are saved per person before the room passes them
 * on, so the order of saving, sending and syncing decides who knows what. The assertions then look
 * at both engines, also after one person's undo.
 */
import { expect, test } from 'vitest'
import { requireLayerByName, runCommandOrThrow } from '../../../engine/components/fixture.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../../../engine/fixture.ts'
import { SimulatedRoom, SimulatedUser } from './people/fixture.ts'

const LIBRARY = { libraryKey: 'library' }

/**
 * Creates a library whose button has got new layers and a variant, and a file with an instance of the button that lacks
 * them.
 */
function buttons() {
  const library = testEngine(
    documentOf(layer('1:1', '0:1', '!', { type: 'SYMBOL' }), layer('1:2', '1:1', '!', { name: 'Dot' })),
  )
  runCommandOrThrow(library, 'ADD_VARIANT', { ref: '1:1' })
  // Adding a variant has put the component into a set, so the parent of 1:1 is now that set. Its
  // key is the one to publish.
  const set = String(library.readNode('1:1')!.parentIndex!.guid)
  const { key } = library.ensureAssetKeys([set])[0]!
  // A function, because it runs twice: here for the first version, and in the return statement
  // once the new layers exist.
  const publish = () => library.encodeAssetsKiwi([key]).assets
  const file = testEngine(undefined, 5)
  const copy = file.importAssets(publish(), LIBRARY).assets[0]!.id
  const [instance] = runCommandOrThrow(file, 'INSERT_INSTANCE', { main: copy, x: 0, y: 0 })

  // Star lies inside Box, so the update has to bring a nested layer too, not just a direct child
  // of the component.
  const nodeChanges = [
    layer('1:50', '1:1', '"', { name: 'Box', type: 'FRAME' }),
    layer('1:51', '1:50', '!', { name: 'Star' }),
  ].map((each) => ({ ...each, phase: 'CREATED' as const }))
  library.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges }, 'user')
  // This variant is made from 1:1 after Box and Star went in, so it has them as well; the variant
  // added earlier doesn't.
  runCommandOrThrow(library, 'ADD_VARIANT', { ref: '1:1' })
  return { start: file.encodeDocumentKiwi(), copy, instance: instance!, update: publish() }
}

test("if two people apply a library's update at the same moment, its new layers are added once", async () => {
  const { start, copy, instance, update } = buttons()
  const people = [new SimulatedUser(11, start), new SimulatedUser(12, start)] as const
  const meeting = new SimulatedRoom(people)
  const [ann, ben] = people.map(({ engine }) => engine) as [TestEngine, TestEngine]
  const meet = async () => {
    for (const each of people) await each.saveEngineChanges()
    await meeting.syncAllPages()
  }
  // Lists names over the whole subtree, so a layer that was added twice makes the comparison fail.
  const layers = (engine: TestEngine) => engine.readNodes([copy], { subtree: true }).map(({ name }) => name)
  const before = layers(ann)
  for (const engine of [ann, ben]) engine.updateAssets(update, LIBRARY)
  const after = layers(ann)
  // One Star is in 1:1 and one in the variant made from it.
  expect(after.filter((name) => name === 'Star')).toHaveLength(2)
  // Each person sets another field before they sync. Both values can meet on one Star only if the
  // two updates lead to the same layer.
  ann.setProps([requireLayerByName(ann, instance, 'Star').guid], { opacity: 0.5 })
  ben.setProps([requireLayerByName(ben, instance, 'Star').guid], { cornerRadius: 3 })
  await meet()
  const isWhole = () => {
    for (const engine of [ann, ben]) {
      expect(layers(engine)).toEqual(after)
      expect(requireLayerByName(engine, instance, 'Star')).toMatchObject({ opacity: 0.5, cornerRadius: 3 })
    }
  }
  isWhole()

  // one person undoes the update for both and then redoes it
  for (const _ of [1, 2]) ann.undo()
  await meet()
  // Ann took two steps, the update and the opacity, so two undos lead back to `before`. Ben's
  // engine must lose the layers too, although he applied the update himself.
  expect([ann, ben].map(layers)).toEqual([before, before])
  for (const _ of [1, 2]) ann.redo()
  await meet()
  isWhole()
})

test('a library component that two people insert at the same moment is added once, in its latest version', async () => {
  const library = testEngine(
    documentOf(layer('1:1', '0:1', '!', { type: 'SYMBOL' }), layer('1:2', '1:1', '!', { name: 'Dot' })),
  )
  const { key } = library.ensureAssetKeys(['1:1'])[0]!
  const publish = () => library.encodeAssetsKiwi([key]).assets
  // Has to be encoded before the change below, since both people insert this older version.
  const old = publish()
  const star = { ...layer('1:3', '1:1', '"', { name: 'Star' }), phase: 'CREATED' as const }
  // Dot goes and Star comes, so the one name inside an instance tells which version it shows.
  const nodeChanges = [{ guid: '1:2', phase: 'REMOVED' as const }, star]
  library.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges }, 'user')
  const update = publish()

  const start = testEngine(undefined, 5).encodeDocumentKiwi()
  const people = [new SimulatedUser(11, start), new SimulatedUser(12, start)] as const
  const meeting = new SimulatedRoom(people)
  const [ann, ben] = people
  const place = ({ engine }: SimulatedUser) => {
    const main = engine.importAssets(old, LIBRARY).assets[0]!.id
    return runCommandOrThrow(engine, 'INSERT_INSTANCE', { main, x: 0, y: 0 })[0]!
  }
  const instances = [place(ann), place(ben)]
  await ann.saveEngineChanges()
  await ben.saveEngineChanges()
  // Ann receives nothing until Ben has applied an update of the library
  meeting.sendChangesOf(ben)
  // Ben moves on to the new version while Ann's insertion of the old one is still unsent. When
  // hers arrives, it must not bring Dot back.
  ben.engine.updateAssets(update, LIBRARY)
  await ben.saveEngineChanges()
  meeting.sendChangesOf(ben)
  await meeting.syncAllPages()
  for (const { engine } of people) {
    // The single entry stands for one shared component, and the count of 2 for the instances of
    // both people.
    expect(engine.libraryUsage()).toMatchObject([{ key, usageCount: 2 }])
    for (const instance of instances) {
      // The first node of the subtree is the instance itself.
      const inside = engine.readNodes([instance], { subtree: true }).slice(1)
      expect(inside.map(({ name }) => name)).toEqual(['Star'])
    }
  }

  ann.engine.undo()
  await ann.saveEngineChanges()
  await meeting.syncAllPages()
  // Ann's undo may take back only what she inserted: Ben's instance still needs the component.
  expect(requireLayerByName(ben.engine, instances[1]!, 'Star')).toBeTruthy()
})

test('a library component that two people paste at the same moment is added once, even if one undoes it', async () => {
  const library = testEngine(
    documentOf(layer('1:1', '0:1', '!', { type: 'SYMBOL' }), layer('1:2', '1:1', '!', { name: 'Dot' })),
  )
  const { key } = library.ensureAssetKeys(['1:1'])[0]!
  const other = testEngine(undefined, 7)
  const main = other.importAssets(library.encodeAssetsKiwi([key]).assets, LIBRARY).assets[0]!.id
  runCommandOrThrow(other, 'INSERT_INSTANCE', { main, x: 0, y: 0 })
  const copied = other.encodeSelectionKiwi()!
  const start = testEngine(undefined, 5).encodeDocumentKiwi()
  // Ann undoes her own paste before she has received Ben's, after that, or never
  for (const undoneAt of [0, 1, 2]) {
    const people = [new SimulatedUser(11, start), new SimulatedUser(12, start)] as const
    const meeting = new SimulatedRoom(people)
    const [ann, ben] = people
    const undo = async (at: number) => {
      // Calls are made for 0 and 1 only, so the round with 2 runs without an undo.
      if (at !== undoneAt) return
      ann.engine.undo()
      await ann.saveEngineChanges()
    }
    for (const each of people) {
      each.engine.pasteKiwi(copied)
      await each.saveEngineChanges()
    }
    await undo(0)
    await meeting.syncAllPages()
    await undo(1)
    await meeting.syncAllPages()
    // Without an undo both pasted instances remain; otherwise just Ben's does.
    const usageCount = undoneAt === 2 ? 2 : 1
    for (const { engine } of people) {
      expect(engine.libraryUsage()).toMatchObject([{ key, usageCount }])
      expect(engine.libraryUsage()).toHaveLength(1)
      // Ben's instance is the one to look for in both engines, because Ann's may be undone.
      const [instance] = ben.engine.getSelection().refs
      expect(requireLayerByName(engine, instance!, 'Dot')).toBeTruthy()
    }
  }
})
