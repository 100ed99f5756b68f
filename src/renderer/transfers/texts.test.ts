/*
 * Checks the wording of the transfers panel at its edges: titles for mixed transfers, rounded
 * sizes and times, and the default attempt number.
 */
import { expect, test } from 'vitest'
import type { UploadRecord } from '../../shared/store/transfers.ts'
import { formatBytes, panelTitle, statusText, timeLeftText } from './texts.ts'

/**
 * Builds an upload in progress, and each test overrides only the fields it is about.
 */
const entry = (more: Partial<UploadRecord>): UploadRecord => ({
  id: 'up_1',
  fileKey: 'a',
  name: 'Plan',
  destination: '',
  bytesSent: 0,
  bytesTotal: 0,
  state: 'uploading',
  startedAt: 0,
  retryable: true,
  ...more,
})
const down = { direction: 'download' } as const

// Finished transfers aren't counted while another is running, hence 1 file in the second case.
test.each([
  [[entry({}), entry(down)], 'Transferring 2 files'],
  [[entry(down), entry({ state: 'done' })], 'Downloading 1 file'],
  [[entry({ state: 'failed' }), entry({ ...down, state: 'done' })], 'Upload failed'],
  [[entry({ ...down, state: 'failed' })], 'Download failed'],
  [[entry({ state: 'done' }), entry({ ...down, state: 'done' })], 'Uploaded 2 files'],
])('summarises all transfers in the title %#', (entries, title) => {
  expect(panelTitle(entries)).toBe(title)
})

test('rounds sizes and remaining times', () => {
  expect([999, 1000, 1540, 123_456_789].map(formatBytes)).toEqual(['999 B', '1 KB', '1.5 KB', '123 MB'])
  // 3570 seconds are 59.5 minutes, which round to 60 and so become an hour.
  expect([0.2, 59.2, 3570].map(timeLeftText)).toEqual([
    '1 second left',
    'About 1 minute left',
    'About 1 hour left',
  ])
  expect(statusText(entry({ state: 'retrying' }))).toBe('Trying again (2)…')
})
