import { guidKey, type Message } from '../../src/shared/schema/index.ts'

/** Returns a document's records as JSON, by id. Leaves out who edited them and when. */
export const recordsAsJson = ({ nodeChanges = [] }: Message): Map<string, string> =>
  new Map(
    nodeChanges.map(({ editInfo, ...record }) => [
      guidKey(record.guid!),
      JSON.stringify(record, withSortedKeys),
    ]),
  )

const withSortedKeys = (_: string, value: unknown) => {
  if (typeof value === 'bigint') return `${value}`
  if (typeof value !== 'object' || value === null || Array.isArray(value) || ArrayBuffer.isView(value))
    return value
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
}

/** Describes the first record that differs, or returns null if none does. */
export function describeFirstDifference(
  before: ReadonlyMap<string, string>,
  after: ReadonlyMap<string, string>,
) {
  for (const key of new Set([...before.keys(), ...after.keys()])) {
    const [was, is] = [before.get(key), after.get(key)]
    const unlike = was !== is && describeDifferences(was, is)
    if (unlike) return `${key}: ${unlike}`
  }
  return null
}

/** Describes all fields that differ between two records. Returns an empty string if they are equal. */
export function describeDifferences(before: string | undefined, after: string | undefined): string {
  if (!before || !after) return before ? 'it is gone' : 'it is still there'
  const [a, b] = [JSON.parse(before), JSON.parse(after)]
  return Object.keys({ ...a, ...b })
    .filter((each) => !isNearlyEqual(a[each], b[each]))
    .map((each) => `${each} ${JSON.stringify(a[each])} became ${JSON.stringify(b[each])}`.slice(0, 400))
    .join(', ')
}

/** Whether two values are equal apart from rounding. Layout computes with more digits than records store. */
function isNearlyEqual(a: unknown, b: unknown): boolean {
  if (typeof a === 'number' && typeof b === 'number') return Math.abs(a - b) < 0.06
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return a === b
  return Object.keys({ ...a, ...b }).every((key) => isNearlyEqual(a[key as never], b[key as never]))
}
