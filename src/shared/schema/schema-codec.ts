/*
 * Builds a reader and a writer function for each type of a schema when it is first needed, and
 * runs them over a ByteBuffer. The functions of records are composed from those of their fields,
 * down to the tables of native types. Each codec keeps the finished functions by type name, so a
 * type is worked out once and cyclic definitions come to an end. While making readers, it also
 * works out how few bytes a type can take, so that tiny input can't demand huge results.
 */
import { readBinarySchema } from './binary-schema.ts'
import { ByteBuffer } from './buffer.ts'
import { invalidEnum, invalidMessage, missing } from './codec-errors.ts'
import { emptyList } from './codec-parts.ts'
import { type ModelDefinition, type ModelField, SchemaModel } from './model.ts'

type Reader = (b: ByteBuffer) => unknown
type Writer = (b: ByteBuffer, value: never) => void
type Values = Record<string, unknown>

/**
 * These names are looked up before the schema's definitions, here and in minimumSizeOf, so a
 * definition with the same name as a native type is never used.
 */
const READERS: Record<string, Reader> = {
  bool: (b) => b.readBool(),
  byte: (b) => b.readByte(),
  int: (b) => b.readInt(),
  uint: (b) => b.readUint(),
  float: (b) => b.readFloat(),
  string: (b) => b.readString(),
  int64: (b) => b.readInt64(),
  uint64: (b) => b.readUint64(),
}
const WRITERS: Record<string, Writer> = {
  bool: (b, value) => b.writeBool(value),
  byte: (b, value) => b.writeByte(value),
  int: (b, value) => b.writeInt(value),
  uint: (b, value) => b.writeUint(value),
  float: (b, value) => b.writeFloat(value),
  string: (b, value) => b.writeString(value),
  int64: (b, value) => b.writeInt64(value),
  uint64: (b, value) => b.writeUint64(value),
}

/** The minimum size of a value: its encoded bytes, and the number of records that decoding creates. */
interface MinimumSize {
  bytes: number
  records: number
}
/**
 * Shared by native types and list fields. An empty list still takes one byte for its count and
 * creates no nested records.
 */
const PLAIN: MinimumSize = { bytes: 1, records: 0 }
/**
 * Maximum number of nested records per encoded byte. Real schemas need one or two. With many more, a small file could
 * fill the memory.
 */
const MOST_RECORDS = 8

/** Encodes and decodes records with any schema, for example that of an older version or of another program. */
export class SchemaCodec {
  private readonly readers = new Map<string, Reader>()
  private readonly writers = new Map<string, Writer>()
  /**
   * Also holds types whose size is still being computed; see minimumSizeOf.
   */
  private readonly substances = new Map<string, MinimumSize>()

  constructor(readonly model: SchemaModel) {}

  static fromBinary(schema: Uint8Array): SchemaCodec {
    return new SchemaCodec(new SchemaModel(readBinarySchema(schema)))
  }

  /** Decodes a record. The result has the field names of this codec's schema. */
  decode(typeName: string, bytes: Uint8Array | ByteBuffer): Values {
    // A ByteBuffer is read from its current position, and bytes that follow the record aren't
    // checked.
    return this.readerOf(typeName)(bytes instanceof ByteBuffer ? bytes : new ByteBuffer(bytes)) as Values
  }

  encode(typeName: string, value: object): Uint8Array {
    const b = new ByteBuffer()
    this.writer(typeName)(b, value as never)
    return b.toBytes()
  }

  private readerOf(type: string): Reader {
    const known = READERS[type] ?? this.readers.get(type)
    if (known) return known
    const definition = this.model.definition(type)
    let read: Reader | undefined
    // Definitions can refer to each other in cycles. Until the reader exists, this function takes its place.
    this.readers.set(type, (b) => read!(b))
    read = this.makeReader(definition)
    this.readers.set(type, read)
    return read
  }

