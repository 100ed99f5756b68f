import { expect, test, vi } from 'vitest'
import { documentOf } from '../../../../../engine/fixture.ts'
import { textToMessage } from '../../../../shared/clipboard/text-layer.ts'
import { pasteInto } from '../../clipboard/land.ts'
import { testEditor } from '../../controller/fixture.ts'
import { editCommands } from './edit.ts'

const press = (ed: Awaited<ReturnType<typeof testEditor>>, id: string) =>
  editCommands.find((command) => command.id === id)?.run(ed)

async function editor() {
  const ed = await testEditor(documentOf() as never)
  const add = (text: string) => pasteInto(ed, textToMessage(text), null)
  const names = () =>
    ed.engine
      .layerTree()
      .filter(({ type }) => type === 'TEXT')
      .map(({ name }) => name)
      .sort()
  return { ed, add, names }
}

test('undo means the photo that was brought last, also while it is still being read', async () => {
  const { ed, add, names } = await editor()
  const bring = (land: () => void) => {
    let arrive = () => {}
    const work = new Promise<void>((done) => {
      arrive = done
    }).then(land)
    void ed.arriving(work)
    return arrive
  }
  add('price')
  const arrive = bring(() => add('photo'))
  press(ed, 'edit.undo')
  press(ed, 'edit.redo')
  press(ed, 'edit.undo')
  expect(names()).toEqual(['price'])
  arrive()
  await ed.arrivals.settled()
  expect(names()).toEqual(['price'])
  press(ed, 'edit.redo')
  expect(names()).toEqual(['photo', 'price'])

  // a file that can't be read leaves nothing to take back
  const fail = bring(() => {})
  press(ed, 'edit.undo')
  fail()
  await ed.arrivals.settled()
  expect(names()).toEqual(['photo', 'price'])

  // what was done since is meant first
  const late = bring(() => add('late'))
  add('since')
  press(ed, 'edit.undo')
  expect(names()).toEqual(['photo', 'price'])
  press(ed, 'edit.undo')
  late()
  await ed.arrivals.settled()
  expect(names()).toEqual(['photo', 'price'])
  ed.dispose()
})

test('what is long on its way keeps nobody from undo and redo', async () => {
  const { ed, add, names } = await editor()
  add('before')
  void ed.arriving(new Promise(() => {}))
  add('one')
  add('two')
  press(ed, 'edit.undo')
  press(ed, 'edit.undo')
  expect(names()).toEqual(['before'])
  press(ed, 'edit.redo')
  press(ed, 'edit.redo')
  expect(names()).toEqual(['before', 'one', 'two'])

  const now = performance.now()
  vi.spyOn(performance, 'now').mockReturnValue(now + 60_000)
  for (let i = 0; i < 3; i++) press(ed, 'edit.undo')
  expect(names()).toEqual([])
  vi.restoreAllMocks()
  ed.dispose()
})
