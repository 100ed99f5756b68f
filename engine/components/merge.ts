import { scaledFields } from '../../src/shared/look/scaled.ts'
import { withInherited } from '../../src/shared/prototype/inherited.ts'
import type {
  ComponentPropAssignment,
  NodeChange,
  PrototypeInteraction,
  VariableDataMapEntry,
} from '../../src/shared/schema/index.ts'
import { SLOT_FIELDS, STYLE_SLOT, STYLE_SLOTS } from '../../src/shared/styles/styles.ts'
import { FIELDS_OF } from '../../src/shared/variables/fields.ts'
import { idText } from '../../src/shared/variables/values.ts'

type Rec = Readonly<NodeChange>

/** A layer's record with what instances around it change. */
export interface Merged {
  readonly rec: Rec
  /**
   * What was changed further out than the style or property that would otherwise give it: text fields by their
   * own name, fields bound to properties by the name of the bound field.
   */
  readonly fixed: ReadonlySet<string> | null
}

/** As an instance shows it that was scaled as a whole. */
export const scaledRecord = (merged: Merged, scale: number): Merged =>
  scale === 1 ? merged : { ...merged, rec: { ...merged.rec, ...scaledFields(merged.rec, scale, true) } }

/** Fields of an entry that say where it belongs, not what it changes. */
const PLACE = new Set(['guidPath', 'guid', 'overrideLevel', 'phase', 'parentIndex', 'clearedFields'])

/** The bound fields that can decide a record field. */
const BOUND_BY = new Map<string, Set<string>>()
for (const [bound, fields] of Object.entries(FIELDS_OF))
  for (const field of fields ?? []) {
    const known = BOUND_BY.get(field)
    if (known) known.add(bound)
    else BOUND_BY.set(field, new Set([bound]))
  }

const TEXT = new Set<string>(SLOT_FIELDS.text)

/**
 * Lays one instance's changes over a layer. A binding or a style only gives a field its value when it was set at
 * the same instance or further out: a new fill hides the main's fill style and its bound colour.
 */
export function layOver(merged: Merged, entry: Rec): Merged {
  const rec: Record<string, unknown> = { ...merged.rec }
  const fixed = new Set(merged.fixed)
  let bindings = merged.rec.parameterConsumptionMap?.entries ?? []
  const hidden = new Set<string>()
  for (const field in entry) {
    const value = entry[field as keyof NodeChange]
    if (PLACE.has(field) || value === undefined || field === 'parameterConsumptionMap') continue
    if (field === 'componentPropAssignments') {
      rec[field] = mergeAssignments(merged.rec[field], value as ComponentPropAssignment[])
      continue
    }
    if (field === 'prototypeInteractions') {
      rec[field] = withInherited(merged.rec[field], value as PrototypeInteraction[])
      continue
    }
    rec[field] = value
    for (const slot of STYLE_SLOTS) {
      const style = STYLE_SLOT[slot].field
      if (entry[style] !== undefined || !rec[style] || !SLOT_FIELDS[slot].includes(field as 'name')) continue
      if (slot === 'text') fixed.add(field)
      else delete rec[style]
    }
    for (const bound of BOUND_BY.get(field) ?? []) hidden.add(bound)
  }
  if (entry.styleIdForText) {
    for (const field of TEXT) {
      fixed.delete(field)
      for (const bound of BOUND_BY.get(field) ?? []) hidden.add(bound)
    }
  }
  if (hidden.size && bindings.length)
    bindings = bindings.filter(({ variableField, variableData }) => {
      if (!hidden.has(variableField!)) return true
      if (!variableData?.value?.propRefValue) return false
      // a value that an instance gives the property still wins over the changed field
      fixed.add(variableField!)
      return true
    })
  const own = entry.parameterConsumptionMap?.entries
  if (own) {
    bindings = mergeBindings(bindings, own)
    for (const { variableField } of own) fixed.delete(variableField!)
  }
  if (bindings !== merged.rec.parameterConsumptionMap?.entries)
    rec.parameterConsumptionMap = bindings.length ? { entries: bindings } : undefined
  return { rec: rec as NodeChange, fixed: fixed.size ? fixed : null }
}

/** The outer instance's values win, property by property. */
function mergeAssignments(
  inner: readonly ComponentPropAssignment[] | undefined,
  outer: readonly ComponentPropAssignment[],
): ComponentPropAssignment[] {
  if (!inner?.length) return [...outer]
  const given = new Set(outer.map(({ defID }) => idText(defID)))
  return [...inner.filter(({ defID }) => !given.has(idText(defID))), ...outer]
}

/** Field by field; an entry without a value takes a binding away. */
function mergeBindings(
  inner: readonly VariableDataMapEntry[],
  outer: readonly VariableDataMapEntry[],
): VariableDataMapEntry[] {
  const given = new Set(outer.map(({ variableField }) => variableField))
  return [
    ...inner.filter(({ variableField }) => !given.has(variableField)),
    ...outer.filter(({ variableData }) => variableData?.value),
  ]
}
