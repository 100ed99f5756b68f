/*
 * Turns parsed schema definitions into the text of a TypeScript module. The definitions are
 * encoded to bytes once, and both the hash and the Base64 text come from these bytes, so the two
 * agree. The remaining tables are formatted straight from the definitions. The result is returned
 * as a string, and writing it is left to the caller.
 */
import { createHash } from 'node:crypto'
import { ByteBuffer } from '../../src/shared/schema/buffer.ts'
import { BUILT_IN_TYPES, type SchemaDefinition } from './parse.ts'
import { joinAndWrapItems, wrapText } from './wrap-lines.ts'

/**
 * The position in this list is the number written for a kind, so the order is part of the binary
 * format and of the hash.
 */
const KINDS = ['ENUM', 'STRUCT', 'MESSAGE']

/**
 * Returns the source code of the schema tables: the schema in binary form with its hash, and the retired ids and
 * flagged fields, which the binary form can't express.
 */
export function generateSchemaTables(definitions: SchemaDefinition[]): string {
  const binary = encodeBinarySchema(definitions)
  const flagged = (flag: string) =>
    definitions.flatMap((d) =>
      d.fields.filter((f) => f.flags.includes(flag)).map((f) => `${d.name}.${f.name}`),
    )
  // Definitions without retired fields add no entry, so a lookup in the generated table can give
  // undefined.
  const retired = definitions.flatMap((d) => {
    const ids = d.fields.filter((f) => f.retired).map((f) => f.value)
    return ids.length > 0 ? [`  ${d.name}: [${joinAndWrapItems(formatIdRanges(ids))}],\n`] : []
  })
  const names = (list: string[]) => `[${list.map((name) => `\n  '${name}',`).join('')}\n]`
  return `// Written by scripts/generate-schema.ts from schema/document. Change that file instead.

/** SHA-1 of SCHEMA_BINARY: names the schema in journals and in the schema registry. */
export const SCHEMA_SHA1 = '${createHash('sha1').update(binary).digest('hex')}'

/** The whole schema in the binary schema format. Base64 decoders skip the line breaks. */
export const SCHEMA_BASE64 = \`
${wrapText(Buffer.from(binary).toString('base64'))}
\`

/**
 * Each definition as text: its kind, then one field per line. Parsing these when a definition is first used makes
 * programs start faster than decoding SCHEMA_BASE64.
 */
export const SCHEMA_TEXTS: Record<string, string> = {
${definitions.map((definition) => `  ${definition.name}: \`${formatDefinition(definition)}\`,\n`).join('')}}

/** First and last id of each range of retired fields. */
export const RETIRED_RANGES: Record<string, [number, number][]> = {
${retired.join('')}}

export const DERIVED_FIELDS = ${names(flagged('derived'))}

export const OUR_FIELDS = ${names(flagged('ours'))}
`
}

function formatDefinition({ kind, fields }: SchemaDefinition): string {
  // A field `uint a = 1` becomes `a:uint=1`, a list `a:uint[]=1`, and an enumeration value just
  // `a=1`.
  const type = (field: (typeof fields)[number]) =>
    kind === 'ENUM' ? '' : `:${field.type}${field.isArray ? '[]' : ''}`
  return [kind, ...fields.map((field) => `${field.name}${type(field)}=${field.value}`)].join('\n')
}

/**
 * Merges neighbouring ids into ranges: 4, 5, 6, 9 become [4, 6] and [9, 9]. It compares only with
 * the last range, so ids that don't ascend start new ranges.
 */
function formatIdRanges(ids: number[]): string[] {
  const result: [number, number][] = []
  for (const id of ids) {
    const last = result.at(-1)
    if (last && last[1] === id - 1) last[1] = id
    else result.push([id, id])
  }
  return result.map(([first, last]) => `[${first}, ${last}]`)
}

function encodeBinarySchema(definitions: SchemaDefinition[]): Uint8Array {
  const buffer = new ByteBuffer()
  // Built before the loop because a field can refer to a definition that comes later, or to its
  // own.
  const index = new Map(definitions.map((d, i) => [d.name, i]))
  buffer.writeUint(definitions.length)
  for (const { name, kind, fields } of definitions) {
    buffer.writeString(name)
    buffer.writeByte(KINDS.indexOf(kind))
    buffer.writeUint(fields.length)
    // Retired fields are written too, as bytes with names such as `_7`, so retiring a field
    // changes the hash.
    for (const field of fields) {
      buffer.writeString(field.name)
      // Definitions are written as their index from 0 up, built-in types as negative numbers:
      // bool, at 0, becomes -1 and string, at 5, becomes -6. This relies on parseSchema having
      // refused unknown types. Enumeration values have no type and get 0.
      buffer.writeInt(kind === 'ENUM' ? 0 : (index.get(field.type!) ?? ~BUILT_IN_TYPES.indexOf(field.type!)))
      buffer.writeByte(field.isArray ? 1 : 0)
      buffer.writeUint(field.value)
    }
  }
  return buffer.toBytes()
}