  private makeReader({ name, kind, byId, enumNames, fields }: ModelDefinition): Reader {
    // A number that the schema doesn't name gives undefined. Messages and lists leave such a value
    // out, while a struct keeps the field with the value undefined.
    if (kind === 'ENUM') return (b) => enumNames.get(b.readUint())
    if (kind === 'STRUCT') {
      const { bytes, records } = this.minimumSizeOf(name)
      // A struct that takes no bytes can't contain any data.
      if (bytes === 0) return () => ({})
      // A struct of one bool and eight empty structs has 1 byte and 9 records, which is more than
      // 1 * 8, so reading it fails. With seven empty structs it is accepted.
      if (records > bytes * MOST_RECORDS) return (b) => b.fail('Records without a size')
      // Structs store no field ids, so the order of the definition alone tells which value comes
      // next.
      const parts = fields.map((field) => ({ name: field.name, read: this.fieldReader(field) }))
      return (b) => {
        b.enter()
        const record: Values = {}
        for (const part of parts) record[part.name] = part.read(b)
        b.leave()
        return record
      }
    }
    const parts = new Map([...byId].map(([id, field]) => [id, { field, read: this.fieldReader(field) }]))
    return (b) => {
      b.enter()
      const record: Values = {}
      for (let id = b.readUint(); id !== 0; id = b.readUint()) {
        // The bytes don't tell the type of a field, so one with an unknown id can't be skipped.
        const part = parts.get(id) ?? invalidMessage(b, name)
        // Deprecated fields must be read too, as this moves the position to the next id.
        const value = part.read(b)
        if (value !== undefined && !part.field.deprecated) record[part.field.name] = value
      }
      b.leave()
      return record
    }
  }

  private fieldReader({ type, isArray }: ModelField): Reader {
    if (isArray && type === 'byte') return (b) => b.readBytes()
    const read = this.readerOf(type!)
    if (!isArray) return read
    const hasSize = this.minimumSizeOf(type!).bytes > 0
    return (b) => {
      const count = b.readCount(1)
      // If elements take no bytes, a list could claim any number of them.
      if (count > 0 && !hasSize) b.fail('A list of records without a size')
      const list = emptyList<unknown>(count)
      // Counts the values that are kept. If the second of three enum values is unknown, the others
      // land at 0 and 1, and the list is cut to length 2.
      let length = 0
      for (let i = 0; i < count; i++) {
        const value = read(b)
        if (value !== undefined) list[length++] = value
      }
      list.length = length
      return list
    }
  }

  private minimumSizeOf(type: string): MinimumSize {
    const known = READERS[type] ? PLAIN : this.substances.get(type)
    if (known) return known
    const { kind, fields } = this.model.definition(type)
    // An enum takes at least one byte for its number, and a message one for the 0 that ends it.
    const substance = { bytes: 1, records: kind === 'ENUM' ? 0 : 1 }
    // Stored before the fields are visited, so a struct that contains itself finds this
    // provisional size instead of recursing forever. The same object is completed below.
    this.substances.set(type, substance)
    if (kind !== 'STRUCT') return substance
    const parts = fields.map((field) => (field.isArray ? PLAIN : this.minimumSizeOf(field.type!)))
    substance.bytes = parts.reduce((sum, part) => sum + part.bytes, 0)
    // The sum starts at 1 for the struct itself. A struct of two floats has 2 bytes and 1 record;
    // a struct holding two of those has 4 bytes and 3 records.
    substance.records = parts.reduce((sum, part) => sum + part.records, 1)
    return substance
  }

  private writer(type: string): Writer {
    const known = WRITERS[type] ?? this.writers.get(type)
    if (known) return known
    let write: Writer | undefined
    // As in readerOf, this lets a definition refer to itself while its writer is being made.
    this.writers.set(type, (b, value) => write!(b, value))
    write = this.makeWriter(this.model.definition(type))
    this.writers.set(type, write)
    return write
  }

  private makeWriter({ name, kind, enumNames, fields }: ModelDefinition): Writer {
    if (kind === 'ENUM') {
      const numbers = new Map([...enumNames].map(([number, value]) => [value, number]))
      return (b, value) => b.writeUint(numbers.get(value) ?? invalidEnum(name, value))
    }
    const parts = fields.map((field) => ({ ...field, write: this.fieldWriter(field) }))
    return (b, record: Values) => {
      b.enter()
      for (const part of parts) {
        const value = record[part.name]
        // Only null and undefined count as absent; 0, false and empty texts are written. A message
        // can omit a field, but a struct has no means to mark a gap.
        if (value == null) {
          if (kind === 'STRUCT') missing(part.name)
          continue
        }
        if (kind === 'MESSAGE') b.writeUint(part.value)
        part.write(b, value as never)
      }
      // The reader takes this as id 0, which ends its loop.
      if (kind === 'MESSAGE') b.writeByte(0)
      b.leave()
    }
  }

  private fieldWriter({ type, isArray }: ModelField): Writer {
    if (isArray && type === 'byte') return (b, value) => b.writeBytes(value)
    const write = this.writer(type!)
    if (!isArray) return write
    return (b, list: unknown[]) => {
      b.writeUint(list.length)
      for (const value of list) write(b, value as never)
    }
  }
}
