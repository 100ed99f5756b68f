import {
  type BinaryDefinition,
  type BinaryField,
  type DefinitionKind,
  NATIVE_TYPES,
} from './binary-schema.ts'
import { SCHEMA_TEXTS } from './tables.generated.ts'
import { BLOB_FIELDS, DEPRECATED_FIELD_IDS } from './tables.ts'

export interface ModelField {
  name: string
  /** The type of the field's value. Absent for the values of an enumeration. */
  type?: string
  isArray: boolean
  /** The field's id in a message, or the number of a value in an enumeration. */
  value: number
  deprecated: boolean
  /** Whether the value is an index into the message's blobs. */
  isBlob: boolean
}

export interface ModelDefinition {
  name: string
  kind: DefinitionKind
  /** The fields in declaration order, without deprecated ones. */
  fields: ModelField[]
  byName: Map<string, ModelField>
  /** All fields by id. Deprecated ones are included, as old data and lists of cleared fields still refer to them. */
  byId: Map<number, ModelField>
  enumNames: Map<number, string>
}

/**
 * Provides quick access to the definitions of a schema. For code that handles records of any type, or records with the
 * schema of another program.
 */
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

  /**
   * Returns a definition by name. Definitions are only prepared on first use, because a page needs few of them while it
   * starts.
   */
  definition(name: string): ModelDefinition {
    let definition = this.definitions.get(name)
    if (!definition) this.definitions.set(name, (definition = this.createDefinition(name)))
    return definition
  }

  private createDefinition(name: string): ModelDefinition {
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

  /** Whether a field's value is an index into the message's blobs. */
  isBlobField(def: string, field: string): boolean {
    return this.blobFields.has(`${def}.${field}`)
  }

  /**
   * Returns the names of all definitions that a value of this type can contain, at any depth. The type itself is
   * included.
   */
  reachableDefinitionNames(name: string): ReadonlySet<string> {
    const known = this.reached.get(name)
    if (known) return known
    const found = new Set<string>()
    const open = [name]
    for (let next = open.pop(); next !== undefined; next = open.pop()) {
      if (!this.has(next) || found.has(next)) continue
      found.add(next)
      for (const { type } of this.definition(next).fields)
        if (type && !NATIVE_TYPES.has(type)) open.push(type)
    }
    this.reached.set(name, found)
    return found
  }

  /**
   * Whether a value of the type can contain a value of one of the target types. Results are cached per `targetTypes`
   * object, so callers should pass the same set again.
   */
  canContain(type: string, targetTypes: ReadonlySet<string>): boolean {
    if (NATIVE_TYPES.has(type)) return false
    let answers = this.contained.get(targetTypes)
    if (!answers) this.contained.set(targetTypes, (answers = new Map()))
    let answer = answers.get(type)
    if (answer === undefined) {
      answer = false
      for (const name of this.reachableDefinitionNames(type)) answer ||= targetTypes.has(name)
      answers.set(type, answer)
    }
    return answer
  }

  /**
   * Returns the fields of a definition that can contain a value of one of the target types. A search for such values
   * can skip all other fields.
   */
  fieldsThatCanContain(name: string, targetTypes: ReadonlySet<string>): ReadonlyMap<string, ModelField> {
    let known = this.roads.get(targetTypes)
    if (!known) this.roads.set(targetTypes, (known = new Map()))
    let fields = known.get(name)
    if (!fields) {
      const holding = this.definition(name).fields.filter(
        (f) => f.type && this.canContain(f.type, targetTypes),
      )
      known.set(name, (fields = new Map(holding.map((f) => [f.name, f]))))
    }
    return fields
  }

  /**
   * Returns the names of the definitions that have a blob field. Always returns the same set, which makes it suitable
   * for the caches of `canContain` and `fieldsThatCanContain`.
   */
  definitionsWithBlobs(): ReadonlySet<string> {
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

/** A definition of the current schema. Its fields are stored as text and parsed when they are needed. */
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

/** The definitions of the application's current schema. */
export const MODEL = new SchemaModel(
  Object.entries(SCHEMA_TEXTS).map(([name, text]) => new OwnDefinition(name, text)),
  DEPRECATED_FIELD_IDS,
  BLOB_FIELDS.map(({ message, field }) => `${message}.${field}`),
)

/** Returns the name of a node's field by its id. Returns undefined if the id is unknown or the field is deprecated. */
export function nodeFieldName(id: number, model: SchemaModel = MODEL): string | undefined {
  const field = model.definition('NodeChange').byId.get(id)
  return field && !field.deprecated ? field.name : undefined
}
