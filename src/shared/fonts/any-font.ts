/**
 * A family that no font is called: whoever asks for it gets any font that has the sign. So the last resort goes the
 * way of all other fonts.
 */
export const anyFontWith = (codePoint: number): string =>
  `Any font with U+${codePoint.toString(16).toUpperCase().padStart(4, '0')}`

/** The sign that such a name asks for; null for a family of its own. */
export function signWanted(family: string): number | null {
  const digits = /^Any font with U\+([0-9A-F]{4,6})$/.exec(family)?.[1]
  return digits ? Number.parseInt(digits, 16) : null
}
