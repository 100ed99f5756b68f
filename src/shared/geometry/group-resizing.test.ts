/*
 * Checks the scale and shift that fit spans to a wanted length, where turned spans keep their
 * length and only their centres scale.
 */
import { expect, test } from 'vitest'
import { computeResizeMapping } from './group-resizing.ts'

const span = (from: number, to: number, turned = false) => ({ from, to, turned })

// With the turned layer at the start, `by` 0.5 puts the layers at -10 to 30 and 30 to 50, together
// 60, and `shift` 10 brings the start back to 0.
test.each([
  ['layers that grow', [span(0, 40), span(60, 100)], 400, { by: 4, shift: 0 }],
  ['a turned layer at the end', [span(0, 40), span(60, 100, true)], 400, { by: 4.75, shift: 0 }],
  ['a turned layer at the start', [span(0, 40, true), span(60, 100)], 60, { by: 0.5, shift: 10 }],
  ['a turned layer longer than that', [span(0, 80, true), span(60, 100)], 50, { by: 2 / 3, shift: 40 / 3 }],
  ['a line that stands upright', [span(0, 6e-15)], 100, { by: 1, shift: 0 }],
  ['a turned layer that is as long alone', [span(0, 80, true), span(20, 40)], 80.000001, { by: 1, shift: 0 }],
  ['nothing but a turned layer', [span(0, 80, true)], 160, { by: 2, shift: -40 }],
])('%s', (_, spans, wanted, { by, shift }) => {
  const fit = computeResizeMapping(spans, wanted)
  expect(fit.by).toBeCloseTo(by, 6)
  expect(fit.shift).toBeCloseTo(shift, 6)
})

test('shrinks without a jump beyond the size that a rotated layer needs', () => {
  const spans = [span(0, 80, true), span(60, 100)]
  const steps = Array.from({ length: 100 }, (_, i) => computeResizeMapping(spans, 100 - i).by)
  // `slice(1)` shifts the index, so `steps[i]` belongs to the length one greater.
  for (const [i, by] of steps.slice(1).entries()) expect(Math.abs(by - steps[i]!)).toBeLessThan(0.05)
})
