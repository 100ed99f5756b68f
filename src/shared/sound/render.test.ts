/*
 * Checks the path from a recipe to finished samples, mostly through `renderSound`: which recipes
 * are refused, which values win, and what length, sync point and loop seam result.
 */
import { describe, expect, it } from 'vitest'
import { SOUND_PRESETS } from './presets.ts'
import { resolveRecipe, type SoundRecipe } from './recipe.ts'
import { renderSound } from './render.ts'
import { lengthInSamples, type Pcm, SAMPLE_RATE } from './samples.ts'
import { parseChordProgression } from './voices/sustained.ts'

/**
 * Measures the samples themselves, including any echo, whereas `duration` in the rendered sound
 * leaves the echo out.
 */
const seconds = (pcm: Pcm) => lengthInSamples(pcm) / SAMPLE_RATE
/**
 * The cast admits recipes that the types forbid, such as an unknown mood.
 */
const asked = (recipe: object) => renderSound(recipe as SoundRecipe)

// "constructor" must fail although plain objects inherit a property of that name. The pitch "440"
// fails because a string is read as a note, not as Hz. The tiny looped beat matters because
// `wrapTailIntoLoop` advances by the loop's length and would never finish with a length of zero
// samples.
it.each<[object, string]>([
  [{}, 'type: one of click, tap, '],
  [{ preset: 'constructor' }, `preset: one of ${Object.keys(SOUND_PRESETS).join(', ')}`],
  [{ type: 'click', duration: 0 }, 'duration: seconds, 0.001 to 120'],
  [{ type: 'beat', duration: 0.00001, loop: true }, 'duration: seconds, 0.001 to 120'],
  [{ type: 'click', duration: 120.5 }, 'duration: '],
  [{ type: 'music', mood: 'angry' }, 'mood: one of uplifting, '],
  [{ type: 'chime', motif: 'x' }, 'motif: one of up, '],
  [{ type: 'tap', pitch: '440' }, 'pitch: Hz or a note ("C5")'],
  [{ type: 'stack' }, 'stack: layers — sounds to layer'],
  [{ type: 'stack', layers: [{ preset: 'logo-hit' }] }, "stack: layers can't be stacks"],
  // These recipes must be rejected before memory is allocated for them.
  [{ type: 'typing', times: [0, 1e9] }, 'times: '],
  [{ type: 'typing', count: 2000, interval: 1e6 }, 'interval: '],
  [{ type: 'chime', interval: 1e9 }, 'interval: '],
  [{ type: 'stack', layers: [{ type: 'click', at: 1e9 }] }, 'at: '],
])('refuses %o', (recipe, message) => {
  expect(() => asked(recipe)).toThrow(
    expect.objectContaining({ name: 'RecipeError', message: expect.stringContaining(message) }),
  )
})

it("a recipe's own values override those of its preset", () => {
  expect(resolveRecipe({ preset: 'whoosh.long', type: 'swoosh', brightness: 0.8 })).toMatchObject({
    type: 'swoosh',
    duration: 1.4,
    reverb: 0.2,
    brightness: 0.8,
  })
})

it('gives the same samples only for the same seed', () => {
  // The seed is rounded down, so 2.7 gives the same sound as 2.
  const [one, again, two, between] = [1, 1, 2, 2.7].map((seed) => renderSound({ type: 'whoosh', seed }).pcm)
  expect(again).toEqual(one)
  expect(two).not.toEqual(one)
  expect(between).toEqual(two)
})

it('generates hundreds of long notes in seconds, and skips inaudible ones', () => {
  const notes = [1e9, -1e9, ...Array.from({ length: 254 }, (_, index) => 40 + index / 7)]
  const { pcm } = renderSound({ type: 'notification', notes, interval: 1e-9, duration: 120 })
  expect(pcm.channels.every((channel) => channel.every(Number.isFinite))).toBe(true)
  expect(seconds(pcm)).toBeGreaterThan(1)
})

// A stack takes its sync point from its first layer, so the shimmer of "logo-hit" has no
// influence. Typing uses its earliest time that isn't negative, and `syncAt` is limited to the
// length of the sound.
it('returns the sync point of a sound', () => {
  expect(renderSound({ preset: 'logo-hit' }).sync).toBe(0.001)
  expect(renderSound({ type: 'riser', duration: 0.5 }).sync).toBe(0.5)
  expect(renderSound({ type: 'typing', times: [0.2, 0.1, -1] }).sync).toBe(0.1)
  const click = renderSound({ type: 'click', syncAt: 5 })
  expect(click.sync).toBe(seconds(click.pcm))
})

describe('background sounds', () => {
  it.each([
    [{ bpm: 120 }, 4],
    [{ bpm: 120, bars: 3 }, 6],
    // The longest sound contains this many whole bars.
    [{ bpm: 40, bars: 64 }, 120],
  ])('makes a beat of %o', (recipe, length) => {
    // At 120 bpm, 3 bars last 6 seconds. At 40 bpm a bar lasts 6 seconds, so 64 bars are cut to
    // the 20 that fit into 120.
    const { pcm, duration } = renderSound({ type: 'beat', pattern: 'minimal', ...recipe })
    expect([duration, seconds(pcm)]).toEqual([length, length])
  })

  it.each([
    ['music.dreamy', 7.3],
    ['music.tense', 5],
    ['beat.breakbeat', 3],
  ])('closes the loop of %s without a seam', (preset, duration) => {
    const { pcm } = renderSound({ preset, duration, loop: true })
    expect(lengthInSamples(pcm)).toBe(Math.round(duration * SAMPLE_RATE))
    for (const channel of pcm.channels) {
      // Where the loop starts again, the waveform is as smooth as anywhere else.
      const bends = channel.map((x, i) => {
        // Neighbours wrap around the ends, so the first and last bends both span the seam. A
        // straight line such as 1, 2, 3 has a bend of 0, while a jump gives a large one.
        const [before, next] = [channel.at(i - 1)!, channel[(i + 1) % channel.length]!]
        return Math.abs(next - 2 * x + before)
      })
      // Leaving out the sharpest 0.1 % keeps a few abrupt samples from raising the limit for the
      // seam.
      const usual = bends.toSorted().at(Math.floor(bends.length * 0.999))!
      expect(Math.max(bends[0]!, bends.at(-1)!)).toBeLessThan(Math.max(usual, 0.02))
    }
  })

  it('reads progressions as numbers or roman numerals', () => {
    expect(parseChordProgression([1, 5, 6, 4], [2])).toEqual([0, 4, 5, 3])
    expect(parseChordProgression(['I', 'V7', 'vi', 'IV'], [2])).toEqual([0, 4, 5, 3])
    // Degrees outside 1 to 7 and unreadable entries are dropped. As nothing remains here, the
    // fallback is returned.
    expect(parseChordProgression([0, 8, 'x'], [2])).toEqual([2])
    expect(parseChordProgression(Array(40).fill(1), [2])).toHaveLength(32)
  })
})
