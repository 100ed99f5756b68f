import { mapValue } from '../../src/shared/document/index.ts'
import { type GUID, MODEL, type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'

const GUIDS: ReadonlySet<string> = new Set(['GUID'])

/** The record with every GUID that `map` knows replaced by its new one. */
export function mapGuids(rec: NodeChange, map: ReadonlyMap<string, GUID>): NodeChange {
  return mapValue(MODEL, 'NodeChange', rec, GUIDS, (_def, value) => {
    return map.get(`${value.sessionID}:${value.localID}`) ?? value
  }) as NodeChange
}

/**
 * A copied record with new GUIDs. Where instances came in place of components, what shows a component goes on
 * showing it, and interactions lead to the instance.
 */
export function mapCopied(
  rec: NodeChange,
  guids: ReadonlyMap<string, GUID>,
  instances: ReadonlyMap<string, GUID>,
): NodeChange {
  const mapped = mapGuids(rec, guids)
  const { prototypeInteractions } = mapped
  if (!instances.size || !prototypeInteractions) return mapped
  return { ...mapped, ...mapGuids({ prototypeInteractions }, instances) }
}

/** What a caller handed in doesn't fit the schema. */
export class Misfit extends Error {}

/**
 * Fields from outside in schema form: engine and schema form are both taken, floats become what a file can
 * hold. Throws `Misfit` on an unknown field, an unknown name of an enumeration, a bad GUID or a number that
 * isn't finite, since the store refuses the whole batch that holds one.
 */
export function checkedFields(fields: Record<string, unknown>): Record<string, unknown> {
  const { byName } = MODEL.def('NodeChange')
  const result: Record<string, unknown> = {}
  for (const name in fields) {
    const field = byName.get(name)
    if (!field?.type) throw new Misfit(`no field ${name}`)
    const value = fields[name]
    result[name] = value == null ? undefined : checked(field.type, field.isArray, value, name)
  }
  return result
}

function checked(type: string, isArray: boolean, value: unknown, at: string): unknown {
  if (isArray) {
    if (type === 'byte') return checkedBytes(value, at)
    if (!Array.isArray(value)) throw new Misfit(`${at} isn't a list`)
    return value.map((item, i) => checked(type, false, item, `${at}[${i}]`))
  }
  switch (type) {
    case 'float': {
      if (typeof value !== 'number' || !Number.isFinite(value)) throw new Misfit(`${at} isn't a number`)
      return Math.fround(value)
    }
    case 'int':
    case 'uint':
    case 'byte': {
      if (typeof value !== 'number' || !Number.isFinite(value)) throw new Misfit(`${at} isn't a number`)
      return type === 'int' ? Math.trunc(value) : Math.max(0, Math.trunc(value))
    }
    case 'int64':
    case 'uint64': {
      if (typeof value === 'bigint') return value
      if (typeof value !== 'number' || !Number.isFinite(value)) throw new Misfit(`${at} isn't a number`)
      return BigInt(Math.trunc(value))
    }
    case 'bool':
      if (typeof value !== 'boolean') throw new Misfit(`${at} isn't true or false`)
      return value
    case 'string':
      if (typeof value !== 'string') throw new Misfit(`${at} isn't a text`)
      return value
    case 'GUID':
      try {
        if (typeof value === 'string') return parseGuid(value)
        const { sessionID, localID } = value as { sessionID: number; localID: number }
        return parseGuid(`${sessionID}:${localID}`)
      } catch {
        throw new Misfit(`${at} isn't a GUID`)
      }
  }
  const definition = MODEL.def(type)
  if (definition.kind === 'ENUM') {
    if (typeof value !== 'string' || !definition.byName.has(value))
      throw new Misfit(`${at}: no ${type} ${value}`)
    return value
  }
  if (typeof value !== 'object' || value === null || Array.isArray(value))
    throw new Misfit(`${at} isn't a ${type}`)
  const record = value as Record<string, unknown>
  const result: Record<string, unknown> = {}
  for (const name in record) {
    if (record[name] == null) continue
    const field = definition.byName.get(name)
    if (!field?.type) throw new Misfit(`${at}: no field ${name}`)
    result[name] = checked(field.type, field.isArray, record[name], `${at}.${name}`)
  }
  if (definition.kind === 'STRUCT')
    for (const { name } of definition.fields)
      if (!(name in result)) throw new Misfit(`${at}.${name} is missing`)
  return result
}

function checkedBytes(value: unknown, at: string): Uint8Array {
  if (value instanceof Uint8Array) return value
  if (Array.isArray(value)) return Uint8Array.from(value as number[])
  if (typeof value === 'string' && /^([0-9a-f]{2})+$/i.test(value))
    return Uint8Array.from(value.match(/../g)!, (pair) => Number.parseInt(pair, 16))
  throw new Misfit(`${at} isn't a list of bytes`)
}
