import type { Playback } from '../../../shared/motion/fields.ts'

export interface ClockOptions {
  /** Microseconds, as all times here but those of frames. */
  durationUs: number
  playback: Playback
  /** Once a frame while it runs, always with a whole number. */
  onTime: (timeUs: number) => void
  /** When a run that plays once has reported its end. */
  onEnd?: () => void
  raf?: (frame: (ms: number) => void) => number
  caf?: (handle: number) => void
  /** On the time base of the frames. */
  now?: () => number
  /** Where sound is; the playhead keeps to it while it plays. */
  master?: () => number | null
}

/** Turns animation frames into a playhead. Whoever makes it pauses it before letting it go. */
export class Clock {
  #durationUs: number
  #playback: Playback
  #timeUs = 0
  #direction = 1
  #running = false
  #handle = 0
  #lastMs = 0
  #onMaster = false
  readonly #options: ClockOptions
  readonly #raf: NonNullable<ClockOptions['raf']>
  readonly #caf: NonNullable<ClockOptions['caf']>
  readonly #now: NonNullable<ClockOptions['now']>

  constructor(options: ClockOptions) {
    this.#options = options
    this.#durationUs = Math.max(1, options.durationUs)
    this.#playback = options.playback
    this.#raf = options.raf ?? ((frame) => requestAnimationFrame(frame))
    this.#caf = options.caf ?? ((handle) => cancelAnimationFrame(handle))
    this.#now = options.now ?? (() => performance.now())
  }

  get playing(): boolean {
    return this.#running
  }
  get time(): number {
    return this.#timeUs
  }

  play(fromUs: number): void {
    const from = Math.max(0, fromUs)
    this.#timeUs = this.#playback === 'ONCE' && from >= this.#durationUs ? 0 : from
    this.#direction = 1
    this.#lastMs = this.#nowMs()
    if (this.#running) return
    this.#running = true
    this.#request()
  }

  pause(): void {
    if (!this.#running) return
    this.#running = false
    this.#caf(this.#handle)
    this.#handle = 0
  }

  seek(timeUs: number): void {
    this.#timeUs = Math.max(0, timeUs)
    this.#lastMs = this.#nowMs()
  }

  configure(durationUs: number, playback: Playback): void {
    this.#durationUs = Math.max(1, durationUs)
    this.#playback = playback
    // only ping-pong runs backwards: played once it would never reach its end
    if (playback !== 'PING_PONG') this.#direction = 1
  }

  tick(frameMs: number): void {
    if (!this.#running) return
    const master = this.#options.master?.() ?? null
    const reading = master ?? frameMs
    if ((master !== null) !== this.#onMaster) {
      // two time bases: the step from one to the other is no time
      this.#onMaster = master !== null
      this.#lastMs = reading
    }
    const elapsedUs = Math.max(0, reading - this.#lastMs) * 1000
    this.#lastMs = reading
    const time = this.#timeUs + this.#direction * elapsedUs
    if (this.#playback === 'ONCE' && time >= this.#durationUs) {
      this.#timeUs = this.#durationUs
      this.#running = false
      this.#handle = 0
      this.#options.onTime(this.#timeUs)
      this.#options.onEnd?.()
      return
    }
    this.#timeUs = Math.round(this.#within(time))
    this.#options.onTime(this.#timeUs)
    // the listener may have paused it, or paused and played again
    if (this.#running && this.#handle === 0) this.#request()
  }

  #within(time: number): number {
    const duration = this.#durationUs
    if (this.#playback === 'ONCE') return time
    if (this.#playback === 'LOOP') return ((time % duration) + duration) % duration
    if (time >= 0 && time <= duration) return time
    const round = ((time % (2 * duration)) + 2 * duration) % (2 * duration)
    // an odd number of bounces turns it round
    const bounces = time > duration ? Math.ceil(time / duration) - 1 : Math.ceil(-time / duration)
    if (bounces % 2 === 1) this.#direction = -this.#direction
    return round > duration ? 2 * duration - round : round
  }

  #request(): void {
    this.#handle = this.#raf((ms) => {
      this.#handle = 0
      this.tick(ms)
    })
  }

  #nowMs(): number {
    const master = this.#options.master?.() ?? null
    this.#onMaster = master !== null
    return master ?? this.#now()
  }
}
