import {
  Array as ArrayOf,
  Boolean as BooleanOf,
  Enum,
  Number as NumberOf,
  Object as ObjectOf,
  Optional,
  type Static,
  String as StringOf,
  type TObject,
  type TSchema,
  Unknown,
  Unsafe,
} from 'typebox'
import { MAX_EXACT_NUMBER } from '../document/max-exact-number.ts'

/**
 * Describes the arguments of a command or call, such as `{ main: text('a component'), x: optional(number()) }`. The
 * handler's types, the validation, the documentation and the JSON schema are all derived from this description.
 */
export type ArgumentShape = Readonly<Record<string, TSchema>>
export type ArgumentValues<S extends ArgumentShape> = Static<TObject<S>>

// `about` adds what the type doesn't say, such as a unit or what an id refers to
export const text = (about?: string) => StringOf({ description: about })
/** A number within the range that documents can store. */
export const number = (about?: string) =>
  NumberOf({ description: about, minimum: -MAX_EXACT_NUMBER, maximum: MAX_EXACT_NUMBER })
/** A time in microseconds. It may exceed the range of `number`. */
export const microseconds = (about = 'microseconds') => NumberOf({ description: about })
export const flag = (about?: string) => BooleanOf({ description: about })
export const oneOf = <T extends string[]>(...names: T) => Enum<T>(names)
export const list = <S extends TSchema>(of: S, about?: string) => ArrayOf(of, { description: about })
/**
 * An object with arbitrary keys and values of one type. TypeBox has a `Record` type for this, but using it would make
 * this code several times larger.
 */
export const valuesByName = <S extends TSchema>(of: S, about?: string) =>
  Unsafe<Record<string, Static<S>>>({ type: 'object', description: about, additionalProperties: of })
/** An object with these members. Other members are rejected. */
export const members = <S extends ArgumentShape>(shape: S, about?: string) =>
  ObjectOf(shape, { description: about, additionalProperties: false })
/** Also allows null, for arguments where null has a meaning, such as removing a value. */
export const nullable = <S extends TSchema>(of: S) =>
  Unsafe<Static<S> | null>({ anyOf: [of, { type: 'null' }] })
export const anything = (about?: string) => Unknown({ description: about })
export const optional = Optional
export const bytes = () => Unsafe<Uint8Array>({ type: 'bytes' })
/**
 * Gives a schema a more specific TypeScript type. At run time only the schema is checked, so the handler has to check
 * the rest.
 */
export const typedAs = <T>(schema: TSchema) => Unsafe<T>(schema)

/**
 * Ids of the layers that a command changes instead of the selected ones. Callers may also pass a single id as `ref`.
 */
export const layerRefs = optional(list(text()))

export const argumentsSchema = (shape: ArgumentShape): TObject =>
  ObjectOf(shape, { additionalProperties: false })

/** The parts of JSON schema that the functions above create. */
interface SchemaRules {
  type?: string
  description?: string
  enum?: readonly unknown[]
  anyOf?: readonly SchemaRules[]
  items?: SchemaRules
  required?: readonly string[]
  properties?: Readonly<Record<string, SchemaRules>>
  additionalProperties?: false | SchemaRules
  minimum?: number
  maximum?: number
}

/**
 * Removes arguments that are undefined or null, because some callers pass these values instead of leaving an argument
 * out. Null is kept for arguments where it has a meaning.
 */
export function removeMissingArguments(
  schema: TObject,
  args: Readonly<Record<string, unknown>>,
): Record<string, unknown> {
  const { required = [], properties = {} } = schema as SchemaRules
  const isSaid = (name: string) => required.includes(name) || properties[name]?.anyOf !== undefined
  return Object.fromEntries(
    Object.entries(args).filter(([name, value]) => value !== undefined && (value !== null || isSaid(name))),
  )
}

/** Checks the arguments of a call. Returns an error message for the caller, or null if the arguments are valid. */
export function findArgumentProblem(schema: TObject, args: Readonly<Record<string, unknown>>): string | null {
  return findValueProblem(schema as SchemaRules, args)?.trimStart() ?? null
}

/**
 * Checks a value. Returns the end of an error message that starts with the value's name, or null if the value is valid.
 */
function findValueProblem(rules: SchemaRules, value: unknown): string | null {
  if (rules.anyOf) return value === null ? null : findValueProblem(rules.anyOf[0]!, value)
  if (rules.enum) return rules.enum.includes(value) ? null : ` is none of ${rules.enum.join(', ')}`
  switch (rules.type) {
    case 'number':
      return Number.isFinite(value) ? findRangeProblem(rules, value as number) : " isn't a number"
    case 'boolean':
      return typeof value === 'boolean' ? null : " isn't true or false"
    case 'string':
      return typeof value === 'string' ? null : " isn't a text"
    case 'bytes':
      return value instanceof Uint8Array ? null : ' is no bytes'
    case 'array':
      return Array.isArray(value) ? findItemProblem(rules, value) : " isn't a list"
    case 'object':
      if (typeof value !== 'object' || value === null || Array.isArray(value)) return " isn't an object"
      return findPropertyProblem(rules, value as Record<string, unknown>)
  }
  return null
}

const findRangeProblem = (
  { minimum = -Infinity, maximum = Infinity }: SchemaRules,
  value: number,
): string | null => (value < minimum || value > maximum ? ` isn't between ${minimum} and ${maximum}` : null)

function findItemProblem({ items = {} }: SchemaRules, values: readonly unknown[]): string | null {
  for (const [i, value] of values.entries()) {
    const found = findValueProblem(items, value)
    if (found) return `[${i}]${found}`
  }
  return null
}

function findPropertyProblem(rules: SchemaRules, values: Readonly<Record<string, unknown>>): string | null {
  const { required = [], properties = {}, additionalProperties: others } = rules
  for (const name of required) if (values[name] === undefined) return ` ${name} is missing`
  for (const [name, value] of Object.entries(values)) {
    if (value === undefined) continue
    const of = Object.hasOwn(properties, name) ? properties[name] : others
    const found = of ? findValueProblem(of, value) : ' is unknown'
    if (found) return ` ${name}${found}`
  }
  return null
}

/** Describes the arguments of a command in one line, for lists of commands. */
export function describeArguments(schema: TObject): string {
  const { required = [], properties = {} } = schema as SchemaRules
  const parts = Object.entries(properties).map(([name, rules]) => {
    const more = describeRules(rules)
    return `${name}${required.includes(name) ? '' : '?'}${more ? `: ${more}` : ''}`
  })
  return parts.length ? `{${parts.join(', ')}}` : 'none'
}

function describeRules(rules: SchemaRules): string | undefined {
  const { description, enum: names, anyOf, items, properties } = rules
  if (anyOf) return `${describeRules(anyOf[0]!) ?? 'a value'} | null`
  if (names) return names.join(' | ')
  if (description) return description
  if (properties) return describeArguments(rules as TObject)
  return items?.properties && `[${describeRules(items)}]`
}
