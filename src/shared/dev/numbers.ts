/** Formats a number for code and panels, with at most three decimals and without trailing zeros. */
export const num = (value: number): string => String(rounded(value, 3))
export const px = (value: number): string => `${num(value)}px`
export const percent = (value: number): string => `${num(value)}%`

/** Rounds a number to the given decimals. NaN and -0 become 0. */
export function rounded(value: number, digits: number): number {
  const scale = 10 ** digits
  return Math.round(value * scale) / scale || 0
}
