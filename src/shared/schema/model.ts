import {
  type BinaryDefinition,
  type DefinitionKind,
  NATIVE_TYPES,
  readBinarySchema,
} from './binary-schema.ts'
import { BLOB_FIELDS, DEPRECATED_FIELDS, SCHEMA_BINARY } from './tables.ts'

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
  private readonly definitions = new Map<string, ModelDefinition>()
  private readonly blobFields: ReadonlySet<string>
  private readonly reached = new Map<string, ReadonlySet<string>>()
  private readonly contained = new WeakMap<ReadonlySet<string>, Map<string, boolean>>()
  private readonly roads = new WeakMap<ReadonlySet<string>, Map<string, ReadonlyMap<string, ModelField>>>()
  private owners?: ReadonlySet<string>

  constructor(
    schema: readonly BinaryDefinition[],
    deprecated: Readonly<Record<string, readonly number[]>> = {},
    blobFields?: Iterable<string>,
  ) {
    for (const { name, kind, fields } of schema) {
      const dead = new Set(kind !== 'ENUM' && Object.hasOwn(deprecated, name) ? deprecated[name] : [])
      const all = fields.map(
        (f): ModelField => ({
          name: f.name,
          type: kind === 'ENUM' ? undefined : f.type,
          isArray: f.isArray,
          value: f.value,
          deprecated: f.isDeprecated || dead.has(f.value),
          isBlob: false,
        }),
      )
      const live = all.filter((f) => !f.deprecated)
      this.definitions.set(name, {
        name,
        kind,
        fields: live,
        byName: new Map(live.map((f) => [f.name, f])),
        byId: new Map(all.map((f) => [f.value, f])),
        enumNames: new Map(kind === 'ENUM' ? all.map((f) => [f.value, f.name]) : []),
      })
    }
    this.blobFields = new Set(blobFields ?? this.fieldsNamedBlob())
    for (const key of this.blobFields) {
      const [name, field] = key.split('.')
      const known = this.definitions.get(name)?.byName.get(field)
      if (known) known.isBlob = true
    }
  }

  def(name: string): ModelDefinition {
    const definition = this.definitions.get(name)
    if (!definition) throw new Error(`schema has no definition ${name}`)
    return definition
  }

  has(name: string): boolean {
    return this.definitions.has(name)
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
      const definition = this.definitions.get(next)
      if (!definition || found.has(next)) continue
      found.add(next)
      for (const { type } of definition.fields) if (type && !NATIVE_TYPES.has(type)) open.push(type)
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
    for (const { name, fields } of this.definitions.values()) {
      for (const f of fields)
        if (f.type === 'uint' && !f.isArray && f.name.endsWith('Blob')) yield `${name}.${f.name}`
    }
  }
}

/** The model of the current schema. */
export const MODEL = new SchemaModel(
  readBinarySchema(SCHEMA_BINARY),
  DEPRECATED_FIELDS,
  BLOB_FIELDS.map(({ message, field }) => `${message}.${field}`),
)
