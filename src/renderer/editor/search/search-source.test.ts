/*
 * Checks the search source against real editor engines that load small documents built in memory.
 * The first test lists targets, reads text, ancestors and hashes, edits layers through the engine
 * and finally destroys it. The other two cover a new file's thumbnail frame and hashes across a
 * save and reload. Within the first test the order of steps matters, because later expectations
 * build on earlier edits.
 */
import { expect, test } from 'vitest'
import { createTestCards } from '../../../../engine/components/fixture.ts'
import { newDocumentMessage } from '../../../shared/document/index.ts'
import { createTestEditor } from '../controller/fixture.ts'
import { EMPTY_DOCUMENT } from '../samples/empty.ts'
import {
  createDocumentMessage,
  createInternalPage,
  createNode,
  createPage,
  createRoot,
  sortKeyAt,
} from '../samples/node-builders.ts'
import { createEditorSearchSource } from './search-source.ts'

/**
 * The number after the colon in the guid also sets the sort position, so siblings are ordered by
 * id. `more` is spread last and can therefore override any default, such as the size.
 */
const layer = (guid: string, parent: string, type: string, name: string, more: object = {}) =>
  createNode({
    guid,
    type,
    name,
    parentIndex: { guid: parent, position: sortKeyAt(Number(guid.split(':')[1])) },
    size: { x: 100, y: 50 },
    ...more,
  } as Parameters<typeof createNode>[0])

/**
 * Login holds a component, 1:3, and an instance of it, 1:4. The hidden frame, the frame with
 * `resizeToFit`, the section itself and the rectangle are there to be left out of the list, while
 * Cart must be found through its section.
 */
const DOCUMENT = createDocumentMessage([
  createRoot(),
  createPage('0:1', 'Screens', 0),
  createPage('0:2', 'Parts', 1),
  createInternalPage(),
  layer('1:1', '0:1', 'FRAME', 'Login'),
  layer('1:2', '1:1', 'TEXT', 'Title', { textData: { characters: 'Welcome back' } }),
  layer('1:3', '1:1', 'SYMBOL', 'Button'),
  layer('1:4', '1:1', 'INSTANCE', 'A button', { symbolData: { symbolID: '1:3' } }),
  layer('1:5', '0:1', 'FRAME', 'Hidden', { visible: false }),
  layer('1:6', '0:1', 'FRAME', 'Group', { resizeToFit: true }),
  layer('1:7', '0:1', 'SECTION', 'Section'),
  layer('1:8', '1:7', 'FRAME', 'Cart'),
  layer('1:9', '0:2', 'RECTANGLE', 'Line'),
  layer('1:10', '1:3', 'TEXT', 'Label', { textData: { characters: 'Go' } }),
])

test('lists each design and component once, with a text and version that reflect its content', async () => {
  const ed = await createTestEditor(DOCUMENT)
  const source = createEditorSearchSource(ed, 'file')
  expect((await source.listTargets()).map(({ name, kind, pageName }) => [name, kind, pageName])).toEqual(
    expect.arrayContaining([
      ['Login', 'frame', 'Screens'],
      ['Cart', 'frame', 'Screens'],
      ['Button', 'component', 'Screens'],
    ]),
  )
  // `arrayContaining` tolerates extra entries, so the length is what proves that nothing else is
  // listed.
  expect(await source.listTargets()).toHaveLength(3)
  // rename the component before the list of all components was ever read
  ed.engine.setProps(['1:3'], { name: 'Key' })
  expect((await source.listTargets()).map(({ name }) => name).sort()).toEqual(['Cart', 'Key', 'Login'])
  // "Go" is expected twice: once from the label inside the component and once through the instance
  // that repeats it. Of the layer names only that of Login itself counts.
  expect((await source.text('1:1')).split('\n').sort()).toEqual(['Go', 'Go', 'Login', 'Welcome back'])
  expect(source.withAncestors(['1:2'])).toEqual(new Set(['1:2', '1:1', '0:1', '0:0']))

  // The method is passed to `map` unbound, which works because it reads its state from the closure
  // and not from `this`.
  const versions = () => Promise.all(['1:1', '1:8'].map(source.contentHash))
  const before = await versions()
  expect(await versions()).toEqual(before)
  // The label lies in the component inside Login, so Login's hash must change while Cart's stays
  // the same.
  ed.engine.setProps(['1:10'], { textData: { characters: 'Go on' } })
  const after = await versions()
  expect([after[0] === before[0], after[1] === before[1]]).toEqual([false, true])

  // A closed engine must give empty results instead of throwing.
  ed.engine.destroy()
  expect([
    await source.listTargets(),
    await source.contentHash('1:1'),
    await source.pixels('1:1', 10),
  ]).toEqual([[], '', null])
})

test('lists the cover of a new file only after something was drawn on it', async () => {
  const ed = await createTestEditor(newDocumentMessage({ thumbnail: 0 }) as never)
  const names = async () => (await createEditorSearchSource(ed, 'file').listTargets()).map(({ name }) => name)
  expect(await names()).toEqual([])
  // The text goes into 0:4, and only then does the frame named Thumbnail count as a target.
  const nodeChanges = [{ ...layer('1:1', '0:4', 'TEXT', 'Title'), phase: 'CREATED' }]
  expect(ed.engine.applyChanges({ nodeChanges } as never, 'remote')).toBe(0)
  expect(await names()).toEqual(['Thumbnail'])
})

test('a design has the same version after the file was reopened', async () => {
  const ed = await createTestEditor(EMPTY_DOCUMENT)
  const { card, cards, set } = createTestCards(ed.engine)
  const again = await createTestEditor(EMPTY_DOCUMENT)
  // The second engine gets its content only from the encoded bytes, so equal hashes show that
  // nothing tied to the first session enters them.
  again.engine.loadKiwi(ed.engine.encodeDocumentKiwi())
  for (const design of [card, cards[0]!, set]) {
    const [before, after] = [ed, again].map((each) =>
      createEditorSearchSource(each, 'file').contentHash(design),
    )
    expect(await after).toBe(await before)
  }
})
