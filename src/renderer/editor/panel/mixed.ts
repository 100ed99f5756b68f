import type { NodeRecord } from '../../../../engine/index.ts'
import { MIXED, type Mixed } from '../../../shared/design/interaction.ts'

/** What one control shows for several layers: the common value, MIXED when they differ, null for no layer. */
export function mixed<Value>(
  values: readonly Value[],
  equal: (a: Value, b: Value) => boolean = Object.is,
): Value | Mixed | null {
  const [first, ...others] = values
  if (values.length === 0) return null
  return others.every((value) => equal(first as Value, value)) ? (first as Value) : MIXED
}

/** The same for numbers; closer than a field can show counts as equal. */
export const mixedNumber = (values: readonly number[], tolerance = 0.005): number | Mixed | null =>
  mixed(values, (a, b) => Math.abs(a - b) <= tolerance)

/** Sizes and places as the panel shows them: hundredths, and never "-0". */
export const roundPanel = (value: number): number => Math.round(value * 100) / 100 + 0

export const refsOf = (nodes: readonly NodeRecord[]): string[] => nodes.map((node) => node.guid)
