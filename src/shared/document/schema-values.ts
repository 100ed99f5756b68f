// Functions that convert, search and compare values of any schema type. Functions that change a value return a copy,
// which shares all unchanged parts with the original. Only with `canModify` they modify the value itself.
import type { NodeChange, SchemaModel } from '../schema/index.ts'
import { readField } from './fields.ts'

export type RecordValues = Record<string, unknown>

/** Tells where a nested value was found: in which field of which schema type. */
export interface ValueLocation {
  /** Whether the value is an element of a list. */
  inArray: boolean
  /** The field that contains the value. Empty for the outermost value. */
  field: string
  /** The schema type that has this field. Empty for the outermost value. */
  parent: string
}

const TOP: ValueLocation = { inArray: false, field: '', parent: '' }

/** Returns the replacement for a value of the schema type `def`, or undefined to remove the value. */
export type ReplaceValue = (def: string, value: RecordValues, place: ValueLocation) => unknown

/**
 * Replaces every nested value whose schema type is in `targetTypes` by the result of `replaceValue`, innermost values
 * first. Returns the same object if nothing changed. With `canModify`, `value` is modified itself instead of being
 * copied.
 */
export function mapNestedValues(
  model: SchemaModel,
  typeName: string,
  value: unknown,
  targetTypes: ReadonlySet<string>,
  replaceValue: ReplaceValue,
  canModify = false,
): unknown {
  const isRecord =
    typeof value === 'object' &&
    value !== null &&
    model.has(typeName) &&
    model.definition(typeName).kind !== 'ENUM'
  return isRecord
    ? mapRecord(model, typeName, value as RecordValues, targetTypes, replaceValue, TOP, canModify)
    : value
}

function mapRecord(
  model: SchemaModel,
  typeName: string,
  source: RecordValues,
  targetTypes: ReadonlySet<string>,
  replaceValue: ReplaceValue,
  place: ValueLocation,
  canModify = false,
): unknown {
  let result = source
  const fields = model.fieldsThatCanContain(typeName, targetTypes)
  if (fields.size > 0) {
    for (const key in source) {
      const field = fields.get(key)
      const old = source[key]
      if (field === undefined || typeof old !== 'object' || old === null) continue
      const mapped = field.isArray
        ? mapList(model, field.type!, old, targetTypes, replaceValue, {
            inArray: true,
            field: key,
            parent: typeName,
          })
        : mapRecord(model, field.type!, old as RecordValues, targetTypes, replaceValue, {
            inArray: false,
            field: key,
            parent: typeName,
          })
      if (mapped === old) continue
      if (result === source && !canModify) result = { ...source }
      if (mapped === undefined) delete result[key]
      else result[key] = mapped
    }
  }
  return targetTypes.has(typeName) ? replaceValue(typeName, result, place) : result
}

function mapList(
  model: SchemaModel,
  type: string,
  list: unknown,
  targetTypes: ReadonlySet<string>,
  replaceValue: ReplaceValue,
  place: ValueLocation,
): unknown {
  if (!Array.isArray(list)) return list
  let copy: unknown[] | undefined
  for (let i = 0; i < list.length; i++) {
    const item = list[i]
    const isRecord = typeof item === 'object' && item !== null
    const mapped = isRecord ? mapRecord(model, type, item, targetTypes, replaceValue, place) : item
    if (copy === undefined && mapped !== list[i]) copy = list.slice(0, i)
    if (copy !== undefined && mapped !== undefined) copy.push(mapped)
  }
  return copy ?? list
}

/** Calls `visit` for every nested value whose schema type is in `targetTypes`, outermost values first. */
export function visitNestedValues(
  model: SchemaModel,
  typeName: string,
  value: unknown,
  targetTypes: ReadonlySet<string>,
  visit: (def: string, value: RecordValues) => void,
): void {
  if (
    typeof value !== 'object' ||
    value === null ||
    !model.has(typeName) ||
    model.definition(typeName).kind === 'ENUM'
  )
    return
  if (targetTypes.has(typeName)) visit(typeName, value as RecordValues)
  const fields = model.fieldsThatCanContain(typeName, targetTypes)
  if (fields.size === 0) return
  for (const key in value) {
    const field = fields.get(key)
    const part = (value as RecordValues)[key]
    if (field === undefined || part == null) continue
    if (!field.isArray) visitNestedValues(model, field.type!, part, targetTypes, visit)
    else if (Array.isArray(part))
      for (const element of part) visitNestedValues(model, field.type!, element, targetTypes, visit)
  }
}

/** Returns the bytes of the blob with this index. */
export type BlobLookup = (index: number) => Uint8Array | undefined

