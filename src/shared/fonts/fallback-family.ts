/**
 * Returns the name of an imaginary font family that represents any font with a certain character. Fallback fonts can
 * then be requested in the same way as all other fonts.
 */
export const fallbackFamilyFor = (codePoint: number): string =>
  `Any font with U+${codePoint.toString(16).toUpperCase().padStart(4, '0')}`

/**
 * Returns the character for a name that `fallbackFamilyFor` has returned. Returns null for the name of a real family.
 */
export function characterOfFallbackFamily(family: string): number | null {
  const digits = /^Any font with U\+([0-9A-F]{4,6})$/.exec(family)?.[1]
  return digits ? Number.parseInt(digits, 16) : null
}
