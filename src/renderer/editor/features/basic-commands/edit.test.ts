/*
 * Checks which step undo and redo act on while files are still being read. The helper bringing
 * registers a promise with the editor and returns a function that completes it, so a test can
 * place key presses and new layers before or after the arrival. Results that depend on a waiting
 * undo are compared only after arrivals.settled, while those of immediate steps are compared
 * directly.
 */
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
  // Synchronous for the tests: a layer added here is already a step that the next press can undo.
  const add = (text: string) => pasteInto(ed, textToMessage(text), null)
  const names = () =>
    ed.engine
      .layerTree()
      .filter(({ type }) => type === 'TEXT')
      .map(({ name }) => name)
      .sort()
  return { ed, add, names }
}

/** Begins to read a file; answers what ends that. */
function bringing(ed: Awaited<ReturnType<typeof testEditor>>) {
  return (land: () => void, how?: { byHand: boolean }) => {
    let arrive = () => {}
    // Chaining land makes the editor wait for the insertion too, not just for the end of reading.
    const work = new Promise<void>((done) => {
      arrive = done
    }).then(land)
    void ed.arriving(work, how)
    return async () => {
      // hands do nothing in the task in which a file comes
      await new Promise((later) => setTimeout(later))
      arrive()
      await work
    }
  }
}

test('undo means the photo that was brought last, also while it is still being read', async () => {
  const { ed, add, names } = await editor()
  const bring = bringing(ed)
  add('price')
  // Nothing is inserted until arrive is called, so the three presses below meet a photo that is
  // still being read.
  const arrive = bring(() => add('photo'))
  press(ed, 'edit.undo')
  press(ed, 'edit.redo')
  press(ed, 'edit.undo')
  expect(names()).toEqual(['price'])
  void arrive()
  await ed.arrivals.settled()
  expect(names()).toEqual(['price'])
  // The photo can come back because the waiting undo took it back as a step of its own.
  press(ed, 'edit.redo')
  expect(names()).toEqual(['photo', 'price'])

  // a file that can't be read leaves nothing to take back
  const fail = bring(() => {})
  press(ed, 'edit.undo')
  void fail()
  await ed.arrivals.settled()
  expect(names()).toEqual(['photo', 'price'])

  // what was done since is meant first
  const late = bring(() => add('late'))
  add('since')
  press(ed, 'edit.undo')
  expect(names()).toEqual(['photo', 'price'])
  // With since gone, the unfinished file is the latest thing brought, so this press applies to
  // late and leaves the photo alone.
  press(ed, 'edit.undo')
  void late()
  await ed.arrivals.settled()
  expect(names()).toEqual(['photo', 'price'])
  ed.dispose()
})

test('an undo that waited for files takes back nothing that was drawn since', async () => {
  for (const { came, presses, left } of [
    // of two files the second was brought last
    { came: ['one', 'two'], presses: 1, left: ['before', 'one', 'since'] },
    { came: ['one', 'two'], presses: 2, left: ['before', 'since'] },
    { came: ['one', null], presses: 1, left: ['before', 'one', 'since'] },
    { came: ['one', null], presses: 2, left: ['before', 'since'] },
    { came: [null, null], presses: 2, left: ['before', 'since'] },
  ]) {
    const { ed, add, names } = await editor()
    add('before')
    // A null name inserts nothing, like a file that can't be read. Both files are registered
    // before the first press.
    const arrivals = came.map((name) => bringing(ed)(() => void (name && add(name))))
    for (let i = 0; i < presses; i++) press(ed, 'edit.undo')
    // Added while the undos wait, so an undo that simply took the newest step on arrival would
    // wrongly remove this one.
    add('since')
    for (const arrive of arrivals) await arrive()
    await ed.arrivals.settled()
    expect(names(), JSON.stringify({ came, presses })).toEqual(left)
    ed.dispose()
  }
})

test('photos that somebody will put down by hand keep undo from nothing', async () => {
  const { ed, add, names } = await editor()
  add('before')
  // Marked as placed by hand, so the undo below removes before immediately instead of being kept
  // for the photos.
  const arrive = bringing(ed)(() => {}, { byHand: true })
  press(ed, 'edit.undo')
  expect(names()).toEqual([])
  press(ed, 'edit.redo')
  add('since')
  await arrive()
  expect(names()).toEqual(['before', 'since'])
  ed.dispose()
})

test('what is long on its way keeps nobody from undo and redo', async () => {
  const { ed, add, names } = await editor()
  add('before')
  // Never settles, so any undo that waited for its end would never run.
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
  // Moves the clock on by 60 seconds. Two presses remove two and one; the third reaches before,
  // which is older than the unfinished arrival.
  vi.spyOn(performance, 'now').mockReturnValue(now + 60_000)
  for (let i = 0; i < 3; i++) press(ed, 'edit.undo')
  expect(names()).toEqual([])
  // Gives performance.now back its real clock, which would otherwise stand still for later code.
  vi.restoreAllMocks()
  ed.dispose()
})
