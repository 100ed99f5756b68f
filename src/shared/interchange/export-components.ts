// Converts components for files that other programs read. These programs need a component set's properties on each of
// its variants as well.
import { mapNestedValues, type ReplaceValue } from '../document/index.ts'
import { isComponent, isComponentSet, isInstance } from '../document/layer-kinds.ts'
import {
  type ComponentPropAssignment,
  type ComponentPropDef,
  type ComponentPropNodeField,
  type ComponentPropRef,
  type ComponentPropType,
  type ComponentPropValue,
  type GUID,
  type GuidText,
  guidKey,
  MODEL,
  type NodeChange,
  type VariableData,
  type VariableDataMapEntry,
  type VariableField,
} from '../schema/index.ts'
import { addMissingLineRecords } from './export-nodes.ts'

type IdReplacements = ReadonlyMap<GuidText, GUID>
const NO_IDS: IdReplacements = new Map()

/** How many ancestors are searched for a layer's component. Only damaged files have deeper trees. */
const MOST_ANCESTORS = 400

/** Replaces all values in a node whose schema type is in `targets` by the result of `hook`, at any depth. */
const mapNode = (node: NodeChange, targets: ReadonlySet<string>, hook: ReplaceValue) =>
  mapNestedValues(MODEL, 'NodeChange', node, targets, hook) as NodeChange

// ---------------------------------------------------------------- variants

/**
 * Returns the id of a variant property. It is computed from the name, so a property has the same id in every component
 * set.
 */
export async function deriveVariantPropertyId(propertyName: string): Promise<GUID> {
  const digest = new DataView(await crypto.subtle.digest('SHA-1', new TextEncoder().encode(propertyName)))
  return {
    sessionID: (digest.getUint32(4, true) | 0x80000000) >>> 0,
    localID: (digest.getUint32(0, true) & ~1) >>> 0,
  }
}

const VARIANT_IDS: ReadonlySet<string> = new Set(['ComponentPropDef', 'VariantPropSpec', 'VariableMapValue'])

async function replaceVariantPropertyIds(nodes: NodeChange[]): Promise<NodeChange[]> {
  const ids = new Map<GuidText, GUID>()
  for (const { componentPropDefs } of nodes) {
    for (const { type, id, name } of componentPropDefs ?? []) {
      if (type === 'VARIANT' && id && name) ids.set(guidKey(id), await deriveVariantPropertyId(name))
    }
  }
  if (ids.size === 0) return nodes
  const field: Record<string, string> = {
    ComponentPropDef: 'id',
    VariantPropSpec: 'propDefId',
    VariableMapValue: 'guidKey',
  }
  return nodes.map((node) =>
    mapNode(node, VARIANT_IDS, (def, value) => {
      const old = value[field[def]!] as GUID | undefined
      const next = old && ids.get(guidKey(old))
      return next ? { ...value, [field[def]!]: next } : value
    }),
  )
}

// ---------------------------------------------------------------- references to component properties

const referencedPropertyOf = ({ variableData }: VariableDataMapEntry): GUID | undefined =>
  variableData?.value?.propRefValue?.defId

/**
 * Makes each layer refer to the properties of the component that contains it. A reference to another component's
 * property is replaced by one to the property with the same name and type, or removed if there is none.
 */
function repairComponentPropRefs(nodes: NodeChange[]): NodeChange[] {
  const byGuid = new Map<GuidText, NodeChange>()
  const defined = new Map<GuidText, ComponentPropDef>()
  for (const node of nodes) {
    if (node.guid) byGuid.set(guidKey(node.guid), node)
    for (const def of node.componentPropDefs ?? []) if (def.id) defined.set(guidKey(def.id), def)
  }
  const parentOf = ({ parentIndex }: NodeChange) => parentIndex && byGuid.get(guidKey(parentIndex.guid))
  const scopes = new Map<NodeChange, ComponentPropDef[]>()
  const scopeOf = (node: NodeChange) => {
    let at: NodeChange | undefined = node
    for (let step = 0; at && !isComponent(at); step++) at = step < MOST_ANCESTORS ? parentOf(at) : undefined
    if (!at) return undefined
    let scope = scopes.get(at)
    if (!scope) {
      const set = parentOf(at)
      scope = [
        ...(at.componentPropDefs ?? []),
        ...((isComponentSet(set) && set!.componentPropDefs) || []),
      ].filter(({ id }) => id)
      scopes.set(at, scope)
    }
    return scope
  }
  return nodes.map((node) => {
    const entries = node.parameterConsumptionMap?.entries
    const scope = entries?.some(referencedPropertyOf) ? scopeOf(node) : undefined
    if (!entries || !scope) return node
    const resolved = entries.flatMap((entry): VariableDataMapEntry[] => {
      const id = referencedPropertyOf(entry)
      if (!id || scope.some((def) => guidKey(def.id!) === guidKey(id))) return [entry]
      const meant = defined.get(guidKey(id))
      const own = meant && scope.find(({ name, type }) => name === meant.name && type === meant.type)
      if (!own) return []
      const value = { propRefValue: { defId: own.id } }
      return [{ ...entry, variableData: { ...entry.variableData, value } }]
    })
    return { ...node, parameterConsumptionMap: { entries: resolved } }
  })
}

