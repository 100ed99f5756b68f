/*
 * Gathers the property definitions of several variants into one list, takes them off the variants
 * and rewrites the references to ids that didn't survive. Ids are compared as text, while the GUID
 * objects are what gets written. An id that clashes with a different property is replaced at once
 * and within its own variant; the other replacements are collected and applied to all variants at
 * the end. Each replacement covers bindings on layers, then values on instances and in their
 * overrides.
 */
import type {
  ComponentPropAssignment,
  ComponentPropDef,
  GUID,
  NodeChange,
  VariableDataMapEntry,
} from '../../../src/shared/schema/index.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Write } from '../../steps/write.ts'
import { assetRegistryOf } from '../../variables/asset-registry.ts'
import { guidText } from './common.ts'

/** Yields a node and then all layers inside it. */
export function* layersFrom(node: DocNode): Generator<DocNode> {
  // The node itself comes first, so a caller that wants only the content has to drop the first
  // item.
  yield node
  for (const child of node.nodes) yield* layersFrom(child)
}

/**
 * Merges the properties of new variants with those of their component set (`setProperties`). Properties with the same
 * name and type become one. Layers and instances that used a replaced property are connected to the remaining one.
 */
export function extractMergedProperties(
  write: Write,
  newVariants: readonly DocNode[],
  setProperties: readonly ComponentPropDef[] = [],
): ComponentPropDef[] {
  const kept = [...setProperties]
  const renamed = new Map<string, GUID>()
  for (const main of newVariants) {
    for (const def of main.rec.componentPropDefs ?? []) {
      const id = guidText(def.id)
      const same = kept.find((each) => each.name === def.name && each.type === def.type)
      // every file numbers its ids from one, so components from two files can have different properties with the same
      // id
      const taken =
        kept.some((each) => each !== same && guidText(each.id) === id) ||
        (renamed.has(id) && renamed.get(id) !== same?.id)
      // An existing match wins. Otherwise the definition keeps its id, unless that id is in use:
      // if "Label" with id 1:5 is kept and "Icon" also arrives as 1:5, "Icon" gets a new id.
      const own = same ?? (taken ? { ...def, id: write.doc.newGuid() } : def)
      if (!same) kept.push(own)
      if (guidText(own.id) === id) continue
      // In other variants this id can mean another property, so a clashing id must not enter the
      // shared map.
      if (taken) replacePropertyIds(write, main, new Map([[id, own.id!]]))
      else renamed.set(id, own.id!)
    }
    if (main.rec.componentPropDefs) write.set(main, { componentPropDefs: undefined })
  }
  if (renamed.size) for (const main of newVariants) replacePropertyIds(write, main, renamed)
  return kept
}

function replacePropertyIds(write: Write, main: DocNode, newIds: ReadonlyMap<string, GUID>) {
  for (const layer of layersFrom(main)) {
    const entries = layer.rec.parameterConsumptionMap?.entries
    if (!entries?.some((entry) => newIds.has(guidText(entry.variableData?.value?.propRefValue?.defId))))
      continue
    write.set(layer, {
      parameterConsumptionMap: { entries: entries.map((entry) => replaceIdInBinding(entry, newIds)) },
    })
  }
  // Copied into an array first, so that the writes below can't disturb the iteration.
  for (const user of [...assetRegistryOf(write.doc).nodesUsing(main.key)]) {
    const { symbolData, componentPropAssignments } = user.rec
    const fields: Partial<NodeChange> = {}
    const own = replaceIdsInValues(componentPropAssignments, newIds)
    if (own) fields.componentPropAssignments = own
    const entries = symbolData?.symbolOverrides
    // Values for nested instances are stored in the overrides of the outer one, so they need the
    // same replacement.
    if (entries?.some((entry) => replaceIdsInValues(entry.componentPropAssignments, newIds)))
      fields.symbolData = {
        ...symbolData,
        symbolOverrides: entries.map((entry) => {
          const inner = replaceIdsInValues(entry.componentPropAssignments, newIds)
          return inner ? { ...entry, componentPropAssignments: inner } : entry
        }),
      }
    if (own || fields.symbolData) write.set(user, fields)
  }
}

function replaceIdInBinding(
  entry: VariableDataMapEntry,
  newIds: ReadonlyMap<string, GUID>,
): VariableDataMapEntry {
  const data = entry.variableData!
  const defId = newIds.get(guidText(data?.value?.propRefValue?.defId))
  return defId ? { ...entry, variableData: { ...data, value: { propRefValue: { defId } } } } : entry
}

function replaceIdsInValues(
  assignments: readonly ComponentPropAssignment[] | undefined,
  newIds: ReadonlyMap<string, GUID>,
): ComponentPropAssignment[] | null {
  // Null tells the caller that nothing changes, which spares a write.
  if (!assignments?.some(({ defID }) => newIds.has(guidText(defID)))) return null
  return assignments.map((each) => ({ ...each, defID: newIds.get(guidText(each.defID)) ?? each.defID }))
}
