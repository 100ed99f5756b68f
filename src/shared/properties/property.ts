import { effective, FOLLOWS } from '../document/absent.ts'
import { LARGEST } from '../document/largest.ts'
import type { EngineNodeChange } from '../schema/index.ts'

export type Layer = EngineNodeChange
export type LayerFields = Partial<Layer>

/** Thrown if a property doesn't accept a value. The message contains the reason. */
export class Reject extends Error {}

export function reject(reason: string): never {
  throw new Reject(reason)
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
export interface Property {
  /** The layer's fields that `read` needs. */
  fields: readonly (keyof Layer)[]
  /** The parent's fields that `read` needs. */
  around?: readonly (keyof Layer)[]
  /** Returns why the property doesn't apply to a layer, or null if it does. */
  on?(node: Layer, parent: Layer | null): string | null
  read(node: Layer, parent: Layer | null): unknown
  write(value: unknown, context: WriteContext): LayerFields
  /** JSON Schema of the values. Missing for numbers. */
  schema?: object
}

export function needNum(value: unknown, min = -LARGEST, max = LARGEST): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return reject('Expected a number')
  if (value < min) reject(`Number must be greater than or equal to ${min}`)
  if (value > max) reject(`Number must be less than or equal to ${max}`)
  return value
}

export function needEnum<Name extends string>(value: unknown, names: readonly Name[]): Name {
  if (names.includes(value as Name)) return value as Name
  return reject(
    `invalid enum value '${String(value)}', expected ${names.map((name) => `'${name}'`).join(' | ')}`,
  )
}

const needFlag = (value: unknown): boolean =>
  typeof value === 'boolean' ? value : reject('Expected a boolean')
const needText = (value: unknown): string => (typeof value === 'string' ? value : reject('Expected a string'))

export const FLAG = { type: 'boolean' }
const STRING_SCHEMA = { type: 'string' }

type CheckApplicability = Property['on']
type Field = keyof Layer

/** Returns the field whose value is used if a layer has no value for `name`, if there is one. */
const defaultValueFieldOf = (name: Field): Field[] =>
  name in FOLLOWS ? [FOLLOWS[name as keyof typeof FOLLOWS]] : []

/**
 * Creates a property for a single field of the document. `none` is the value if neither the layer nor the document's
 * defaults contain one.
 */
const createFieldProperty = <Value>(
  name: Field,
  none: Value,
  check: (value: unknown) => Value,
  on?: CheckApplicability,
  schema?: object,
): Property => ({
  fields: [name, ...defaultValueFieldOf(name)],
  read: (node) => effective(node, name) ?? none,
  write: (value) => ({ [name]: check(value) }),
  ...(schema && { schema }),
  ...(on && { on }),
})

export const number = (
  name: Field,
  range: readonly [min?: number, max?: number] = [],
  on?: CheckApplicability,
) => createFieldProperty(name, 0, (value) => needNum(value, ...range), on)
export const flag = (name: Field, on?: CheckApplicability) =>
  createFieldProperty(name, false, needFlag, on, FLAG)
export const text = (name: Field, on?: CheckApplicability) =>
  createFieldProperty(name, '', needText, on, STRING_SCHEMA)
/**
 * Creates a property with a fixed set of values. The first one is used if neither the layer nor the document's defaults
 * contain one.
 */
export const oneOf = <Name extends string>(
  name: Field,
  names: readonly [Name, ...Name[]],
  on?: CheckApplicability,
) => createFieldProperty(name, names[0], (value) => needEnum(value, names), on, { enum: names })

export { needFlag, needText }
