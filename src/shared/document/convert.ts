import {
  ByteBuffer,
  decodeMessage,
  type GUID,
  type GuidText,
  guidKey,
  type Message,
  MODEL,
  NO_NODE_ID,
  type NodeChange,
  SCHEMA_BINARY,
  SchemaCodec,
  type SchemaModel,
} from '../schema/index.ts'
import { renameForeignFields } from './foreign-fields.ts'
import { PropertyDefinitionMap, repairForeignNodes } from './repair-foreign-nodes.ts'
import { convertMessageByFieldNames, ImportReport } from './schema-conversion.ts'
import { bytesEqual, mapNestedValues, type RecordValues, type ReplaceValue } from './schema-values.ts'
import { moveSlotContentIntoInstances } from './slot-content.ts'

/**
 * Marks layout data that another program computed. The engine's own version differs, so it doesn't use this data and
 * computes the layout again.
 */
export const VUZIR_DERIVED_DATA_VERSION = 0x80000000

export interface ConvertOptions {
  /** Keeps the layout data that another program stored in the nodes, marked with `VUZIR_DERIVED_DATA_VERSION`. */
  keepDerived?: boolean
  /** Keeps copied nodes whose parent wasn't copied, if the clipboard's data names that parent. */
  clipboard?: boolean
}

export interface Converted {
  message: Message
  report: ImportReport
}

/** Decoders by schema. A journal has thousands of messages under one schema, which is parsed only once. */
const codecs = new WeakMap<Uint8Array, SchemaCodec>()

function getCachedCodec(schema: Uint8Array): SchemaCodec {
  let codec = codecs.get(schema)
  if (!codec) codecs.set(schema, (codec = SchemaCodec.fromBinary(schema)))
  return codec
}

/**
 * Decodes a message that another program has encoded with a different schema, and converts it to the current schema.
 */
export function decodeForeignMessage(
  schema: Uint8Array,
  bytes: Uint8Array,
  options?: ConvertOptions,
): Converted {
  const source = ByteBuffer.fromUntrusted(bytes)
  if (bytesEqual(schema, SCHEMA_BINARY)) return { message: decodeMessage(source), report: new ImportReport() }
  const codec = getCachedCodec(schema)
  return convertForeignMessage(codec.decode('Message', source) as Message, codec.model, MODEL, options)
}

/**
 * Decodes a change, a journal entry or a snapshot that an older build wrote. Unlike in `decodeForeignMessage`, nodes
 * aren't repaired, since a change may refer to nodes that it doesn't contain. `clearedFields` contains numeric field
 * ids of the older schema, which are converted to the current ones.
 */
export function decodeOlderMessage(schema: Uint8Array, bytes: Uint8Array): Converted {
  const report = new ImportReport()
  if (bytesEqual(schema, SCHEMA_BINARY)) return { message: decodeMessage(bytes), report }
  const codec = getCachedCodec(schema)
  const source = codec.decode('Message', bytes) as Message
  const message = convertMessageByFieldNames(source, codec.model, MODEL, report)
  message.nodeChanges = message.nodeChanges!.map((node) => convertClearedFieldIds(node, codec.model))
  return { message, report }
}

function convertClearedFieldIds(node: NodeChange, sourceModel: SchemaModel): NodeChange {
  if (!node.clearedFields) return node
  const names = node.clearedFields.map((id) => sourceModel.definition('NodeChange').byId.get(id)?.name ?? '')
  const ids = names.flatMap((name) => MODEL.definition('NodeChange').byName.get(name)?.value ?? [])
  return { ...node, clearedFields: ids.sort((a, b) => a - b) }
}

const ASSET_REFERENCE_TYPES = new Set(['StyleId', 'VariableID', 'VariableSetID', 'SymbolId'])
const REDIRECTED_TYPES: ReadonlySet<string> = new Set([
  ...ASSET_REFERENCE_TYPES,
  'PropRefValue',
  'ComponentPropAssignment',
  'VariantPropSpec',
  'GUID',
])
const DROPPED_MESSAGE_FIELDS = ['encodedOffsetsIndex', 'localUndoStack', 'localRedoStack'] as const

/**
 * Converts a whole document or copied layers from another schema to the current schema, and reports which data was
 * lost.
 */
