import type { NodeRecord } from '../../../../engine/index.ts'
import { MIXED, type Mixed } from '../../../shared/design/interaction.ts'

/**
 * Returns what a control shows for several layers: the value that they share, MIXED if their values differ, or null if
 * there are no layers.
 */
export const mixedValue = <Value>(
  values: readonly Value[],
  equal?: (a: Value, b: Value) => boolean,
): Value | Mixed | null => commonValue(values, (value) => value, equal)

/**
 * Like `mixedValue`, but for numbers. Numbers count as equal if their difference is too small to be visible in a field.
 */
export const mixedNumber = (values: readonly number[], tolerance = 0.005): number | Mixed | null =>
  mixedValue(values, (a, b) => Math.abs(a - b) <= tolerance)

/** Like `mixedValue`, but reads the value of each item with `read`, and stops at the first difference. */
export function commonValue<Item, Value>(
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
const isNearlyEqual = (a: Shown, b: Shown) =>
  typeof a === 'number' && typeof b === 'number' && Math.abs(a - b) <= 0.005

/** Like `commonValue`, but for numbers. `read` can also return MIXED, for an item that itself has several values. */
export const commonNumber = <Item>(items: readonly Item[], read: (item: Item, at: number) => Shown): Shown =>
  commonValue(items, read, isNearlyEqual)

/** Rounds a size or position to hundredths, as the panel shows it. Never returns -0. */
export const roundForPanel = (value: number): number => Math.round(value * 100) / 100 + 0

const refs = new WeakMap<readonly NodeRecord[], readonly string[]>()
let latestRefs: readonly string[] = []

/**
 * Returns the ids of layers. While the same layers stay selected, this returns the same array, so that components don't
 * render again.
 */
export function idsOf(nodes: readonly NodeRecord[]): readonly string[] {
  let known = refs.get(nodes)
  if (known) return known
  const same = latestRefs.length === nodes.length && nodes.every(({ guid }, at) => guid === latestRefs[at])
  known = latestRefs = same ? latestRefs : nodes.map(({ guid }) => guid)
  refs.set(nodes, known)
  return known
}
