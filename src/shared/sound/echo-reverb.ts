/**
 * Adds echo and reverb. The sound doesn't get longer, so callers that want to hear the end of the echo must add silence
 * first.
 */
import { type ChannelSamples, clamp, type Pcm, SAMPLE_RATE, sampleCount } from './samples.ts'

/** Adds echoes that alternate between the left and right side. Each one is duller than the one before. */
export function addEcho(pcm: Pcm, delaySeconds: number, feedback: number, mix: number): Pcm {
  if (!(mix > 0)) return pcm
  const [left, right] = pcm.channels as [ChannelSamples, ChannelSamples]
  // An echo after the end of the sound is never heard, so the delay needn't be longer than the sound.
  const line = clamp(sampleCount(delaySeconds), 1, Math.max(1, left.length))
  const fromLeft = new Float32Array(line)
  const fromRight = new Float32Array(line)
  const back = clamp(feedback, 0, 0.9)
  let l1 = 0
  let l2 = 0
  for (let i = 0, j = 0; i < left.length; i++, j = j + 1 === line ? 0 : j + 1) {
    l1 += 0.35 * (fromLeft[j]! - l1)
    l2 += 0.35 * (fromRight[j]! - l2)
    fromLeft[j] = left[i]! + l2 * back
    fromRight[j] = l1 * back
    left[i]! += l1 * mix
    right[i]! += l2 * mix
  }
  return pcm
}

/** Delays that simulate the reflections of a room, in samples at 44,100 Hz. */
const COMBS = [1116, 1188, 1277, 1356, 1422, 1491, 1557, 1617] as const
const ALLPASSES = [556, 441, 341, 225] as const
/** Added to the delays of the right channel, so that the two sides sound different. */
const SPREAD = 23

export function addReverb(pcm: Pcm, mix: number, size = 0.7, damp = 0.4): Pcm {
  if (!(mix > 0)) return pcm
  const [left, right] = pcm.channels as [ChannelSamples, ChannelSamples]
  const input = new Float32Array(left.length)
  for (let i = 0; i < input.length; i++) input[i] = (left[i]! + right[i]!) * 0.015
  const room = 0.7 + 0.28 * clamp(size, 0, 1)
  const damping = 0.4 * clamp(damp, 0, 1)
  for (const [channel, spread] of [
    [left, 0],
    [right, SPREAD],
  ] as const) {
    const wet = new Float32Array(input.length)
    for (const length of COMBS) applyCombFilter(input, wet, scaled(length + spread), room, damping)
    for (const length of ALLPASSES) applyAllpassFilter(wet, scaled(length + spread))
    for (let i = 0; i < wet.length; i++) channel[i]! += 3 * mix * wet[i]!
  }
  return pcm
}

const scaled = (length: number) => Math.round((length * SAMPLE_RATE) / 44_100)

function applyCombFilter(
  input: ChannelSamples,
  wet: ChannelSamples,
  delayLength: number,
  feedback: number,
  damping: number,
) {
  const line = new Float32Array(delayLength)
  let state = 0
  for (let i = 0, j = 0; i < input.length; i++) {
    const out = line[j]!
    state = out * (1 - damping) + state * damping
    line[j] = input[i]! + state * feedback
    wet[i]! += out
    if (++j === delayLength) j = 0
  }
}

function applyAllpassFilter(samples: ChannelSamples, delayLength: number) {
  const line = new Float32Array(delayLength)
  for (let i = 0, j = 0; i < samples.length; i++) {
    const before = line[j]!
    line[j] = samples[i]! + 0.5 * before
    samples[i] = before - samples[i]!
    if (++j === delayLength) j = 0
  }
}