export function convertForeignMessage(
  source: Message,
  sourceModel: SchemaModel,
  targetModel: SchemaModel = MODEL,
  options: ConvertOptions = {},
): Converted {
  const report = new ImportReport()
  const properties = new PropertyDefinitionMap()
  const named = renameForeignFields(source, sourceModel, targetModel, report)
  const message = convertMessageByFieldNames(
    repairForeignNodes(named, sourceModel, properties, report),
    sourceModel,
    targetModel,
    report,
  )
  for (const name of DROPPED_MESSAGE_FIELDS) {
    if (message[name] === undefined) continue
    delete message[name]
    report.count(report.droppedFields, `Message.${name}`)
  }
  const repointed = resolveLocalReferences(message.nodeChanges!, targetModel, properties, report)
  const placed = moveSlotContentIntoInstances(repointed, report)
  // a copied style is a single node without its parent
  message.nodeChanges = message.type === 'STYLE' ? placed : withoutOrphans(placed, message, options, report)
  report.nodesOut = message.nodeChanges.length
  const hasDerived = message.nodeChanges.some((node) => node.derivedTextData || node.derivedSymbolData)
  if (options.keepDerived && hasDerived) message.derivedDataVersion = VUZIR_DERIVED_DATA_VERSION
  else delete message.derivedDataVersion
  return { message, report }
}

/**
 * Redirects references to nodes and property definitions that this document contains itself. For example, a component's
 * library key is replaced by the id of its local copy.
 */
function resolveLocalReferences(
  nodes: NodeChange[],
  model: SchemaModel,
  properties: PropertyDefinitionMap,
  report: ImportReport,
): NodeChange[] {
  const byKey = new Map<string, GUID>()
  const byGuid = new Map<GuidText, NodeChange>()
  for (const node of nodes) {
    if (node.guid) byGuid.set(guidKey(node.guid), node)
    if (node.guid && node.key && !byKey.has(node.key)) byKey.set(node.key, node.guid)
    for (const { id } of node.componentPropDefs ?? []) if (id) properties.defined.add(guidKey(id))
  }
  const componentOf = (node: NodeChange) => properties.enclosingComponentOf(node, byGuid)

  return nodes.map((node) => {
    const component = componentOf(node)
    const hook: ReplaceValue = (def, value, place) => {
      if (def === 'GUID') {
        const isOptional =
          !place.inArray && place.parent !== '' && model.definition(place.parent).kind === 'MESSAGE'
        if (!isOptional || (value.sessionID !== NO_NODE_ID && value.localID !== NO_NODE_ID)) return value
        report.count(report.mappings, 'GUID sentinel → absent')
        return undefined
      }
      if (def === 'PropRefValue') return withReplacedPropertyId(value, 'defId', component, properties)
      if (def === 'VariantPropSpec') return withReplacedPropertyId(value, 'propDefId', component, properties)
      if (!ASSET_REFERENCE_TYPES.has(def) || value.guid) return value
      const local = byKey.get((value.assetRef as { key?: string } | undefined)?.key ?? '')
      if (!local) return value
      report.count(report.mappings, 'assetRef → local copy guid')
      return { guid: local }
    }
    return mapNestedValues(
      model,
      'NodeChange',
      properties.withReplacedDefinitions(node, byGuid),
      REDIRECTED_TYPES,
      hook,
    ) as NodeChange
  })
}

function withReplacedPropertyId(
  value: RecordValues,
  idField: string,
  component: GuidText | undefined,
  properties: PropertyDefinitionMap,
) {
  const id = value[idField] as GUID | undefined
  const current = id && properties.resolveReplacement(id, component)
  return current === id ? value : { ...value, [idField]: current }
}

function withoutOrphans(
  nodes: NodeChange[],
  message: Message,
  options: ConvertOptions,
  report: ImportReport,
) {
  const children = new Map<GuidText, NodeChange[]>()
  const known = new Set<GuidText>()
  for (const node of nodes) if (node.guid) known.add(guidKey(node.guid))
  if (options.clipboard) {
    for (const { parent } of message.clipboardSelectionRegions ?? []) if (parent) known.add(guidKey(parent))
  }
  const dropped = new Set<NodeChange>()
  const open: NodeChange[] = []
  for (const node of nodes) {
    const parent = node.parentIndex && guidKey(node.parentIndex.guid)
    if (!node.guid || (parent !== undefined && node.type !== 'DOCUMENT' && !known.has(parent)))
      open.push(node)
    else if (parent !== undefined) {
      const siblings = children.get(parent)
      if (siblings) siblings.push(node)
      else children.set(parent, [node])
    }
  }
  for (let node = open.pop(); node; node = open.pop()) {
    dropped.add(node)
    const under = (node.guid && children.get(guidKey(node.guid))) || []
    for (const child of under) if (!dropped.has(child)) open.push(child)
  }
  report.droppedOrphans += dropped.size
  return dropped.size > 0 ? nodes.filter((node) => !dropped.has(node)) : nodes
}
