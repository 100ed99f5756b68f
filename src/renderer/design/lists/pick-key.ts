/**
 * What a key does in a list that shows while one types, with the focus in the field: another line, the line that it
 * takes, or null for a key of the field's own.
 */
export function pickKey(key: string, count: number, at: number): number | 'take' | null {
  if (count === 0) return null
  const line = Math.min(at, count - 1)
  if (key === 'ArrowDown') return (line + 1) % count
  if (key === 'ArrowUp') return (line - 1 + count) % count
  return key === 'Enter' || key === 'Tab' ? 'take' : null
}
