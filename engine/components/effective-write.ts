import { isEquivalentToAbsent, valueOrDefault } from '../../src/shared/document/index.ts'
import type { Effect, LayoutGrid, NodeChange, Paint, Vector } from '../../src/shared/schema/index.ts'
import { FIELDS_BY_STYLE_SLOT, STYLE_SLOT, STYLE_SLOTS, styleIdOf } from '../../src/shared/styles/styles.ts'
import { FIELDS_BY_PROPERTY } from '../../src/shared/variables/fields.ts'

type Rec = Readonly<NodeChange>
type Fields = Partial<NodeChange>

/**
 * Fields that refer to the source of a value, such as a style or a variable. They are always written, without comparing
 * them to the visible values.
 */
const SOURCE_FIELDS = new Set<string>([
  'parameterConsumptionMap',
  'variableModeBySetMap',
  'componentPropAssignments',
  'symbolData',
  ...STYLE_SLOTS.map((slot) => STYLE_SLOT[slot].field),
])

const TOLERANCE = 1e-6

/** Whether two values look the same to the user, ignoring rounding errors. */
export function isApproximatelyEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true
  // layout calculates with a higher precision than records have, so compare numbers with the precision of records
  if (typeof a === 'number' && typeof b === 'number')
    return Math.abs(a - b) <= TOLERANCE || Math.fround(a) === Math.fround(b)
  if (a == null || b == null || typeof a !== 'object' || typeof b !== 'object') return a == null && b == null
  if (Array.isArray(a))
    return Array.isArray(b) && a.length === b.length && a.every((each, i) => isApproximatelyEqual(each, b[i]))
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>]
  for (const name in left) if (!isApproximatelyEqual(left[name], right[name])) return false
  for (const name in right) if (right[name] != null && left[name] == null) return false
  return true
}

/**
 * The tolerance for sizes. Layout computes some sizes from others, such as the width of a photo from its height, which
 * adds up their rounding errors.
 */
const SIZE_TOLERANCE = 0.001

const isSameSize = (a: Vector, b: Vector | undefined) =>
  !!b && Math.abs(a.x - b.x) <= SIZE_TOLERANCE && Math.abs(a.y - b.y) <= SIZE_TOLERANCE

/**
 * Reduces a write to the fields that really change. Returns null if there are none, for example when a panel writes
 * back the paints that it has read. If a new value replaces one from a style or variable, the layer is detached from
 * that style or variable, and keeps its other values as plain ones. `visibleRecord` contains the values that the layer
 * shows, `storedRecord` those in its record.
 */
export function reduceToEffectiveChanges(
  visibleRecord: Rec,
  storedRecord: Rec,
  fields: Fields,
): Fields | null {
  const out: Record<string, unknown> = {}
  const leave = (names: readonly string[]) => {
    for (const name of names)
      if (!(name in out) && !(name in fields) && visibleRecord[name as keyof NodeChange] !== undefined)
        out[name] = visibleRecord[name as keyof NodeChange]
  }
  const bindings = storedRecord.parameterConsumptionMap?.entries ?? []
  const rebound = 'parameterConsumptionMap' in fields
  for (const field in fields) {
    const name = field as keyof NodeChange
    if (SOURCE_FIELDS.has(field)) {
      out[field] = fields[name]
      continue
    }
    const old = valueOrDefault(visibleRecord, name) ?? (LIST_FIELDS.has(field) ? [] : undefined)
    const value = LIST_FIELDS.has(field)
      ? removeReplacedBindings(old as Paint[], fields[name] as Paint[])
      : fields[name]
    const freed =
      rebound ||
      STYLE_SLOTS.some((slot) => STYLE_SLOT[slot].field in fields && styleControlsField(slot, field))
    // don't store a default value over an absent field, so that an instance still follows its component
    const isSame =
      old === undefined
        ? isEquivalentToAbsent(name, value)
        : isApproximatelyEqual(old, value) ||
          (field === 'size' && isSameSize(old as Vector, value as Vector | undefined))
    if (freed || !isSame) out[field] = value
  }
  for (const slot of STYLE_SLOTS) {
    const reference = STYLE_SLOT[slot].field
    const style =
      styleIdOf(storedRecord, slot) ?? (reference in fields ? styleIdOf(visibleRecord, slot) : null)
    if (!style || styleIdOf(fields, slot) === style) continue
    const typed = FIELDS_BY_STYLE_SLOT[slot].some((field) => field in out)
    if (!(reference in fields)) {
      if (!typed) continue
      out[reference] = {}
    }
    if (!styleIdOf(fields, slot)) leave(FIELDS_BY_STYLE_SLOT[slot])
  }
  if (rebound) {
    const kept = new Set(fields.parameterConsumptionMap?.entries?.map(({ variableField }) => variableField))
    for (const { variableField } of bindings)
      if (!kept.has(variableField)) leave(FIELDS_BY_PROPERTY[variableField!] ?? [])
  } else if (bindings.length) {
    const kept = bindings.filter(({ variableField, variableData }) => {
      // a component property stores the new value itself, so keep the binding to it
      if (variableData?.value?.propRefValue) return true
      const decided = FIELDS_BY_PROPERTY[variableField!] ?? []
      const typed = decided.some(
        (field) =>
          field in out &&
          (isStyleApplied(fields, field) ||
            !isApproximatelyEqual(
              valuePartOfVariableField(variableField!, visibleRecord[field]),
              valuePartOfVariableField(variableField!, out[field]),
            )),
      )
      if (typed) leave(decided)
      return !typed
    })
    if (kept.length < bindings.length) out.parameterConsumptionMap = { entries: kept }
  }
  for (const _ in out) return out as Fields
  return null
}

