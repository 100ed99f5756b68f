/*
 * Checks how sounds are suggested for an animation, first one step at a time and then as a whole.
 * Small builders turn a few numbers in seconds into events, accents, properties and layers, so
 * each case shows just the values that matter to it. The early tests pass such data straight to
 * the functions for cues, runs of layers, easing, sample times and property changes. The last test
 * sends a four-second film through `analyzeMotionForSound` and compares the cues, climax and
 * energy that come out.
 */
import { describe, expect, it } from 'vitest'
import { type Accent, type MotionEvent, suggestCues } from './cues.ts'
import { analyzeEasing } from './easing-shape.ts'
import { analyzeMotionForSound } from './index.ts'
import { createStaggerEvent } from './motion-events.ts'
import { findPropertyChanges } from './property-changes.ts'
import { type MotionSample, type ResolvedLayer, type ResolvedProperty, sampleTimesUs } from './timeline.ts'

/**
 * `own` is spread last, so it overrides the defaults. Without `peak` and `end`, the event has
 * neither, which the third whoosh case relies on.
 */
const event = (own: Partial<MotionEvent>): MotionEvent => ({
  t: 1,
  type: 'move',
  strength: 0.5,
  layer: 'Card',
  props: ['position'],
  ...own,
})
const accent = (t: number, strength: number, kinds: Accent['kinds'] = ['move']): Accent => ({
  t,
  strength,
  kinds,
  what: 'Card lands',
})
/**
 * Keeps just the time and type of each cue, so the expectations don't depend on its other fields.
 */
const heard = (...args: Parameters<typeof suggestCues>) =>
  suggestCues(...args).map(({ t, sound }) => [t, sound])

describe('cues', () => {
  it('place a whoosh where a movement is fastest, but never at its start or end', () => {
    expect(heard([event({ peak: 1.1, end: 1.3 })], [], null)).toEqual([[1.1, 'swoosh']])
    // A peak 0.01 s after the start is too early. The expected 1.09 lies 30% into the movement of
    // 0.3 s.
    expect(heard([event({ peak: 1.01, end: 1.3 })], [], null)).toEqual([[1.09, 'swoosh']])
    // Without a peak the cue stays at the event's own time. The length of 0.6 s gives a whoosh,
    // while the 0.3 s above give a swoosh.
    expect(heard([event({ end: 1.6 })], [], null)).toEqual([[1, 'whoosh']])
  })

  it('keep one hit for each moment, and let a riser end at the climax', () => {
    // The accents are 0.2 s apart, so only the stronger one at 2.2 remains. The riser has the same
    // time as the impact because its `t` is the moment where it ends.
    expect(heard([], [accent(2, 0.6), accent(2.2, 0.8)], { t: 2.2, what: 'Card lands' })).toEqual([
      [2.2, 'riser'],
      [2.2, 'impact'],
    ])
    // A climax at 0.8 s gets its hit but no riser. The later accent is stronger, yet it gives no
    // cue because its only kind is `appear`.
    expect(heard([], [accent(0.8, 0.5), accent(3, 0.9, ['appear'])], { t: 0.8, what: '' })).toEqual([
      [0.8, 'thud'],
    ])
  })
})

// Neither three layers 0.01 s apart nor two layers make a run. In the last row, `end` is the last
// start plus the duration: 0.3 + 0.4 = 0.7.
it.each([
  [[0, 0.01, 0.02], null],
  [[0, 0.1], null],
  [[0, 0.1, 0.2, 0.3], { step: 0.1, times: [0, 0.1, 0.2, 0.3], end: 0.7, grouping: 'LAYERS' }],
])('takes layers that start at %o as a run of %o', (times, expected) => {
  const run = createStaggerEvent(times.map((t) => ({ t, layer: `${t}`, dur: 0.4 })))
  if (expected) expect(run).toMatchObject(expected)
  else expect(run).toBeNull()
})

