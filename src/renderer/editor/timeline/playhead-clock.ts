import type { Playback } from '../../../shared/motion/keyframe-fields.ts'

export interface ClockOptions {
  durationUs: number
  playback: Playback
  /** Called in each frame while the clock is running. The time is always an integer. */
  onTime: (timeUs: number) => void
  /** Called when a timeline that plays only once has reached its end. */
  onEnd?: () => void
  raf?: (frame: (ms: number) => void) => number
  caf?: (handle: number) => void
  /** Returns the present time in ms, on the same clock as animation frames. */
  now?: () => number
  /**
   * Returns the time of the audio clock in ms, or null if no sound is playing. While there is sound, the playhead
   * follows it.
   */
  master?: () => number | null
}

/** Moves a playhead with each animation frame. The clock must be paused before it is discarded. */
export class PlayheadClock {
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
    this.#requestFrame()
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
    // Only "ping-pong" can play backwards. If the old direction stayed, a timeline that plays once would never reach
    // its end.
    if (playback !== 'PING_PONG') this.#direction = 1
  }

  tick(frameMs: number): void {
    if (!this.#running) return
    const master = this.#options.master?.() ?? null
    const reading = master ?? frameMs
    if ((master !== null) !== this.#onMaster) {
      // The audio clock and the animation frames have different starting points. When switching from one to the other,
      // continue without a jump.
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
    this.#timeUs = Math.round(this.#wrapTime(time))
    this.#options.onTime(this.#timeUs)
    // check again, because the listener may have paused the clock, or even restarted it
    if (this.#running && this.#handle === 0) this.#requestFrame()
  }

  #wrapTime(time: number): number {
    const duration = this.#durationUs
    if (this.#playback === 'ONCE') return time
    if (this.#playback === 'LOOP') return ((time % duration) + duration) % duration
    if (time >= 0 && time <= duration) return time
    const round = ((time % (2 * duration)) + 2 * duration) % (2 * duration)
    // after an odd number of turns, the playhead moves in the other direction
    const bounces = time > duration ? Math.ceil(time / duration) - 1 : Math.ceil(-time / duration)
    if (bounces % 2 === 1) this.#direction = -this.#direction
    return round > duration ? 2 * duration - round : round
  }

  #requestFrame(): void {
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
