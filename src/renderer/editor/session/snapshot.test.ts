/*
 * Runs `autosaveSnapshots` against small stubs of the engine and the source, so each test decides
 * when a snapshot counts as sent and which save state is reported. The listeners that it registers
 * are captured in local variables, and calling those plays the part of a document change or a new
 * save state.
 */
import { expect, test, vi } from 'vitest'
import type { EditorController } from '../controller/controller.ts'
import type { SaveState } from '../source/document-source.ts'
import { autosaveSnapshots } from './snapshot.ts'

const engine = {
  stats: () => ({ nodes: 1, outlinedTexts: 0 }),
  idle: () => true,
  encodeDocumentKiwi: () => new Uint8Array(1),
}

test('closing waits until the snapshot was sent, not until the store has processed it', async () => {
  let change = () => {}
  let give = () => {}
  const given = new Promise<void>((resolve) => (give = resolve))
  const source = {
    async saveSnapshot(_: Uint8Array, { onSent }: { onSent(): void }) {
      await given
      onSent()
      // Never settles, so a flush that waited for the store's answer would hang here until the
      // test times out.
      return new Promise(() => {})
    },
  }
  const beforeFlush = new Set<() => Promise<unknown>>()
  const on = (_: string, listener: () => void) => {
    change = listener
    return () => {}
  }
  const end = autosaveSnapshots({
    engine: { ...engine, on },
    source,
    beforeFlush,
  } as unknown as EditorController)
  change()
  const flushed = vi.fn()
  const flushing = [...beforeFlush][0]!().then(flushed)
  // A timer runs after all pending microtasks, so a flush that didn't wait for `onSent` would have
  // finished by now.
  await new Promise((done) => setTimeout(done))
  expect(flushed).not.toHaveBeenCalled()
  give()
  await flushing
  end()
})

test('sends a snapshot for a refused change only when the store accepts changes again', async () => {
  vi.useFakeTimers()
  const state: SaveState = { pendingSince: 1, lastSavedAt: 0, failed: new Error('Too large'), held: null }
  let tell = () => {}
  const saveSnapshot = vi.fn(async () => {
    await new Promise((done) => setTimeout(done, 1))
    // saving a snapshot also makes the store try the held changes again, which reports the save state
    if (state.held) tell()
    else state.failed = null
    return !state.held
  })
  const source = {
    saveSnapshot,
    saveState: () => state,
    onSaveState(listener: () => void) {
      tell = listener
      return () => {}
    },
  }
  const end = autosaveSnapshots({
    engine: { ...engine, on: () => () => {} },
    source,
    beforeFlush: new Set(),
  } as unknown as EditorController)
  state.held = new Error('The disk is full')
  tell()
  await vi.advanceTimersByTimeAsync(1000)
  // A save while changes are held calls `tell` again, so answering each report with another save
  // would loop about once per millisecond.
  expect(saveSnapshot.mock.calls.length).toBeLessThan(2)
  state.held = null
  tell()
  await vi.advanceTimersByTimeAsync(10)
  expect(state.failed).toBeNull()
  end()
  vi.useRealTimers()
})
