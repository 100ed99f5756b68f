/*
 * Checks how `TransferList` turns calls about a transfer into entries and events. Each test gets
 * its own list and a simulated clock from `start`, so limits are tested to the millisecond without
 * real waiting. Events collect in `told`, while `list()` gives the current entries, and the tests
 * compare both because a transfer can exist without being announced.
 */
import { expect, test } from 'vitest'
import type { UploadRecord } from '../../../shared/store/transfers.ts'
import { SlowTime } from '../fixture.ts'
import { TransferList } from './transfer-list.ts'

function start() {
  const time = new SlowTime()
  const tracker = new TransferList(time)
  const told: UploadRecord[] = []
  // Registered before the recording listener, so `told` fills only if an exception in one listener
  // doesn't keep the event from the next.
  tracker.on(() => {
    throw new Error('a page that is gone')
  })
  tracker.on((event) => 'upload' in event && told.push(event.upload))
  return { time, tracker, told }
}
const FILE = { fileKey: 'a', name: 'Plan' }

test('reports progress ten times a second at most, and everything else at once', async () => {
  const { time, tracker, told } = start()
  const id = tracker.addOrRestart(FILE)
  tracker.setTotal(id, 400)
  tracker.setProgress(id, 10)
  await time.pass(30)
  tracker.setProgress(id, 20)
  tracker.setProgress(id, 500)
  // The zeros come from adding the entry and setting its total. Progress 20 and 500 falls within
  // 100 ms of the report of 10, so it is held back.
  expect(told.map(({ bytesSent }) => bytesSent)).toEqual([0, 0, 10])
  await time.pass(69)
  expect(told).toHaveLength(3)
  await time.pass(1)
  // Only the latest held value is reported, limited to the total: 500 becomes 400.
  expect(told.at(-1)).toMatchObject({ bytesSent: 400, state: 'uploading' })
  tracker.markRetrying(id, 2, 0)
  tracker.markFailed(id, 'No way')
  tracker.setProgress(id, 300)
  expect(told.slice(4)).toMatchObject([
    { state: 'retrying', attempt: 2 },
    { state: 'failed', bytesSent: 0 },
  ])
})

test('a failed transfer restarts in its own entry, and a finished one is removed after a minute', async () => {
  const { time, tracker } = start()
  let tries = 0
  const id = tracker.addOrRestart(FILE, { retry: () => tries++, cancel() {} })
  tracker.markFailed(id, 'No way')
  tracker.retry(id)
  expect(tracker.addOrRestart({ ...FILE, direction: 'download' })).not.toBe(id)
  expect(tracker.addOrRestart(FILE)).toBe(id)
  // The second call passed no callbacks, so `retryable` shows that the entry kept its earlier
  // ones.
  expect(tracker.list()[0]).toMatchObject({ state: 'queued', retryable: true })
  expect(tracker.list()[0]).not.toHaveProperty('error')
  tracker.markDone(id)
  tracker.retry(id)
  // Retrying a finished transfer does nothing, so `tries` stays 1. The download is the one still
  // in flight.
  expect([tries, tracker.inFlight, tracker.unfinishedTransferOf('a')]).toEqual([1, 1, null])
  // a colleague adds images, which arrive in small groups
  tracker.markDone(tracker.unfinishedTransferOf('a', 'download')!)
  tracker.addOrRestart({ ...FILE, direction: 'download' })
  await time.pass(60_000)
  // Two entries, not three: the finished download was reused. Being unfinished again, it also
  // outlives the minute.
  expect(tracker.list()).toHaveLength(2)
  await time.pass(1)
  expect(tracker.list()).toMatchObject([{ direction: 'download' }])
})

test('a quiet transfer is shown only after something has gone wrong', () => {
  const { tracker, told } = start()
  const id = tracker.addOrRestart({ ...FILE, quiet: true })
  tracker.setTotal(id, 400)
  tracker.setProgress(id, 10)
  expect([tracker.inFlight, tracker.list(), told]).toEqual([1, [], []])
  tracker.markFailed(id, 'No way')
  expect([tracker.list(), told]).toMatchObject([[{ state: 'failed' }], [{ error: 'No way' }]])
})

test('quiet transfers of an account are removed after its logout and never shown', () => {
  const { tracker, told } = start()
  const own = tracker.addOrRestart({ fileKey: 'b', name: 'Mine' })
  const id = tracker.addOrRestart({ ...FILE, quiet: true })
  tracker.removeForFiles((fileKey) => fileKey === 'a')
  tracker.markFailed(id, 'No way')
  expect(tracker.list().map((each) => each.id)).toEqual([own])
  expect(told.some(({ name }) => name === 'Plan')).toBe(false)
})

test('estimates the remaining time after a second, and starts again when a request is repeated', async () => {
  const { time, tracker } = start()
  const id = tracker.addOrRestart(FILE)
  tracker.setTotal(id, 4_000_000)
  tracker.setProgress(id, 0)
  await time.pass(999)
  tracker.setProgress(id, 500_000)
  expect(tracker.list()[0]).not.toHaveProperty('bytesPerSecond')
  await time.pass(1001)
  tracker.setProgress(id, 1_000_000)
  // 1,000,000 bytes in 2 s, so the other 3,000,000 take 6 s.
  expect(tracker.list()[0]).toMatchObject({ bytesPerSecond: 500_000, secondsLeft: 6 })
  await time.pass(1000)
  tracker.setProgress(id, 0)
  expect(tracker.list()[0]).not.toHaveProperty('secondsLeft')
})
