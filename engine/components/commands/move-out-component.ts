import { isUninheritedBinding, pathKey } from '../../../src/shared/components/overrides.ts'
import { BINDING_OF, boundPropertyId, createPropertyDef } from '../../../src/shared/components/properties.ts'
import { canContainDesigns, isComponentSet } from '../../../src/shared/document/layer-kinds.ts'
import { translation } from '../../../src/shared/geometry/matrix.ts'
import {
  type ComponentPropAssignment,
  type ComponentPropDef,
  type GUID,
  type NodeChange,
  parseGuid,
  type VariableDataMapEntry,
} from '../../../src/shared/schema/index.ts'
import { FIELDS_BY_PROPERTY } from '../../../src/shared/variables/fields.ts'
import { COPY_GAP, horizontalOffsetToFreeSpace } from '../../commands/free-space.ts'
import { boundingBoxOnPage } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Vector } from '../../layer.ts'
import { layerKeyReference } from '../../variables/asset-references.ts'
import { assetRegistryOf } from '../../variables/asset-registry.ts'
import { instanceFieldsInsteadOfCopy } from '../copied-components.ts'
import { findLayerByPath, InnerLayer } from '../inner-layer.ts'
import { componentDataOf, layerKeyOf, propertyOwnerOf } from '../main-components.ts'
import { contentOf, propertyValueFromFields } from '../property-values.ts'
import { visibleRecordOf } from '../visible-values.ts'
import { findOverridesOf, setPropertyValue } from '../write-overrides.ts'
import { guidText } from './common.ts'
import { keepValuesAsOverrides, overrideForVisibleValue } from './keep-overrides.ts'
import { layersFrom } from './merge-properties.ts'

/**
 * Moves a new component out of the component or slot in which it was created, because it can't stay there. The new
 * component is placed next to the outermost frame, and an instance of it takes its former position. `outerComponent` is
 * the component that contained the new one. Instances of `outerComponent` look the same as before, because their
 * overrides and property values are passed on to the new component.
 */
export function moveOutLeavingInstance(
  engine: EngineInstance,
  main: DocNode,
  outerComponent: DocNode | null,
) {
  const write = engine.steps.write!
  const parent = main.parent!
  const index = parent.nodes.indexOf(main)
  const entries = main.rec.parameterConsumptionMap?.entries ?? []
  const own = entries.filter(isUninheritedBinding)
  const key = parseGuid(layerKeyOf(main.rec))
  const instance: Partial<NodeChange> = {
    ...instanceFieldsInsteadOfCopy(main, null),
    layerKey: key,
    ...(own.length && { parameterConsumptionMap: { entries: own } }),
  }
  let top = parent
  while (top.parent && !canContainDesigns(top.parent.type)) top = top.parent
  engine.updateDerivedState()
  const place = freePositionBeside(engine, top, main.laid.size)
  if (instance.transform) instance.transform = engine.doc.toVisibleTransform(instance.transform, main)
  if (outerComponent) convertOverridesToPropertyValues(engine, main, outerComponent)
  const taken = outerComponent && copyOuterProperties(engine, main, outerComponent)
  const { defs = [], assignments = [] } = taken ?? {}
  const inner = new Set([...layersFrom(main)].slice(1).map(({ rec }) => layerKeyOf(rec)))
  write.move(main, main.page!, Number.POSITIVE_INFINITY)
  const left = entries.filter((entry) => !own.includes(entry) && !boundPropertyId(entry as never))
  write.set(main, {
    transform: place,
    visible: undefined,
    layerKey: undefined,
    isSlot: undefined,
    parameterConsumptionMap: left.length ? { entries: left } : undefined,
    ...(defs.length && { componentPropDefs: defs }),
  })
  write.create(
    parent,
    { ...instance, ...(assignments.length && { componentPropAssignments: assignments }) },
    index,
  )
  if (outerComponent) redirectOverridesIntoComponent(engine, outerComponent, inner, taken!.rebound)
}

/** Returns a free position for a layer of this size, to the right of a frame. */
function freePositionBeside(engine: EngineInstance, top: DocNode, { x: width, y: height }: Vector) {
  const { x, y, width: across } = boundingBoxOnPage(top)
  const right = x + across
  if (top.parent !== top.page) return translation(right + COPY_GAP, y)
  const start = { x: right - width, y, width, height }
  return translation(start.x + horizontalOffsetToFreeSpace(engine, top.page!, start), y)
}

