import type { FrameTelemetry } from '../engine.ts'

const FRAME_BINS = [4, 8, 12, 16, 24, 32, 50, 100]
const DROPPED_BINS = [0, 1, 2, 4, 8, 16]
const SLOW_FRAME_MS = 50
const MAX_SLOW_FRAMES = 20
/**
 * Pauses of at least this many milliseconds separate two movements, such as two drags. The time between them isn't
 * counted as dropped frames.
 */
const PAUSE_MS = 250
const MIN_REFRESH_MS = 4

/** Measures how long frames take to draw, and how many frames the display had to skip. */
export class Telemetry implements FrameTelemetry {
  #frames = new Map<string, number>()
  #dropped = new Map<string, number>()
  #count = 0
  #sum = 0
  #max = 0
  #slow: [frame: number, ms: number, end: number][] = []
  /** The display's refresh interval in milliseconds: the shortest time between two frames so far. */
  #refresh = Number.POSITIVE_INFINITY
  #end = -1

  recordFrame(durationMs: number, endTimeMs: number) {
    this.#count++
    this.#sum += durationMs
    this.#max = Math.max(this.#max, durationMs)
    countInBin(this.#frames, binNameOf(durationMs, FRAME_BINS))
    if (this.#end >= 0 && endTimeMs - this.#end < PAUSE_MS) {
      const interval = endTimeMs - this.#end
      if (interval >= MIN_REFRESH_MS) this.#refresh = Math.min(this.#refresh, interval)
      if (Number.isFinite(this.#refresh))
        countInBin(
          this.#dropped,
          binNameOf(Math.max(0, Math.round(interval / this.#refresh) - 1), DROPPED_BINS),
        )
    }
    this.#end = endTimeMs
    if (durationMs >= SLOW_FRAME_MS) {
      this.#slow.push([this.#count, Math.round(durationMs * 10) / 10, endTimeMs])
      if (this.#slow.length > MAX_SLOW_FRAMES) this.#slow.shift()
    }
  }

  report() {
    return {
      frame_count: this.#count,
      mean_frame_ms: this.#count ? Math.round((this.#sum / this.#count) * 100) / 100 : 0,
      max_frame_ms: Math.round(this.#max * 100) / 100,
      frames: Object.fromEntries(this.#frames),
      dropped: Object.fromEntries(this.#dropped),
      slow: [...this.#slow],
    }
  }

  reset() {
    this.#frames.clear()
    this.#dropped.clear()
    this.#count = this.#sum = this.#max = 0
    this.#slow = []
    this.#end = -1
  }
}

function countInBin(bins: Map<string, number>, bin: string) {
  bins.set(bin, (bins.get(bin) ?? 0) + 1)
}

/** Returns the name of the histogram bin for a value, which is the bin's upper limit. */
function binNameOf(value: number, ends: readonly number[]): string {
  for (const end of ends) if (value <= end) return `${end}`
  return `over_${ends.at(-1)}`
}
