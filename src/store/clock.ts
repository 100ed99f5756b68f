/** Milliseconds since the epoch. */
export interface Clock {
  now(): number
}

export const systemClock: Clock = { now: () => Date.now() }

/** Three base-36 digits. */
const COUNTER_LIMIT = 36 ** 3
const STAMP = /^([0-9a-z]{9})\.([0-9a-z]{3})\.[0-9a-z]{2}$/

/** 16 characters: milliseconds, counter and device in fixed widths, so that stamps order as texts. */
export function formatHlc(ms: number, counter: number, deviceOrdinal: number): string {
  const digits = (value: number, width: number) => value.toString(36).padStart(width, '0')
  return `${digits(ms, 9)}.${digits(counter, 3)}.${digits(deviceOrdinal, 2)}`
}

/** Null for a text that isn't a stamp. */
export function parseHlc(hlc: string): { ms: number; counter: number } | null {
  const match = STAMP.exec(hlc)
  return match && { ms: Number.parseInt(match[1]!, 36), counter: Number.parseInt(match[2]!, 36) }
}

/** The store's hybrid logical clock: each stamp is later than every stamp it made or observed before. */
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

  /** A text that isn't a stamp changes nothing. */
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
