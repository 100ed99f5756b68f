/*
 * Builds drum hits from waves and filtered noise and places them on a grid of sixteenth notes.
 * `generateBeat` chooses the length and the pattern, and `mixInDrums` then goes through the grid
 * and adds a newly generated hit for each sign to the buffer it was given. The hits take their
 * noise from the random generator of the context, so the order of steps and rows decides which
 * numbers a hit gets.
 */
import { attackDecayEnvelope, createCurve } from '../envelopes.ts'
import { applyFilter, saturate } from '../filters.ts'
import { generateNoise, generateWave } from '../oscillators.ts'
import { MAX_DURATION } from '../recipe.ts'
import {
  addSamples,
  type ChannelSamples,
  clamp01,
  createStereoPcm,
  isNumber,
  lerpExp,
  mixInPanned,
  multiplySamples,
  type Pcm,
  sampleCount,
} from '../samples.ts'
import { addWithEnvelope, type VoiceContext, type VoiceOutput } from './voice.ts'

/**
 * Also the order in which drums on the same step are generated, and so the order of their random
 * draws.
 */
const ROWS = ['kick', 'snare', 'clap', 'hat'] as const
/**
 * The open hi-hat has no row of its own. It comes from an "o" in the `hat` row.
 */
export type Drum = (typeof ROWS)[number] | 'open'

/**
 * A drum pattern with one text per instrument. Each character is a sixteenth note: "x" is a hit, "X" a strong hit, "o"
 * an open hi-hat and anything else a rest. Short texts are repeated.
 */
export type DrumPattern = Partial<Record<(typeof ROWS)[number], string>>

const DRUM_PATTERNS: Readonly<Record<string, DrumPattern>> = {
  'four-on-floor': { kick: 'X...', clap: '....x.......x...', hat: 'x.o.' },
  hiphop: { kick: 'X......x..x.....', snare: '....X.......X...', hat: 'x.x.x.x.x.x.x.xo' },
  halftime: { kick: 'X.....x...x.....', snare: '........X.......', hat: 'x.x.x.x.x.x.xxx.' },
  breakbeat: { kick: 'X.x.......x.....', snare: '....X..x.x..X...', hat: 'x.x.x.x.x.x.x.o.' },
  minimal: { kick: 'x.......x.......', clap: '............x...', hat: '..x...x...x..xx.' },
  light: { kick: 'x.......x.......', hat: '..x.' },
}

/**
 * `Object.hasOwn` keeps a name such as "constructor" from finding an inherited member. `fallback`
 * must be a key of the table, because the result is asserted to exist.
 */
export const findDrumPattern = (name: unknown, fallback: string): DrumPattern =>
  DRUM_PATTERNS[typeof name === 'string' && Object.hasOwn(DRUM_PATTERNS, name) ? name : fallback]!

function generateDrum(drum: Drum, { rng, b }: VoiceContext, accentGain: number): ChannelSamples {
  if (drum === 'kick') {
    const n = sampleCount(0.4)
    // The pitch falls from 160 to 48 Hz within 0.06 s, which gives the kick its punch, and then
    // sinks slowly to 42 Hz.
    const drop = createCurve(n, [
      [0, 160],
      [0.06, 48, 0.4],
      [0.4, 42],
    ])
    const sum = multiplySamples(generateWave('sine', drop, n), attackDecayEnvelope(n, 0.001, 0.38))
    // Adds a click of about 6 ms to `sum` in place, so the return value isn't needed.
    addWithEnvelope(
      sum,
      applyFilter(generateNoise(n, rng), 'highpass', 3000),
      attackDecayEnvelope(n, 0.0001, 0.006),
      0.3,
    )
    return multiplySamples(saturate(sum, 0.3), accentGain)
  }
  if (drum === 'snare') {
    const n = sampleCount(0.25)
    const drop = createCurve(n, [
      [0, 240],
      [0.03, 185],
    ])
    const sum = multiplySamples(generateWave('triangle', drop, n), attackDecayEnvelope(n, 0.001, 0.1))
    const rattle = applyFilter(generateNoise(n, rng), 'bandpass', lerpExp(1200, 3500, b), 0.7)
    return multiplySamples(
      addWithEnvelope(sum, rattle, attackDecayEnvelope(n, 0.0005, 0.2), 0.9),
      0.8 * accentGain,
    )
  }
  if (drum === 'clap') return multiplySamples(generateClap(rng), 0.8 * accentGain)
  // Only the two hi-hats get here. They differ just in how long the hiss lasts.
  const seconds = drum === 'open' ? 0.22 : 0.04
  const n = sampleCount(seconds + 0.01)
  const hiss = applyFilter(generateNoise(n, rng), 'highpass', lerpExp(6000, 10_000, b))
  return multiplySamples(multiplySamples(hiss, attackDecayEnvelope(n, 0.0005, seconds)), 0.45 * accentGain)
}

