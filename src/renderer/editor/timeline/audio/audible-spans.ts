import type { AudioClip, TimelineModel } from '../../../../shared/motion/timeline-model.ts'

/** Calculates which parts of a timeline's sounds are heard, and when. Times are in microseconds. */

/** The parts of a timeline that matter for its sound. */
export type TimelineSounds = Pick<TimelineModel, 'audio' | 'audioTracks' | 'durationUs' | 'playback'>

/** A part of a sound that is played in a certain range of the timeline. */
export interface AudibleSpan {
  clip: AudioClip
  /** Time from the start of the range until the sound starts. */
  delayUs: number
  /** Position in the sound at which playing starts. */
  offsetUs: number
  durationUs: number
}

function clipGain(clip: AudioClip, { audioTracks }: Pick<TimelineSounds, 'audioTracks'>): number {
  const row = audioTracks.find(({ id }) => id === clip.trackId)
  return clip.mute || row?.mute ? 0 : clip.volume * (row?.gain ?? 1)
}

/**
 * Whether any sound of a timeline can be heard. Timelines that play back and forth are silent, because sounds can't be
 * played backwards.
 */
export const isAudible = (model: TimelineSounds | null): model is TimelineSounds =>
  !!model && model.playback !== 'PING_PONG' && model.audio.some((clip) => clipGain(clip, model) > 0)

export function findAudibleSpans(model: TimelineSounds, fromUs: number, toUs: number): AudibleSpan[] {
  return model.audio.flatMap((clip) => {
    const start = Math.max(fromUs, clip.offsetUs)
    const end = Math.min(toUs, clip.offsetUs + clip.durationUs)
    if (end <= start || clipGain(clip, model) <= 0) return []
    return {
      clip,
      delayUs: start - fromUs,
      offsetUs: clip.startUs + start - clip.offsetUs,
      durationUs: end - start,
    }
  })
}

/**
 * Schedules sounds on the audio output. Sounds that aren't loaded yet are skipped. `startSeconds` is the time at which
 * the range begins, on the output's clock.
 */
export function scheduleSpans(
  context: BaseAudioContext,
  destination: AudioNode,
  spans: readonly AudibleSpan[],
  model: TimelineSounds,
  bufferOf: (mediaHash: string) => AudioBuffer | null,
  startSeconds: number,
): AudioBufferSourceNode[] {
  return spans.flatMap(({ clip, delayUs, offsetUs, durationUs }) => {
    const buffer = bufferOf(clip.mediaHash)
    const from = offsetUs / 1_000_000
    if (!buffer || from >= buffer.duration) return []
    const source = context.createBufferSource()
    source.buffer = buffer
    const gain = context.createGain()
    gain.gain.value = clipGain(clip, model)
    source.connect(gain)
    gain.connect(destination)
    source.start(
      startSeconds + delayUs / 1_000_000,
      from,
      Math.min(durationUs / 1_000_000, buffer.duration - from),
    )
    return source
  })
}
