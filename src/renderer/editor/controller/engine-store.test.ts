/*
 * Replays deletions and undos from a second engine into the store's engine as peer changes,
 * checking after each that cached records match the engine and that both kinds of listener were
 * called.
 */
import { expect, test, vi } from 'vitest'
import { testEngine } from '../../../../engine/fixture.ts'
import { createDesignSystemDocument } from '../samples/design-system.ts'
import { createTestEditor } from './fixture.ts'

const [CARD, TITLE, BUTTON, ICON, ICON_IN_MAIN] = ['2:1', '2:2', '3:1', 'I3:1;8:2', '8:2']

test('a layer that another user deletes reads as null, and has its record again once it is restored', async () => {
  const { engine, store } = await createTestEditor(createDesignSystemDocument())
  const colleague = testEngine(createDesignSystemDocument(), 2)
  const does = (act: () => void) => {
    act()
    for (const event of colleague.events())
      if (event.type === 'DOCUMENT_CHANGED') engine.applyChangesKiwi(event.bytes, 'peer')
  }
  const remove = (ref: string) => () => {
    colleague.setSelection([ref])
    colleague.runCommand('DELETE')
  }
  // Every read passes this same array, so the store reuses its cached list, and a restored layer
  // has to refill the entry that was set to null.
  const refs = [TITLE, BUTTON, ICON]
  const exist = () => store.readNodes(refs).map((node) => node !== null)
  const heard = { one: vi.fn(), all: vi.fn() }
  for (const ref of refs) store.subscribeNode(ref, heard.one)
  store.subscribeNodes(refs, heard.all)
  expect(exist()).toEqual([true, true, true])

  // Deleting 3:1 also takes I3:1;8:2 with it, hence two false values, while deleting 8:2 loses
  // only I3:1;8:2.
  for (const [gone, left] of [
    [CARD, [false, true, true]],
    [ICON_IN_MAIN, [true, true, false]],
    [BUTTON, [true, false, false]],
  ] as const) {
    for (const [act, expected] of [
      [remove(gone), left],
      [() => colleague.undo(), [true, true, true]],
    ] as const) {
      // Without clearing, calls from the previous step would satisfy the checks below.
      heard.one.mockClear()
      heard.all.mockClear()
      does(act)
      expect(exist(), gone).toEqual(expected)
      expect(refs.map((ref) => engine.readNode(ref) !== null)).toEqual(expected)
      expect(heard.one, gone).toHaveBeenCalled()
      expect(heard.all, gone).toHaveBeenCalled()
    }
  }
  engine.destroy()
})
