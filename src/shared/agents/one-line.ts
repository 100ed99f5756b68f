/** What people typed, as one line of at most so many characters; empty for what is no text. */
export function oneLine(value: unknown, most: number): string {
  if (typeof value !== 'string') return ''
  const line = value
    .replace(/\s+/g, ' ')
    .replace(/[\x00-\x1f\x7f]/g, '')
    .trim()
  // by characters, so that none is split
  return [...line].slice(0, most).join('').trim()
}
