/*
 * Tests how undo and redo treat content that is still loading. Each test gets a fresh editor,
 * registers loading content through bringing, presses commands, and compares the names of the text
 * layers. The moment of arrival is under the test's control: the returned function lets the
 * content land, and whenAllSettled has to be awaited before the result of a waiting undo can be
 * checked.
 */
import { expect, test, vi } from 'vitest'
import { documentOf } from '../../../../../engine/fixture.ts'
import { textToLayerMessage } from '../../../../shared/clipboard/text-layer.ts'
import { pasteLayers } from '../../clipboard/paste.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { editCommands } from './edit-commands.ts'

/**
 * Calls run without asking enabled; an unknown id does nothing instead of failing.
 */
const press = (ed: Awaited<ReturnType<typeof createTestEditor>>, id: string) =>
  editCommands.find((command) => command.id === id)?.run(ed)

async function editor() {
  const ed = await createTestEditor(documentOf() as never)
  const add = (text: string) => pasteLayers(ed, textToLayerMessage(text), null)
  // Sorted, so the expected lists are alphabetical and say nothing about the order of insertion.
  const names = () =>
    ed.engine
      .layerTree()
      .filter(({ type }) => type === 'TEXT')
      .map(({ name }) => name)
      .sort()
  return { ed, add, names }
}

/** Simulates content that is still loading. Returns a function that finishes the loading. */
function bringing(ed: Awaited<ReturnType<typeof createTestEditor>>) {
  return (land: () => void, how?: { byHand: boolean }) => {
    let arrive = () => {}
    // The call of land is part of the tracked promise, so loading ends only after the content has
    // been inserted.
    const work = new Promise<void>((done) => {
      arrive = done
    }).then(land)
    void ed.trackLoading(work, how)
    return async () => {
      // the end of loading and the user's input are always handled in different tasks of the event loop
      await new Promise((later) => setTimeout(later))
      arrive()
      await work
    }
  }
}

test('undo takes back the photo that was added last, even while it is loading', async () => {
  const { ed, add, names } = await editor()
  const bring = bringing(ed)
  add('price')
  const arrive = bring(() => add('photo'))
  // Undo, redo and undo again amount to one undo, meant for the photo; the older step, price, has
  // to stay.
  press(ed, 'edit.undo')
  press(ed, 'edit.redo')
  press(ed, 'edit.undo')
  expect(names()).toEqual(['price'])
  void arrive()
  await ed.pendingContent.whenAllSettled()
  expect(names()).toEqual(['price'])
  press(ed, 'edit.redo')
  expect(names()).toEqual(['photo', 'price'])

  // if a file can't be read, there is nothing to undo
  const fail = bring(() => {})
  // Meant for the file that is about to fail, so it must not remove the photo instead.
  press(ed, 'edit.undo')
  void fail()
  await ed.pendingContent.whenAllSettled()
  expect(names()).toEqual(['photo', 'price'])

  // a newer step is undone first
  const late = bring(() => add('late'))
  add('since')
  press(ed, 'edit.undo')
  expect(names()).toEqual(['photo', 'price'])
  press(ed, 'edit.undo')
  void late()
  await ed.pendingContent.whenAllSettled()
  expect(names()).toEqual(['photo', 'price'])
  ed.dispose()
})

test('an undo that has waited for files doesn’t take back later steps', async () => {
  // With one and null, the first undo is used up by the second file, which adds nothing, and only
  // another undo removes one. The steps before and since stay in every row.
  for (const { came, presses, left } of [
    // the second file was added last, so it is undone first
    { came: ['one', 'two'], presses: 1, left: ['before', 'one', 'since'] },
    { came: ['one', 'two'], presses: 2, left: ['before', 'since'] },
    { came: ['one', null], presses: 1, left: ['before', 'one', 'since'] },
    { came: ['one', null], presses: 2, left: ['before', 'since'] },
    { came: [null, null], presses: 2, left: ['before', 'since'] },
  ]) {
    const { ed, add, names } = await editor()
    add('before')
    const arrivals = came.map((name) => bringing(ed)(() => void (name && add(name))))
    for (let i = 0; i < presses; i++) press(ed, 'edit.undo')
    add('since')
    for (const arrive of arrivals) await arrive()
    await ed.pendingContent.whenAllSettled()
    expect(names(), JSON.stringify({ came, presses })).toEqual(left)
    ed.dispose()
  }
})

test('undo doesn’t wait for photos that the user will place by hand', async () => {
  const { ed, add, names } = await editor()
  add('before')
  const arrive = bringing(ed)(() => {}, { byHand: true })
  // Takes effect at once: the next check finds the older step gone although the loading hasn't
  // ended.
  press(ed, 'edit.undo')
  expect(names()).toEqual([])
  press(ed, 'edit.redo')
  add('since')
  await arrive()
  expect(names()).toEqual(['before', 'since'])
  ed.dispose()
})

test('undo and redo work while a file takes long to load', async () => {
  const { ed, add, names } = await editor()
  add('before')
  void ed.trackLoading(new Promise(() => {}))
  add('one')
  add('two')
  press(ed, 'edit.undo')
  press(ed, 'edit.undo')
  expect(names()).toEqual(['before'])
  press(ed, 'edit.redo')
  press(ed, 'edit.redo')
  expect(names()).toEqual(['before', 'one', 'two'])

  const now = performance.now()
  // A minute later, the third undo no longer waits for the promise that never settles, and removes
  // before, the step older than it.
  vi.spyOn(performance, 'now').mockReturnValue(now + 60_000)
  for (let i = 0; i < 3; i++) press(ed, 'edit.undo')
  expect(names()).toEqual([])
  vi.restoreAllMocks()
  ed.dispose()
})