/** Generates the clap of several hands, each at a slightly different time. */
function generateClap(rng: VoiceContext['rng']): ChannelSamples {
  const n = sampleCount(0.3)
  const hiss = applyFilter(generateNoise(n, rng), 'bandpass', 1300, 1.2)
  const sum = new Float32Array(n)
  // Each row is a start, a gain and a decay in seconds. Two short bursts lead to the loudest one
  // after 22 ms, which alone has a long tail.
  for (const [start, gain, decay] of [
    [0, 0.7, 0.012],
    [0.011, 0.8, 0.012],
    [0.022, 1, 0.2],
  ] as const) {
    const offset = sampleCount(start)
    // Shortened by the offset so that the burst ends with `sum`. `slice` copies the samples, so
    // the next burst starts from the unchanged hiss.
    const burst = hiss.slice(0, n - offset)
    addSamples(sum, multiplySamples(burst, attackDecayEnvelope(burst.length, 0.0005, decay)), offset, gain)
  }
  return sum
}

/**
 * Adds the drums to `target`, which keeps what it already contains, and returns the same object.
 */
export function mixInDrums(
  target: Pcm,
  context: VoiceContext,
  pattern: DrumPattern,
  seconds: number,
  gain: number,
  swing: number,
): Pcm {
  // A sixteenth note is a quarter of a beat: 0.125 s at 120 bpm, so 4 s have 32 steps.
  const step = 60 / context.bpm / 4
  // Without the subtraction, a rounding error could add a step. In a loop, the first beat would then sound twice.
  const steps = Math.ceil(seconds / step - 1e-6)
  for (let s = 0; s < steps; s++) {
    // Swing delays every second step by up to half a step. At 120 bpm and full swing, that is
    // 0.0625 s.
    const start = sampleCount(s * step + (s % 2 === 1 ? swing * step * 0.5 : 0))
    for (const row of ROWS) {
      const signs = pattern[row]
      // The remainder repeats short texts, so "X..." hits on steps 0, 4, 8 and 12. A missing or
      // empty text gives undefined, which counts as a rest.
      const sign = signs?.[s % signs.length]
      if (sign !== 'x' && sign !== 'X' && sign !== 'o') continue
      const hat = row === 'hat'
      // Hi-hats between the beats are softer and vary a little, so that they don't sound
      // mechanical. A strong hit is always 1.2.
      const accent = sign === 'X' ? 1.2 : hat && s % 4 !== 0 ? 0.7 + 0.2 * context.rng.next() : 1
      // In rows other than `hat`, an "o" plays the same drum as an "x".
      const voice = generateDrum(hat && sign === 'o' ? 'open' : row, context, accent)
      mixInPanned(target, voice, hat ? 0.18 : 0, start, gain)
    }
  }
  return target
}

export function generateBeat(context: VoiceContext): VoiceOutput {
  const { r, bpm } = context
  // Without a duration, the length comes from the bars and is written to `context.d`. This must
  // happen before the buffer and the steps below are worked out from it. Two bars at 120 bpm give
  // 4 s.
  if (r.duration == null) {
    const bar = 240 / bpm
    const asked = isNumber(r.bars) && r.bars > 0 ? Math.max(1, Math.min(64, Math.round(r.bars))) : 2
    // Only whole bars can be repeated without interrupting the rhythm.
    context.d = bar * Math.min(asked, Math.floor(MAX_DURATION / bar))
  }
  // The extra half second lets the last hits fade out, as a kick takes 0.4 s.
  const pcm = createStereoPcm(sampleCount(context.d + 0.5))
  mixInDrums(pcm, context, findDrumPattern(r.pattern, 'four-on-floor'), context.d, 0.9, clamp01(r.swing, 0))
  return { pcm, sync: 0, exact: true }
}
