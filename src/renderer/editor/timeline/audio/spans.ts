import type { AudioClip, TimelineModel } from '../../../../shared/motion/model.ts'

/** What of a timeline's sounds is heard when. Times are microseconds. */

/** As far as sound asks. */
export type Sounds = Pick<TimelineModel, 'audio' | 'audioTracks' | 'durationUs' | 'playback'>

export interface Span {
  clip: AudioClip
  /** From the start of the range until it is heard. */
  delayUs: number
  /** Where in the sound it begins. */
  offsetUs: number
  durationUs: number
}

function clipGain(clip: AudioClip, { audioTracks }: Pick<Sounds, 'audioTracks'>): number {
  const row = audioTracks.find(({ id }) => id === clip.trackId)
  return clip.mute || row?.mute ? 0 : clip.volume * (row?.gain ?? 1)
}

/** No sound plays backwards: a timeline that runs to and fro is silent. */
export const isAudible = (model: Sounds | null): model is Sounds =>
  !!model && model.playback !== 'PING_PONG' && model.audio.some((clip) => clipGain(clip, model) > 0)

export function clipSpans(model: Sounds, fromUs: number, toUs: number): Span[] {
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

/** Starts what is there already; `when` is the time on the output's clock at which the range begins, in seconds. */
export function scheduleSpans(
  output: BaseAudioContext,
  destination: AudioNode,
  spans: readonly Span[],
  model: Sounds,
  bufferOf: (mediaHash: string) => AudioBuffer | null,
  when: number,
): AudioBufferSourceNode[] {
  return spans.flatMap(({ clip, delayUs, offsetUs, durationUs }) => {
    const buffer = bufferOf(clip.mediaHash)
    const from = offsetUs / 1_000_000
    if (!buffer || from >= buffer.duration) return []
    const source = output.createBufferSource()
    source.buffer = buffer
    const gain = output.createGain()
    gain.gain.value = clipGain(clip, model)
    source.connect(gain)
    gain.connect(destination)
    source.start(when + delayUs / 1_000_000, from, Math.min(durationUs / 1_000_000, buffer.duration - from))
    return source
  })
}
