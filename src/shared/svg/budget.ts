/**
 * Limits for importing one SVG file. Limiting the size of the file isn't enough: a few lines that refer to each other
 * can describe billions of shapes. The import therefore also counts what it reads and creates.
 */
export const LIMITS = {
  /** The size of the file in bytes. Its text is briefly in memory twice. */
  bytes: 256_000_000,
  /** The length of the text that is read. Embedded images don't count, but the text that replaces entities does. */
  characters: 32_000_000,
  /** The number of elements and style rules. */
  elements: 500_000,
  /**
   * The number of characters that are read in attributes and style rules. They count again whenever an element, a rule
   * or a gradient is reused.
   */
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

/**
 * Thrown if an import exceeds a limit. Nothing is imported then, because users would mistake a part for the whole
 * drawing.
 */
export class TooLargeError extends Error {}

export class ImportBudget {
  readonly #left: Record<LimitName, number> = { ...LIMITS }
  #depth = 0

  /** Subtracts an amount from the remaining budget of a limit. Throws `TooLargeError` if the budget is exceeded. */
  spend(limit: LimitName, amount = 1): void {
    this.#left[limit] -= amount
    if (this.#left[limit] < 0) throw new TooLargeError(limit)
  }

  /** Calls a function that reads a nested element. Throws `TooLargeError` if elements are nested too deeply. */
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
