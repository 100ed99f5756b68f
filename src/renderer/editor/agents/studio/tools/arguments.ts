/** What a manager gives has any type: whatever is no text counts as none. */
export const textIn = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
export const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.map(textIn).filter(Boolean) : []
