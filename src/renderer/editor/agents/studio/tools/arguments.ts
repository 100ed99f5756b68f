/**
 * Returns an argument's text without surrounding spaces, or an empty text if it has another type. Models may pass
 * anything.
 */
export const readText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
/** Returns the texts of a list argument, without empty ones and other types. */
export const readTexts = (value: unknown): string[] =>
  Array.isArray(value) ? value.map(readText).filter(Boolean) : []
