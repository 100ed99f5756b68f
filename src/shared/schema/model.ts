import {
  type BinaryDefinition,
  type BinaryField,
  type DefinitionKind,
  NATIVE_TYPES,
} from './binary-schema.ts'
import { SCHEMA_TEXTS } from './tables.generated.ts'
import { BLOB_FIELDS, DEPRECATED_FIELDS } from './tables.ts'

export interface ModelField {
  name: string
  /** absent for the values of an enumeration */
  type?: string
  isArray: boolean
  /** id in a message, number in an enumeration */
  value: number
  deprecated: boolean
  /** indexes the message's blobs */
  isBlob: boolean
}

export interface ModelDefinition {
  name: string
  kind: DefinitionKind
  /** live fields in declaration order */
  fields: ModelField[]
  byName: Map<string, ModelField>
  /** every field, dead ones too: old data and lists of cleared fields still name them */
  byId: Map<number, ModelField>
  enumNames: Map<number, string>
}

/** An index of one schema, for code that must handle records of any definition or of a foreign schema. */
export class SchemaModel {
  private readonly schema: ReadonlyMap<string, BinaryDefinition>
  private readonly definitions = new Map<string, ModelDefinition>()
  private readonly blobFields: ReadonlySet<string>
  private readonly reached = new Map<string, ReadonlySet<string>>()
  private readonly contained = new WeakMap<ReadonlySet<string>, Map<string, boolean>>()
  private readonly roads = new WeakMap<ReadonlySet<string>, Map<string, ReadonlyMap<string, ModelField>>>()
  private owners?: ReadonlySet<string>

  constructor(
    schema: readonly BinaryDefinition[],
    private readonly deprecated: Readonly<Record<string, readonly number[]>> = {},
    blobFields?: Iterable<string>,
  ) {
    this.schema = new Map(schema.map((definition) => [definition.name, definition]))
    this.blobFields = new Set(blobFields ?? this.fieldsNamedBlob())
  }

  /** Made when first asked for: a page that starts needs few of them. */
  def(name: string): ModelDefinition {
    let definition = this.definitions.get(name)
    if (!definition) this.definitions.set(name, (definition = this.define(name)))
    return definition
  }

  private define(name: string): ModelDefinition {
    const found = this.schema.get(name)
    if (!found) throw new Error(`schema has no definition ${name}`)
    const { kind } = found
    const dead = new Set(kind !== 'ENUM' && Object.hasOwn(this.deprecated, name) ? this.deprecated[name] : [])
    const all = found.fields.map((f): ModelField => {
      const deprecated = f.isDeprecated || dead.has(f.value)
      return {
        name: f.name,
        type: kind === 'ENUM' ? undefined : f.type,
        isArray: f.isArray,
        value: f.value,
        deprecated,
        isBlob: !deprecated && this.isBlobField(name, f.name),
      }
    })
    const live = all.filter((f) => !f.deprecated)
    return {
      name,
      kind,
      fields: live,
      byName: new Map(live.map((f) => [f.name, f])),
      byId: new Map(all.map((f) => [f.value, f])),
      enumNames: new Map(kind === 'ENUM' ? all.map((f) => [f.value, f.name]) : []),
    }
  }

  has(name: string): boolean {
    return this.schema.has(name)
  }

  /** Whether the field indexes the message's blobs. */
  isBlobField(def: string, field: string): boolean {
    return this.blobFields.has(`${def}.${field}`)
  }

  /** The definitions that values of a definition can hold at any depth, itself included. */
  reach(name: string): ReadonlySet<string> {
    const known = this.reached.get(name)
    if (known) return known
    const found = new Set<string>()
    const open = [name]
    for (let next = open.pop(); next !== undefined; next = open.pop()) {
      if (!this.has(next) || found.has(next)) continue
      found.add(next)
      for (const { type } of this.def(next).fields) if (type && !NATIVE_TYPES.has(type)) open.push(type)
    }
    this.reached.set(name, found)
    return found
  }

  /** Whether a value of the type can hold one of the targets. Answers are kept by the identity of the set. */
  canContain(type: string, targets: ReadonlySet<string>): boolean {
    if (NATIVE_TYPES.has(type)) return false
    let answers = this.contained.get(targets)
    if (!answers) this.contained.set(targets, (answers = new Map()))
    let answer = answers.get(type)
    if (answer === undefined) {
      answer = false
      for (const name of this.reach(type)) answer ||= targets.has(name)
      answers.set(type, answer)
    }
    return answer
  }

  /** The fields of a definition that can hold one of the targets: where a walk that looks for them goes on. */
  fieldsToward(name: string, targets: ReadonlySet<string>): ReadonlyMap<string, ModelField> {
    let known = this.roads.get(targets)
    if (!known) this.roads.set(targets, (known = new Map()))
    let fields = known.get(name)
    if (!fields) {
      const holding = this.def(name).fields.filter((f) => f.type && this.canContain(f.type, targets))
      known.set(name, (fields = new Map(holding.map((f) => [f.name, f]))))
    }
    return fields
  }

  /** The definitions with a blob field: always the same set object. */
  blobOwners(): ReadonlySet<string> {
    this.owners ??= new Set([...this.blobFields].map((key) => key.slice(0, key.indexOf('.'))))
    return this.owners
  }

  private *fieldsNamedBlob() {
    for (const { name, fields } of this.schema.values()) {
      for (const f of fields)
        if (f.type === 'uint' && !f.isArray && f.name.endsWith('Blob')) yield `${name}.${f.name}`
    }
  }
}

/** A definition of the current schema, whose fields are read from its text when they are needed. */
class OwnDefinition implements BinaryDefinition {
  readonly kind: DefinitionKind

  constructor(
    readonly name: string,
    private readonly text: string,
  ) {
    this.kind = text.split('\n', 1)[0] as DefinitionKind
  }

  get fields(): BinaryField[] {
    const [, ...fields] = this.text.split('\n')
    return fields.map((field) => {
      const [declared, value] = field.split('=')
      const [name, type] = declared.split(':')
      const isArray = type?.endsWith('[]') ?? false
      return {
        name,
        type: isArray ? type.slice(0, -2) : type,
        isArray,
        value: Number(value),
        isDeprecated: false,
      }
    })
  }
}

/** The model of the current schema. */
export const MODEL = new SchemaModel(
  Object.entries(SCHEMA_TEXTS).map(([name, text]) => new OwnDefinition(name, text)),
  DEPRECATED_FIELDS,
  BLOB_FIELDS.map(({ message, field }) => `${message}.${field}`),
)

/** The name of a node's field by its id; retired ids and ids of no field have none. */
export function nodeFieldName(id: number, model: SchemaModel = MODEL): string | undefined {
  const field = model.def('NodeChange').byId.get(id)
  return field && !field.deprecated ? field.name : undefined
}
