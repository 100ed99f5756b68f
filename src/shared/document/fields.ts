/**
 * Reads a field by its name. A loop over fields that reads them itself is compiled for the name at hand, and anew as
 * soon as another one comes: in a step over a thousand layers, twice for each of them.
 */
export const valueIn = (record: object, field: string): unknown => (record as Record<string, unknown>)[field]

/** The same for writing. */
export function putIn(record: object, field: string, value: unknown) {
  ;(record as Record<string, unknown>)[field] = value
}

/**
 * A record of many fields, as what a component shows, with those of another's few that it leaves out. Spreading the many
 * over the few would add them one by one, which takes ten times as long.
 */
export function withRest<T extends object>(many: T, few: object): T {
  const record = { ...many }
  for (const field in few) if (!(field in record)) putIn(record, field, valueIn(few, field))
  return record
}

const PLAIN_OBJECTS: ReadonlySet<string> = new Set(['guid', 'transform', 'size', 'editInfo', 'parentIndex'])

/** Whether a field holds a plain value, a place or the like, which names neither blobs nor pictures. */
export const isFlatValue = (field: string, value: unknown): boolean =>
  typeof value !== 'object' || PLAIN_OBJECTS.has(field)

/** Whether all of a change is like that. */
export function isFlat(change: object): boolean {
  for (const field in change) if (!isFlatValue(field, valueIn(change, field))) return false
  return true
}
