/*
 * Drives Updater with a fake installer component and host, so no test needs a network or a real
 * clock. The Updater constructor passes its listener to `component.on`, which keeps it in `send`;
 * a test then plays the installer by sending events. Time stands still unless a test sets `now`.
 * The mocks are shared by the tests, so their calls are cleared before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type UpdateEvent, Updater, whyUpdaterIsDisabled } from './updater.ts'

let now: number
let send: (event: UpdateEvent) => void
const component = {
  on: (listener: typeof send) => {
    send = listener
  },
  check: vi.fn(async () => {}),
  install: vi.fn(async () => {}),
}
const host = { announce: vi.fn(async () => {}), quit: vi.fn(), now: () => now }

beforeEach(() => {
  now = 0
  vi.clearAllMocks()
})

test('reports a failed check only if the user started it', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const updater = new Updater(component, host, '1.0')
  updater.check(false)
  // Moves the state to downloading, so the error that follows ends a background download: it
  // returns to idle without a message.
  send({ type: 'available', version: '2.0' })
  send({ type: 'error', error: new Error('no net') })
  expect([updater.status().state, host.announce.mock.calls.length]).toEqual([{ kind: 'idle' }, 0])
  updater.check(true)
  send({ type: 'error', error: new Error('no net') })
  expect([updater.status().state, host.announce.mock.calls.length]).toEqual([
    { kind: 'error', message: 'no net' },
    1,
  ])
})

test('a manual check during a download only shows the progress', () => {
  const updater = new Updater(component, host, '1.0')
  updater.check(false)
  send({ type: 'available', version: '2.0' })
  // Progress events carry no version. The 2.0 expected below is kept from the "available" event,
  // and 41.6 is rounded to 42.
  send({ type: 'progress', percent: 41.6 })
  updater.check(true)
  expect(component.check).toHaveBeenCalledOnce()
  expect(updater.status()).toMatchObject({ manual: true, state: { percent: 42, version: '2.0' } })
})

test('a cancelled restart does not reopen the application after a later quit', async () => {
  const updater = new Updater(component, host, '1.0')
  updater.check(false)
  send({ type: 'downloaded', version: '2.0' })
  updater.restartToUpdate()
  updater.beforeQuit()
  // The first beforeQuit came 0 ms after the request and kept it. At 60,000 ms the limit of 2000
  // ms has passed, so this one drops it.
  now = 60_000
  updater.beforeQuit()
  expect(await updater.installIfRestartRequested()).toBe(false)
  updater.restartToUpdate()
  updater.beforeQuit()
  expect(await updater.installIfRestartRequested()).toBe(true)
  expect(component.install).toHaveBeenCalledOnce()
})

test('is disabled in development, by policy, and where an administrator installs updates', () => {
  // Both installer flags are false, yet nothing blocks updates, because they count only on win32.
  const gate = { packaged: true, platform: 'linux', disableUpdater: false, msi: false, nsis: false }
  expect(whyUpdaterIsDisabled(gate)).toBeNull()
  for (const blocked of [
    { packaged: false },
    { disableUpdater: true },
    { platform: 'win32', nsis: true, msi: true },
  ]) {
    expect(whyUpdaterIsDisabled({ ...gate, ...blocked })).not.toBeNull()
  }
})
