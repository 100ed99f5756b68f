/*
 * Renders each preset and compares the result with stored measurements, so that a change to a
 * voice or a preset can't alter existing sounds unnoticed. The rendered sounds are collected once,
 * and the checks that follow work on this list: first the distance from `HEARD`, then the peak,
 * then relations between presets. Those relations, such as the order from bright to dull, don't
 * depend on `HEARD` and still hold limits after its values have been updated.
 */
import { expect, it } from 'vitest'
import { measurePerceivedSound, type PerceivedSound } from './fixture-hearing.ts'
import { SOUND_PRESETS } from './presets.ts'
import { renderSound } from './render.ts'
import { lengthInSamples, peakOf, SAMPLE_RATE } from './samples.ts'

/**
 * How people perceive each sound: the centre of its spectrum in Hz, its loudness in dB, the seconds until half of its
 * energy has passed, and how many octaves higher it ends than it starts. When a value changes, sounds that users
 * created earlier will sound different.
 */
const HEARD: Record<string, [hz: number, db: number, half: number, turn: number]> = {
  click: [2715, -19.1, 0.003, -0.17],
  'click.soft': [2217, -18.6, 0.003, -0.09],
  'click.mechanical': [3150, -19.4, 0.003, -0.13],
  tap: [884, -14.6, 0.005, -0.17],
  'tap.wood': [1231, -13.5, 0.005, -0.19],
  pop: [469, -20.0, 0.008, 0.49],
  'pop.bubble': [530, -19.3, 0.008, 0.49],
  'pop.deep': [297, -25.6, 0.011, 0.28],
  toggle: [1665, -19.7, 0.003, -0.3],
  tick: [4205, -21.6, 0.0, -0.31],
  typing: [4004, -26.0, 0.597, 0.02],
  'typing.fast': [4353, -26.7, 0.683, -0.05],
  whoosh: [4276, -17.1, 0.427, -0.21],
  'whoosh.fast': [5253, -19.8, 0.235, -0.07],
  'whoosh.long': [3940, -14.2, 0.768, -0.19],
  'whoosh.heavy': [2889, -18.3, 0.491, -0.16],
  swoosh: [4741, -19.2, 0.171, -0.42],
  'swish.air': [7972, -22.8, 0.109, -0.55],
  'pass-by': [4595, -15.8, 0.597, -0.15],
  riser: [2955, -11.3, 1.728, 0.42],
  'riser.tension': [2716, -10.0, 2.581, 0.38],
  'riser.short': [3407, -12.2, 0.853, 0.45],
  downlifter: [2281, -17.4, 0.128, -0.19],
  'reverse-swell': [651, -19.6, 1.323, 0.72],
  swell: [569, -21.2, 1.792, 0.2],
  impact: [398, -27.3, 0.021, 0.72],
  'impact.cinematic': [343, -28.2, 0.064, -0.71],
  'hit.punch': [594, -26.0, 0.043, 0.86],
  'logo-hit': [1890, -23.8, 0.533, 1.12],
  thud: [237, -31.2, 0.0, -1.87],
  boom: [453, -26.8, 0.043, -0.67],
  shimmer: [1955, -14.8, 0.469, 0.64],
  sparkle: [4945, -15.3, 0.256, 0.4],
  glint: [4909, -18.1, 0.128, 0.33],
  magic: [2254, -14.9, 0.597, 0.29],
  chime: [701, -14.1, 0.213, 0.32],
  'chime.success': [806, -12.8, 0.235, 0.59],
  notification: [677, -14.5, 0.107, 0.52],
  message: [677, -14.5, 0.107, 0.52],
  error: [615, -13.7, 0.085, 0.05],
  alert: [706, -13.5, 0.256, -0.16],
  coin: [1196, -7.9, 0.192, 0.12],
  glitch: [1669, -14.2, 0.208, 0.1],
  'glitch.digital': [1746, -13.4, 0.363, -0.03],
  pad: [496, -20.6, 2.859, 0.05],
  drone: [323, -22.2, 3.435, -0.44],
  'beat.four-on-floor': [554, -30.5, 2.005, 0.13],
  'beat.hiphop': [575, -31.1, 2.56, 0.46],
  'beat.halftime': [420, -31.0, 1.707, 0.03],
  'beat.breakbeat': [594, -30.1, 1.408, 0.51],
  'beat.minimal': [500, -30.6, 1.6, 1.43],
  'music.uplifting': [648, -22.4, 3.093, 0.16],
  'music.corporate': [617, -21.0, 2.837, 0.02],
  'music.calm': [465, -20.0, 3.328, 0.28],
  'music.dreamy': [542, -18.7, 2.219, -0.08],
  'music.tense': [459, -22.6, 2.688, 0.06],
  'music.dark': [455, -18.2, 3.477, 0.23],
  'music.epic': [603, -19.4, 3.285, 0.1],
  'music.playful': [592, -21.9, 2.709, -0.0],
  'music.lofi': [531, -20.8, 2.731, 0.19],
}

