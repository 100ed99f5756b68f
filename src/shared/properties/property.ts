import { effective, FOLLOWS } from '../document/absent.ts'
import { LARGEST } from '../document/largest.ts'
import type { EngineNodeChange } from '../schema/index.ts'

export type Layer = EngineNodeChange
export type LayerFields = Partial<Layer>

/** A value that a property doesn't take; the message is the reason. */
export class Reject extends Error {}

export function reject(reason: string): never {
  throw new Reject(reason)
}

export interface WriteContext {
  /** With all that was written before. */
  node: Layer
  parent: Layer | null
  /** All that is being set at once. */
  spec: Readonly<Record<string, unknown>>
  /** The layer is being made, and has no look yet that must stay. */
  creating?: boolean
  /** Whoever sets it has read all of the layer's text. */
  knowsText?: boolean
}

/** One property of layers as plugins and agents name it, in terms of the document's fields. */
export interface Property {
  /** What `read` looks at in the layer; whoever reads one property asks for no more. */
  fields: readonly (keyof Layer)[]
  /** The same in the parent. */
  around?: readonly (keyof Layer)[]
  /** Why it doesn't apply to a layer; null when it does. */
  on?(node: Layer, parent: Layer | null): string | null
  read(node: Layer, parent: Layer | null): unknown
  write(value: unknown, context: WriteContext): LayerFields
  /** The JSON Schema of its values; without one they are numbers. */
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
const TEXT = { type: 'string' }

type On = Property['on']
type Field = keyof Layer

/** What else has to be asked to say what a layer has in a field. */
const leaderOf = (name: Field): Field[] => (name in FOLLOWS ? [FOLLOWS[name as keyof typeof FOLLOWS]] : [])

/** A property that is one field of the document. `none`: what it is where neither the layer nor a rule says it. */
const field = <Value>(
  name: Field,
  none: Value,
  check: (value: unknown) => Value,
  on?: On,
  schema?: object,
): Property => ({
  fields: [name, ...leaderOf(name)],
  read: (node) => effective(node, name) ?? none,
  write: (value) => ({ [name]: check(value) }),
  ...(schema && { schema }),
  ...(on && { on }),
})

export const number = (name: Field, range: readonly [min?: number, max?: number] = [], on?: On) =>
  field(name, 0, (value) => needNum(value, ...range), on)
export const flag = (name: Field, on?: On) => field(name, false, needFlag, on, FLAG)
export const text = (name: Field, on?: On) => field(name, '', needText, on, TEXT)
/** Where no rule says it, a layer without a value has the first of the names. */
export const oneOf = <Name extends string>(name: Field, names: readonly [Name, ...Name[]], on?: On) =>
  field(name, names[0], (value) => needEnum(value, names), on, { enum: names })

export { needFlag, needText }
