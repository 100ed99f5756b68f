import type { SchemaDefinition, SchemaField } from './parse.ts'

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
const write = (type: string, value: string) => `b.write${type[0].toUpperCase()}${type.slice(1)}(${value})`

/** The codec: one straight-line reader and writer for each record. */
export function codecModule(definitions: SchemaDefinition[]): string {
  const enums = new Set(definitions.filter((d) => d.kind === 'ENUM').map((d) => d.name))
  const records = definitions.filter((d) => d.kind !== 'ENUM')
  const recursive = recursiveRecords(records)
  const sizes = leastSizes(records)
  const context: Context = { enums, recursive, sizes }
  return [
    '// Written by scripts/generate-schema.ts from schema/document. Change that file instead.',
    "import { ByteBuffer } from './buffer.ts'",
    "import { invalidEnum, invalidMessage, missing, namesOf } from './codec-errors.ts'",
    "import type * as T from './types.generated.ts'",
    '',
    ...definitions.filter((d) => d.kind === 'ENUM').map(enumTable),
    ...records.flatMap((d) => [reader(d, context), writer(d, context), doors(d.name)]),
  ].join('\n')
}

interface Context {
  enums: Set<string>
  /** records that can hold themselves: only these need a check of the nesting depth */
  recursive: Set<string>
  /** fewest bytes that a value of a type takes, to refuse impossible counts before anything is allocated */
  sizes: Map<string, number>
}

function enumTable({ name, fields }: SchemaDefinition): string {
  const pairs = fields.flatMap((f) => [`${f.name}: ${f.value}`, `${f.value}: '${f.name}'`])
  return [
    `export const ${name} = { ${pairs.join(', ')} } as const`,
    `const ${name}_names = namesOf<T.${name}>(${name})\n`,
  ].join('\n')
}

function doors(name: string): string {
  return `export function encode${name}(value: T.${name}): Uint8Array
export function encode${name}(value: T.${name}, buffer: ByteBuffer): void
export function encode${name}(value: T.${name}, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  write${name}(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decode${name}(source: Uint8Array | ByteBuffer): T.${name} {
  return read${name}(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}
`
}

function reader(definition: SchemaDefinition, context: Context): string {
  const { name, kind } = definition
  const fields = definition.fields.filter((f) => !f.retired)
  if (kind === 'STRUCT') {
    const lines = fields.map(
      (f) => `    ${f.name}: ${readOne(f, context)}${context.enums.has(f.type!) ? '!' : ''},`,
    )
    return `function read${name}(b: ByteBuffer): T.${name} {\n  return {\n${lines.join('\n')}\n  }\n}`
  }
  const [enter, leave] = context.recursive.has(name) ? ['  b.enter()\n', '        b.leave()\n'] : ['', '']
  const cases = fields.map((f) => `      case ${f.value}: ${readInto(f, context)}`)
  const last = Math.max(0, ...definition.fields.map((f) => f.value))
  const rest =
    fields.length === definition.fields.length
      ? `invalidMessage(b, '${name}')`
      : `if (id > ${last}) invalidMessage(b, '${name}')\n        b.readByte() // retired`
  if (fields.length < definition.fields.length && definition.fields.length !== last) {
    throw new Error(`${name}: retired ids must fill every gap`)
  }
  return `function read${name}(b: ByteBuffer): T.${name} {
${enter}  const r: T.${name} = {}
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

function readInto(field: SchemaField, context: Context): string {
  const value = field.isArray && field.type !== 'byte' ? readList(field, context) : undefined
  if (value) return `{ ${value}; r.${field.name} = list; break }`
  if (context.enums.has(field.type!) && !field.isArray) {
    return `{ const v = ${readOne(field, context)}; if (v !== undefined) r.${field.name} = v; break }`
  }
  return `r.${field.name} = ${readOne(field, context)}; break`
}

function readList(field: SchemaField, context: Context): string {
  const type = field.type!
  const count = `b.readCount(${context.sizes.get(type) ?? 1})`
  const element = readOne({ ...field, isArray: false }, context)
  if (context.enums.has(type)) {
    return `const list: T.${type}[] = []; for (let n = ${count}; n > 0; n--) { const v = ${element}; if (v !== undefined) list.push(v) }`
  }
  return `const n = ${count}; const list = new Array(n); for (let i = 0; i < n; i++) list[i] = ${element}`
}

function readOne(field: SchemaField, context: Context): string {
  const type = field.type!
  if (field.isArray && type === 'byte') return 'b.readBytes()'
  if (field.isArray) throw new Error(`${field.name}: lists in structs have no reader`)
  return READ[type] ?? (context.enums.has(type) ? `${type}_names[b.readUint()]` : `read${type}(b)`)
}

function writer(definition: SchemaDefinition, context: Context): string {
  const { name, kind } = definition
  const fields = definition.fields.filter((f) => !f.retired)
  const [enter, leave] = context.recursive.has(name) ? ['  b.enter()\n', '  b.leave()\n'] : ['', '']
  const lines = fields.map((f) => {
    const head = kind === 'STRUCT' ? '' : `b.writeUint(${f.value}); `
    const absent = kind === 'STRUCT' ? ` else missing('${f.name}')` : ''
    return `  if (m.${f.name} != null) { ${head}${writeValue(f, `m.${f.name}`, context)} }${absent}`
  })
  if (kind === 'MESSAGE') lines.push('  b.writeByte(0)')
  return `function write${name}(b: ByteBuffer, m: T.${name}) {\n${enter}${lines.join('\n')}\n${leave}}`
}

function writeValue(field: SchemaField, value: string, context: Context): string {
  if (field.isArray && field.type === 'byte') return `b.writeBytes(${value})`
  if (!field.isArray) return writeOne(field.type!, value, context)
  return `const list = ${value}; b.writeUint(list.length); for (let i = 0; i < list.length; i++) { ${writeOne(field.type!, 'list[i]', context)} }`
}

function writeOne(type: string, value: string, context: Context): string {
  if (READ[type]) return write(type, value)
  if (!context.enums.has(type)) return `write${type}(b, ${value})`
  return `const n: unknown = ${type}[${value}]; if (typeof n !== 'number') invalidEnum('${type}', ${value}); b.writeUint(n)`
}

function recursiveRecords(records: SchemaDefinition[]): Set<string> {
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

function leastSizes(records: SchemaDefinition[]): Map<string, number> {
  const byName = new Map(records.map((r) => [r.name, r]))
  const sizes = new Map<string, number>()
  const size = (name: string): number => {
    const record = byName.get(name)
    if (record?.kind !== 'STRUCT') return 1
    return record.fields.reduce((sum, f) => sum + (f.isArray ? 1 : size(f.type!)), 0)
  }
  for (const { name } of records) sizes.set(name, size(name))
  return sizes
}
