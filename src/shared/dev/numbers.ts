/** Formats a number for code and panels, with at most three decimals and without trailing zeros. */
export const formatShortNumber = (value: number): string => String(roundToDigits(value, 3))
export const formatPixels = (value: number): string => `${formatShortNumber(value)}px`
export const formatPercent = (value: number): string => `${formatShortNumber(value)}%`

/** Rounds a number to the given decimals. NaN and -0 become 0. */
export function roundToDigits(value: number, digits: number): number {
  const scale = 10 ** digits
  return Math.round(value * scale) / scale || 0
}