type Binding = VariableDataMapEntry

/**
 * Converts overrides to property values, because only property values can be passed on to the new component. This
 * concerns layers that were overridden before they were connected to a component property. If the property also
 * controls other layers, the overridden layer is disconnected from it instead.
 */
function convertOverridesToPropertyValues(engine: EngineInstance, main: DocNode, outerComponent: DocNode) {
  const write = engine.steps.write!
  const bindings = [...layersFrom(main)].slice(1).flatMap((layer) =>
    (layer.rec.parameterConsumptionMap?.entries ?? []).flatMap((binding) => {
      const property = boundPropertyId(binding as never)
      return property ? { layer, binding, property, field: binding.variableField! } : []
    }),
  )
  for (const { layer, binding, property, field } of bindings) {
    const older = findOverridesPredatingProperty(engine, layer, property, field)
    if (!older.length) continue
    const isBound = ({ rec }: DocNode) =>
      rec.parameterConsumptionMap?.entries?.some((each) => boundPropertyId(each as never) === property)
    if ([...layersFrom(outerComponent)].some((each) => each !== layer && isBound(each))) {
      keepValuesAsOverrides(engine, [[layer, field]], property)
      const entries = layer.rec.parameterConsumptionMap!.entries!.filter((each) => each !== binding)
      write.set(layer, { ...overrideForVisibleValue(layer, field), parameterConsumptionMap: { entries } })
    } else for (const { holder, value } of older) setPropertyValue(write, holder, property, { value })
    engine.updateDerivedState()
  }
}

/**
 * Finds the instances that have overridden a layer before the layer was connected to a component property. Returns them
 * with the overridden values.
 */
function findOverridesPredatingProperty(
  engine: EngineInstance,
  layer: DocNode,
  propertyId: string,
  field: string,
) {
  const changed = FIELDS_BY_PROPERTY[field as 'VISIBLE'] ?? []
  return assetRegistryOf(engine.doc)
    .nodesUsing(layerKeyReference(layerKeyOf(layer.rec)))
    .flatMap((top) =>
      (top.rec.symbolData?.symbolOverrides ?? []).flatMap((entry) => {
        const shown = changed.some((each) => entry[each] !== undefined)
          ? findLayerByPath(top, entry.guidPath?.guids)
          : null
        const content = shown?.node === layer ? contentOf(shown.containingInstance) : null
        const type = content?.main.propertyDefs.get(propertyId)?.type
        if (!type || content.propertyValues.has(propertyId) || !shown!.sharedLayer.merged.fixed?.has(field))
          return []
        const value = propertyValueFromFields(visibleRecordOf(shown!), type)
        return value ? { holder: shown!.containingInstance, value } : []
      }),
    )
}

/**
 * Copies those properties of the outer component that control layers of the new one. The returned `assignments` connect
 * the copies to the original properties, so that the instance of the new component receives their values.
 */
function copyOuterProperties(engine: EngineInstance, main: DocNode, outerComponent: DocNode) {
  const known = propertyOwnerOf(outerComponent).rec.componentPropDefs ?? []
  const taken = new Map<string, ComponentPropDef>()
  const assignments: ComponentPropAssignment[] = []
  const rebound = (entry: Binding): Binding => {
    const id = boundPropertyId(entry as never)
    const def = id && known.find((each) => guidText(each.id) === id)
    if (!def) return entry
    let own = taken.get(id)
    if (!own) {
      own = {
        ...def,
        ...createPropertyDef(def.type!, engine.doc.newGuid(), def.name ?? '', def.initialValue),
      }
      taken.set(id, own)
      const varValue = {
        dataType: 'PROP_REF',
        resolvedDataType: BINDING_OF[def.type!]?.resolved,
        value: { propRefValue: { defId: def.id } },
      } as const
      assignments.push({ defID: own.id, varValue })
    }
    return {
      ...entry,
      variableData: { ...entry.variableData, value: { propRefValue: { defId: own.id } } },
    }
  }
  for (const layer of layersFrom(main)) {
    const entries = layer === main ? null : layer.rec.parameterConsumptionMap?.entries
    if (entries?.some((entry) => boundPropertyId(entry as never)))
      engine.steps.write!.set(layer, { parameterConsumptionMap: { entries: entries.map(rebound) } })
  }
  return { defs: [...taken.values()], assignments, rebound }
}

