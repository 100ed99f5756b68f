/*
 * Turns parsed schema definitions into the text of two TypeScript modules. The first gets a type
 * for each definition: a union of string literals for an enum, an interface for anything else. The
 * second declares only the records whose engine form differs, and imports the other types it
 * mentions from `types.generated.ts`. It finds them by keeping the records that are reachable from
 * `NodeChange` and also contain a differing type at some depth.
 */
import type { SchemaDefinition, SchemaField } from './parse.ts'

const HEADER = '// Written by scripts/generate-schema.ts from schema/document. Change that file instead.\n'

const SCHEMA_FORM: Record<string, string> = {
  bool: 'boolean',
  byte: 'number',
  int: 'number',
  uint: 'number',
  float: 'number',
  string: 'string',
  int64: 'bigint',
  uint64: 'bigint',
}
const ENGINE_FORM: Record<string, string> = { ...SCHEMA_FORM, int64: 'number', uint64: 'number' }

/** Returns the TypeScript types of all records, as the codec reads and writes them. */
export function generateSchemaTypes(definitions: SchemaDefinition[]): string {
  const parts = [HEADER]
  for (const definition of definitions) {
    if (definition.kind === 'ENUM') {
      const values = definition.fields.map((f) => `'${f.name}'`)
      parts.push(`${docComment(definition.comment)}export type ${definition.name} =${unionType(values)}\n`)
    } else {
      parts.push(
        generateInterface(definition, definition.name, (field) =>
          field.type === 'byte' && field.isArray
            ? 'Uint8Array'
            : withArraySuffix(field, SCHEMA_FORM[field.type!] ?? field.type!),
        ),
      )
    }
  }
  return parts.join('\n')
}

/**
 * Returns the TypeScript types of records that differ in the engine: there, GUIDs are strings, 64-bit integers are
 * numbers, and byte arrays are number arrays. All other records have one type for both.
 */
export function generateEngineTypes(definitions: SchemaDefinition[]): string {
  const inNodes = findReachableRecords(definitions, 'NodeChange')
  const differs = recordsWithEngineType(definitions)
  // GUID itself goes because `GuidText` replaces it. Deleting from a set while iterating over it
  // skips no other entry.
  for (const name of differs) if (name === 'GUID' || !inNodes.has(name)) differs.delete(name)
  // The callback below fills this while it generates interfaces, so the import list can only be
  // built after the loop.
  const shared = new Set<string>()
  const parts: string[] = []
  for (const definition of definitions) {
    if (!differs.has(definition.name)) continue
    parts.push(
      generateInterface(definition, engineName(definition.name), (field) => {
        const type = field.type!
        // This check must come before the fallback: GUID is no longer in `differs`, so it would
        // otherwise be imported as a shared type.
        if (type === 'GUID') return withArraySuffix(field, 'GuidText')
        if (ENGINE_FORM[type]) return withArraySuffix(field, ENGINE_FORM[type])
        if (differs.has(type)) return withArraySuffix(field, engineName(type))
        shared.add(type)
        return withArraySuffix(field, type)
      }),
    )
  }
  const names = [...shared].sort()
  return [
    HEADER,
    `import type {\n${names.map((name) => `  ${name},\n`).join('')}} from './types.generated.ts'\n`,
    '/** sessionID and localID in decimal, joined by a colon: "12:345". */\nexport type GuidText = string\n',
    ...parts,
  ].join('\n')
}

const engineName = (name: string) => `Engine${name}`

function findReachableRecords(definitions: SchemaDefinition[], rootName: string): Set<string> {
  const byName = new Map(definitions.map((d) => [d.name, d]))
  const found = new Set([rootName])
  // Iterating over a set also visits names added on the way, so this follows fields to any depth.
  // It ends on cycles, because a set holds each name once. The root must be among the definitions.
  for (const name of found)
    for (const { type } of byName.get(name)!.fields) if (byName.has(type!)) found.add(type!)
  return found
}

function recordsWithEngineType(definitions: SchemaDefinition[]): Set<string> {
  const differs = new Set(['GUID'])
  const differing = (f: SchemaField) =>
    !f.retired &&
    (f.type === 'int64' ||
      f.type === 'uint64' ||
      (f.type === 'byte' && f.isArray) ||
      differs.has(f.type ?? ''))
  // Repeats until a pass adds nothing, because a record can precede the one that makes it differ.
  // With A {b: B} listed before B {id: GUID}, pass 1 adds only B, pass 2 adds A, and pass 3 leaves
  // the size at 3.
  for (let before = 0; before !== differs.size; ) {
    before = differs.size
    for (const { name, fields } of definitions) if (fields.some(differing)) differs.add(name)
  }
  return differs
}

function generateInterface(
  definition: SchemaDefinition,
  name: string,
  typeOfField: (field: SchemaField) => string,
): string {
  const fields = definition.fields.filter((f) => !f.retired)
  const mark = definition.kind === 'STRUCT' ? '' : '?'
  const lines = fields.map((f) => `${docComment(f.comment, '  ')}  ${f.name}${mark}: ${typeOfField(f)}\n`)
  return `${docComment(definition.comment)}export interface ${name} {${lines.length ? `\n${lines.join('')}` : ''}}\n`
}

const withArraySuffix = (field: SchemaField, type: string) => (field.isArray ? `${type}[]` : type)
const docComment = (comment?: string, indent = '') => (comment ? `${indent}/** ${comment} */\n` : '')

function unionType(values: string[]): string {
  // The limit counts the union alone, not the declaration before it. Both forms bring their own
  // leading whitespace, so the caller writes none after `=`.
  const line = ` ${values.join(' | ')}`
  return line.length < 90 ? line : `\n  | ${values.join('\n  | ')}`
}
