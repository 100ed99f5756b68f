import { exp2, log2, pow, sinTurn } from './exact.ts'

/** Sample rate of all generated sounds, in samples per second. Video and audio devices commonly use this rate. */
export const SR = 48_000

/** The samples of one channel. The maximum volume is ±1, but values may exceed it while a sound is being generated. */
export type Mono = Float32Array<ArrayBuffer>

export interface Pcm {
  sampleRate: number
  /** The channels, which have the same length. */
  channels: Mono[]
}

/** A parameter of a sound: one number for the whole sound, or a number for each sample. */
export type Param = number | ArrayLike<number>
export const at = (param: Param, index: number): number => (typeof param === 'number' ? param : param[index]!)

export const samples = (seconds: number): number => Math.max(0, Math.round(seconds * SR))

const LOG2_10 = 3.321928094887362
export const dbToGain = (db: number): number => exp2((db / 20) * LOG2_10)
export const gainToDb = (gain: number): number => (20 * log2(gain)) / LOG2_10

export const lerp = (a: number, b: number, t: number): number => a + (b - a) * t
export const lerpExp = (a: number, b: number, t: number): number => a * pow(b / a, t)
export const clamp = (value: number, low: number, high: number): number =>
  Math.min(high, Math.max(low, value))
export const isNumber = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value)
export const clamp01 = (value: unknown, fallback: number): number =>
  isNumber(value) ? clamp(value, 0, 1) : fallback

export const stereo = (length: number): Pcm => ({
  sampleRate: SR,
  channels: [new Float32Array(length), new Float32Array(length)],
})

export const lengthOf = (pcm: Pcm): number => pcm.channels[0]?.length ?? 0

export function mul(signal: Mono, gain: Param): Mono {
  for (let i = 0; i < signal.length; i++) signal[i]! *= at(gain, i)
  return signal
}

export function add(target: Mono, source: Mono, offset = 0, gain = 1): Mono {
  const end = Math.min(source.length, target.length - offset)
  for (let i = Math.max(0, -offset); i < end; i++) target[i + offset]! += source[i]! * gain
  return target
}

/**
 * Returns the volume on each side for a stereo position from -1 (left) to 1 (right). The perceived loudness is the same
 * at each position.
 */
function gainsForPan(pan: number): [left: number, right: number] {
  // From left to centre is an eighth of a turn.
  const turns = (clamp(pan, -1, 1) + 1) / 8
  return [sinTurn(turns + 0.25) * Math.SQRT2, sinTurn(turns) * Math.SQRT2]
}

export function panInto(target: Pcm, source: Mono, pan: Param = 0, offset = 0, gain = 1): Pcm {
  const [left, right] = target.channels as [Mono, Mono]
  if (typeof pan === 'number') {
    const [toLeft, toRight] = gainsForPan(pan)
    add(left, source, offset, toLeft * gain)
    add(right, source, offset, toRight * gain)
    return target
  }
  const end = Math.min(source.length, left.length - offset)
  for (let i = Math.max(0, -offset); i < end; i++) {
    const [toLeft, toRight] = gainsForPan(pan[i]!)
    left[i + offset]! += source[i]! * toLeft * gain
    right[i + offset]! += source[i]! * toRight * gain
  }
  return target
}

export function mixInto(target: Pcm, source: Pcm, offset = 0, gain = 1): Pcm {
  for (const [index, channel] of target.channels.entries())
    add(channel, source.channels[index]!, offset, gain)
  return target
}

function resizePcm(pcm: Pcm, length: number): Pcm {
  const channels = pcm.channels.map((channel) => {
    const longer = new Float32Array(length)
    longer.set(channel.subarray(0, length))
    return longer
  })
  return { sampleRate: pcm.sampleRate, channels }
}

/** Adds silence to the end of a sound. */
export const pad = (pcm: Pcm, seconds: number): Pcm => resizePcm(pcm, lengthOf(pcm) + samples(seconds))
/** Shortens a sound to the given number of samples. */
export const cut = (pcm: Pcm, length: number): Pcm => resizePcm(pcm, Math.min(length, lengthOf(pcm)))

export function fade(pcm: Pcm, fadeIn: number, fadeOut: number): Pcm {
  const length = lengthOf(pcm)
  const rise = Math.min(length, samples(fadeIn))
  const fall = Math.min(length, samples(fadeOut))
  for (const channel of pcm.channels) {
    for (let i = 0; i < rise; i++) channel[i]! *= i / rise
    for (let i = 0; i < fall; i++) channel[length - 1 - i]! *= i / fall
  }
  return pcm
}

/** Removes frequencies that are too low to be heard. They would only reduce the volume available for the rest. */
export function dcBlock(pcm: Pcm): Pcm {
  const keep = 1 - (2 * Math.PI * 20) / SR
  for (const channel of pcm.channels) {
    let before = 0
    let out = 0
    for (let i = 0; i < channel.length; i++) {
      const x = channel[i]!
      out = x - before + keep * out
      before = x
      channel[i] = out
    }
  }
  return pcm
}

export function peakOf(pcm: Pcm): number {
  let peak = 0
  for (const channel of pcm.channels)
    for (let i = 0; i < channel.length; i++) peak = Math.max(peak, Math.abs(channel[i]!))
  return peak
}

export function normalize(pcm: Pcm, peakDb = -1): Pcm {
  const peak = peakOf(pcm)
  if (peak < 1e-9) return pcm
  const gain = dbToGain(peakDb) / peak
  for (const channel of pcm.channels) mul(channel, gain)
  return pcm
}

/**
 * Removes silence at the end of a sound, from 10 ms after the last audible sample. At least `minSeconds` seconds are kept.
 */
export function trimTail(pcm: Pcm, minSeconds = 0): Pcm {
  const length = lengthOf(pcm)
  const threshold = peakOf(pcm) * dbToGain(-70)
  const shortest = samples(minSeconds)
  let end = length
  while (end > shortest && pcm.channels.every((channel) => Math.abs(channel[end - 1]!) < threshold)) end--
  if (end === length) return pcm
  return fade(cut(pcm, end + samples(0.01)), 0, 0.01)
}