/**
 * Updates the overrides of layers that were moved into a nested component, so that their paths lead through the nested
 * instance. `movedLayerKeys` contains the keys of the moved layers. `convertBinding` replaces bindings to the outer
 * component's properties by bindings to those of the nested component.
 */
export function redirectOverridesIntoComponent(
  engine: EngineInstance,
  main: DocNode,
  movedLayerKeys: ReadonlySet<string>,
  convertBinding = (binding: Binding) => binding,
) {
  if (!movedLayerKeys.size) return
  engine.updateDerivedState()
  const through = new Map<string, GUID[]>()
  // search nested components at any depth, because components that were created together can contain each other
  const ways = new Map([[componentDataOf(main, engine.doc), [] as GUID[]]])
  for (const [around, way] of ways)
    for (const [key, layer] of around.layersByKey) {
      const inner = layer.type === 'INSTANCE' ? contentOf(layer)?.main : null
      if (!inner || ways.has(inner)) continue
      ways.set(inner, [...way, parseGuid(key)])
      for (const each of movedLayerKeys)
        if (inner.layersByKey.has(each) && !through.has(each)) through.set(each, ways.get(inner)!)
    }
  const users = new Set(
    [...through.keys()].flatMap((key) => assetRegistryOf(engine.doc).nodesUsing(layerKeyReference(key))),
  )
  for (const user of users) {
    const entries = user.rec.symbolData?.symbolOverrides ?? []
    const known = new Set(entries.map(({ guidPath }) => pathKey(guidPath?.guids)))
    const led: NodeChange[] = []
    const symbolOverrides = entries.flatMap((entry) => {
      const path = entry.guidPath?.guids ?? []
      const at = path.findIndex((step) => through.has(pathKey([step])))
      const holder = at > 0 ? findLayerByPath(user, path.slice(0, at)) : at === 0 ? user : null
      if (!holder || contentOf(holder)?.main.node !== main) return entry
      const guids = path.toSpliced(at, 0, ...through.get(pathKey([path[at]]))!)
      if (known.has(pathKey(guids))) return entry
      const bindings = entry.parameterConsumptionMap?.entries?.map(convertBinding)
      const moved = {
        ...entry,
        guidPath: { guids },
        ...(bindings && { parameterConsumptionMap: { entries: bindings } }),
      }
      led.push(moved)
      // other variants may still have the layer in its former position, so keep the old override, too
      return isComponentSet(main.parent) ? [entry, moved] : moved
    })
    if (!led.length) continue
    engine.steps.write!.set(user, { symbolData: { ...user.rec.symbolData, symbolOverrides } })
    engine.updateDerivedState()
    // If a nested instance was moved with its layers, its property values already had priority over their overrides.
    for (const entry of led)
      if (movedLayerKeys.has(pathKey(entry.guidPath?.guids?.slice(-1))))
        storeOverrideAsProperty(engine, user, entry)
  }
}

/**
 * Stores an overridden value also as the value of the component property that controls the layer. Otherwise, the value
 * that an outer component passes on to this property would replace the override.
 */
function storeOverrideAsProperty(engine: EngineInstance, top: DocNode, entry: NodeChange) {
  const layer = findLayerByPath(top, entry.guidPath?.guids)
  const holder = layer?.containingInstance
  if (!(holder instanceof InnerLayer)) return
  const [inner, outer] = [contentOf(holder), contentOf(holder.containingInstance)]
  const own = findOverridesOf(holder)?.entry.componentPropAssignments
  for (const binding of layer!.node.rec.parameterConsumptionMap?.entries ?? []) {
    const id = boundPropertyId(binding as never)
    const isChanged = FIELDS_BY_PROPERTY[binding.variableField as 'VISIBLE']?.some(
      (field) => entry[field] !== undefined,
    )
    const type = id && isChanged && inner?.main.propertyDefs.get(id)?.type
    // keep a value that the instance itself has set for the property, because it is newer than the override
    if (!type || own?.some(({ defID }) => guidText(defID) === id)) continue
    const given = holder.sharedLayer.merged.rec.componentPropAssignments?.find(
      ({ defID }) => guidText(defID) === id,
    )
    const from = boundPropertyId({ variableData: given?.varValue })
    const value = propertyValueFromFields(entry, type)
    if (given && value && !(from && outer?.propertyValues.has(from)))
      setPropertyValue(engine.steps.write!, holder, id, { value })
  }
}