const NO_BLOBS: BlobLookup = () => undefined

/** Whether two values of a schema type are equal. Blobs are compared by their bytes, not by their indices. */
export function valuesEqual(
  model: SchemaModel,
  type: string,
  isArray: boolean,
  a: unknown,
  b: unknown,
  blobA: BlobLookup = NO_BLOBS,
  blobB: BlobLookup = NO_BLOBS,
): boolean {
  if (Object.is(a, b) && !mayReferToDifferentBlobs(model, type, blobA, blobB)) return true
  if (a == null || b == null) return a === b
  if (isArray) {
    if (type === 'byte') {
      const [left, right] = [asBytes(a), asBytes(b)]
      return left !== null && right !== null && bytesEqual(left, right)
    }
    if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false
    return a.every((element, i) => valuesEqual(model, type, false, element, b[i], blobA, blobB))
  }
  if (typeof a !== 'object' || typeof b !== 'object') return Object.is(a, b)
  if (!model.has(type)) return false
  return recordsEqual(model, type, a as RecordValues, b as RecordValues, blobA, blobB)
}

/**
 * Returns the bytes of a value, or null if it contains none. JSON turns byte arrays into lists of numbers, so these are
 * accepted too.
 */
const asBytes = (value: unknown): Uint8Array | null =>
  Array.isArray(value) ? Uint8Array.from(value) : value instanceof Uint8Array ? value : null

// Whether equal values may still refer to different blobs. Values refer to blobs by index, and in two documents the
// same index can mean different bytes.
const mayReferToDifferentBlobs = (model: SchemaModel, type: string, blobA: BlobLookup, blobB: BlobLookup) =>
  blobA !== blobB && model.canContain(type, model.definitionsWithBlobs())

function recordsEqual(
  model: SchemaModel,
  typeName: string,
  a: RecordValues,
  b: RecordValues,
  blobA: BlobLookup,
  blobB: BlobLookup,
): boolean {
  const { byName, kind } = model.definition(typeName)
  if (kind === 'ENUM') return false
  for (const key in a) {
    const [left, right] = [a[key], b[key]]
    if (left == null && right == null) continue
    const field = byName.get(key)
    if (!field?.type) {
      if (left !== right) return false
    } else if (field.isBlob) {
      const [bytesA, bytesB] = [blobA(left as number), blobB(right as number)]
      if (!bytesA || !bytesB || !bytesEqual(bytesA, bytesB)) return false
    } else if (!valuesEqual(model, field.type, field.isArray, left, right, blobA, blobB)) {
      return false
    }
  }
  for (const key in b) if (b[key] != null && a[key] == null) return false
  return true
}

/**
 * Whether two values of the same document are deeply equal. Blobs are compared by index, since equal bytes have the
 * same index there.
 */
export function deepEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (a == null || b == null) return a == null && b == null
  if (typeof a !== 'object' || typeof b !== 'object') return false
  if (a instanceof Uint8Array) return b instanceof Uint8Array && bytesEqual(a, b)
  if (Array.isArray(a)) {
    if (!Array.isArray(b) || a.length !== b.length) return false
    for (let i = 0; i < a.length; i++) if (!deepEqual(a[i], b[i])) return false
    return true
  }
  const [left, right] = [a as object, b as object]
  for (const key in left) if (!deepEqual(readField(left, key), readField(right, key))) return false
  for (const key in right) if (readField(right, key) != null && readField(left, key) == null) return false
  return true
}

export function bytesEqual(a: Uint8Array, b: Uint8Array): boolean {
  if (a === b) return true
  if (a.length !== b.length) return false
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false
  return true
}

/**
 * Replaces every blob index in a node by the result of `newIndexOf`. Returns the same object if nothing changed. With
 * `canModify`, the node itself is modified instead of being copied.
 */
export function mapBlobIndices(
  model: SchemaModel,
  node: NodeChange,
  newIndexOf: (index: number) => number,
  canModify = false,
): NodeChange {
  const owners = model.definitionsWithBlobs()
  if (owners.size === 0) return node
  const rebase: ReplaceValue = (def, value) => {
    const { byName } = model.definition(def)
    let result = value
    for (const key in value) {
      const index = value[key]
      if (typeof index !== 'number' || !byName.get(key)?.isBlob) continue
      const mapped = newIndexOf(index)
      if (mapped === index) continue
      if (result === value) result = { ...value }
      result[key] = mapped
    }
    return result
  }
  return mapNestedValues(model, 'NodeChange', node, owners, rebase, canModify) as NodeChange
}
