import { MODEL } from '../../schema/index.ts'
import { enumValuesForAgents, fieldRuleOf, fieldsForAgents } from './rules.ts'

/** The part of JSON Schema that the tools need. */
export interface JsonSchema {
  type?: string | readonly string[]
  description?: string
  enum?: readonly unknown[]
  properties?: Readonly<Record<string, JsonSchema>>
  required?: readonly string[]
  additionalProperties?: boolean | JsonSchema
  items?: JsonSchema
  anyOf?: readonly JsonSchema[]
  minItems?: number
  maxItems?: number
  minimum?: number
  maximum?: number
}

const NUMBERS: ReadonlySet<string> = new Set(['int', 'uint', 'float', 'int64', 'uint64'])
const PLAIN: Readonly<Record<string, JsonSchema>> = {
  bool: { type: 'boolean' },
  string: { type: 'string' },
  byte: { type: 'string', description: 'hex' },
  Color: { type: 'string', description: '"#RRGGBB" or "#RRGGBBAA"' },
  GUID: { type: 'string', description: 'An id "123:456"' },
}

/** Joins notes to a text such as "A; B", leaving out missing ones. */
export const joinNotes = (...parts: readonly (string | undefined | false)[]): string =>
  parts.filter(Boolean).join('; ')

function createValueSchema(type: string, depth: number): JsonSchema {
  if (Object.hasOwn(PLAIN, type)) return PLAIN[type]!
  if (NUMBERS.has(type)) return { type: 'number' }
  if (MODEL.definition(type).kind === 'ENUM') return { enum: enumValuesForAgents(type) }
  if (depth > 0) return createRecordSchema(type, depth - 1)
  const names = fieldsForAgents(type).map(({ name }) => name)
  return { type: 'object', description: `schema/document ${type}: ${names.join(', ')}` }
}

/**
 * Returns the JSON schema for values of a type, in the form in which agents write them. The fields of nested records
 * are described in full for `depth` levels. Below that, only their names are listed.
 */
export function createTypeSchema(type: string, isArray: boolean, depth = 1): JsonSchema {
  const schema = createValueSchema(type, depth)
  return isArray && type !== 'byte' ? { type: 'array', items: schema } : schema
}

export function createRecordSchema(definitionName: string, depth = 1): JsonSchema {
  const { doc = {}, aliases = {} } = fieldRuleOf(definitionName)
  const properties: Record<string, JsonSchema> = {}
  for (const { name, field, readOnly } of fieldsForAgents(definitionName)) {
    const schema = createTypeSchema(field.type!, field.isArray, depth)
    const description = joinNotes(doc[name] ?? doc[field.name], readOnly && 'read-only')
    properties[name] = description ? { ...schema, description } : schema
  }
  const also = Object.entries(aliases).map(([alias, name]) => `${alias} (= ${name})`)
  return {
    type: 'object',
    properties,
    additionalProperties: false,
    ...(also.length > 0 && { description: `Also read on writes: ${also.join(', ')}.` }),
  }
}
