import {
  type Message,
  MODEL,
  type ModelField,
  NATIVE_TYPES,
  type NodeChange,
  type SchemaModel,
} from '../schema/index.ts'
import type { RecordValues } from './schema-values.ts'

type Counts = Map<string, number>

/** Counts which data was kept, changed and lost when a document was converted to another schema. */
export class ImportReport {
  nodesIn = 0
  nodesOut = 0
  droppedNodeTypes: Counts = new Map()
  droppedDefinitions: Counts = new Map()
  droppedEnumValues: Counts = new Map()
  /** How often each field was lost. The names include the type, for example "Paint.glitter". */
  droppedFields: Counts = new Map()
  /** How often each repair was made, by its description. */
  mappings: Counts = new Map()
  droppedOrphans = 0

  get isLossless(): boolean {
    const dropped = [
      this.droppedNodeTypes,
      this.droppedDefinitions,
      this.droppedEnumValues,
      this.droppedFields,
    ]
    return this.droppedOrphans === 0 && dropped.every((counts) => counts.size === 0)
  }

  count(counts: Counts, key: string) {
    counts.set(key, (counts.get(key) ?? 0) + 1)
  }
}

const INTEGERS = new Set(['byte', 'int', 'uint'])
const BIG_INTEGERS = new Set(['int64', 'uint64'])
const isNumber = (type: string | undefined) =>
  type === 'float' || INTEGERS.has(type!) || BIG_INTEGERS.has(type!)

/**
 * Converts values from one schema to another. Fields are kept if both schemas have a field with this name and a
 * compatible type.
 */
export class SchemaConverter {
  constructor(
    readonly theirs: SchemaModel,
    readonly ours: SchemaModel,
    readonly report: ImportReport,
  ) {}

  /** Converts a value to our type of the same name. Returns undefined if our schema can't represent it. */
  convertValue(typeName: string, sourceValue: unknown): unknown {
    if (!this.ours.has(typeName)) {
      this.report.count(this.report.droppedDefinitions, typeName)
      return undefined
    }
    const { kind, fields, byName } = this.ours.definition(typeName)
    if (kind === 'ENUM') {
      if (typeof sourceValue === 'string' && byName.has(sourceValue)) return sourceValue
      this.report.count(this.report.droppedEnumValues, `${typeName}.${sourceValue ?? '?'}`)
      return undefined
    }
    if (typeof sourceValue !== 'object' || sourceValue === null) return undefined
    return kind === 'STRUCT'
      ? this.convertStruct(typeName, fields, sourceValue as RecordValues)
      : this.message(typeName, byName, sourceValue as RecordValues)
  }

  private convertStruct(def: string, fields: ModelField[], source: RecordValues): RecordValues | undefined {
    const result: RecordValues = {}
    for (const field of fields) {
      if (source[field.name] == null) return undefined
      const part = this.convertField(def, field, source[field.name])
      if (part === undefined) return undefined
      result[field.name] = part
    }
    return result
  }

  private message(
    def: string,
    byName: ReadonlyMap<string, ModelField>,
    source: RecordValues,
  ): RecordValues | undefined {
    const result: RecordValues = {}
    for (const name in source) {
      if (source[name] == null) continue
      const field = byName.get(name)
      if (!field || !this.isConvertible(def, field)) {
        this.report.count(this.report.droppedFields, `${def}.${name}`)
        continue
      }
      const part = this.convertField(def, field, source[name])
      if (part !== undefined) result[name] = part
      else if (name === 'type' && this.isEnum(field.type!)) return undefined
    }
    return result
  }

  private isEnum(type: string): boolean {
    return this.ours.has(type) && this.ours.definition(type).kind === 'ENUM'
  }

  /** Whether the source schema's values for this field can be converted to ours. */
  private isConvertible(def: string, field: ModelField): boolean {
    const source = this.sourceField(def, field.name)
    if (!source) return true
    if (source.isArray !== field.isArray) return false
    if (source.type === field.type) return true
    if (field.isArray && field.type !== 'byte' && source.type !== 'byte')
      return this.isNameList(source, field)
    return !field.isArray && isNumber(source.type) && isNumber(field.type)
  }

  /**
   * Whether a list contains texts in one schema and values of an enumeration in the other. Such lists can be converted.
   */
  private isNameList(source: ModelField, field: ModelField): boolean {
    const isTheirEnum = this.theirs.has(source.type!) && this.theirs.definition(source.type!).kind === 'ENUM'
    return (source.type === 'string' && this.isEnum(field.type!)) || (field.type === 'string' && isTheirEnum)
  }

  private sourceField(def: string, name: string): ModelField | undefined {
    return this.theirs.has(def) ? this.theirs.definition(def).byName.get(name) : undefined
  }

  /** Converts the value of a field. Returns undefined if our schema can't represent it. */
  convertField(typeName: string, field: ModelField, sourceValue: unknown): unknown {
    const type = field.type!
    if (field.isArray) {
      if (type === 'byte') return sourceValue instanceof Uint8Array ? sourceValue : undefined
      if (!Array.isArray(sourceValue)) return undefined
      if (NATIVE_TYPES.has(type)) return [...sourceValue]
      const list = sourceValue
        .map((element) => this.convertValue(type, element))
        .filter((element) => element !== undefined)
      const fromTexts = this.isEnum(type) && this.sourceField(typeName, field.name)?.type === 'string'
      return fromTexts && list.length === 0 && sourceValue.length > 0 ? undefined : list
    }
    if (!NATIVE_TYPES.has(type)) return this.convertValue(type, sourceValue)
    return isNumber(type) ? convertNumber(type, sourceValue) : sourceValue
  }
}

function convertNumber(type: string, sourceValue: unknown): unknown {
  if (BIG_INTEGERS.has(type)) {
    if (typeof sourceValue !== 'number') return sourceValue
    return Number.isFinite(sourceValue) ? BigInt(Math.trunc(sourceValue)) : undefined
  }
  const value = typeof sourceValue === 'bigint' ? Number(sourceValue) : sourceValue
  if (typeof value !== 'number' || !INTEGERS.has(type) || Number.isInteger(value)) return value
  return Number.isFinite(value) ? Math.trunc(value) : undefined
}

/** Converts a message to our schema. Nodes whose type our schema doesn't have are omitted. */
export function convertMessageByFieldNames(
  message: Message,
  sourceModel: SchemaModel,
  targetModel: SchemaModel = MODEL,
  report = new ImportReport(),
): Message {
  const projector = new SchemaConverter(sourceModel, targetModel, report)
  const nodeChanges: NodeChange[] = []
  for (const source of message.nodeChanges ?? []) {
    report.nodesIn++
    const node = projector.convertValue('NodeChange', source) as NodeChange | undefined
    if (node && (source.type === undefined || node.type !== undefined)) nodeChanges.push(node)
    else report.count(report.droppedNodeTypes, source.type ?? '?')
  }
  const { nodeChanges: _nodes, blobs, ...rest } = message
  const top = (projector.convertValue('Message', rest) ?? {}) as Message
  report.nodesOut = nodeChanges.length
  return {
    ...top,
    type: top.type === 'STYLE' ? 'STYLE' : 'NODE_CHANGES',
    sessionID: top.sessionID ?? 0,
    ackID: top.ackID ?? 0,
    nodeChanges,
    // invalid blobs are replaced by empty ones and not omitted, so that the indices of the others stay valid
    blobs: (blobs ?? []).map((blob) => ({
      bytes: blob?.bytes instanceof Uint8Array ? blob.bytes : new Uint8Array(),
    })),
  }
}
