/** Analyses the audio mix of a timeline: its volume, overlapping effects, and what to improve. */
import { type ChannelSamples, gainToDb, type Pcm, SAMPLE_RATE } from './samples.ts'

export interface MixClip {
  id: string
  name: string
  /** Start of the clip on the timeline, in seconds. */
  offset: number
  /** Seconds that are cut from the beginning of the sound. */
  trimStart: number
  duration: number
  /** Volume factor, or 0 if the clip is muted. */
  gain: number
  /** The sound's samples, or null if they aren't available. */
  pcm: Pcm | null
}

/** The result of an analysis. Levels are in dBFS and times in seconds. */
export interface MixReport {
  duration: number
  peakDb: number
  rmsDb: number
  seconds: { t: number; peakDb: number; rmsDb: number; clips: string[] }[]
  clipping: number[]
  beds: string[]
  pileUps: { t: number; clips: string[] }[]
  flams: { t: number; clips: [string, string] }[]
  busy: { t: number; starts: number }[]
  balance: { bedRmsDb: number | null; sfxPeakDb: number | null }
  notHeard: string[]
  warnings: string[]
}

const SILENCE_DB = -120

/**
 * Converts a volume factor to dB, rounded to tenths. Silence is -120 dB instead of minus infinity, which the report
 * can't contain.
 */
export const gainToRoundedDb = (gain: number): number =>
  gain > 0 ? Math.max(SILENCE_DB, Math.round(gainToDb(gain) * 10) / 10) : SILENCE_DB

const thousandths = (seconds: number) => Math.round(seconds * 1000) / 1000
const names = (clips: readonly MixClip[]) => clips.map(({ name }) => name)

/** Whether a clip is background sound, such as music. Shorter clips count as sound effects. */
const isBackgroundSound = ({ duration }: MixClip, timeline: number) =>
  duration >= Math.max(4, Math.min(10, 0.6 * timeline))

export function analyzeMix(clips: readonly MixClip[], durationSeconds: number): MixReport {
  const audible = clips.filter(({ gain }) => gain > 0)
  const beds = audible.filter((clip) => isBackgroundSound(clip, durationSeconds))
  const effects = audible.filter((clip) => !beds.includes(clip))
  const levels = measureLevels(audible, beds, durationSeconds)
  const findings = {
    clipping: levels.seconds.filter(({ peak }) => peak > 1).map(({ t }) => t),
    pileUps: findEffectPileUps(effects, durationSeconds),
    flams: findFlams(effects),
    busy: findBusySeconds(effects, durationSeconds),
    balance: {
      bedRmsDb: levels.bed === null ? null : gainToRoundedDb(levels.bed),
      sfxPeakDb: peakDbOfEffects(effects),
    },
    notHeard: names(audible.filter(({ pcm }) => !pcm)),
  }
  return {
    duration: thousandths(durationSeconds),
    peakDb: gainToRoundedDb(levels.peak),
    rmsDb: gainToRoundedDb(levels.rms),
    seconds: levels.seconds.map(({ t, peak, rms }) => ({
      t,
      peakDb: gainToRoundedDb(peak),
      rmsDb: gainToRoundedDb(rms),
      clips: names(audible.filter((clip) => clip.offset < t + 1 && clip.offset + clip.duration > t)),
    })),
    beds: names(beds),
    ...findings,
    warnings: listMixWarnings(findings, levels.peak, audible.length),
  }
}

/**
 * Measures the volume of the timeline, mixing only one second at a time. The samples of a whole timeline could take
 * hundreds of megabytes.
 */
function measureLevels(
  audibleClips: readonly MixClip[],
  backgroundSounds: readonly MixClip[],
  durationSeconds: number,
) {
  const frames = Math.max(1, Math.ceil(durationSeconds * SAMPLE_RATE))
  const left = new Float32Array(SAMPLE_RATE)
  const right = new Float32Array(SAMPLE_RATE)
  const under = new Float32Array(SAMPLE_RATE)
  const seconds: { t: number; peak: number; rms: number }[] = []
  let [peak, energy, bedEnergy, bedFrames] = [0, 0, 0, 0]
  for (let t = 0; t * SAMPLE_RATE < frames; t++) {
    const length = Math.min(SAMPLE_RATE, frames - t * SAMPLE_RATE)
    for (const buffer of [left, right, under]) buffer.fill(0)
    for (const clip of audibleClips)
      mixClipSection(
        clip,
        t * SAMPLE_RATE,
        length,
        left,
        right,
        backgroundSounds.includes(clip) ? under : null,
      )
    let [loudest, sum] = [0, 0]
    for (let i = 0; i < length; i++) {
      const [l, r, b] = [left[i]!, right[i]!, under[i]!]
      loudest = Math.max(loudest, Math.abs(l), Math.abs(r))
      sum += (l * l + r * r) / 2
      if (b !== 0) {
        bedEnergy += b * b
        bedFrames++
      }
    }
    seconds.push({ t, peak: loudest, rms: Math.sqrt(sum / length) })
    peak = Math.max(peak, loudest)
    energy += sum
  }
  const bed = bedFrames > 0 ? Math.sqrt(bedEnergy / bedFrames) : null
  return { seconds, peak, rms: Math.sqrt(energy / frames), bed }
}

