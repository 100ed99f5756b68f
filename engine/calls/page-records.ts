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
 * Creates the layer records that the user interface reads. They contain the values that the user sees, such as
 * positions and sizes computed by layout, and have GUIDs as text.
 */

const fields = MODEL.definition('NodeChange').byName
const order = new Map(MODEL.definition('NodeChange').fields.map((field, i) => [field.name, i]))

/**
 * Fields that the user interface never receives, because they describe a change and not the layer, or are derived from
 * other fields.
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
 * Types whose values are converted for the user interface, which receives GUIDs as text. Large integers and byte arrays
 * are converted too, but `needsNoConversion` checks for those separately.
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

/** Converts a field's value to the form that the user interface receives. */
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
   * The record before its conversion for the user interface, to find out later which fields have changed. `fields` is
   * the number of its fields.
   */
  shown: NodeChange
  fields: number
  record: EngineNodeChange
}

/**
 * Returns the last complete record of a layer that the user interface received. Undefined for layers inside instances,
 * as their records aren't cached.
 */
export const lastReportedRecord = (layer: Layer): unknown =>
  ((layer as Partial<DocNode>).lastReadResult as CachedRecord | undefined)?.record

/**
 * Returns a layer's record as the user interface receives it. The returned object is cached and shared, so callers must
 * not change it. The names of all fields that changed since the last complete record are added to `changedFields`, or
 * `ANY_FIELD` if that isn't known.
 */
export function readResolvedRecord(
  layer: Layer,
  fieldNames: readonly string[] | null,
  includeChildIds: boolean,
  changedFields?: Set<string>,
): NodeRecord {
  const known = fieldNames ? readResolvedFields(layer, fieldNames) : readWholeRecord(layer, changedFields)
  const slotHost = !!layer.get('isSlotContent') || (!!layer.containingInstance && !!layer.get('isSlot'))
  if (!fieldNames && !includeChildIds && !layer.containingInstance && !slotHost)
    return known as unknown as NodeRecord
  const result = (fieldNames ? known : { ...known }) as unknown as NodeRecord
  if (includeChildIds) {
    // the children of an animation style are its animations
    const children = layer.node.rec.styleType === 'ANIMATION' ? layer.node.motion : layer.children
    result.childIds = children.map((child) => child.id)
  }
  if (layer.containingInstance) result.derived = true
  if (slotHost) result.slotHost = true
  return result
}

/**
 * Returns a layer's stored values. This is faster than `readResolvedRecord`, but positions and sizes may differ from
 * the computed layout.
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
  // don't use `hooks.visibleRecordOf` here: it would mark a layer inside an instance as read by the user interface
  if (layer.containingInstance) return (layer.visibleRecord ?? rec) as NodeChange
  return { ...hooks.visibleRecordOf(layer), size: rec.size, transform: rec.transform }
}

/**
 * Returns only the named fields. Fields that the layer doesn't have are left out, as the user interface knows their
 * defaults.
 */
function readResolvedFields(layer: Layer, fieldNames: readonly string[]): Record<string, unknown> {
  const result: Record<string, unknown> = { guid: layer.id, type: layer.get('type') }
  const { rec, differingFields } = layer as Partial<DocNode>
  let record = differingFields === null ? rec : undefined
  for (const name of fieldNames) {
    if (name === 'guid' || name === 'type' || !fields.has(name)) continue
    // call `hooks.visibleRecordOf` at most once, because it combines all fields of a layer inside an instance each time
    const stored =
      name === 'size' || name === 'transform'
        ? layer.laid[name]
        : (record ??= hooks.visibleRecordOf(layer))[name as keyof NodeChange]
    if (stored == null) continue
    const value = toEngineFieldValue(name, stored)
    if (value !== undefined) result[name] = value
  }
  if (result.parentIndex && layer.containingInstance)
    result.parentIndex = withVisibleParent(layer, result.parentIndex)
  return result
}

function readWholeRecord(layer: Layer, changedFields?: Set<string>): EngineNodeChange {
  if (!(layer as Partial<DocNode>).rec) return toEngineRecord(layer, hooks.visibleRecordOf(layer))
  const node = layer as DocNode
  const known = node.lastReadResult as CachedRecord | undefined
  if (known?.seen === node.valueVersion) return known.record
  const shown = hooks.visibleRecordOf(node)
  if (known && tryUpdateCachedRecord(known, shown, changedFields)) {
    known.seen = node.valueVersion
    return known.record
  }
  changedFields?.add(ANY_FIELD)
  const made = toEngineRecord(node, shown)
  node.lastReadResult = {
    seen: node.valueVersion,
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
  if (layer.containingInstance && record.parentIndex)
    record.parentIndex = withVisibleParent(layer, record.parentIndex)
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
