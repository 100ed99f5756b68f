/**
 * Returns an argument's text without surrounding spaces, or an empty text if it has another type. Models may pass
 * anything.
 */
export const textIn = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
/** Returns the texts of a list argument, without empty ones and other types. */
export const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.map(textIn).filter(Boolean) : []
