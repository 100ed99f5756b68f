import type { SchemaDefinition, SchemaField } from './parse.ts'
import { joinAndWrapItems } from './wrap-lines.ts'

const READ: Record<string, string> = {
  bool: 'b.readBool()',
  byte: 'b.readByte()',
  int: 'b.readInt()',
  uint: 'b.readUint()',
  float: 'b.readFloat()',
  string: 'b.readString()',
  int64: 'b.readInt64()',
  uint64: 'b.readUint64()',
}

/**
 * For messages with more fields than this, the generated writer iterates over the fields that are present instead of
 * checking every possible field.
 */
const FEW_FIELDS = 12
/** Enumerations with more values than this are converted with a map instead of a chain of comparisons. */
const FEW_VALUES = 6

/**
 * How many fields these records usually have. The generated reader creates their objects with enough space for this
 * many fields. Otherwise, the fields would have to be moved when the object grows.
 */
const COMMON_FIELDS: Record<string, number> = { NodeChange: 16, Paint: 6, Effect: 8 }

/**
 * Fields of a node whose values often repeat within a document. The generated reader uses the same object for equal
 * values, to save memory.
 */
const REPEATED = new Set([
  'fillPaints',
  'strokePaints',
  'effects',
  'fontName',
  'lineHeight',
  'letterSpacing',
  'size',
])

interface Context {
  enums: Map<string, SchemaDefinition>
  /** Records that can contain themselves. Only these need a check of the nesting depth. */
  recursive: Set<string>
  /**
   * Minimum number of bytes per value of a type. Lets the reader reject impossible list lengths before it allocates
   * memory.
   */
  sizes: Map<string, number>
}

/** Returns the source code of the codec, with a reader and a writer for each record. */
export function generateCodec(definitions: SchemaDefinition[]): string {
  const enums = definitions.filter((d) => d.kind === 'ENUM')
  const records = definitions.filter((d) => d.kind !== 'ENUM')
  const context: Context = {
    enums: new Map(enums.map((d) => [d.name, d])),
    recursive: findRecursiveRecords(records),
    sizes: minimumEncodedSizes(records),
  }
  return [
    '// Written by scripts/generate-schema.ts from schema/document. Change that file instead.',
    "import { ByteBuffer } from './buffer.ts'",
    "import { invalidEnum, invalidMessage, missing } from './codec-errors.ts'",
    "import { emptyList, FieldPlaces, holdAnyNumber, namesOf, nodeWithId, numbersOf, plainObjects, roomOf, writeSorted } from './codec-parts.ts'",
    "import { readKnownGuid, readRepeated } from './repeated.ts'",
    "import type * as T from './types.generated.ts'",
    '',
    ...enums.flatMap((d) => generateEnum(d)),
    ...records.flatMap((d) => [
      generateReader(d, context),
      generateWriter(d, context),
      generateEncodeAndDecode(d.name),
    ]),
    ...generateRepeatedListReaders(records, context),
  ].join('\n')
}

function generateEnum({ name, fields }: SchemaDefinition): string {
  const pairs = fields.flatMap((f) => [`${f.name}: ${f.value}`, `${f.value}: '${f.name}'`])
  const toNumber =
    fields.length > FEW_VALUES
      ? `const ${name}_numbers = numbersOf(${name})
const write${name} = (b: ByteBuffer, v: string) => b.writeUint(${name}_numbers.get(v) ?? invalidEnum('${name}', v))`
      : `const write${name} = (b: ByteBuffer, v: string) => b.writeUint(${fields
          .map((f) => `v === '${f.name}' ? ${f.value} : `)
          .join('')}invalidEnum('${name}', v))`
  return `export const ${name} = { ${joinAndWrapItems(pairs)} } as const
const ${name}_names = namesOf<T.${name}>(${name})
${toNumber}
`
}

function generateEncodeAndDecode(name: string): string {
  return `export function encode${name}(value: T.${name}): Uint8Array
export function encode${name}(value: T.${name}, buffer: ByteBuffer): void
export function encode${name}(value: T.${name}, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
${name === 'Message' ? '  b.room(roomOf(value))\n' : ''}  write${name}(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decode${name}(source: Uint8Array | ByteBuffer): T.${name} {
  return read${name}(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}
`
}

// ---- generating readers ----

