// Repairs nodes that another program wrote, while they still have the structure of that program's schema.
import {
  base64ToBytes,
  type ComponentPropAssignment,
  type ComponentPropRef,
  type GUID,
  type GuidText,
  guidKey,
  type Message,
  type NodeChange,
  type SchemaModel,
  SYMBOL_ENTRY_FIELDS,
  TEXT_LAYOUT_FIELDS,
  type VariableDataMapEntry,
  type VariableField,
  type VariableResolvedDataType,
} from '../schema/index.ts'
import type { ImportReport } from './schema-conversion.ts'
import { mapNestedValues, type RecordValues, type ReplaceValue } from './schema-values.ts'

/**
 * Maximum number of ancestors to search for the component that contains a layer. Only damaged files have deeper trees.
 */
const MOST_ANCESTORS = 400

/**
 * Maps the property definitions of variants to those of their component set. Other programs store a copy of each
 * definition in every variant. Here only the set has definitions, so references to a variant's copy must be changed to
 * the set's definition.
 */
export class PropertyDefinitionMap {
  private readonly byComponent = new Map<GuidText, Map<GuidText, GUID>>()
  private readonly merged = new Map<GuidText, GUID>()
  /** The definitions that the converted document contains. */
  readonly defined = new Set<GuidText>()

  addReplacement(component: GuidText, from: GUID, to: GUID) {
    const map = this.byComponent.get(component) ?? new Map<GuidText, GUID>()
    this.byComponent.set(component, map.set(guidKey(from), to))
    this.merged.set(guidKey(from), to)
  }

  /**
   * Returns the id of the definition that replaces the definition `id`. The result can depend on the component in which
   * `id` is used.
   */
  resolveReplacement(id: GUID, component: GuidText | undefined): GUID {
    const key = guidKey(id)
    const own = component === undefined ? undefined : this.byComponent.get(component)?.get(key)
    return own ?? (this.defined.has(key) ? undefined : this.merged.get(key)) ?? id
  }

  enclosingComponentOf(node: NodeChange, nodes: ReadonlyMap<GuidText, NodeChange>): GuidText | undefined {
    if (this.merged.size === 0) return undefined
    let at: NodeChange | undefined = node
    for (let step = 0; at && step < MOST_ANCESTORS; step++) {
      if (at.type === 'SYMBOL') return at.guid && guidKey(at.guid)
      at = at.parentIndex && nodes.get(guidKey(at.parentIndex.guid))
    }
    return undefined
  }

  /**
   * Returns a node in which the property values of instances refer to the definitions that remain after the conversion.
   */
  withReplacedDefinitions(node: NodeChange, nodes: ReadonlyMap<GuidText, NodeChange>): NodeChange {
    if (this.merged.size === 0) return node
    const instanced = mainComponentOf(node)
    const assign = (list: ComponentPropAssignment[], component: GuidText | undefined) =>
      list.map((a) => (a.defID ? { ...a, defID: this.resolveReplacement(a.defID, component) } : a))
    const result = { ...node }
    if (node.componentPropAssignments) {
      result.componentPropAssignments = assign(node.componentPropAssignments, instanced)
    }
    if (node.symbolData?.symbolOverrides) {
      const symbolOverrides = node.symbolData.symbolOverrides.map((entry) => {
        if (!entry.componentPropAssignments) return entry
        const last = entry.guidPath?.guids?.at(-1)
        const component = last ? mainComponentOf(nodes.get(guidKey(last))) : instanced
        return { ...entry, componentPropAssignments: assign(entry.componentPropAssignments, component) }
      })
      result.symbolData = { ...node.symbolData, symbolOverrides }
    }
    return result
  }
}

const mainComponentOf = (node: NodeChange | undefined) =>
  node?.symbolData?.symbolID && guidKey(node.symbolData.symbolID)

/** Returns the message with all its nodes repaired, including the overrides inside instances. */
export function repairForeignNodes(
  message: Message,
  sourceModel: SchemaModel,
  properties: PropertyDefinitionMap,
  report: ImportReport,
): Message {
  const targets = new Set(['NodeChange'])
  if (sourceModel.has('Paint') && sourceModel.definition('Paint').byName.has('thumbHashBase64'))
    targets.add('Paint')
  const hook: ReplaceValue = (def, value) => {
    if (def === 'Paint') return convertThumbnailHash(value, report)
    const node: NodeChange = { ...value }
    convertDerivedData(node, report)
    convertComponentKeyAndVersion(node)
    convertPropertyBindings(node)
    replaceWithParentDefinitions(node, properties)
    return node
  }
  const nodeChanges = message.nodeChanges?.map((node) =>
    mapNestedValues(sourceModel, 'NodeChange', node, targets, hook),
  )
  return { ...message, nodeChanges: nodeChanges as NodeChange[] }
}

