// Provides the schema of exported files. It is the document's schema without the fields that only this application has.
import { SchemaConverter } from '../document/index.ts'
import { ImportReport } from '../document/schema-conversion.ts'
import {
  DEPRECATED_FIELD_IDS,
  FieldFlags,
  fieldFlags,
  type Message,
  MODEL,
  OUR_ENUM_VALUES,
  OUR_MESSAGE_FIELDS,
  PLACEHOLDER,
  readBinarySchema,
  SCHEMA_BINARY,
  SchemaCodec,
  writeBinarySchema,
} from '../schema/index.ts'
import { SchemaModel } from '../schema/model.ts'

const isOurs = (definition: string, field: string) =>
  PLACEHOLDER.test(field) ||
  (definition === 'Message' && OUR_MESSAGE_FIELDS.has(field)) ||
  (fieldFlags(definition, field) & FieldFlags.OURS) !== 0

function createExportSchema(): Uint8Array {
  const all = readBinarySchema(SCHEMA_BINARY)
  const thinned = all.map((definition) => {
    const { name, kind, fields } = definition
    if (kind === 'STRUCT') return definition
    const retired = kind === 'MESSAGE' ? DEPRECATED_FIELD_IDS[name] : undefined
    const kept = fields.filter((field) =>
      kind === 'ENUM'
        ? !OUR_ENUM_VALUES[name]?.includes(field.name)
        : !retired?.includes(field.value) && !isOurs(name, field.name),
    )
    return { ...definition, fields: kept }
  })
  const before = new SchemaModel(all).reachableDefinitionNames('Message')
  const after = new SchemaModel(thinned).reachableDefinitionNames('Message')
  return writeBinarySchema(thinned.filter(({ name }) => after.has(name) || !before.has(name)))
}

let schema: Uint8Array | undefined
let codec: SchemaCodec | undefined

/** Returns the schema of exported files in binary form. It is created once and then reused. */
export const exportSchema = (): Uint8Array => (schema ??= createExportSchema())

/**
 * Encodes a message with the schema of exported files. A single value that this schema doesn't contain would make the
 * whole file unreadable for other programs, so such values are removed first.
 */
export function encodeForExport(message: Message): Uint8Array {
  codec ??= SchemaCodec.fromBinary(exportSchema())
  const projector = new SchemaConverter(MODEL, codec.model, new ImportReport())
  return codec.encode('Message', projector.convertValue('Message', message) as Message)
}
