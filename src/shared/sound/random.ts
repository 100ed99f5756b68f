/**
 * Generates the random numbers for a sound. The same seed always gives the same sequence. Code that requests its
 * numbers in another order therefore changes the sound.
 */
export class RandomGenerator {
  private state: number

  constructor(seed: number) {
    this.state = seed >>> 0 || 0x9e3779b9
  }

  /** Returns a number from 0 to 1, excluding 1. */
  next(): number {
    this.state = (this.state + 0x6d2b79f5) >>> 0
    let t = this.state
    t = Math.imul(t ^ (t >>> 15), t | 1)
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61)
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296
  }

  /** Returns a number from -1 to 1, excluding 1. */
  nextSigned(): number {
    return 2 * this.next() - 1
  }

  nextBetween(from: number, to: number): number {
    return from + (to - from) * this.next()
  }

  pick<T>(list: readonly T[]): T | undefined {
    return list[Math.floor(this.next() * list.length) % list.length]
  }
}