/** Decodes the hash of an image paint's thumbnail if the paint contains it only as Base64 text. */
export function convertThumbnailHash(paint: unknown, report: ImportReport): unknown {
  if (typeof paint !== 'object' || paint === null) return paint
  const { thumbHashBase64, thumbHash } = paint as RecordValues
  if (typeof thumbHashBase64 !== 'string' || thumbHash != null) return paint
  const bytes = decodeLooseBase64(thumbHashBase64)
  if (!bytes?.length) return paint
  report.count(report.mappings, 'thumbHashBase64 → thumbHash')
  return { ...paint, thumbHash: bytes }
}

function decodeLooseBase64(text: string): Uint8Array | undefined {
  const plain = text
    .replace(/^data:[^,]*;base64,/, '')
    .replace(/\s/g, '')
    .replaceAll('-', '+')
    .replaceAll('_', '/')
  try {
    return base64ToBytes(plain)
  } catch {
    return undefined
  }
}

/**
 * Moves a text's layout data from `textData` to `derivedTextData`, where our records have it, and removes the parts of
 * layout data that our records don't store. Modifies the node.
 */
export function convertDerivedData(node: NodeChange, report: ImportReport): void {
  const text = node.textData as RecordValues | undefined
  if (!node.derivedTextData && Array.isArray(text?.glyphs)) {
    node.derivedTextData = pickFields(text, TEXT_LAYOUT_FIELDS)
    report.count(report.mappings, 'TextData layout → derivedTextData')
  }
  if (node.derivedTextData && !Array.isArray(node.derivedTextData.glyphs)) delete node.derivedTextData
  if (!Array.isArray(node.derivedSymbolData)) return
  const root = mainComponentOf(node)
  node.derivedSymbolData = node.derivedSymbolData
    .filter(({ guidPath }) => guidPath?.guids?.length !== 1 || guidKey(guidPath.guids[0]) !== root)
    .map((entry) => pickFields(entry, SYMBOL_ENTRY_FIELDS))
}

function pickFields<T extends object>(record: object, fields: readonly (keyof T)[]): T {
  const values = record as RecordValues
  return Object.fromEntries(
    fields.flatMap((f) => (values[f as string] == null ? [] : [[f, values[f as string]]])),
  ) as T
}

/** Copies a component's library key and version from the fields in which other programs store them. */
function convertComponentKeyAndVersion(node: NodeChange) {
  if (node.type !== 'SYMBOL') return
  if (!node.key && node.componentKey) node.key = node.componentKey
  if (!node.version && node.sharedSymbolVersion) node.version = node.sharedSymbolVersion
}

const BINDING_TYPES: Partial<Record<VariableField, VariableResolvedDataType>> = {
  VISIBLE: 'BOOLEAN',
  TEXT_DATA: 'TEXT_DATA',
  OVERRIDDEN_SYMBOL_ID: 'SYMBOL_ID',
  SLOT_CONTENT_ID: 'SLOT_CONTENT_ID',
}

/**
 * Converts the bindings of layers to component properties: other programs store them in `componentPropRefs`, our
 * records in `parameterConsumptionMap`.
 */
function convertPropertyBindings(node: NodeChange) {
  const refs = node.componentPropRefs?.filter((ref) => ref.defID && !ref.isDeleted) ?? []
  if (refs.length === 0) return
  const entries = [...(node.parameterConsumptionMap?.entries ?? [])]
  for (const ref of refs) {
    const entry = toVariableBinding(ref)
    if (entry && !entries.some((e) => e.variableField === entry.variableField)) entries.push(entry)
  }
  if (entries.length > 0) node.parameterConsumptionMap = { entries }
}

function toVariableBinding({
  defID,
  componentPropNodeField,
}: ComponentPropRef): VariableDataMapEntry | undefined {
  const variableField = componentPropNodeField as VariableField | undefined
  const resolvedDataType = variableField && BINDING_TYPES[variableField]
  if (!resolvedDataType) return undefined
  const value = { propRefValue: { defId: defID } }
  return { variableData: { value, dataType: 'PROP_REF', resolvedDataType }, variableField }
}

function replaceWithParentDefinitions(node: NodeChange, properties: PropertyDefinitionMap) {
  if (node.type !== 'SYMBOL' || !node.guid || !node.componentPropDefs?.some((def) => def.parentPropDefId))
    return
  for (const { id, parentPropDefId } of node.componentPropDefs) {
    if (id && parentPropDefId) properties.addReplacement(guidKey(node.guid), id, parentPropDefId)
  }
  node.componentPropDefs = node.componentPropDefs.filter((def) => !def.parentPropDefId)
  if (node.componentPropDefs.length === 0) delete node.componentPropDefs
}
