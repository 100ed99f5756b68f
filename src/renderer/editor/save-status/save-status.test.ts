/*
 * The first two tests pass plain inputs and a fixed time to functions, so they need no clock. The
 * last one drives a real tracker with fake timers and a stub controller, whose source and engine
 * have just the members the tracker reads here.
 */
import { expect, test, vi } from 'vitest'
import type { EditorController } from '../controller/controller.ts'
import { saveStatusMessage } from './reminder.ts'
import { chooseSaveIcon, SAVE_STATUS, type SaveInputs, SaveStatusTracker } from './tracker.ts'

const NOW = 1_000_000
/**
 * One millisecond past the limit, because the comparison is strict. It also exceeds
 * `disconnectedMs`.
 */
const LONG = SAVE_STATUS.lateMs + 1
/**
 * By default, `offline` doesn't count as disconnected, because the file isn't shared.
 */
const inputs = (patch: Partial<SaveInputs>): SaveInputs => ({
  now: NOW,
  shared: false,
  connection: 'offline',
  downSince: null,
  editedWhileDown: false,
  local: { since: null, last: 0 },
  server: null,
  ...patch,
})
const down = { shared: true, connection: 'offline' } as const
const live = { shared: true, connection: 'live' } as const

// Lateness counts from the later of `since` and `last`: with a change 15,001 ms old but a save 100
// ms ago, only 100 ms count, so no icon appears.
test.each<[string, Partial<SaveInputs>, [unknown, unknown]]>([
  ['everything is stored', {}, [null, null]],
  ['a save takes a moment', { local: { since: NOW - 100, last: 0 } }, [null, null]],
  ['a save waits', { local: { since: NOW - LONG, last: 0 } }, ['unsaved', 'local']],
  ['saves keep getting through', { local: { since: NOW - LONG, last: NOW - 100 } }, [null, null]],
  ['the server was just lost', { ...down, downSince: NOW - 100 }, [null, null]],
  ['the server is gone', { ...down, downSince: NOW - LONG }, ['offline', 'disconnected']],
  [
    'nothing gets through at all',
    { ...down, downSince: NOW - 100, local: { since: NOW - LONG, last: 0 } },
    ['offline', 'local'],
  ],
  ['the server is slow', { ...live, server: { since: NOW - LONG, last: 0 } }, ['unsaved', 'server']],
])('when %s', (_when, patch, [icon, reason]) => {
  expect(chooseSaveIcon(inputs(patch))).toEqual({ icon, reason })
})

test('reminds only now and then that saving isn’t needed, but warns every time', () => {
  const fine = { offline: false, unsaved: false }
  expect(saveStatusMessage(fine, null, NOW, () => 1)).toContain("You don't need to save.")
  expect(saveStatusMessage(fine, NOW - 1000, NOW)).toBeUndefined()
  expect(saveStatusMessage({ ...fine, unsaved: true }, NOW - 1000, NOW)).toContain('still being saved')
  expect(saveStatusMessage({ ...fine, refused: 'The disk is full' }, NOW - 1000, NOW)).toContain(
    'The disk is full',
  )
  expect(saveStatusMessage({ offline: true, unsaved: true }, NOW - 1000, NOW)).toContain("You're offline")
})

test('polls only while there are unsaved changes', () => {
  vi.useFakeTimers()
  // The tracker gets this same object at each poll, so changing it simulates progress in saving.
  const saved = { pendingSince: null as number | null, lastSavedAt: 0 }
  let edit = () => {}
  // Without a `fileKey`, the tracker never asks for the store client.
  const tracker = new SaveStatusTracker({
    source: { saveState: () => saved },
    engine: {
      on(_: string, told: (change: object) => void) {
        edit = () => told({ kind: 'USER' })
        return () => {}
      },
    },
  } as unknown as EditorController)
  const seen: boolean[] = []
  const off = tracker.subscribe(() => seen.push(tracker.state.unsaved))
  expect(vi.getTimerCount()).toBe(0)

  // An edit only schedules a poll, so `pendingSince` can still be set afterwards.
  edit()
  saved.pendingSince = Date.now()
  vi.advanceTimersByTime(3 * SAVE_STATUS.pollMs)
  saved.pendingSince = null
  vi.advanceTimersByTime(3 * SAVE_STATUS.pollMs)
  // The first `false` is reported during `subscribe`. Repeated polls with an unchanged status
  // don't call the listener.
  expect(seen).toEqual([false, true, false])
  expect(vi.getTimerCount()).toBe(0)
  // This leaves a poll pending, which unsubscribing the last listener must cancel.
  edit()
  off()
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})
