import { FALLBACK_FIELDS, valueOrDefault } from '../document/default-values.ts'
import { MAX_EXACT_NUMBER } from '../document/max-exact-number.ts'
import type { EngineNodeChange } from '../schema/index.ts'

export type Layer = EngineNodeChange
export type LayerFields = Partial<Layer>

/** Thrown if a property doesn't accept a value. The message contains the reason. */
export class RejectedValueError extends Error {}

export function rejectValue(reason: string): never {
  throw new RejectedValueError(reason)
}

export interface WriteContext {
  /** The layer, including the properties that have been written so far. */
  node: Layer
  parent: Layer | null
  /** All properties that are being set together. */
  spec: Readonly<Record<string, unknown>>
  /** Whether the layer is being created, so that there is no earlier appearance to keep. */
  creating?: boolean
  /** Whether the caller has read the layer's whole text. Otherwise, the part that it hasn't read is kept. */
  knowsText?: boolean
}

/** A layer property under the name that plugins and agents use, and how to read and write it in the document. */
export interface LayerProperty {
  /** The layer's fields that `read` needs. */
  fields: readonly (keyof Layer)[]
  /** The parent's fields that `read` needs. */
  around?: readonly (keyof Layer)[]
  /** Returns why the property doesn't apply to a layer, or null if it does. */
  on?(node: Layer, parent: Layer | null): string | null
  read(node: Layer, parent: Layer | null): unknown
  toFields(value: unknown, context: WriteContext): LayerFields
  /** JSON Schema of the values. Missing for numbers. */
  schema?: object
}

export function requireNumber(value: unknown, min = -MAX_EXACT_NUMBER, max = MAX_EXACT_NUMBER): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return rejectValue('Expected a number')
  if (value < min) rejectValue(`Number must be greater than or equal to ${min}`)
  if (value > max) rejectValue(`Number must be less than or equal to ${max}`)
  return value
}

export function requireOneOf<Name extends string>(value: unknown, names: readonly Name[]): Name {
  if (names.includes(value as Name)) return value as Name
  return rejectValue(
    `invalid enum value '${String(value)}', expected ${names.map((name) => `'${name}'`).join(' | ')}`,
  )
}

const requireBoolean = (value: unknown): boolean =>
  typeof value === 'boolean' ? value : rejectValue('Expected a boolean')
const requireString = (value: unknown): string =>
  typeof value === 'string' ? value : rejectValue('Expected a string')

export const BOOLEAN_SCHEMA = { type: 'boolean' }
const STRING_SCHEMA = { type: 'string' }

type CheckApplicability = LayerProperty['on']
type Field = keyof Layer

/** Returns the field that contains the default value for `name`. The list is empty if there is no such field. */
const defaultValueFieldOf = (name: Field): Field[] =>
  name in FALLBACK_FIELDS ? [FALLBACK_FIELDS[name as keyof typeof FALLBACK_FIELDS]] : []

/**
 * Creates a property for a single field of the document. `none` is the value if neither the layer nor the document's
 * defaults contain one.
 */
const createFieldProperty = <Value>(
  name: Field,
  none: Value,
  check: (value: unknown) => Value,
  checkApplicability?: CheckApplicability,
  schema?: object,
): LayerProperty => ({
  fields: [name, ...defaultValueFieldOf(name)],
  read: (node) => valueOrDefault(node, name) ?? none,
  toFields: (value) => ({ [name]: check(value) }),
  ...(schema && { schema }),
  ...(checkApplicability && { on: checkApplicability }),
})

export const numberProperty = (
  name: Field,
  range: readonly [min?: number, max?: number] = [],
  checkApplicability?: CheckApplicability,
) => createFieldProperty(name, 0, (value) => requireNumber(value, ...range), checkApplicability)
export const booleanProperty = (name: Field, checkApplicability?: CheckApplicability) =>
  createFieldProperty(name, false, requireBoolean, checkApplicability, BOOLEAN_SCHEMA)
export const textProperty = (name: Field, checkApplicability?: CheckApplicability) =>
  createFieldProperty(name, '', requireString, checkApplicability, STRING_SCHEMA)
/**
 * Creates a property with a fixed set of values. The first one is used if neither the layer nor the document's defaults
 * contain one.
 */
export const enumProperty = <Name extends string>(
  name: Field,
  names: readonly [Name, ...Name[]],
  checkApplicability?: CheckApplicability,
) =>
  createFieldProperty(name, names[0], (value) => requireOneOf(value, names), checkApplicability, {
    enum: names,
  })

export { requireBoolean, requireString }
