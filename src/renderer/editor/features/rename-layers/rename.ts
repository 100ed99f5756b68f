export interface RenameRule {
  /** The part of each name that is replaced; empty for the whole. */
  match: string
  /** With the tokens below. */
  renameTo: string
  /** The first number. */
  start: number
}

/** What a pattern may hold: the name or the part that matched, and numbers that grow upwards or downwards. */
export const TOKENS = { current: '$&', up: '$nn', down: '$NN' } as const

const TOKEN = /\$(?:&|nn|NN)/g

function expandRename(pattern: string, current: string, up: number, down: number): string {
  const values: Readonly<Record<string, string>> = {
    [TOKENS.current]: current,
    [TOKENS.up]: `${up}`,
    [TOKENS.down]: `${down}`,
  }
  return pattern.replace(TOKEN, (token) => values[token]!)
}

/** New names for layers that are listed from top to bottom. */
export function renameAll(names: readonly string[], { match, renameTo, start }: RenameRule): string[] {
  return names.map((name, i) => {
    const expanded = (current: string) =>
      expandRename(renameTo, current, start + names.length - 1 - i, start + i)
    if (match) return name.includes(match) ? name.replaceAll(match, () => expanded(match)) : name
    return renameTo ? expanded(name) : name
  })
}
