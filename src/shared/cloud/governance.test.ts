/*
 * Runs tables of inputs through the session timeout check and the domain clean-up. Each assertion
 * carries its input as the message, so a failure names the row.
 */
import { expect, test } from 'vitest'
import { isValidIdleTimeout, normalizeDomain } from './governance.ts'

test('accepts session timeouts in whole hours from 12, or with the larger plan in quarter hours', () => {
  // With the larger plan, 12.25 passes because 12.25 * 4 = 49 is whole, while 1 / 3 gives 4 / 3
  // and fails.
  for (const [hours, plain, plus] of [
    [null, true, true],
    [0.25, false, true],
    [12.25, false, true],
    [1 / 3, false, false],
    [11, false, true],
    [12, true, true],
    [336, true, true],
    [336.25, false, false],
    [Number.NaN, false, false],
  ] as const) {
    expect(isValidIdleTimeout(hours, false), `${hours}`).toBe(plain)
    expect(isValidIdleTimeout(hours, true), `${hours} with governance`).toBe(plus)
  }
})

test('normalises typed and pasted domains', () => {
  expect(normalizeDomain(' HTTPS://STUDIO.TEST/ ')).toBe('studio.test')
  expect(normalizeDomain('studio.test.')).toBe('studio.test')
  // 63 characters is the longest label allowed; the list below has one with 64.
  expect(normalizeDomain(`${'a'.repeat(63)}.test`)).not.toBeNull()
  for (const bad of [
    'studio',
    'a..b',
    '-a.test',
    'studio.test/path',
    'me@studio.test',
    `${'a'.repeat(64)}.test`,
    '',
  ])
    expect(normalizeDomain(bad), bad).toBeNull()
})
