/**
 * Functions for the names of variables. A name is a path of groups, separated by "/". Groups aren't stored anywhere
 * else.
 */

export function splitName(name: string): { group: string; leaf: string } {
  const at = name.lastIndexOf('/')
  return { group: at < 0 ? '' : name.slice(0, at), leaf: name.slice(at + 1) }
}

/** How many levels of groups are shown in lists. Variables in deeper groups are shown in the last level. */
const MAX_LISTED_LEVELS = 50

/** Returns the group under which lists show a variable. */
export const groupInLists = (name: string) => splitName(name).group.split('/', MAX_LISTED_LEVELS).join('/')

export const joinGroupName = (group: string, leaf: string) => (group ? `${group}/${leaf}` : leaf)

/** Removes empty parts and surrounding spaces from a name. Returns an empty text if nothing is left. */
export function cleanVariableName(name: string): string {
  return name
    .split('/')
    .map((part) => part.trim())
    .filter(Boolean)
    .join('/')
}

/**
 * Returns `base` if this name is free. Otherwise adds a number: if "Color 3" is the highest existing name, the result
 * is "Color 4".
 */
export function nextFreeName(base: string, taken: Iterable<string>): string {
  const names = new Set(taken)
  if (!names.has(base)) return base
  let highest = 1
  for (const name of names) {
    if (!name.startsWith(`${base} `)) continue
    const number = name.slice(base.length + 1)
    if (/^\d+$/.test(number)) highest = Math.max(highest, Number(number))
  }
  return `${base} ${highest + 1}`
}

/** Removes the number at the end of a name, so that copies continue the numbering of the original. */
export const withoutTrailingNumber = (name: string) => name.replace(/ \d+$/, '')

export interface NameGroup {
  /** The full path of the group. */
  path: string
  /** The last part of the group's path. */
  name: string
  /** The number of variables in the group, including those in nested groups. */
  count: number
  children: NameGroup[]
}

export function buildGroupTree(names: Iterable<string>): NameGroup[] {
  const top: NameGroup[] = []
  for (const name of names) {
    let level = top
    let path = ''
    for (const part of name.split('/').slice(0, -1)) {
      path = joinGroupName(path, part)
      let group = level.find((each) => each.name === part)
      if (!group) level.push((group = { path, name: part, count: 0, children: [] }))
      group.count++
      level = group.children
    }
  }
  return top
}

/** Sorts variables as the table shows them: first those directly in a group, then its nested groups. */
export function sortByGroup<V extends { name: string }>(
  variables: readonly V[],
  pathOf = ({ name }: V) => groupInLists(name),
): V[] {
  interface Group {
    own: V[]
    groups: Group[]
  }
  const groups = new Map<string, Group>([['', { own: [], groups: [] }]])
  const groupOf = (path: string): Group => {
    let group = groups.get(path)
    if (!group) {
      const parent = groupOf(splitName(path).group)
      group = { own: [], groups: [] }
      groups.set(path, group)
      parent.groups.push(group)
    }
    return group
  }
  for (const variable of variables) groupOf(pathOf(variable)).own.push(variable)
  const listed = ({ own, groups: inner }: Group): V[] => [...own, ...inner.flatMap(listed)]
  return listed(groups.get('')!)
}

/** Returns a variable's name after its group `from` was renamed to `to`. Null if the variable isn't in that group. */
export function nameAfterGroupRename(name: string, from: string, to: string): string | null {
  return name.startsWith(`${from}/`) ? joinGroupName(to, name.slice(from.length + 1)) : null
}
