/** Returns a typed text as one line with at most `maxLength` characters. Returns "" if the value isn't a string. */
export function toOneLine(value: unknown, maxLength: number): string {
  if (typeof value !== 'string') return ''
  const line = value
    .replace(/\s+/g, ' ')
    .replace(/[\x00-\x1f\x7f]/g, '')
    .trim()
  // split into whole characters, so that an emoji isn't cut in half
  return [...line].slice(0, maxLength).join('').trim()
}
