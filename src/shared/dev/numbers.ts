/** The short form in which code and panels write numbers: three decimals at most, no trailing zeros. */
export const num = (value: number): string => String(rounded(value, 3))
export const px = (value: number): string => `${num(value)}px`
export const percent = (value: number): string => `${num(value)}%`

/** What can't be worked out is 0, as is -0. */
export function rounded(value: number, digits: number): number {
  const scale = 10 ** digits
  return Math.round(value * scale) / scale || 0
}
