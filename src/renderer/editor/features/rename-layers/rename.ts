export interface RenameRule {
  /** The text to replace in each name. If it's empty, whole names are replaced. */
  match: string
  /** The replacement, which can contain the placeholders in `PLACEHOLDERS`. */
  renameTo: string
  /** The lowest number that the placeholders for numbers insert. */
  start: number
}

/**
 * Placeholders in a replacement: the current name (or the part that matched), and numbers that increase from bottom to
 * top or from top to bottom.
 */
export const PLACEHOLDERS = { current: '$&', up: '$nn', down: '$NN' } as const

const PLACEHOLDER_PATTERN = /\$(?:&|nn|NN)/g

function fillPlaceholders(
  pattern: string,
  currentName: string,
  ascendingNumber: number,
  descendingNumber: number,
): string {
  const values: Readonly<Record<string, string>> = {
    [PLACEHOLDERS.current]: currentName,
    [PLACEHOLDERS.up]: `${ascendingNumber}`,
    [PLACEHOLDERS.down]: `${descendingNumber}`,
  }
  return pattern.replace(PLACEHOLDER_PATTERN, (token) => values[token]!)
}

/**
 * Returns new names for layers. `names` contains the current names as the layers panel lists them, from top to bottom.
 */
export function renameAll(names: readonly string[], { match, renameTo, start }: RenameRule): string[] {
  return names.map((name, i) => {
    const expanded = (current: string) =>
      fillPlaceholders(renameTo, current, start + names.length - 1 - i, start + i)
    if (match) return name.includes(match) ? name.replaceAll(match, () => expanded(match)) : name
    return renameTo ? expanded(name) : name
  })
}
