/**
 * What one drawing may cost. A few lines of markup can refer to each other until they stand for billions of
 * shapes, so the limits count what is read and made, not only the text.
 */
export const LIMITS = {
  /** Of the file: its text is in memory twice for a moment */
  bytes: 256_000_000,
  /** Of the text without its pictures, which are never read, and with what its entities add */
  characters: 32_000_000,
  /** Style rules among them */
  elements: 500_000,
  /** Characters read again for every use of an element, a rule or a gradient */
  work: 64_000_000,
  shapes: 50_000,
  /** Shapes, with the groups and masks around them */
  layers: 100_000,
  segments: 500_000,
  /** Each is cut and outlined whenever its line is drawn */
  dashes: 5_000_000,
  /** Of one gradient */
  stops: 1024,
  /** Elements in one another, those reached by references too */
  depth: 100,
} as const

type Counted = 'characters' | 'elements' | 'work' | 'shapes' | 'layers' | 'segments' | 'dashes'

/** Ends an import: half a drawing would pass for the whole one. */
export class TooLarge extends Error {}

export class Budget {
  readonly #left: Record<Counted, number> = { ...LIMITS }
  #depth = 0

  spend(what: Counted, amount = 1): void {
    this.#left[what] -= amount
    if (this.#left[what] < 0) throw new TooLarge(what)
  }

  /** Runs one level further down. */
  deeper<T>(run: () => T): T {
    if (this.#depth >= LIMITS.depth) throw new TooLarge('depth')
    this.#depth++
    try {
      return run()
    } finally {
      this.#depth--
    }
  }
}
