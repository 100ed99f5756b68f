import { ABSENCE_IS_NOT_EMPTY, DEFAULTS, MODEL, type SchemaModel, ZERO_IS_A_VALUE } from '../schema/index.ts'
import { valuesEqual } from './values.ts'

/** What an absent field of a node means, where that is settled. */
export const nodeDefault = (name: string): unknown =>
  Object.hasOwn(DEFAULTS.NodeChange, name)
    ? DEFAULTS.NodeChange[name as keyof typeof DEFAULTS.NodeChange]
    : undefined

/** Whether a field of a node says no more than if it were absent. */
export function isAbsentValue(name: string, value: unknown, model: SchemaModel = MODEL): boolean {
  if (value == null) return true
  const field = model.def('NodeChange').byName.get(name)
  if (!field?.type || model.isBlobField('NodeChange', name) || ZERO_IS_A_VALUE.has(name)) return false
  const { type, isArray } = field
  const usual = nodeDefault(name)
  if (usual !== undefined) return valuesEqual(model, type, isArray, value, usual)
  if (isArray) return !ABSENCE_IS_NOT_EMPTY.has(name) && (value as ArrayLike<unknown>).length === 0
  if (typeof value === 'object') return false
  if (model.has(type)) return value === model.def(type).enumNames.get(0)
  return value === false || value === '' || value === 0 || value === 0n
}