const PROP_REFS: ReadonlySet<string> = new Set(['PropRefValue'])

/**
 * Returns a node whose references to component properties are replaced by those in `replacementIds`, including the
 * references in its overrides.
 */
function remapPropRefs(node: NodeChange, replacementIds: IdReplacements): NodeChange {
  const { parameterConsumptionMap, componentPropAssignments, symbolData } = node
  const part = { parameterConsumptionMap, componentPropAssignments, symbolData }
  const mapped = mapNode(part, PROP_REFS, (_, value) => {
    const next = value.defId && replacementIds.get(guidKey(value.defId as GUID))
    return next ? { ...value, defId: next } : value
  })
  return mapped === part ? node : { ...node, ...mapped }
}

// ---------------------------------------------------------------- values of properties

/** Converts the value of a component property to the form that variables have. */
function propValueToVariableData(
  type: ComponentPropType | undefined,
  value: ComponentPropValue | undefined,
): VariableData | undefined {
  const { textValue, boolValue, guidValue } = value ?? {}
  if (type === 'TEXT' || (!type && textValue)) {
    return {
      value: { textDataValue: addMissingLineRecords(textValue) },
      dataType: 'TEXT_DATA',
      resolvedDataType: 'TEXT_DATA',
    }
  }
  if (type === 'BOOL' || (!type && boolValue !== undefined)) {
    return { value: { boolValue: boolValue ?? false }, dataType: 'BOOLEAN', resolvedDataType: 'BOOLEAN' }
  }
  if (type === 'VARIANT') {
    return { value: { textValue: '' }, dataType: 'STRING', resolvedDataType: 'STRING' }
  }
  if ((!type || type === 'INSTANCE_SWAP') && guidValue) {
    const symbolIdValue = { guid: guidValue }
    return { value: { symbolIdValue }, dataType: 'SYMBOL_ID', resolvedDataType: 'SYMBOL_ID' }
  }
  return undefined
}

const withTextLines = (value: ComponentPropValue | undefined) =>
  value?.textValue ? { ...value, textValue: addMissingLineRecords(value.textValue) } : value

const addVariableValue = <T extends { varValue?: VariableData }>(
  record: T,
  varValue: VariableData | undefined,
): T => (record.varValue || !varValue ? record : { ...record, varValue })

function convertPropAssignments(assignments: ComponentPropAssignment[], replacementIds: IdReplacements) {
  return assignments.map((assignment) => {
    const { defID } = assignment
    const value = withTextLines(assignment.value)
    const next = {
      ...assignment,
      ...(value && { value }),
      ...(defID && { defID: replacementIds.get(guidKey(defID)) ?? defID }),
    }
    return addVariableValue(next, propValueToVariableData(undefined, value))
  })
}

function convertPropDefinition(def: ComponentPropDef): ComponentPropDef {
  if (def.parentPropDefId) return def
  const initialValue = withTextLines(def.initialValue)
  const next = { ...def, preferredValues: def.preferredValues ?? {}, ...(initialValue && { initialValue }) }
  return addVariableValue(next, propValueToVariableData(def.type, initialValue))
}

// ---------------------------------------------------------------- copying a set's properties to its variants

/** Returns a function that creates ids which the document doesn't contain yet. */
function createUnusedIdGenerator(nodes: NodeChange[]) {
  const highest = new Map<number, number>()
  const see = (id: GUID | undefined) => {
    if (id) highest.set(id.sessionID, Math.max(highest.get(id.sessionID) ?? 0, id.localID))
  }
  for (const { guid, componentPropDefs } of nodes) {
    see(guid)
    for (const { id } of componentPropDefs ?? []) see(id)
  }
  return ({ sessionID }: GUID): GUID => {
    const localID = (highest.get(sessionID) ?? 0) + 1
    highest.set(sessionID, localID)
    return { sessionID, localID }
  }
}

/** The result of copying the properties of each component set to its variants: all nodes, and the ids of the copies. */
interface VariantCopies {
  nodes: NodeChange[]
  /** For each variant, maps the ids of the set's properties to the ids of the variant's copies. */
  ofVariant: Map<GuidText, IdReplacements>
  /**
   * Maps the ids of the sets' properties to the ids of their copies. Used for instances whose component isn't in the
   * document. Properties that occur in several sets are left out.
   */
  anywhere: IdReplacements
}

