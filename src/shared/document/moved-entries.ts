import { deepEqual } from './schema-values.ts'

/**
 * Finds out where the entries of a list are after the list was changed. Fills, effects and similar entries have no ids,
 * so keyframes, the panel's rows and open dialogs refer to them by their index.
 */

/** Default values for fields that a fill or effect doesn't store. */
const DEFAULT_VALUES = { type: 'SOLID', visible: true, opacity: 1, blendMode: 'NORMAL' }
const isSameEntry = (a: object, b: object) =>
  a === b || deepEqual({ ...DEFAULT_VALUES, ...a }, { ...DEFAULT_VALUES, ...b })

/**
 * Returns the new index of each entry of `before`, or null if it was removed. An entry whose values were changed keeps
 * its index if possible.
 */
export function mapOldToNewEntryIndices(
  before: readonly object[],
  after: readonly object[],
): (number | null)[] {
  const known: object[] = []
  const looks = (entry: object) => {
    const at = known.findIndex((each) => isSameEntry(each, entry))
    return at < 0 ? known.push(entry) - 1 : at
  }
  // unchanged lists are recognised by their objects, since comparing the values takes longest
  const isWhole = before.length === after.length && before.every((entry, at) => entry === after[at])
  return isWhole ? [...before.keys()] : mapOldToNewIndices(before.map(looks), after.map(looks))
}

/** Like `mapOldToNewEntryIndices`, but for lists in which each entry is represented by a number or text. */
export function mapOldToNewIndices(
  before: readonly (string | number)[],
  after: readonly (string | number)[],
): (number | null)[] {
  const to: (number | null)[] = before.map(() => null)
  const least = Math.min(before.length, after.length)
  // Several entries may be equal. The unchanged ones before and after a change tell which of them was meant.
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

/**
 * Whether any entry was moved or removed. `newIndices` contains the new index of each entry, or null if it was removed.
 */
export const hasMovedEntries = (newIndices: readonly (number | null)[]): boolean =>
  newIndices.some((at, i) => at !== i)

/** Assigns ids to the entries of a list. An entry keeps its id when other entries are added, removed or moved. */
export class EntryIds {
  #list: readonly object[] = []
  #names: readonly number[] = []
  #owner = ''
  #made = 0

  /**
   * Returns the ids of the entries in a list. `ownerKey` identifies the list, for example by its layer. When the list
   * of another owner is shown, its entries get the previous ids in the same order, so that a panel can reuse its rows.
   */
  assignIds(entries: readonly object[], ownerKey = ''): readonly number[] {
    if (entries === this.#list && ownerKey === this.#owner) return this.#names
    const names: (number | undefined)[] = entries.map(() => undefined)
    const to =
      ownerKey === this.#owner ? mapOldToNewEntryIndices(this.#list, entries) : [...this.#names.keys()]
    for (const [from, at] of to.entries())
      if (at !== null && at < entries.length) names[at] = this.#names[from]
    this.#list = entries
    this.#owner = ownerKey
    return (this.#names = names.map((name) => name ?? this.#made++))
  }
}