/**
 * Adds the part of a clip that plays in a section of the timeline to the mix. Clips with another sample rate are
 * converted.
 */
function mixClipSection(
  clip: MixClip,
  firstFrame: number,
  frameCount: number,
  left: ChannelSamples,
  right: ChannelSamples,
  backgroundMix: ChannelSamples | null,
) {
  if (!clip.pcm) return
  const { sampleRate, channels } = clip.pcm
  const [toLeft, toRight = toLeft] = channels
  if (!toLeft || !toRight) return
  const start = Math.round(clip.offset * SAMPLE_RATE)
  const end = Math.min(firstFrame + frameCount - start, Math.round(clip.duration * SAMPLE_RATE))
  const step = sampleRate / SAMPLE_RATE
  for (let j = Math.max(0, firstFrame - start); j < end; j++) {
    const source = Math.floor(clip.trimStart * sampleRate + j * step)
    if (source >= toLeft.length) return
    const frame = start + j - firstFrame
    left[frame]! += toLeft[source]! * clip.gain
    right[frame]! += toRight[source]! * clip.gain
    if (backgroundMix) backgroundMix[frame]! += toLeft[source]! * clip.gain
  }
}

/** Finds moments at which three or more effects start almost together. */
function findEffectPileUps(effects: readonly MixClip[], duration: number): MixReport['pileUps'] {
  const found: MixReport['pileUps'] = []
  for (let tenth = 0; tenth / 10 < duration; tenth++) {
    const t = tenth / 10
    if (found.some((each) => t - each.t <= 0.5)) continue
    const together = effects.filter(
      (clip) => clip.offset < (tenth + 1) / 10 && clip.offset + Math.min(clip.duration, 0.6) > t,
    )
    if (together.length >= 3) found.push({ t, clips: names(together) })
  }
  return found
}

/** Finds pairs of effects that start 1 to 40 ms apart. They sound like a single, blurred effect. */
function findFlams(effects: readonly MixClip[]): MixReport['flams'] {
  const sorted = [...effects].sort((a, b) => a.offset - b.offset)
  return sorted.flatMap((clip, index) => {
    const next = sorted[index + 1]
    const apart = next ? next.offset - clip.offset : 0
    return next && apart > 0.001 && apart < 0.04
      ? [{ t: thousandths(clip.offset), clips: [clip.name, next.name] as [string, string] }]
      : []
  })
}

/** Finds seconds in which more than four effects start. */
function findBusySeconds(effects: readonly MixClip[], duration: number): MixReport['busy'] {
  const starts = new Map<number, number>()
  for (const { offset } of effects) {
    const t = Math.floor(offset)
    if (t >= 0 && t < duration) starts.set(t, (starts.get(t) ?? 0) + 1)
  }
  return [...starts]
    .filter(([, count]) => count > 4)
    .map(([t, count]) => ({ t, starts: count }))
    .sort((a, b) => a.t - b.t)
}

function peakDbOfEffects(effects: readonly MixClip[]): number | null {
  let loudest: number | null = null
  for (const { pcm, gain, trimStart, duration } of effects) {
    if (!pcm) continue
    const from = Math.floor(trimStart * pcm.sampleRate)
    const count = Math.round(duration * pcm.sampleRate)
    for (const channel of pcm.channels)
      for (let i = from; i < Math.min(channel.length, from + count); i++)
        loudest = Math.max(loudest ?? 0, Math.abs(channel[i]!) * gain)
  }
  return loudest === null ? null : gainToRoundedDb(loudest)
}

type Findings = Pick<MixReport, 'clipping' | 'pileUps' | 'flams' | 'busy' | 'balance' | 'notHeard'>

function listMixWarnings(
  { clipping, pileUps, flams, busy, balance, notHeard }: Findings,
  peak: number,
  audibleCount: number,
): string[] {
  const { bedRmsDb, sfxPeakDb } = balance
  const warnings: [when: boolean, text: string][] = [
    [
      clipping.length > 0,
      `Clipping (over 0 dBFS) at ${clipping.map((t) => `${t} s`).join(', ')} — lower the loudest clips' volume there.`,
    ],
    [
      clipping.length === 0 && peak > 0.89,
      'The peak is above −1 dBFS: lower the loudest clip a little for headroom.',
    ],
    [
      pileUps.length > 0,
      `${pileUps.length} pile-up(s) of 3+ effects — keep one hero sound per moment, drop or lower the rest.`,
    ],
    [
      flams.length > 0,
      'Effects starting a few ms apart smear (flams): put them on the same time or ≥ 60 ms apart.',
    ],
    [
      busy.length > 0,
      "More than 4 effects start in a second: it reads as clutter unless they are one stagger's ticks.",
    ],
    [
      bedRmsDb !== null && sfxPeakDb !== null && sfxPeakDb - bedRmsDb < 10,
      "The bed is close to the effects' level: keep it about 12 dB under them (bed volume ≈ 0.12–0.2).",
    ],
    [
      bedRmsDb !== null && bedRmsDb > -14,
      'The bed is loud: around −20 dBFS RMS sits under effects and voice.',
    ],
    [notHeard.length > 0, `Not analysed (not decoded yet): ${notHeard.join(', ')}.`],
    [audibleCount === 0, 'The timeline has no audible sound.'],
  ]
  return warnings.filter(([when]) => when).map(([, text]) => text)
}
