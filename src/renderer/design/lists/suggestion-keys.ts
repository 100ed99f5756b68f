/**
 * Returns what a key does in a list of suggestions while the user types in a text field: the index of the line to
 * highlight, `take` to accept the highlighted line, or null for keys that the field itself handles.
 */
export function suggestionKeyAction(
  key: string,
  suggestionCount: number,
  highlightedIndex: number,
): number | 'take' | null {
  if (suggestionCount === 0) return null
  const line = Math.min(highlightedIndex, suggestionCount - 1)
  if (key === 'ArrowDown') return (line + 1) % suggestionCount
  if (key === 'ArrowUp') return (line - 1 + suggestionCount) % suggestionCount
  return key === 'Enter' || key === 'Tab' ? 'take' : null
}
