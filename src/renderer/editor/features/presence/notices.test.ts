/*
 * Tests the presence toasts without a server or a user interface. The mocks share one object: a
 * test sets the file state and open requests in it, plays events through its hear function and
 * then checks which toasts are left. The toasts outlive a single test, so the later tests clear
 * them first.
 */
import { expect, test, vi } from 'vitest'
import { COUNTS } from '../../../../shared/cloud/limits.ts'
import type { EditorController } from '../../controller/controller.ts'
import { attachPresenceToasts } from './notices.ts'

/**
 * vi.mock calls are moved above the imports, so the object their factories use has to be created
 * with vi.hoisted.
 */
const room = vi.hoisted(() => ({
  state: {} as object,
  requests: [] as { name: string }[],
  hear: (_event: object) => {},
  toasts: new Map<number, string>(),
}))
vi.mock('../../../../store/page/index.ts', () => ({
  getStoreClient: () => ({
    multiplayer: { fileState: async () => room.state, requests: async () => room.requests },
  }),
}))
vi.mock('../../presence/service.ts', () => ({
  presenceOf: () => ({ subscribe: () => () => {} }),
  watchFileEvents: (_: string, listener: typeof room.hear) => {
    // The latest attachment replaces the listener, so hear reaches only the editor attached last.
    room.hear = listener
    return () => {}
  },
}))
vi.mock('../../../design/index.ts', () => {
  let last = 0
  return {
    showToast: ({ message }: { message: string }) => {
      // Each call gets a new id, starting at 1, so a notice shown twice would appear as two
      // entries.
      room.toasts.set(++last, message)
      return last
    },
    dismissToast: (id: number) => room.toasts.delete(id),
  }
})

test('shows a single notice while the file has reached its limit of editors or pointers', async () => {
  // Both limits apply at once, yet only the one about editors may be shown. The notice about
  // cursors follows when the editor limit is gone.
  room.state = { limited: 'editors', cursorHidden: true }
  attachPresenceToasts({ source: { fileKey: 'file' } } as EditorController)
  // The first state comes from the asynchronous fileState, so the toast can't be expected right
  // after attaching.
  await vi.waitFor(() => expect(room.toasts.size).toBe(1))
  room.hear({ state: room.state })
  expect([...room.toasts.values()]).toEqual([expect.stringContaining(`reached ${COUNTS.editors} editors`)])
  room.hear({ state: { cursorHidden: true } })
  expect([...room.toasts.values()]).toEqual([expect.stringContaining(`${COUNTS.cursors} cursors at most`)])
  room.hear({ state: {}, message: { t: 'cursor', why: 'left' } })
  expect([...room.toasts.values()]).toEqual([expect.stringContaining('now visible')])
  room.hear({ state: {}, message: { t: 'error', code: 'bad-frame', message: '' } })
  expect([...room.toasts.values()].at(-1)).toBe('Experiencing server issues.')
})

test('removes the notice about a request to edit as soon as it has been answered', async () => {
  room.toasts.clear()
  room.state = {}
  attachPresenceToasts({ source: { fileKey: 'file' } } as EditorController)
  for (const name of ['Ben', 'Eve'])
    room.hear({ state: {}, message: { t: 'notice', kind: 'access-request', name } })
  expect(room.toasts.size).toBe(2)
  // Ben's request is missing from the new list, which counts as answered, so only Eve's notice may
  // remain.
  room.requests = [{ name: 'Eve' }]
  room.hear({ state: {}, message: { t: 'requests' } })
  await vi.waitFor(() => expect([...room.toasts.values()]).toEqual([expect.stringContaining('Eve')]))
})

test('removes the notice about revoked access when the user can join again', () => {
  room.toasts.clear()
  room.state = { connection: 'offline' }
  const open = () => attachPresenceToasts({ source: { fileKey: 'file' } } as EditorController)
  const leave = open()
  const signal = { t: 'mp-signal', name: 'invalid-permissions' }
  room.hear({ state: { connection: 'live' }, message: signal })
  room.hear({ state: { connection: 'live' } })
  // another page replaces the editor in the meantime
  leave?.()
  open()
  // The notice has to survive the live states above, the detaching and this offline state. Only
  // the live state that follows removes it.
  room.hear({ state: room.state })
  expect([...room.toasts.values()]).toEqual([expect.stringContaining('revoked access')])
  room.hear({ state: { connection: 'live' } })
  expect(room.toasts.size).toBe(0)
})

test('says only once that the app or the service is out of date, although joining is tried repeatedly', () => {
  room.toasts.clear()
  attachPresenceToasts({ source: { fileKey: 'other' } } as EditorController)
  const turnAway = (name: string, state: object = {}) =>
    room.hear({ state, message: { t: 'mp-signal', name } })
  turnAway('client-too-old')
  // the user closes the notice
  room.toasts.clear()
  // The same signal again must not bring back a notice that the user has closed.
  turnAway('client-too-old')
  expect(room.toasts.size).toBe(0)
  // Unlike above, the toast stays open between the two signals, and it still must not be doubled.
  for (let i = 0; i < 2; i++) turnAway('service-too-old', { unacked: { since: 1 } })
  expect([...room.toasts.values()]).toEqual([expect.stringContaining('the service is out of date')])
})