function copyPropertiesToVariants(sourceNodes: NodeChange[]): VariantCopies {
  const children = new Map<GuidText, number[]>()
  for (const [at, { parentIndex }] of sourceNodes.entries()) {
    if (!parentIndex) continue
    const parent = guidKey(parentIndex.guid)
    const siblings = children.get(parent)
    if (siblings) siblings.push(at)
    else children.set(parent, [at])
  }
  const nodes = [...sourceNodes]
  const below = (node: NodeChange) => (node.guid && children.get(guidKey(node.guid))) ?? []
  const ofVariant = new Map<GuidText, IdReplacements>()
  const anywhere = new Map<GuidText, GUID>()
  const reused = new Set<GuidText>()
  const fresh = createUnusedIdGenerator(sourceNodes)
  for (const set of sourceNodes) {
    if (!isComponentSet(set)) continue
    const explicit = (set.componentPropDefs ?? []).flatMap(({ id, type }) =>
      id && type !== 'VARIANT' ? [id] : [],
    )
    if (explicit.length === 0) continue
    const ids = new Map(explicit.map((id) => [guidKey(id), fresh(id)]))
    for (const [key, id] of ids) {
      if (anywhere.has(key)) reused.add(key)
      anywhere.set(key, id)
    }
    const implicit = explicit.map((id) => ({ id: ids.get(guidKey(id)), parentPropDefId: id }))
    for (const at of below(set)) {
      const variant = nodes[at]!
      if (!isComponent(variant) || !variant.guid) continue
      ofVariant.set(guidKey(variant.guid), ids)
      nodes[at] = { ...variant, componentPropDefs: [...(variant.componentPropDefs ?? []), ...implicit] }
      const open = new Set([at])
      // `open` grows while the loop runs. It contains each layer only once, so the loop ends even if damaged layers are
      // inside each other.
      for (const next of open) {
        nodes[next] = remapPropRefs(nodes[next]!, ids)
        for (const child of below(nodes[next]!)) open.add(child)
      }
    }
  }
  for (const key of reused) anywhere.delete(key)
  return { nodes, ofVariant, anywhere }
}

// ---------------------------------------------------------------- nodes

const PROP_REF_NODE_FIELDS: Partial<Record<VariableField, ComponentPropNodeField>> = {
  VISIBLE: 'VISIBLE',
  TEXT_DATA: 'TEXT_DATA',
  OVERRIDDEN_SYMBOL_ID: 'OVERRIDDEN_SYMBOL_ID',
  SLOT_CONTENT_ID: 'SLOT_CONTENT_ID',
}

function propertyReferencesOf(node: NodeChange): ComponentPropRef[] {
  return (node.parameterConsumptionMap?.entries ?? []).flatMap((entry) => {
    const componentPropNodeField = entry.variableField && PROP_REF_NODE_FIELDS[entry.variableField]
    const defID = entry.variableData?.dataType === 'PROP_REF' ? referencedPropertyOf(entry) : undefined
    return componentPropNodeField && defID ? [{ defID, componentPropNodeField }] : []
  })
}

function renameComponentKeyFields(node: NodeChange): NodeChange {
  const { key, version, ...rest } = node
  const named = key ? { ...rest, componentKey: key } : rest
  if (!version) return named
  return node.sourceLibraryKey ? { ...named, sharedSymbolVersion: version } : { ...named, version }
}

/**
 * Converts all components, instances and component properties to the form that other programs read. The order of the
 * nodes stays the same.
 */
export async function convertComponentsForExport(sourceNodes: NodeChange[]): Promise<NodeChange[]> {
  const { nodes, ofVariant, anywhere } = copyPropertiesToVariants(
    repairComponentPropRefs(await replaceVariantPropertyIds(sourceNodes)),
  )
  const byGuid = new Map(nodes.flatMap((node) => (node.guid ? [[guidKey(node.guid), node] as const] : [])))
  const idsOf = (instance: NodeChange | undefined): IdReplacements => {
    const main = instance?.symbolData?.symbolID && guidKey(instance.symbolData.symbolID)
    if (!main || !byGuid.has(main)) return anywhere
    return ofVariant.get(main) ?? NO_IDS
  }
  return nodes.map((old) => {
    const node = isComponent(old) ? renameComponentKeyFields(old) : { ...old }
    if (node.componentPropDefs) node.componentPropDefs = node.componentPropDefs.map(convertPropDefinition)
    if (node.componentPropAssignments) {
      node.componentPropAssignments = convertPropAssignments(node.componentPropAssignments, idsOf(node))
    }
    const refs = propertyReferencesOf(node)
    if (refs.length > 0) node.componentPropRefs = refs
    const { symbolData } = node
    if (!symbolData?.symbolOverrides) return node
    const { symbolID } = symbolData
    const symbolOverrides = symbolData.symbolOverrides.map((entry) => {
      const last = entry.guidPath?.guids?.at(-1)
      const next = { ...entry }
      if (next.componentPropAssignments) {
        const ids = idsOf(last ? byGuid.get(guidKey(last)) : node)
        next.componentPropAssignments = convertPropAssignments(next.componentPropAssignments, ids)
      }
      if (!last && symbolID && isInstance(node)) next.guidPath = { guids: [symbolID] }
      return next
    })
    node.symbolData = { ...symbolData, symbolOverrides }
    return node
  })
}
