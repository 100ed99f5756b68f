import {
  type GuidText,
  guidKey,
  type Message,
  type ModelField,
  NATIVE_TYPES,
  type NodeChange,
  OUR_NODE_FIELDS,
  PLACEHOLDER,
  type SchemaModel,
} from '../schema/index.ts'
import type { ImportReport } from './schema-conversion.ts'
import { mapNestedValues, type RecordValues, type ReplaceValue, visitNestedValues } from './schema-values.ts'

/** Words in field names that distinguish two fields of the same type, such as `gridRowSizes` and `gridColumnSizes`. */
const DISTINGUISHING_WORDS = [
  ['row', 'column'],
  ['fill', 'stroke'],
]
const NODES: ReadonlySet<string> = new Set(['NodeChange'])

/**
 * Renames fields of another program's nodes that our schema contains under another name. They are recognised by their
 * type: an unknown field gets the name of one of our fields if no other field matches.
 */
export function renameForeignFields(
  message: Message,
  sourceModel: SchemaModel,
  targetModel: SchemaModel,
  report: ImportReport,
): Message {
  const names = new Map<string, string>()
  const unknown = sourceModel
    .definition('NodeChange')
    .fields.filter((f) => !targetModel.definition('NodeChange').byName.has(f.name))
  const missing = targetModel
    .definition('NodeChange')
    .fields.filter(
      (f) =>
        OUR_NODE_FIELDS.has(f.name) &&
        !PLACEHOLDER.test(f.name) &&
        !sourceModel.definition('NodeChange').byName.has(f.name),
    )
  for (const field of unknown) {
    const ourField = findMatchingField(field, unknown, missing)
    if (ourField) names.set(field.name, ourField.name)
  }
  const keys = missing.some((f) => f.name === 'layerKey') && findLayerKeyField(message, sourceModel, unknown)
  if (keys) names.set(keys, 'layerKey')
  if (names.size === 0) return message

  const hook: ReplaceValue = (_, node) => {
    let result = node
    for (const [from, to] of names) {
      if (node[from] == null) continue
      if (result === node) result = { ...node }
      delete result[from]
      result[to] = node[from]
      report.count(report.mappings, `${from} → ${to}`)
    }
    return result
  }
  const nodeChanges = message.nodeChanges?.map((node) =>
    mapNestedValues(sourceModel, 'NodeChange', node, NODES, hook),
  )
  return { ...message, nodeChanges: nodeChanges as NodeChange[] }
}

function findMatchingField(
  foreignField: ModelField,
  unknownFields: ModelField[],
  missingFields: ModelField[],
): ModelField | undefined {
  if (!foreignField.type || NATIVE_TYPES.has(foreignField.type) || foreignField.type === 'GUID')
    return undefined
  const sameType = (f: ModelField) => f.type === foreignField.type && f.isArray === foreignField.isArray
  const candidates = missingFields.filter(sameType)
  const rivals = unknownFields.filter(sameType)
  if (candidates.length === 1 && rivals.length === 1) return candidates[0]
  if (candidates.length !== 2) return undefined
  const says = (f: ModelField, word: string) => f.name.toLowerCase().includes(word)
  const word = DISTINGUISHING_WORDS.flat().find(
    (w) => says(foreignField, w) && rivals.filter((f) => says(f, w)).length === 1,
  )
  const named = word ? candidates.filter((f) => says(f, word)) : []
  return named.length === 1 ? named[0] : undefined
}

/**
 * Finds the unknown field that corresponds to our `layerKey`. Overrides of instances may identify a layer by this key
 * instead of its id, so the field must contain all the keys that overrides mention.
 */
function findLayerKeyField(
  message: Message,
  sourceModel: SchemaModel,
  unknownFields: ModelField[],
): string | undefined {
  const candidates = unknownFields.filter((f) => f.type === 'GUID' && !f.isArray)
  if (candidates.length === 0) return undefined
  const nodes = new Set<GuidText>()
  const named = new Set<GuidText>()
  const values = new Map(candidates.map((f) => [f.name, new Set<GuidText>()]))
  for (const node of message.nodeChanges ?? []) {
    if (node.guid) nodes.add(guidKey(node.guid))
    for (const name in node) {
      const value = (node as RecordValues)[name]
      if (value) values.get(name)?.add(guidKey(value as NonNullable<NodeChange['guid']>))
    }
    visitNestedValues(sourceModel, 'NodeChange', node, NODES, (_, value) => {
      for (const guid of (value as NodeChange).guidPath?.guids ?? []) named.add(guidKey(guid))
    })
  }
  const loose = [...named].filter((key) => !nodes.has(key))
  if (loose.length === 0) return undefined
  return candidates.find((f) => loose.every((key) => values.get(f.name)!.has(key)))?.name
}
