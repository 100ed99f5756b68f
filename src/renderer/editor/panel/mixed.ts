import type { NodeRecord } from '../../../../engine/index.ts'
import { MIXED, type Mixed } from '../../../shared/design/interaction.ts'

/** What one control shows for several layers: the common value, MIXED when they differ, null for no layer. */
export const mixed = <Value>(
  values: readonly Value[],
  equal?: (a: Value, b: Value) => boolean,
): Value | Mixed | null => common(values, (value) => value, equal)

/** The same for numbers; closer than a field can show counts as equal. */
export const mixedNumber = (values: readonly number[], tolerance = 0.005): number | Mixed | null =>
  mixed(values, (a, b) => Math.abs(a - b) <= tolerance)

/** `mixed` of what `read` says of each layer; it stops at the first that differs. */
export function common<Item, Value>(
  items: readonly Item[],
  read: (item: Item, at: number) => Value,
  equal: (a: Value, b: Value) => boolean = Object.is,
): Value | Mixed | null {
  if (items.length === 0) return null
  const first = read(items[0] as Item, 0)
  for (let at = 1; at < items.length; at++) if (!equal(first, read(items[at] as Item, at))) return MIXED
  return first
}

type Shown = number | Mixed | null
const near = (a: Shown, b: Shown) =>
  typeof a === 'number' && typeof b === 'number' && Math.abs(a - b) <= 0.005

/** `read` answers MIXED for a layer that has several values itself. */
export const commonNumber = <Item>(items: readonly Item[], read: (item: Item, at: number) => Shown): Shown =>
  common(items, read, near)

/** Sizes and places as the panel shows them: hundredths, and never "-0". */
export const roundPanel = (value: number): number => Math.round(value * 100) / 100 + 0

const refs = new WeakMap<readonly NodeRecord[], readonly string[]>()
let latest: readonly string[] = []

/** The layers' ids: the same list from one step of a gesture to the next. */
export function refsOf(nodes: readonly NodeRecord[]): readonly string[] {
  let known = refs.get(nodes)
  if (known) return known
  const same = latest.length === nodes.length && nodes.every(({ guid }, at) => guid === latest[at])
  known = latest = same ? latest : nodes.map(({ guid }) => guid)
  refs.set(nodes, known)
  return known
}
