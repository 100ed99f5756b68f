import { findAudibleSpans, isAudible, scheduleSpans, type TimelineSounds } from './audible-spans.ts'
import type { AudioLibrary } from './audio-library.ts'

/** Time that the audio output gets to prepare before a sound starts, in seconds. */
const START_DELAY_SECONDS = 0.02
/**
 * Maximum difference between the positions of the sound and the animation, in microseconds. If it is larger, the sound
 * starts again at the animation's position.
 */
const MAX_DRIFT_US = 100_000

/**
 * Plays the sounds of a timeline together with its animation. While there is sound, the animation follows the clock of
 * the audio output.
 */
export class AudioPlayer {
  readonly #library: Pick<AudioLibrary, 'getAudioContext' | 'buffer' | 'loadAll'>
  #sources: AudioBufferSourceNode[] = []
  #model: TimelineSounds | null = null
  /** Whether the animation is playing. */
  #playing = false
  /** Whether sound is playing. It isn't if the timeline has none. */
  #running = false
  /** Ids of sounds that weren't loaded yet when playing started. */
  #missing: string[] = []
  /** The position on the timeline at which the sound started, in microseconds. */
  #startUs = 0
  // The time at which the sound started, on the output's clock and in seconds.
  #startOutput = 0

  constructor(library: Pick<AudioLibrary, 'getAudioContext' | 'buffer' | 'loadAll'>) {
    this.#library = library
  }

  setModel(model: TimelineSounds | null): void {
    if (model === this.#model) return
    const played = this.playedUs()
    this.#model = model
    if (model?.audio.length) void this.#library.loadAll(model)
    if (this.#playing) this.start(played)
  }

  start(timeUs: number): void {
    this.#stopSources()
    this.#playing = true
    this.#startUs = timeUs
    const model = this.#model
    const output = isAudible(model) ? this.#library.getAudioContext() : null
    if (!output || !model) return
    // browsers only allow sound after the user has clicked in the page, which is usually the click that started the
    // animation
    void output.resume().catch(() => {})
    this.#running = true
    this.#startOutput = output.currentTime + START_DELAY_SECONDS
    const spans = findAudibleSpans(model, timeUs, model.durationUs)
    this.#missing = spans.map(({ clip }) => clip.mediaHash).filter((sound) => !this.#library.buffer(sound))
    this.#sources = scheduleSpans(
      output,
      output.destination,
      spans,
      model,
      this.#library.buffer,
      this.#startOutput,
    )
  }

  /** Keeps the sound in step with the animation. Call it with the animation's time in every frame. */
  syncToTime(timeUs: number): void {
    if (!this.#playing) return
    if (!this.#running) {
      // if the timeline gets a sound while the animation is playing, the sound starts at this position
      this.#startUs = timeUs
      return
    }
    const arrived = this.#missing.some((sound) => this.#library.buffer(sound))
    if (arrived || Math.abs(this.playedUs() - timeUs) > MAX_DRIFT_US) this.start(timeUs)
  }

  playedUs(): number {
    const now = this.#running ? this.#library.getAudioContext()?.currentTime : undefined
    return this.#startUs + Math.max(0, (now ?? this.#startOutput) - this.#startOutput) * 1_000_000
  }

  audioClockMs = (): number | null => {
    const output = this.#running ? this.#library.getAudioContext() : null
    return output?.state === 'running' ? output.currentTime * 1000 : null
  }

  stop(): void {
    this.#playing = false
    this.#stopSources()
  }

  #stopSources(): void {
    for (const source of this.#sources) {
      try {
        source.stop()
        source.disconnect()
      } catch {
        // the sound had already ended
      }
    }
    this.#sources = []
    this.#running = false
  }
}