it('computes how far curves and springs overshoot', () => {
  expect(analyzeEasing({ type: 'EASE_OUT' })).toMatchObject({ overshoot: 0 })
  expect(analyzeEasing({ type: 'EASE_OUT_BACK' }).overshoot).toBeGreaterThan(0.05)
  expect(analyzeEasing({ type: 'BOUNCY' }).overshoot).toBeCloseTo(0.2415, 6)
  // An ease-in curve gets faster until it ends, so its peak must be close to 1.
  expect(analyzeEasing({ type: 'EASE_IN' }).peak).toBeGreaterThan(0.9)
})

it('takes about 30 samples per second, and fewer on long timelines', () => {
  // 2 s at 30 per second give 60 steps and 61 samples. 100 s are limited to 1200 steps. 600 s
  // would get 2 per second, but the minimum of 5 gives 3000 steps.
  expect([2, 100, 600].map((seconds) => sampleTimesUs(seconds * 1e6).length)).toEqual([61, 1201, 3001])
  expect(sampleTimesUs(2e6).at(-1)).toBe(2e6)
})

/**
 * The later keyframe comes first on purpose: the code under test must not rely on the order of the
 * list. The easing belongs to the later keyframe, as it describes the change that leads to it.
 */
const moving = (field: string, from: number, to: number, start: number, end: number): ResolvedProperty => ({
  field,
  keyframes: [
    { timeUs: end * 1e6, value: to, easing: { type: 'EASE_OUT' } },
    { timeUs: start * 1e6, value: from },
  ],
})
const layer = (name: string, ...properties: ResolvedProperty[]): ResolvedLayer => ({
  node: name,
  name,
  properties,
})

it('ignores equal keyframes, and treats keyframes with almost the same time as a jump', () => {
  const { segments } = findPropertyChanges(
    layer('a', moving('OPACITY', 1, 1, 0, 1), moving('ROTATION', 0, 90, 1, 1.001)),
  )
  // The array must match in length too, so this also proves that the opacity from 1 to 1 gives no
  // segment. The rotation takes 1 ms and therefore counts as a hold.
  expect(segments).toMatchObject([{ field: 'ROTATION', group: 'rotation', from: 0, to: 90, hold: true }])
})

it('suggests sounds for a short film: cards one after another, a whoosh, typed text and the logo as climax', () => {
  const times = sampleTimesUs(4e6)
  const slide = times.map((time): MotionSample => {
    // The movement is fastest at 1.4 s.
    const x = 600 / (1 + Math.exp(-(time / 1e6 - 1.4) * 20))
    return { t: time, matrix: [1, 0, 0, 1, x, 0], w: 400, h: 300 }
  })
  const score = analyzeMotionForSound({
    resolved: {
      durationUs: 4e6,
      playback: 'ONCE',
      layers: [
        ...[0, 0.1, 0.2, 0.3].map((t) => layer(`Card ${t}`, moving('OPACITY', 0, 1, t, t + 0.3))),
        layer('Photo', moving('TRANSLATION_X', 0, 600, 1, 1.8)),
        layer('Logo', moving('SCALE_XY', 0, 1, 3, 3.4), moving('OPACITY', 0, 1, 3, 3.2)),
        layer('Title', {
          ...moving('OPACITY', 0, 1, 2, 2.5),
          stagger: { elements: 5, delayMs: 60, grouping: 'LETTERS' },
        }),
      ],
    },
    rootSize: { width: 800, height: 600 },
    samples: { timesUs: times, layers: new Map([['Photo', slide]]) },
  })
  // The four cards share one tick at the first start. The whoosh at 1.383 lies midway between the
  // samples at 1.367 and 1.4, so it follows the sampled movement and not the ease-out of the
  // keyframes.
  expect(score.cues.map(({ t, sound }) => [t, sound])).toEqual([
    [0, 'tick'],
    [1.383, 'whoosh'],
    [2, 'typing'],
    [3, 'riser'],
    [3, 'impact'],
  ])
  // The last change is the logo's scale, which ends at 3.4.
  expect(score).toMatchObject({ duration: 4, restsFrom: 3.4, climax: { t: 3, what: 'Logo pops' } })
  // The strict comparison keeps the earliest of equal levels. One digit of precision allows a
  // difference of less than 0.05 s.
  expect(score.energy.reduce((a, b) => (b.level > a.level ? b : a)).t).toBeCloseTo(1.33, 1)
})
