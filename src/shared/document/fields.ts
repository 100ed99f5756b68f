/**
 * Reads a field by its name. Loops over many fields should use this function. If a loop reads the fields itself,
 * JavaScript engines compile it for one field name, and again whenever the name changes. In a step over a thousand
 * layers, this would happen twice for each layer.
 */
export const readField = (record: object, field: string): unknown =>
  (record as Record<string, unknown>)[field]

/** Writes a field by its name. Loops over many fields should use this function, for the same reason as `readField`. */
export function writeField(record: object, field: string, value: unknown) {
  ;(record as Record<string, unknown>)[field] = value
}

/**
 * Returns a record with the fields of both, where those of `fields` take precedence. It copies the larger record first,
 * which is ten times faster than `{ ...fallbacks, ...fields }`: that would add the many fields one by one.
 */
export function withMissingFields<T extends object>(fields: T, fallbacks: object): T {
  const record = { ...fields }
  for (const field in fallbacks)
    if (!(field in record)) writeField(record, field, readField(fallbacks, field))
  return record
}

const PLAIN_OBJECTS: ReadonlySet<string> = new Set(['guid', 'transform', 'size', 'editInfo', 'parentIndex'])

/**
 * Whether a field's value can't contain references to blobs or images, because it is a primitive or a simple object
 * such as a transform or a size.
 */
export const isValueWithoutBlobs = (field: string, value: unknown): boolean =>
  typeof value !== 'object' || PLAIN_OBJECTS.has(field)

/** Whether none of a change's fields can contain references to blobs or images. */
export function isChangeWithoutBlobs(change: object): boolean {
  for (const field in change) if (!isValueWithoutBlobs(field, readField(change, field))) return false
  return true
}
