/*
 * Checks the one-line effect summaries and the exponential slider scale against worked values.
 */
import { expect, test } from 'vitest'
import { createDefaultEffect, type Effect } from '../../../../shared/look/effects.ts'
import { createExponentialScale, effectSummary } from './model.ts'

test("an effect's settings are summarised in one line", () => {
  expect(effectSummary(createDefaultEffect())).toBe('X 0 Y 4 B 4 S 0')
  const noise: Effect = { type: 'NOISE', noiseType: 'DUOTONE', noiseSize: { x: 2, y: 3 }, density: 0.5 }
  expect(effectSummary(noise)).toBe('Duo Size X 2 Size Y 3 D 50%')
})

test('the first half of an exponential slider is for small values', () => {
  const { toValue, fromValue } = createExponentialScale(0, 100)
  // Position 50 gives 100 * 10 ** -1.5, rounded to 3.16. Position 0 gives 0.1, not 0.
  expect([0, 50, 100].map(toValue)).toEqual([0.1, 3.16, 100])
  expect(fromValue(toValue(70))).toBeCloseTo(70, 0)
})