/** Groups of sounds, each sorted from the brightest to the dullest. */
const DULLER = [
  ['click.mechanical', 'click', 'click.soft'],
  ['tap.wood', 'tap', 'thud'],
  ['pop.bubble', 'pop', 'pop.deep'],
  ['swish.air', 'whoosh.fast', 'whoosh', 'whoosh.heavy'],
  ['sparkle', 'shimmer', 'chime', 'impact.cinematic'],
  ['chime.success', 'error'],
  ['music.uplifting', 'music.playful', 'music.dark'],
]

it('all presets sound like their names suggest', () => {
  const sounds = Object.entries(SOUND_PRESETS).map(([preset, { type }]) => {
    // Music is rendered with 6 seconds, so its rows in `HEARD` are valid for this duration only.
    // Other presets keep their own duration or the default of their type.
    const { pcm, sync } = renderSound(type === 'music' ? { preset, duration: 6 } : { preset })
    return {
      preset,
      pcm,
      sync,
      heard: measurePerceivedSound(pcm),
      seconds: lengthInSamples(pcm) / SAMPLE_RATE,
    }
  })
  // A new preset needs a higher count here and a row in `HEARD`. The count also notices a removed
  // preset, whose leftover row would otherwise go unused without an error.
  expect(sounds).toHaveLength(60)
  const heard = new Map(sounds.map((sound) => [sound.preset, sound.heard]))
  const unlike = sounds.filter(({ preset, heard: { hz, db, half, turn } }) => {
    const [likeHz, likeDb, likeHalf, likeTurn] = HEARD[preset]!
    // The comparisons are negated as a group so that a NaN measurement counts as unlike. Pitch is
    // compared in octaves: 0.15 is about 11 %, so "click" with 2715 Hz may lie between about 2447
    // and 3012 Hz. The tolerance for `half` grows with its value, from 0.03 seconds for a click to
    // about 0.2 for "riser" (0.03 + 0.1 * 1.728).
    return !(
      Math.abs(Math.log2(hz / likeHz)) < 0.15 &&
      Math.abs(db - likeDb) < 1.5 &&
      Math.abs(half - likeHalf) < 0.03 + 0.1 * likeHalf &&
      Math.abs(turn - likeTurn) < 0.25
    )
  })
  // Comparing with an empty list makes a failure show the measured values of all deviating presets
  // at once.
  expect(unlike.map(({ preset, heard }) => [preset, heard])).toEqual([])
  for (const { preset, pcm } of sounds) expect(peakOf(pcm), preset).toBeCloseTo(0.891, 3)

  for (const names of DULLER) {
    const pitches = names.map((name) => heard.get(name)!.hz)
    // The list is copied before sorting because `sort` works in place and would otherwise reorder
    // the measured values too.
    expect(pitches, names.join(' > ')).toEqual([...pitches].sort((a, b) => b - a))
  }
  // Names come back in the order of `SOUND_PRESETS`, so the expected list below must follow that
  // order.
  const like = (test: (sound: { heard: PerceivedSound; sync: number; seconds: number }) => boolean) =>
    sounds.filter(test).map(({ preset }) => preset)
  // Sounds that build up have most of their energy before the sync point. Hits have it right after the start.
  expect(like(({ heard, sync }) => sync > 0.9 && heard.half < sync && heard.half > 0.75 * sync)).toEqual([
    'riser',
    'riser.tension',
    'riser.short',
    'reverse-swell',
    'swell',
  ])
  // "logo-hit" isn't in this list: its shimmer layer moves `half` to about 0.53 seconds.
  for (const stroke of ['impact', 'impact.cinematic', 'hit.punch', 'thud', 'boom', 'click', 'tap', 'pop'])
    expect(heard.get(stroke)!.half, stroke).toBeLessThan(0.1)
  expect(heard.get('riser')!.turn).toBeGreaterThan(0.3)
  // The tolerance around the stored -0.19 would accept up to 0.06, a slight rise. This limit
  // insists on a fall.
  expect(heard.get('downlifter')!.turn).toBeLessThan(-0.1)
}, 120_000)
