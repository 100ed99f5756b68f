import { sameValue } from './values.ts'

/**
 * Fills, effects and their like have no names: whatever means one of them holds its place in their list. When somebody
 * changes the list, keyframes, the panel's rows and what is open for an entry ask here where it went.
 */

const USUAL = { type: 'SOLID', visible: true, opacity: 1, blendMode: 'NORMAL' }
const isSame = (a: object, b: object) => a === b || sameValue({ ...USUAL, ...a }, { ...USUAL, ...b })

/** Where each entry went; null for those that are gone. An entry that changed stays where it was. */
export function wentTo(before: readonly object[], after: readonly object[]): (number | null)[] {
  const known: object[] = []
  const looks = (entry: object) => {
    const at = known.findIndex((each) => isSame(each, entry))
    return at < 0 ? known.push(entry) - 1 : at
  }
  // mostly a single entry differs, and looking into them takes longest
  const isWhole = before.length === after.length && before.every((entry, at) => entry === after[at])
  return isWhole ? [...before.keys()] : looksWentTo(before.map(looks), after.map(looks))
}

/** The same for entries that are told apart by a value. */
export function looksWentTo(
  before: readonly (string | number)[],
  after: readonly (string | number)[],
): (number | null)[] {
  const to: (number | null)[] = before.map(() => null)
  const least = Math.min(before.length, after.length)
  // equal entries are many: what stands before and behind a change says which of them it met
  let start = 0
  while (start < least && before[start] === after[start]) to[start] = start++
  let end = 0
  while (end < least - start && before.at(-1 - end) === after.at(-1 - end)) {
    end++
    to[before.length - end] = after.length - end
  }
  const old = [...before.keys()].slice(start, before.length - end)
  const free = new Set([...after.keys()].slice(start, after.length - end))
  const put = (from: number, at: number | undefined) => {
    if (to[from] !== null || at === undefined || !free.delete(at)) return
    to[from] = at
  }
  const fewer = after.length < before.length
  if (!fewer) for (const at of old) if (before[at] === after[at]) put(at, at)
  const places = new Map<string | number, number[]>()
  for (const at of free) {
    const alike = places.get(after[at]!)
    if (alike) alike.push(at)
    else places.set(after[at]!, [at])
  }
  for (const from of old) if (to[from] === null) put(from, places.get(before[from]!)?.shift())
  if (fewer) return to
  for (const at of old) put(at, at)
  if (after.length === before.length) for (const from of old) put(from, free.values().next().value)
  return to
}

export const isMoved = (to: readonly (number | null)[]): boolean => to.some((at, i) => at !== i)

/** Names for the entries of a list, which they keep while others come, go and move. */
export class EntryNames {
  #list: readonly object[] = []
  #names: readonly number[] = []
  #owner = ''
  #made = 0

  /** Another owner's entries take over the names in turn: a panel uses its rows again. */
  of(list: readonly object[], owner = ''): readonly number[] {
    if (list === this.#list && owner === this.#owner) return this.#names
    const names: (number | undefined)[] = list.map(() => undefined)
    const to = owner === this.#owner ? wentTo(this.#list, list) : [...this.#names.keys()]
    for (const [from, at] of to.entries()) if (at !== null && at < list.length) names[at] = this.#names[from]
    this.#list = list
    this.#owner = owner
    return (this.#names = names.map((name) => name ?? this.#made++))
  }
}
