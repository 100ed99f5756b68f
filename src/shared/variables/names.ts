/** Names are paths: groups and leaf joined by "/". Groups are stored nowhere else. */

export function splitName(name: string): { group: string; leaf: string } {
  const at = name.lastIndexOf('/')
  return { group: at < 0 ? '' : name.slice(0, at), leaf: name.slice(at + 1) }
}

/** Lists draw each group inside the one around it, so what lies deeper than this counts to the last. */
const MOST_LEVELS = 50

/** The group under which lists show a name. */
export const listedGroup = (name: string) => splitName(name).group.split('/', MOST_LEVELS).join('/')

export const inGroup = (group: string, leaf: string) => (group ? `${group}/${leaf}` : leaf)

/** Without empty parts; an empty answer means that nothing usable was left. */
export function cleanName(name: string): string {
  return name
    .split('/')
    .map((part) => part.trim())
    .filter(Boolean)
    .join('/')
}

/** `base`, or `base` with the number after the highest that is taken. */
export function nextName(base: string, taken: Iterable<string>): string {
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

/** Copies count on from the name they were made from. */
export const stripNumber = (name: string) => name.replace(/ \d+$/, '')

export interface NameGroup {
  /** The whole path. */
  path: string
  /** Its last part. */
  name: string
  /** Names inside it, at any depth. */
  count: number
  children: NameGroup[]
}

export function groupTree(names: Iterable<string>): NameGroup[] {
  const top: NameGroup[] = []
  for (const name of names) {
    let level = top
    let path = ''
    for (const part of name.split('/').slice(0, -1)) {
      path = inGroup(path, part)
      let group = level.find((each) => each.name === part)
      if (!group) level.push((group = { path, name: part, count: 0, children: [] }))
      group.count++
      level = group.children
    }
  }
  return top
}

/** As the variables table lists them: a group's own variables first, then the groups in it. */
export function tableOrder<V extends { name: string }>(
  variables: readonly V[],
  pathOf = ({ name }: V) => listedGroup(name),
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

/** The name with its group `from` replaced; null when it doesn't lie in it. */
export function renameGroupIn(name: string, from: string, to: string): string | null {
  return name.startsWith(`${from}/`) ? inGroup(to, name.slice(from.length + 1)) : null
}
