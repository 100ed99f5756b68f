import { scaleLayerFields } from '../../src/shared/look/scale-fields.ts'
import { mergeInheritedInteractions } from '../../src/shared/prototype/inherited-interactions.ts'
import type {
  ComponentPropAssignment,
  NodeChange,
  PrototypeInteraction,
  VariableDataMapEntry,
} from '../../src/shared/schema/index.ts'
import { FIELDS_BY_STYLE_SLOT, STYLE_SLOT, STYLE_SLOTS } from '../../src/shared/styles/styles.ts'
import { FIELDS_BY_PROPERTY } from '../../src/shared/variables/fields.ts'
import { idText } from '../../src/shared/variables/values.ts'

type Rec = Readonly<NodeChange>

/** A layer's record with the overrides of all instances that contain it. */
export interface OverriddenRecord {
  readonly rec: Rec
  /**
   * The overridden fields that have priority over the layer's text style or component properties, because they were
   * overridden on an instance further out. Text fields are listed by name. Fields that are bound to a property are
   * listed by the name of the binding (`variableField`).
   */
  readonly fixed: ReadonlySet<string> | null
}

/**
 * Returns the record as it looks in an instance that was scaled as a whole, with stroke weights and font sizes scaled,
 * too.
 */
export const scaleRecord = (merged: OverriddenRecord, scale: number): OverriddenRecord =>
  scale === 1 ? merged : { ...merged, rec: { ...merged.rec, ...scaleLayerFields(merged.rec, scale, true) } }

/** Fields that identify an override and its layer, and so don't override anything. */
const IDENTIFYING_FIELDS = new Set([
  'guidPath',
  'guid',
  'overrideLevel',
  'phase',
  'parentIndex',
  'clearedFields',
])

/** The names of the bindings (`variableField`) that can set each field of a record. */
const BINDINGS_BY_FIELD = new Map<string, Set<string>>()
for (const [bound, fields] of Object.entries(FIELDS_BY_PROPERTY))
  for (const field of fields ?? []) {
    const known = BINDINGS_BY_FIELD.get(field)
    if (known) known.add(bound)
    else BINDINGS_BY_FIELD.set(field, new Set([bound]))
  }

const TEXT_STYLE_FIELDS = new Set<string>(FIELDS_BY_STYLE_SLOT.text)

/**
 * Applies the overrides of one instance to a layer. An overridden field no longer takes its value from a style or
 * binding of the component: a new fill, for example, replaces both the fill style and a colour variable.
 */
export function applyOverrides(merged: OverriddenRecord, overrides: Rec): OverriddenRecord {
  const rec: Record<string, unknown> = { ...merged.rec }
  const fixed = new Set(merged.fixed)
  let bindings = merged.rec.parameterConsumptionMap?.entries ?? []
  const hidden = new Set<string>()
  for (const field in overrides) {
    const value = overrides[field as keyof NodeChange]
    if (IDENTIFYING_FIELDS.has(field) || value === undefined || field === 'parameterConsumptionMap') continue
    if (field === 'componentPropAssignments') {
      rec[field] = mergePropertyValues(merged.rec[field], value as ComponentPropAssignment[])
      continue
    }
    if (field === 'prototypeInteractions') {
      rec[field] = mergeInheritedInteractions(merged.rec[field], value as PrototypeInteraction[])
      continue
    }
    rec[field] = value
    for (const slot of STYLE_SLOTS) {
      const style = STYLE_SLOT[slot].field
      if (
        overrides[style] !== undefined ||
        !rec[style] ||
        !FIELDS_BY_STYLE_SLOT[slot].includes(field as 'name')
      )
        continue
      if (slot === 'text') fixed.add(field)
      else delete rec[style]
    }
    for (const bound of BINDINGS_BY_FIELD.get(field) ?? []) hidden.add(bound)
  }
  if (overrides.styleIdForText) {
    for (const field of TEXT_STYLE_FIELDS) {
      fixed.delete(field)
      for (const bound of BINDINGS_BY_FIELD.get(field) ?? []) hidden.add(bound)
    }
  }
  if (hidden.size && bindings.length)
    bindings = bindings.filter(({ variableField, variableData }) => {
      if (!hidden.has(variableField!)) return true
      if (!variableData?.value?.propRefValue) return false
      // keep the binding to a component property, as a value that an instance sets for the property has priority over
      // this override
      fixed.add(variableField!)
      return true
    })
  const own = overrides.parameterConsumptionMap?.entries
  if (own) {
    bindings = mergeBindings(bindings, own)
    for (const { variableField } of own) fixed.delete(variableField!)
  }
  if (bindings !== merged.rec.parameterConsumptionMap?.entries)
    rec.parameterConsumptionMap = bindings.length ? { entries: bindings } : undefined
  return { rec: rec as NodeChange, fixed: fixed.size ? fixed : null }
}

/** Combines the property values of an inner and an outer instance. The outer instance's value has priority. */
function mergePropertyValues(
  inner: readonly ComponentPropAssignment[] | undefined,
  outer: readonly ComponentPropAssignment[],
): ComponentPropAssignment[] {
  if (!inner?.length) return [...outer]
  const given = new Set(outer.map(({ defID }) => idText(defID)))
  return [...inner.filter(({ defID }) => !given.has(idText(defID))), ...outer]
}

/**
 * Combines the bindings of an inner and an outer instance by field. The outer instance's binding has priority. An outer
 * entry without a value removes the binding.
 */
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
