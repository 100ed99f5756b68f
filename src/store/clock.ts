/** The source of the current time, in ms since 1970. Tests replace it. */
export interface Clock {
  now(): number
}

export const systemClock: Clock = { now: () => Date.now() }

/** Upper limit for the counter in a timestamp, which has three base-36 digits. */
const COUNTER_LIMIT = 36 ** 3
const STAMP = /^([0-9a-z]{9})\.([0-9a-z]{3})\.[0-9a-z]{2}$/

/**
 * Formats a timestamp, for example `0mjqy6dxc.000.01`: milliseconds, a counter and the device's number, in base 36. All
 * parts have fixed widths, so timestamps sort correctly as strings.
 */
export function formatHlc(ms: number, counter: number, deviceOrdinal: number): string {
  const digits = (value: number, width: number) => value.toString(36).padStart(width, '0')
  return `${digits(ms, 9)}.${digits(counter, 3)}.${digits(deviceOrdinal, 2)}`
}

/** Returns a timestamp's milliseconds and counter, or null if the text isn't a timestamp. */
export function parseHlc(hlc: string): { ms: number; counter: number } | null {
  const match = STAMP.exec(hlc)
  return match && { ms: Number.parseInt(match[1]!, 36), counter: Number.parseInt(match[2]!, 36) }
}

/**
 * A hybrid logical clock. Each new timestamp is later than all timestamps that the clock has returned or observed
 * before, even if the system clock is set back.
 */
export class HlcClock {
  #lastMs = 0
  #counter = 0

  constructor(
    private deviceOrdinal: number,
    private readonly clock: Clock = systemClock,
  ) {}

  now(): string {
    const ms = this.clock.now()
    if (ms > this.#lastMs) {
      this.#lastMs = ms
      this.#counter = 0
    } else if (++this.#counter === COUNTER_LIMIT) {
      this.#lastMs++
      this.#counter = 0
    }
    return formatHlc(this.#lastMs, this.#counter, this.deviceOrdinal)
  }

  /**
   * Makes later timestamps greater than `hlc`, which was read from a saved record. Ignores text that isn't a timestamp.
   */
  observe(hlc: string): void {
    const seen = parseHlc(hlc)
    if (!seen) return
    if (seen.ms > this.#lastMs || (seen.ms === this.#lastMs && seen.counter > this.#counter)) {
      this.#lastMs = seen.ms
      this.#counter = seen.counter
    }
  }

  setDeviceOrdinal(ordinal: number): void {
    this.deviceOrdinal = ordinal
  }
}
