import { curve, hitEnv } from '../envelopes.ts'
import { drive, svf } from '../filters.ts'
import { noise, osc } from '../oscillators.ts'
import {
  add,
  clamp01,
  isNumber,
  lerpExp,
  type Mono,
  mul,
  type Pcm,
  panInto,
  samples,
  stereo,
} from '../pcm.ts'
import { LONGEST } from '../recipe.ts'
import { layer, type VoiceContext, type VoiceOutput } from './voice.ts'

const ROWS = ['kick', 'snare', 'clap', 'hat'] as const
export type Drum = (typeof ROWS)[number] | 'open'

/**
 * A drum pattern with one text per instrument. Each character stands for a sixteenth note: "x" is a hit, "X" a strong
 * hit, "o" an open hi-hat and anything else a rest. Short texts are repeated.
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

export const patternOf = (name: unknown, fallback: string): DrumPattern =>
  DRUM_PATTERNS[typeof name === 'string' && Object.hasOwn(DRUM_PATTERNS, name) ? name : fallback]!

function generateDrum(drum: Drum, { rng, b }: VoiceContext, accent: number): Mono {
  if (drum === 'kick') {
    const n = samples(0.4)
    const drop = curve(n, [
      [0, 160],
      [0.06, 48, 0.4],
      [0.4, 42],
    ])
    const sum = mul(osc('sine', drop, n), hitEnv(n, 0.001, 0.38))
    layer(sum, svf(noise(n, rng), 'highpass', 3000), hitEnv(n, 0.0001, 0.006), 0.3)
    return mul(drive(sum, 0.3), accent)
  }
  if (drum === 'snare') {
    const n = samples(0.25)
    const drop = curve(n, [
      [0, 240],
      [0.03, 185],
    ])
    const sum = mul(osc('triangle', drop, n), hitEnv(n, 0.001, 0.1))
    const rattle = svf(noise(n, rng), 'bandpass', lerpExp(1200, 3500, b), 0.7)
    return mul(layer(sum, rattle, hitEnv(n, 0.0005, 0.2), 0.9), 0.8 * accent)
  }
  if (drum === 'clap') return mul(generateClap(rng), 0.8 * accent)
  const seconds = drum === 'open' ? 0.22 : 0.04
  const n = samples(seconds + 0.01)
  const hiss = svf(noise(n, rng), 'highpass', lerpExp(6000, 10_000, b))
  return mul(mul(hiss, hitEnv(n, 0.0005, seconds)), 0.45 * accent)
}

/** Generates a clap of several hands, which never clap at exactly the same time. */
function generateClap(rng: VoiceContext['rng']): Mono {
  const n = samples(0.3)
  const hiss = svf(noise(n, rng), 'bandpass', 1300, 1.2)
  const sum = new Float32Array(n)
  for (const [start, gain, decay] of [
    [0, 0.7, 0.012],
    [0.011, 0.8, 0.012],
    [0.022, 1, 0.2],
  ] as const) {
    const offset = samples(start)
    const burst = hiss.slice(0, n - offset)
    add(sum, mul(burst, hitEnv(burst.length, 0.0005, decay)), offset, gain)
  }
  return sum
}

export function drumsInto(
  target: Pcm,
  context: VoiceContext,
  pattern: DrumPattern,
  seconds: number,
  gain: number,
  swing: number,
): Pcm {
  const step = 60 / context.bpm / 4
  // Without the subtraction, rounding errors could add a step, and the first beat of a loop would sound twice.
  const steps = Math.ceil(seconds / step - 1e-6)
  for (let s = 0; s < steps; s++) {
    const start = samples(s * step + (s % 2 === 1 ? swing * step * 0.5 : 0))
    for (const row of ROWS) {
      const signs = pattern[row]
      const sign = signs?.[s % signs.length]
      if (sign !== 'x' && sign !== 'X' && sign !== 'o') continue
      const hat = row === 'hat'
      const accent = sign === 'X' ? 1.2 : hat && s % 4 !== 0 ? 0.7 + 0.2 * context.rng.next() : 1
      const voice = generateDrum(hat && sign === 'o' ? 'open' : row, context, accent)
      panInto(target, voice, hat ? 0.18 : 0, start, gain)
    }
  }
  return target
}

export function beat(context: VoiceContext): VoiceOutput {
  const { r, bpm } = context
  if (r.duration == null) {
    const bar = 240 / bpm
    const asked = isNumber(r.bars) && r.bars > 0 ? Math.max(1, Math.min(64, Math.round(r.bars))) : 2
    // Only whole bars can be repeated without interrupting the rhythm.
    context.d = bar * Math.min(asked, Math.floor(LONGEST / bar))
  }
  const pcm = stereo(samples(context.d + 0.5))
  drumsInto(pcm, context, patternOf(r.pattern, 'four-on-floor'), context.d, 0.9, clamp01(r.swing, 0))
  return { pcm, sync: 0, exact: true }
}
