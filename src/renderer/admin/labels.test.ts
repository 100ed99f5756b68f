/*
 * Checks the texts for ages and durations, and number parsing in English and Turkish. The language
 * is shared state that `setLocale` switches, so it is reset after each test.
 */
import { afterEach, expect, test } from 'vitest'
import { setLocale } from '../../shared/i18n/index.ts'
import { daysAgo } from '../../shared/i18n/times.ts'
import { formatHours, parseLocaleNumber } from './labels.ts'

afterEach(() => setLocale('en'))

test('formats ages in days, months and years', () => {
  const day = 86_400_000
  const now = 1000 * day
  // Months count as 30 days, rounded down: 359 days give 11 months, while 360 already give a year.
  for (const [days, text] of [
    [-0.1, 'Today'],
    [0.96, 'Today'],
    [1, 'Yesterday'],
    [29, '29 days ago'],
    [30, '1 month ago'],
    [359, '11 months ago'],
    [360, '1 year ago'],
    [730, '2 years ago'],
  ] as const)
    expect(daysAgo(now - days * day, now)).toBe(text)
  expect([0.5, 1.25, 1, 36, 48].map(formatHours)).toEqual([
    '30 minutes',
    '75 minutes',
    '1 hour',
    '36 hours',
    '2 days',
  ])
})

test('parses numbers in the format of the current language', () => {
  expect(parseLocaleNumber('12,000')).toBe(12_000)
  expect(parseLocaleNumber('0.25')).toBe(0.25)
  setLocale('tr')
  expect(parseLocaleNumber('4.250')).toBe(4250)
  expect(parseLocaleNumber('0,25')).toBe(0.25)
  expect(parseLocaleNumber(' ')).toBeNaN()
  // In Turkish the dot separates groups, so it needs exactly three digits after it: "1.5" is
  // rejected, not read as 15.
  for (const wrong of ['1.5', '0.25', '1e3', '0x10', '1.2345', '-'])
    expect(parseLocaleNumber(wrong)).toBeNaN()
  setLocale('en')
  for (const wrong of ['0,5', '1,5', '12,00']) expect(parseLocaleNumber(wrong)).toBeNaN()
  expect(parseLocaleNumber('1,234.5')).toBe(1234.5)
})
