import { readField, writeField } from '../../src/shared/document/index.ts'
import {
  type EngineNodeChange,
  MODEL,
  type NodeChange,
  toEngineValue,
} from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { ANY_FIELD, type NodeRecord } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { Fields, Layer } from '../layer.ts'

/**
 * Creates the records that pages read: field values as the user sees them, in engine form (GUIDs as text), with
 * positions and sizes computed by layout.
 */

const fields = MODEL.definition('NodeChange').byName
const order = new Map(MODEL.definition('NodeChange').fields.map((field, i) => [field.name, i]))

/**
 * Fields that are never returned, because they describe a change and not the layer, or are derived from other fields.
 */
const UNREPORTED_FIELDS = new Set([
  'phase',
  'clearedFields',
  'derivedTextData',
  'derivedSymbolData',
  'fillGeometry',
  'strokeGeometry',
])

/**
 * The type that has another form for pages: they receive GUIDs as text. `needsNoConversion` also finds large integers
 * and byte arrays, which are converted as well.
 */
const CONVERTED_TYPES: ReadonlySet<string> = new Set(['GUID'])
const plainTypes = new Map<string, boolean>()

function needsNoConversion(typeName: string): boolean {
  let plain = plainTypes.get(typeName)
  if (plain === undefined) {
    plain = !MODEL.canContain(typeName, CONVERTED_TYPES)
    for (const name of MODEL.reachableDefinitionNames(typeName))
      for (const field of MODEL.definition(name).fields)
        if (field.type === 'int64' || field.type === 'uint64' || (field.type === 'byte' && field.isArray))
          plain = false
    plainTypes.set(typeName, plain)
  }
  return plain
}

/** Converted values by their original. They can be cached because values are never changed in place. */
const converted = new WeakMap<object, unknown>()

/** Converts a field's value for pages. `cacheResult`: whether to cache the result. */
function toEngineFieldValue(fieldName: string, value: unknown, cacheResult = true): unknown {
  if (value === null || typeof value !== 'object') return typeof value === 'bigint' ? Number(value) : value
  const field = fields.get(fieldName)!
  const type = field.type!
  if (needsNoConversion(type)) return value
  let known = converted.get(value)
  if (known === undefined) {
    known = toEngineValue(MODEL, type, field.isArray, value)
    if (known !== undefined && cacheResult) converted.set(value, known)
  }
  return known
}

interface CachedRecord {
  seen: number
  /**
   * The record in schema form (before conversion for pages), to find out which fields have changed. `fields` is the
   * number of its fields.
   */
  shown: NodeChange
  fields: number
  record: EngineNodeChange
}

/**
 * Returns the last complete record that pages received for a layer. Undefined for layers inside instances, whose
 * records aren't cached.
 */
export const lastReportedRecord = (layer: Layer): unknown =>
  ((layer as Partial<DocNode>).lastReadResult as CachedRecord | undefined)?.record

/**
 * Returns a layer's record in the form that pages receive. The object is cached and shared, so nobody may change it.
 * `changedFields` receives the names of the fields that differ from the last complete record, or `ANY_FIELD`.
 */
export function readResolvedRecord(
  layer: Layer,
  fieldNames: readonly string[] | null,
  includeChildIds: boolean,
  changedFields?: Set<string>,
): NodeRecord {
  const known = fieldNames ? readResolvedFields(layer, fieldNames) : readWholeRecord(layer, changedFields)
  const slotHost = !!layer.get('isSlotContent') || (!!layer.holder && !!layer.get('isSlot'))
  if (!fieldNames && !includeChildIds && !layer.holder && !slotHost) return known as unknown as NodeRecord
  const result = (fieldNames ? known : { ...known }) as unknown as NodeRecord
  if (includeChildIds) {
    // the children of an animation style are its animations
    const children = layer.node.rec.styleType === 'ANIMATION' ? layer.node.motion : layer.children
    result.childIds = children.map((child) => child.id)
  }
  if (layer.holder) result.derived = true
  if (slotHost) result.slotHost = true
  return result
}

/**
 * Returns a record without combining all fields of the layer, which is slow for layers inside instances. Positions and
 * sizes are the stored ones, not those computed by layout.
 */
