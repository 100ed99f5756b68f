import { exp2, log2, pow, sinOfTurns } from './exact-math.ts'

/** Sample rate of all generated sounds, in samples per second. Video and audio devices commonly use this rate. */
export const SAMPLE_RATE = 48_000

/** The samples of one channel. The maximum volume is ±1, but values may exceed it while a sound is being generated. */
export type ChannelSamples = Float32Array<ArrayBuffer>

export interface Pcm {
  sampleRate: number
  /** The channels, which have the same length. */
  channels: ChannelSamples[]
}

/** A parameter of a sound: one number for the whole sound, or a number for each sample. */
export type SoundParameter = number | ArrayLike<number>
export const parameterAt = (param: SoundParameter, index: number): number =>
  typeof param === 'number' ? param : param[index]!

export const sampleCount = (seconds: number): number => Math.max(0, Math.round(seconds * SAMPLE_RATE))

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

export const createStereoPcm = (length: number): Pcm => ({
  sampleRate: SAMPLE_RATE,
  channels: [new Float32Array(length), new Float32Array(length)],
})

export const lengthInSamples = (pcm: Pcm): number => pcm.channels[0]?.length ?? 0

export function multiplySamples(signal: ChannelSamples, gain: SoundParameter): ChannelSamples {
  for (let i = 0; i < signal.length; i++) signal[i]! *= parameterAt(gain, i)
  return signal
}

export function addSamples(
  target: ChannelSamples,
  source: ChannelSamples,
  offset = 0,
  gain = 1,
): ChannelSamples {
  const end = Math.min(source.length, target.length - offset)
  for (let i = Math.max(0, -offset); i < end; i++) target[i + offset]! += source[i]! * gain
  return target
}

/**
 * Returns the volume on each side for a stereo position from -1 (left) to 1 (right). The perceived loudness is the same
 * at each position.
 */
function gainsForPan(pan: number): [left: number, right: number] {
  // The range from left to centre corresponds to an eighth of a turn.
  const turns = (clamp(pan, -1, 1) + 1) / 8
  return [sinOfTurns(turns + 0.25) * Math.SQRT2, sinOfTurns(turns) * Math.SQRT2]
}

export function mixInPanned(
  target: Pcm,
  source: ChannelSamples,
  pan: SoundParameter = 0,
  offset = 0,
  gain = 1,
): Pcm {
  const [left, right] = target.channels as [ChannelSamples, ChannelSamples]
  if (typeof pan === 'number') {
    const [toLeft, toRight] = gainsForPan(pan)
    addSamples(left, source, offset, toLeft * gain)
    addSamples(right, source, offset, toRight * gain)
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

export function mixInPcm(target: Pcm, source: Pcm, offset = 0, gain = 1): Pcm {
  for (const [index, channel] of target.channels.entries())
    addSamples(channel, source.channels[index]!, offset, gain)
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
export const addSilence = (pcm: Pcm, seconds: number): Pcm =>
  resizePcm(pcm, lengthInSamples(pcm) + sampleCount(seconds))
/** Shortens a sound to the given number of samples. */
export const shortenPcm = (pcm: Pcm, length: number): Pcm =>
  resizePcm(pcm, Math.min(length, lengthInSamples(pcm)))

export function fadeInAndOut(pcm: Pcm, fadeInSeconds: number, fadeOutSeconds: number): Pcm {
  const length = lengthInSamples(pcm)
  const rise = Math.min(length, sampleCount(fadeInSeconds))
  const fall = Math.min(length, sampleCount(fadeOutSeconds))
  for (const channel of pcm.channels) {
    for (let i = 0; i < rise; i++) channel[i]! *= i / rise
    for (let i = 0; i < fall; i++) channel[length - 1 - i]! *= i / fall
  }
  return pcm
}

/** Removes frequencies that are too low to be heard. They would only limit how loud the audible part can be. */
export function removeSubsonicFrequencies(pcm: Pcm): Pcm {
  const keep = 1 - (2 * Math.PI * 20) / SAMPLE_RATE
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

export function normalizePeak(pcm: Pcm, peakDb = -1): Pcm {
  const peak = peakOf(pcm)
  if (peak < 1e-9) return pcm
  const gain = dbToGain(peakDb) / peak
  for (const channel of pcm.channels) multiplySamples(channel, gain)
  return pcm
}

/**
 * Removes silence at the end of a sound, from 10 ms after the last audible sample. At least `minSeconds` seconds are
 * kept.
 */
export function trimTrailingSilence(pcm: Pcm, minSeconds = 0): Pcm {
  const length = lengthInSamples(pcm)
  const threshold = peakOf(pcm) * dbToGain(-70)
  const shortest = sampleCount(minSeconds)
  let end = length
  while (end > shortest && pcm.channels.every((channel) => Math.abs(channel[end - 1]!) < threshold)) end--
  if (end === length) return pcm
  return fadeInAndOut(shortenPcm(pcm, end + sampleCount(0.01)), 0, 0.01)
}
