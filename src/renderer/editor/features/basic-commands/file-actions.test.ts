/*
 * Runs waitForMissingImages against a stub editor and a stub image counter. Fake timers drive its
 * one-second poll and its ten-second offer, so the tests read the toast at exact moments without
 * really waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { currentToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { waitForMissingImages } from './file-actions.ts'

const ed = { source: {} } as EditorController
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('saving a copy waits for images, and its message disappears with the last one', async () => {
  let left = 2
  // The first count gives 2 and opens the toast. The polls at 1000 and 2000 ms give 1 and 0, so
  // 2500 ms is enough.
  const outcome = waitForMissingImages(ed, 'key', async () => left--)
  await vi.advanceTimersByTimeAsync(0)
  expect(currentToast()?.message).toBe('Downloading images…')
  expect(currentToast()?.action?.label).toBe('Cancel')
  await vi.advanceTimersByTimeAsync(2500)
  expect(await outcome).toBe('ready')
  expect(currentToast()).toBeNull()
})

test('after a while, offers to save without images; fails if the store can’t tell which are missing', async () => {
  const outcome = waitForMissingImages(ed, 'key', async () => 1)
  await vi.advanceTimersByTimeAsync(11_000)
  expect(currentToast()?.action?.label).toBe('Save without images')
  currentToast()?.action?.onAction()
  expect(await outcome).toBe('partial')
  // The very first count rejects here, before a toast or timer exists.
  await expect(waitForMissingImages(ed, 'key', () => Promise.reject(new Error('gone')))).rejects.toThrow(
    'gone',
  )
})
