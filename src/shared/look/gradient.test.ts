/*
 * Checks that plain RGB mixing between the baked stops comes close to mixing in the gradient's own
 * colour space.
 */
import { expect, it } from 'vitest'
import { mixColorsInSpace } from '../design/mix.ts'
import { bakeColorSpaceIntoStops } from './gradient.ts'

const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }
/**
 * Listed in reverse, so that the sorting shows.
 */
const stops = [
  { color: blue, position: 1 },
  { color: red, position: 0 },
]

it('sorts stops, and adds none for the default colour space', () => {
  expect(bakeColorSpaceIntoStops({ stops })).toEqual([stops[1], stops[0]])
})

it.each(['SRGB_LINEAR', 'OKLAB', 'OKLCH', 'HSL'] as const)(
  'deviates from %s by less than two colour steps',
  (space) => {
    const list = bakeColorSpaceIntoStops({ stops, interpolationColorSpace: space })
    // The search counts both ends and stops at 64 positions, which keeps one pair of stops within
    // this limit.
    expect(list.length).toBeLessThanOrEqual(65)
    for (let t = 0.01; t < 1; t += 0.01) {
      // The first stop is at 0 and t starts at 0.01, so there is a stop before this one.
      const i = list.findIndex((s) => s.position >= t)
      const [a, b] = [list[i - 1], list[i]]
      const share = (t - a.position) / (b.position - a.position)
      const drawn = mixColorsInSpace(a.color, b.color, share)
      const wanted = mixColorsInSpace(red, blue, t, space)
      // Baking tests three points per section against 1/255, so colours between them may deviate
      // slightly more.
      for (const c of ['r', 'g', 'b'] as const) expect(Math.abs(drawn[c] - wanted[c])).toBeLessThan(2 / 255)
    }
  },
)
