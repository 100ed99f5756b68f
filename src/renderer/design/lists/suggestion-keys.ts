/**
 * Returns what a key does in a list of suggestions while the user types in a text field: the index of the line to
 * highlight, `take` to accept the highlighted line, or null for keys that the field itself handles.
 */
export function suggestionKeyAction(
  key: string,
  count: number,
  highlightedIndex: number,
): number | 'take' | null {
  if (count === 0) return null
  const line = Math.min(highlightedIndex, count - 1)
  if (key === 'ArrowDown') return (line + 1) % count
  if (key === 'ArrowUp') return (line - 1 + count) % count
  return key === 'Enter' || key === 'Tab' ? 'take' : null
}