function generateReader(definition: SchemaDefinition, context: Context): string {
  const { name, kind } = definition
  if (kind === 'STRUCT') return generateStructReader(definition, context)
  const fields = definition.fields.filter((f) => !f.retired)
  const [enter, leave] = context.recursive.has(name) ? ['  b.enter()\n', '        b.leave()\n'] : ['', '']
  const cases = fields.map((f) => `      case ${f.value}:\n        ${generateFieldReader(f, name, context)}`)
  const last = Math.max(0, ...definition.fields.map((f) => f.value))
  const hasRetired = fields.length < definition.fields.length
  if (hasRetired && definition.fields.length !== last)
    throw new Error(`${name}: numbers leave no gap: a new field has the next one, retired ones included`)
  const rest = hasRetired
    ? `if (id > ${last}) invalidMessage(b, '${name}')\n        b.readByte() // retired`
    : `invalidMessage(b, '${name}')`
  return `${generateRecordConstructor(name)}function read${name}(b: ByteBuffer): T.${name} {
${enter}  const r: T.${name} = ${generateEmptyRecord(name)}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
${leave}        return r
${cases.join('\n')}
      default:
        ${rest}
    }
  }
}`
}

function generateEmptyRecord(name: string): string {
  if (!COMMON_FIELDS[name]) return '{}'
  const roomy = `new ${name}Record(false)`
  // Nearly every node starts with its id, which is field 1.
  return name === 'NodeChange' ? `b.nextIs(1) ? nodeWithId(readKnownGuid(b)) : ${roomy}` : roomy
}

/**
 * Returns a constructor for records that usually have many fields. JavaScript engines reserve space for four fields in
 * an empty object and move further ones to an array that grows by three. Objects from this constructor are plain too,
 * but have enough space from the start.
 */
function generateRecordConstructor(name: string): string {
  const count = COMMON_FIELDS[name]
  if (!count) return ''
  const fields = Array.from({ length: count }, (_, i) => `this.f${i} = 0`)
  return `const ${name}Record = plainObjects(function (this: Record<string, number>, fill: boolean) {
  if (fill) { ${fields.join('; ')} }
})
`
}

function generateStructReader({ name, fields }: SchemaDefinition, context: Context): string {
  const read = (f: SchemaField) =>
    name === 'ParentIndex' && f.name === 'guid' ? 'readKnownGuid(b)' : generateValueReader(f, context)
  const lines = fields.map((f) => `    ${f.name}: ${read(f)}${context.enums.has(f.type!) ? '!' : ''},`)
  const warm = fields.some((f) => f.type === 'float')
    ? `\nholdAnyNumber({ ${fields.map((f) => `${f.name}: ''`).join(', ')} })`
    : ''
  return `function read${name}(b: ByteBuffer): T.${name} {\n  return {\n${lines.join('\n')}\n  }\n}${warm}`
}

function generateFieldReader(field: SchemaField, recordName: string, context: Context): string {
  const { name, type } = field
  const isList = field.isArray && type !== 'byte'
  if (recordName === 'NodeChange' && REPEATED.has(name)) {
    return `r.${name} = readRepeated(b, read${type}${isList ? 'List' : ''}); break`
  }
  if (isList) return `{ ${generateListReader(field, context)}; r.${name} = list; break }`
  if (context.enums.has(type!)) {
    return `{ const v = ${generateValueReader(field, context)}; if (v !== undefined) r.${name} = v; break }`
  }
  if (recordName === 'NodeChange' && name === 'guid') return 'r.guid = readKnownGuid(b); break'
  return `r.${name} = ${generateValueReader(field, context)}; break`
}

function generateListReader(field: SchemaField, context: Context): string {
  const type = field.type!
  const count = `b.readCount(${context.sizes.get(type) ?? 1})`
  const element = generateValueReader({ ...field, isArray: false }, context)
  if (context.enums.has(type)) {
    return `const list: T.${type}[] = []; for (let n = ${count}; n > 0; n--) { const v = ${element}; if (v !== undefined) list.push(v) }`
  }
  return `const n = ${count}; const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = ${element}`
}

/**
 * Returns the source code of functions that read whole lists. The generated reader passes them to `readRepeated`, which
 * reuses equal lists.
 */
