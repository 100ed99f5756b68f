/** Returns the smallest value of a list of any length. `Math.min(...values)` fails from about 100,000 values on. */
export const minOf = (values: readonly number[]): number =>
  values.reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY)

/** Returns the largest value of a list of any length. `Math.max(...values)` fails for very long lists. */
export const maxOf = (values: readonly number[]): number =>
  values.reduce((a, b) => Math.max(a, b), Number.NEGATIVE_INFINITY)
