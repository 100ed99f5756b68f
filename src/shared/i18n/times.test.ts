/*
 * Checks the English wording of `timeAgo` around the ages where its unit or rounding changes.
 */
import { expect, test } from 'vitest'
import { timeAgo } from './times.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

test.each([
  [-1, 'just now'],
  [44_999, 'just now'],
  [59_500, '1 minute ago'],
  [90_000, '2 minutes ago'],
  [22 * HOUR, 'yesterday'],
  [36 * HOUR, '2 days ago'],
  [26 * DAY, 'last month'],
  [319 * DAY, '11 months ago'],
  [360 * DAY, 'last year'],
  [730 * DAY, '2 years ago'],
])('%i ms ago: %s', (age, nearest) => {
  // With `then` at 0, `now` equals the age.
  expect(timeAgo(0, age)).toBe(nearest)
})