function generateRepeatedListReaders(records: SchemaDefinition[], context: Context): string[] {
  const fields = records
    .find((r) => r.name === 'NodeChange')!
    .fields.filter((f) => f.isArray && REPEATED.has(f.name))
  const lists = new Map(fields.map((f) => [f.type, f]))
  return [...lists].map(
    ([type, field]) =>
      `function read${type}List(b: ByteBuffer): T.${type}[] { ${generateListReader(field, context)}; return list }`,
  )
}

function generateValueReader(field: SchemaField, context: Context): string {
  const type = field.type!
  if (field.isArray && type === 'byte') return 'b.readBytes()'
  if (field.isArray) throw new Error(`${field.name}: lists in structs have no reader`)
  return READ[type] ?? (context.enums.has(type) ? `${type}_names[b.readUint()]` : `read${type}(b)`)
}

// ---- generating writers ----

function generateWriter(definition: SchemaDefinition, context: Context): string {
  const { name, kind } = definition
  const fields = definition.fields.filter((f) => !f.retired)
  const [enter, leave] = context.recursive.has(name) ? ['  b.enter()\n', '  b.leave()\n'] : ['', '']
  if (kind === 'MESSAGE' && fields.length > FEW_FIELDS) {
    const cases = fields.map(
      (f, i) => `    case ${i}: ${generateIdWriter(f)}${generateFieldWriter(f, 'v')}; break`,
    )
    return `const ${name}_places = new FieldPlaces([${joinAndWrapItems(fields.map((f) => `'${f.name}'`))}])
function write${name}Field(b: ByteBuffer, place: number, v: any) {
  switch (place) {
${cases.join('\n')}
  }
}
function write${name}(b: ByteBuffer, m: T.${name}) {
${enter}  const start = b.position
  let last = -1
  for (const name in m) {
    const v = m[name as keyof T.${name}]
    if (v == null) continue
    const place = ${name}_places.of(name, last)
    if (place < 0) continue
    if (place < last) {
      b.position = start
      writeSorted(b, m, ${name}_places, write${name}Field)
      break
    }
    last = place
    write${name}Field(b, place, v)
  }
  b.writeByte(0)
${leave}}`
  }
  const lines = fields.map((f) => {
    const value = `m.${f.name}`
    if (kind === 'STRUCT')
      return `  if (${value} == null) missing('${f.name}'); ${generateFieldWriter(f, value)}`
    return `  if (${value} != null) { ${generateIdWriter(f)}${generateFieldWriter(f, value)} }`
  })
  if (kind === 'MESSAGE') lines.push('  b.writeByte(0)')
  return `function write${name}(b: ByteBuffer, m: T.${name}) {\n${enter}${lines.join('\n')}\n${leave}}`
}

const generateIdWriter = ({ value }: SchemaField) =>
  value < 128 ? `b.writeByte(${value}); ` : `b.writeUint(${value}); `

function generateFieldWriter(field: SchemaField, valueExpression: string): string {
  if (field.isArray && field.type === 'byte') return `b.writeBytes(${valueExpression})`
  if (!field.isArray) return generateValueWriter(field.type!, valueExpression)
  return `{ const list = ${valueExpression}; b.writeUint(list.length); for (let i = 0; i < list.length; i++) ${generateValueWriter(field.type!, 'list[i]')} }`
}

const generateValueWriter = (type: string, value: string) =>
  READ[type] ? `b.write${type[0].toUpperCase()}${type.slice(1)}(${value})` : `write${type}(b, ${value})`

// ---- analysing the schema ----

function findRecursiveRecords(records: SchemaDefinition[]): Set<string> {
  const byName = new Map(records.map((r) => [r.name, r]))
  const found = new Set<string>()
  for (const { name } of records) {
    const seen = new Set<string>()
    const open = [name]
    while (open.length > 0) {
      for (const field of byName.get(open.pop()!)!.fields) {
        if (field.retired || !byName.has(field.type!) || seen.has(field.type!)) continue
        seen.add(field.type!)
        open.push(field.type!)
      }
    }
    if (seen.has(name)) found.add(name)
  }
  return found
}

function minimumEncodedSizes(records: SchemaDefinition[]): Map<string, number> {
  const byName = new Map(records.map((r) => [r.name, r]))
  const size = (name: string): number => {
    const record = byName.get(name)
    if (record?.kind !== 'STRUCT') return 1
    return record.fields.reduce((sum, f) => sum + (f.isArray ? 1 : size(f.type!)), 0)
  }
  return new Map(records.map(({ name }) => [name, size(name)]))
}