export function readStoredFields(layer: Layer, fieldNames: readonly string[] | null): NodeRecord {
  if (!fieldNames) return toEngineRecord(layer, storedRecordOf(layer), false) as unknown as NodeRecord
  const result: Record<string, unknown> = { guid: layer.id, type: layer.get('type') }
  for (const name of fieldNames) {
    if (name === 'parentIndex') result[name] = { guid: layer.parent?.id ?? '' }
    else if (fields.has(name)) result[name] = toEngineFieldValue(name, layer.get(name as keyof Fields))
  }
  return result as unknown as NodeRecord
}

function storedRecordOf(layer: Layer): NodeChange {
  const { rec } = layer.node
  // `hooks.record` would mark a layer inside an instance as read by pages
  if (layer.holder) return (layer.whole ?? rec) as NodeChange
  return { ...hooks.visibleRecordOf(layer), size: rec.size, transform: rec.transform }
}

/** Returns only the named fields. Absent fields stay absent, as pages know the defaults. */
function readResolvedFields(layer: Layer, fieldNames: readonly string[]): Record<string, unknown> {
  const result: Record<string, unknown> = { guid: layer.id, type: layer.get('type') }
  const { rec, over } = layer as Partial<DocNode>
  let record = over === null ? rec : undefined
  for (const name of fieldNames) {
    if (name === 'guid' || name === 'type' || !fields.has(name)) continue
    // for layers inside instances each `hooks.record` call combines all fields again, so keep the result for the whole
    // loop
    const stored =
      name === 'size' || name === 'transform'
        ? layer.laid[name]
        : (record ??= hooks.visibleRecordOf(layer))[name as keyof NodeChange]
    if (stored == null) continue
    const value = toEngineFieldValue(name, stored)
    if (value !== undefined) result[name] = value
  }
  if (result.parentIndex && layer.holder) result.parentIndex = withVisibleParent(layer, result.parentIndex)
  return result
}

function readWholeRecord(layer: Layer, changedFields?: Set<string>): EngineNodeChange {
  if (!(layer as Partial<DocNode>).rec) return toEngineRecord(layer, hooks.visibleRecordOf(layer))
  const node = layer as DocNode
  const known = node.lastReadResult as CachedRecord | undefined
  if (known?.seen === node.seen) return known.record
  const shown = hooks.visibleRecordOf(node)
  if (known && tryUpdateCachedRecord(known, shown, changedFields)) {
    known.seen = node.seen
    return known.record
  }
  changedFields?.add(ANY_FIELD)
  const made = toEngineRecord(node, shown)
  node.lastReadResult = {
    seen: node.seen,
    shown,
    fields: Object.keys(shown).length,
    record: made,
  } satisfies CachedRecord
  return made
}

function toEngineRecord(layer: Layer, schemaRecord: NodeChange, cacheValues = true): EngineNodeChange {
  const names = Object.keys(schemaRecord)
    .filter(
      (name) =>
        schemaRecord[name as keyof NodeChange] != null && !UNREPORTED_FIELDS.has(name) && order.has(name),
    )
    .sort((a, b) => order.get(a)! - order.get(b)!)
  const record: Record<string, unknown> = {}
  for (const name of names) {
    const value = toEngineFieldValue(name, schemaRecord[name as keyof NodeChange], cacheValues)
    if (value !== undefined) record[name] = value
  }
  record.guid = layer.id
  record.type = layer.get('type')
  if (layer.holder && record.parentIndex) record.parentIndex = withVisibleParent(layer, record.parentIndex)
  return record as EngineNodeChange
}

/**
 * Updates the cached record with the fields that changed. Returns false if a new record must be created instead, for
 * example because a field was removed.
 */
function tryUpdateCachedRecord(
  cached: CachedRecord,
  currentRecord: NodeChange,
  changedFields?: Set<string>,
): boolean {
  const { shown: before } = cached
  const record: Record<string, unknown> = { ...cached.record }
  let [count, added] = [0, 0]
  for (const name in currentRecord) {
    count++
    const now = readField(currentRecord, name)
    if (now === readField(before, name) && (now !== undefined || name in before)) continue
    if (now == null) return false
    if (!(name in record)) {
      if (name in before || UNREPORTED_FIELDS.has(name) || !order.has(name)) return false
      added++
    }
    writeField(record, name, toEngineFieldValue(name, now))
    changedFields?.add(name)
  }
  if (count !== cached.fields + added) return false
  cached.record = record as EngineNodeChange
  cached.shown = currentRecord
  cached.fields = count
  return true
}

function withVisibleParent(layer: Layer, index: unknown) {
  return { ...(index as object), guid: layer.parent?.id ?? '' }
}
