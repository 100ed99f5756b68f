/** One field of a record, or one value of an enumeration. */
export interface SchemaField {
  name: string
  /** Name of the field's type. Missing for values of an enumeration. */
  type?: string
  isArray: boolean
  /** The field's id in a message, its position in a struct, or the number of an enumeration value. */
  value: number
  /** Whether the field was removed. Its id must not be used again. */
  retired: boolean
  flags: string[]
  comment?: string
}

export interface SchemaDefinition {
  name: string
  kind: 'ENUM' | 'STRUCT' | 'MESSAGE'
  fields: SchemaField[]
  comment?: string
}

/** The built-in types, in the order of their numbers in the binary schema. */
export const BUILT_IN_TYPES = ['bool', 'byte', 'int', 'uint', 'float', 'string', 'int64', 'uint64']

/**
 * Parses the schema language. Throws if a definition would lead to a broken codec, for example if two fields have the
 * same id.
 */
export function parseSchema(text: string): SchemaDefinition[] {
  const definitions: SchemaDefinition[] = []
  let open: SchemaDefinition | undefined
  let comment: string[] = []
  let statement = ''
  for (const [index, raw] of text.split('\n').entries()) {
    const fail = (why: string): never => {
      throw new Error(`schema line ${index + 1}: ${why}: ${raw.trim()}`)
    }
    const line = raw.trim()
    if (line === '') {
      comment = []
      continue
    }
    if (line.startsWith('//')) {
      comment.push(line.slice(2).trim())
      continue
    }
    const head = /^(enum|struct|message) (\w+) \{(\})?$/.exec(line)
    if (head) {
      if (open) fail('a definition inside another')
      open = { name: head[2], kind: head[1].toUpperCase() as SchemaDefinition['kind'], fields: [] }
      if (comment.length > 0) open.comment = comment.join(' ')
      comment = []
      definitions.push(open)
      if (head[3]) open = undefined
      continue
    }
    if (line === '}') {
      open = undefined
      continue
    }
    if (!open) throw new Error(`schema line ${index + 1}: outside a definition: ${line}`)
    const [code, note] = line.split(/\s*\/\/\s*/, 2)
    statement = `${statement} ${code}`.trim()
    if (!statement.endsWith(';')) continue
    const fields = parseStatement(open, statement.slice(0, -1)) ?? fail('not a field')
    if (note) fields[0].comment = note
    open.fields.push(...fields)
    statement = ''
    comment = []
  }
  checkDefinitions(definitions)
  return definitions
}

function parseStatement(owner: SchemaDefinition, text: string): SchemaField[] | undefined {
  const retired = /^retired (.+)$/.exec(text)
  if (retired) {
    return retired[1].split(',').flatMap((range) => {
      const [first, last = first] = range.trim().split('-').map(Number)
      return Array.from({ length: last - first + 1 }, (_, i) => ({
        name: `_${first + i}`,
        type: 'byte',
        isArray: false,
        value: first + i,
        retired: true,
        flags: [],
      }))
    })
  }
  const match = /^(?:(\w+)(\[\])? )?(\w+)(?: = (\d+))?(?: \[([\w, ]+)\])?$/.exec(text)
  if (!match) return undefined
  const [, type, list, name, value, flags] = match
  if ((owner.kind === 'ENUM') !== (type === undefined)) return undefined
  if ((owner.kind === 'STRUCT') !== (value === undefined)) return undefined
  return [
    {
      name,
      type,
      isArray: list !== undefined,
      value: value === undefined ? owner.fields.length + 1 : Number(value),
      retired: false,
      flags: flags?.split(', ') ?? [],
    },
  ]
}

function checkDefinitions(definitions: SchemaDefinition[]) {
  const known = new Set([...BUILT_IN_TYPES, ...definitions.map((d) => d.name)])
  if (known.size !== BUILT_IN_TYPES.length + definitions.length) throw new Error('a definition occurs twice')
  for (const { name, kind, fields } of definitions) {
    if (new Set(fields.map((f) => f.value)).size !== fields.length)
      throw new Error(`${name}: a number occurs twice`)
    if (new Set(fields.map((f) => f.name)).size !== fields.length)
      throw new Error(`${name}: a name occurs twice`)
    for (const field of fields) {
      if (kind === 'MESSAGE' && field.value < 1) throw new Error(`${name}.${field.name}: ids start at 1`)
      if (field.type && !known.has(field.type))
        throw new Error(`${name}.${field.name}: no type ${field.type}`)
    }
  }
}
