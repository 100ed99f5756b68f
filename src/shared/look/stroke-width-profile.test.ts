/*
 * Checks the whole life of a width profile: parsing stored points, matching them to presets,
 * interpolating between them and drawing the preview.
 */
import { describe, expect, it } from 'vitest'
import {
  createProfilePreviewPath,
  findProfilePreset,
  interpolateMonotoneCubic,
  parseWidthPoints,
  presetWidthPoints,
  reverseWidthPoints,
  strokeWidthsAt,
} from './stroke-width-profile.ts'

describe('stored width points', () => {
  it('are sorted and limited to valid values', () => {
    // Position 2 is clamped to 1 and ascent -1 to 0, null is dropped, and missing sides become
    // 0.5.
    expect(parseWidthPoints([{ position: 2 }, null, { position: 0.2, ascent: -1 }])).toEqual([
      { position: 0.2, ascent: 0, descent: 0.5 },
      { position: 1, ascent: 0.5, descent: 0.5 },
    ])
    expect(parseWidthPoints('wedge')).toEqual([])
  })

  it('are recognised as a preset from either end', () => {
    const taper = presetWidthPoints('TAPER')
    expect([
      findProfilePreset([]),
      findProfilePreset(taper),
      findProfilePreset(reverseWidthPoints(taper)),
    ]).toEqual(['UNIFORM', 'TAPER', 'TAPER'])
    // A shift of 0.0002 exceeds the matching tolerance of 0.0001.
    expect(findProfilePreset(taper.map((p) => ({ ...p, ascent: p.ascent + 0.0002 })))).toBe('CUSTOM')
    // Objects inherit `constructor`, so a plain property lookup would find a function here instead
    // of no preset.
    expect(presetWidthPoints('constructor')).toEqual([])
  })
})

it('interpolates smoothly and never returns negative widths', () => {
  const one = [{ position: 0.5, ascent: 1, descent: 1 }]
  // A lone point in the middle gets points of normal width at both ends, hence 0.5 there.
  expect([0, 0.5, 1].map((u) => strokeWidthsAt(one, u).ascent)).toEqual([0.5, 1, 0.5])
  const ys = [0, 0, 3, 3.1, 0]
  for (let u = 0; u <= 4; u += 0.05) {
    const y = interpolateMonotoneCubic([0, 1, 2, 3, 4], ys, u)
    expect(y).toBeGreaterThanOrEqual(0)
    expect(y).toBeLessThanOrEqual(3.1)
  }
  expect(interpolateMonotoneCubic([0, 1, 2], [0, 0, 3], 0.5)).toBe(0)
})

it('draws the default profile as a full band', () => {
  expect(createProfilePreviewPath([])).toMatch(/^M0 0L1 0L2 0L.*L62 0L62 4L61 4.*L0 4Z$/)
})
