import type { AudioLibrary } from './library.ts'
import { clipSpans, isAudible, type Sounds, scheduleSpans } from './spans.ts'

/** Seconds that the output gets to make ready. */
const LEAD = 0.02
/** Beyond this the sound begins again where the picture is. */
const MAX_DRIFT_US = 100_000

/** Plays a timeline's sound beside its picture; the picture's clock keeps to `masterMs`. */
export class AudioPlayer {
  readonly #library: Pick<AudioLibrary, 'context' | 'buffer' | 'loadAll'>
  #sources: AudioBufferSourceNode[] = []
  #model: Sounds | null = null
  /** The picture plays. */
  #playing = false
  /** Something can be heard of it. */
  #running = false
  /** Sounds that weren't there yet when it started. */
  #missing: string[] = []
  /** The timeline's time, and when on the output's clock it is heard. */
  #startUs = 0
  #startOutput = 0

  constructor(library: Pick<AudioLibrary, 'context' | 'buffer' | 'loadAll'>) {
    this.#library = library
  }

  setModel(model: Sounds | null): void {
    if (model === this.#model) return
    const played = this.playedUs()
    this.#model = model
    if (model?.audio.length) void this.#library.loadAll(model)
    if (this.#playing) this.start(played)
  }

  start(timeUs: number): void {
    this.#silence()
    this.#playing = true
    this.#startUs = timeUs
    const model = this.#model
    const output = isAudible(model) ? this.#library.context() : null
    if (!output || !model) return
    // refused until the page was clicked, and playing begins with a click
    void output.resume().catch(() => {})
    this.#running = true
    this.#startOutput = output.currentTime + LEAD
    const spans = clipSpans(model, timeUs, model.durationUs)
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

  /** With each time that the picture shows. */
  follow(timeUs: number): void {
    if (!this.#playing) return
    if (!this.#running) {
      // whatever is heard next begins where the picture is then
      this.#startUs = timeUs
      return
    }
    const arrived = this.#missing.some((sound) => this.#library.buffer(sound))
    if (arrived || Math.abs(this.playedUs() - timeUs) > MAX_DRIFT_US) this.start(timeUs)
  }

  playedUs(): number {
    const now = this.#running ? this.#library.context()?.currentTime : undefined
    return this.#startUs + Math.max(0, (now ?? this.#startOutput) - this.#startOutput) * 1_000_000
  }

  masterMs = (): number | null => {
    const output = this.#running ? this.#library.context() : null
    return output?.state === 'running' ? output.currentTime * 1000 : null
  }

  stop(): void {
    this.#playing = false
    this.#silence()
  }

  #silence(): void {
    for (const source of this.#sources) {
      try {
        source.stop()
        source.disconnect()
      } catch {
        // it had ended
      }
    }
    this.#sources = []
    this.#running = false
  }
}
