import { ByteBuffer } from './buffer.ts'

export type DefinitionKind = 'ENUM' | 'STRUCT' | 'MESSAGE'

export interface BinaryField {
  name: string
  /** The type of the field's value. Absent for the values of an enumeration. */
  type?: string
  isArray: boolean
  /** The field's id in a message, or the number of a value in an enumeration. */
  value: number
  isDeprecated: boolean
}

export interface BinaryDefinition {
  name: string
  kind: DefinitionKind
  fields: BinaryField[]
}

/** The built-in types. Binary schemas refer to them by negative numbers: -1 is `bool`, -2 is `byte` and so on. */
const NATIVE = ['bool', 'byte', 'int', 'uint', 'float', 'string', 'int64', 'uint64'] as const
export const NATIVE_TYPES: ReadonlySet<string> = new Set(NATIVE)

const KINDS: DefinitionKind[] = ['ENUM', 'STRUCT', 'MESSAGE']

/**
 * Maximum number of definitions in a schema. The application's own schema has only a fraction of that. Comparing two
 * larger schemas would take hours.
 */
const MOST_DEFINITIONS = 2048
/** Maximum number of fields in all definitions of a schema. */
const MOST_FIELDS = 16_384

export function readBinarySchema(bytes: Uint8Array): BinaryDefinition[] {
  const b = new ByteBuffer(bytes)
  const definitions: BinaryDefinition[] = []
  const types: { field: BinaryField; type: number }[] = []
  const count = b.readCount(3)
  let allFields = 0
  if (count > MOST_DEFINITIONS) b.fail('Too many definitions')
  for (let n = count; n > 0; n--) {
    const name = b.readString()
    const kind = KINDS[b.readByte()] ?? b.fail('Unknown kind of definition')
    const fields: BinaryField[] = []
    const fieldCount = b.readCount(4)
    allFields += fieldCount
    if (allFields > MOST_FIELDS) b.fail('Too many fields')
    for (let left = fieldCount; left > 0; left--) {
      const field: BinaryField = { name: b.readString(), isArray: false, value: 0, isDeprecated: false }
      if (kind === 'ENUM') b.readInt()
      else types.push({ field, type: b.readInt() })
      field.isArray = (b.readByte() & 1) !== 0
      field.value = b.readUint()
      fields.push(field)
    }
    definitions.push({ name, kind, fields })
  }
  for (const { name, fields } of definitions) {
    // A field of this name would replace the prototype of the decoded record.
    if (name === '__proto__' || fields.some((f) => f.name === '__proto__')) b.fail('Unusable name')
  }
  for (const { field, type } of types) {
    field.type = (type < 0 ? NATIVE[~type] : definitions[type]?.name) ?? b.fail('Unknown type')
  }
  return definitions
}

export function writeBinarySchema(definitions: BinaryDefinition[]): Uint8Array {
  const b = new ByteBuffer()
  const numbers = new Map<string, number>(NATIVE.map((name, i) => [name, ~i]))
  for (const [i, { name }] of definitions.entries()) numbers.set(name, i)
  b.writeUint(definitions.length)
  for (const { name, kind, fields } of definitions) {
    b.writeString(name)
    b.writeByte(KINDS.indexOf(kind))
    b.writeUint(fields.length)
    for (const field of fields) {
      const type = kind === 'ENUM' ? 0 : numbers.get(field.type ?? '')
      if (type === undefined) throw new Error(`${name}.${field.name} has no type ${field.type}`)
      b.writeString(field.name)
      b.writeInt(type)
      b.writeByte(field.isArray ? 1 : 0)
      b.writeUint(field.value)
    }
  }
  return b.toBytes()
}