/**
 * Whether the write applies a style that controls this field. The style then replaces a binding, even if both have the
 * same value at the moment.
 */
const isStyleApplied = (fields: Fields, field: string) =>
  STYLE_SLOTS.some((slot) => styleIdOf(fields, slot) && styleControlsField(slot, field))

const styleControlsField = (slot: (typeof STYLE_SLOTS)[number], field: string) =>
  (FIELDS_BY_STYLE_SLOT[slot] as readonly string[]).includes(field)

/**
 * Returns the part of a field that a variable binding controls, so that changing a height keeps the binding of the
 * width.
 */
function valuePartOfVariableField(variableField: string, value: unknown): unknown {
  const record = value as Record<string, never> | undefined
  switch (variableField) {
    case 'WIDTH':
      return record?.x
    case 'HEIGHT':
      return record?.y
    case 'MIN_WIDTH':
    case 'MAX_WIDTH':
    case 'PATH_TRIM_START':
      return (record?.value as { x?: number } | undefined)?.x
    case 'MIN_HEIGHT':
    case 'MAX_HEIGHT':
    case 'PATH_TRIM_END':
      return (record?.value as { y?: number } | undefined)?.y
    case 'FONT_FAMILY':
      return record?.family
    case 'FONT_STYLE':
      return record?.style
    case 'X_POSITION':
      return record?.m02
    case 'Y_POSITION':
      return record?.m12
    case 'ROTATION':
      return record && Math.atan2(-record.m10, record.m00)
    case 'ARC_DATA_STARTING_ANGLE':
      return record?.startingAngle
    case 'ARC_DATA_ENDING_ANGLE':
      return record?.endingAngle
    case 'ARC_DATA_INNER_RADIUS':
      return record?.innerRadius
    case 'TEXT_DATA':
      return record?.characters
  }
  return value
}

const LIST_FIELDS = new Set(['fillPaints', 'strokePaints', 'effects', 'layoutGrids'])

/**
 * Removes variable bindings from list items (paints, effects, layout guides) whose bound value was replaced by a typed
 * one.
 */
function removeReplacedBindings<T extends Paint | Effect | LayoutGrid>(
  visibleItems: readonly T[] | undefined,
  newItems: readonly T[] | undefined,
): readonly T[] | undefined {
  return newItems?.map((item, i) => {
    const old = visibleItems?.[i] as Record<string, unknown> | undefined
    let result = item as Record<string, unknown>
    for (const name in old) {
      if (!name.endsWith('Var') || !result[name] || !isApproximatelyEqual(result[name], old[name])) continue
      const member = name.slice(0, -3)
      const [was, is] =
        member === 'x' || member === 'y'
          ? [(old.offset as never)?.[member], (result.offset as never)?.[member]]
          : [old[member], result[member]]
      if (isApproximatelyEqual(was, is)) continue
      result = { ...result, [name]: undefined }
    }
    return result as T
  })
}
