/**
 * Limits for importing one SVG file. A few lines can refer to each other so often that they describe billions of
 * shapes. So what is read and created is counted, not only the size of the file.
 */
export const LIMITS = {
  /** The size of the file. Its text is in memory twice for a moment. */
  bytes: 256_000_000,
  /** The length of the text without its embedded images, which aren't read, but including replaced entities. */
  characters: 32_000_000,
  /** The number of elements and style rules. */
  elements: 500_000,
  /** The number of characters that are read again whenever an element, a rule or a gradient is used. */
  work: 64_000_000,
  shapes: 50_000,
  /** The number of shapes, groups and masks. */
  layers: 100_000,
  segments: 500_000,
  /** The number of dashes in strokes. Each dash is computed whenever its stroke is drawn. */
  dashes: 5_000_000,
  /** The number of colour stops in one gradient. */
  stops: 1024,
  /** How deeply elements can be nested, including those reached through references. */
  depth: 100,
} as const

type LimitName = 'characters' | 'elements' | 'work' | 'shapes' | 'layers' | 'segments' | 'dashes'

/** Stops an import that exceeds a limit. Importing only a part would be mistaken for the whole drawing. */
export class TooLargeError extends Error {}

export class ImportBudget {
  readonly #left: Record<LimitName, number> = { ...LIMITS }
  #depth = 0

  /** Subtracts an amount from what is left of a limit. Throws `TooLargeError` if nothing is left. */
  spend(limit: LimitName, amount = 1): void {
    this.#left[limit] -= amount
    if (this.#left[limit] < 0) throw new TooLargeError(limit)
  }

  /** Calls a function for the next nesting level. Throws `TooLargeError` if there are too many levels. */
  runNested<T>(run: () => T): T {
    if (this.#depth >= LIMITS.depth) throw new TooLargeError('depth')
    this.#depth++
    try {
      return run()
    } finally {
      this.#depth--
    }
  }
}
