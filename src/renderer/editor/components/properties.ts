import type { NodeRecord } from '../../../../engine/index.ts'
import {
  boundPropertyId,
  sortPropertyDefs,
  toPlainPropValue,
  uniquePropertyName,
} from '../../../shared/components/properties.ts'
import type { DefLike } from '../../../shared/components/variants.ts'
import {
  isComponent,
  isComponentSet,
  isInstance,
  isInstantiable,
} from '../../../shared/document/layer-kinds.ts'
import {
  type ComponentPropType,
  type ComponentPropValue,
  keyAfter,
  type SlotPropConfig,
} from '../../../shared/schema/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { showRefusal } from '../controller/refusals.ts'
import { runCommandOrShowError, runEngineCommand } from '../variables/engine-commands.ts'
import { layerKeyOf, type PropertyDef, type PropertyValue } from './instance-model.ts'
import { componentInfoOf, propertyOwnerOf, readLayerRecord, variantsOf } from './read-components.ts'

const toPlainValue = (type: PropertyDef['type'], value: PropertyValue | undefined) =>
  toPlainPropValue(type ?? 'TEXT', value as ComponentPropValue | undefined)

// ---------------------------------------------------------------- changing the properties of instances

export const setPropertyValue = (
  ed: EditorController,
  instanceId: string,
  def: PropertyDef,
  value: PropertyValue,
): boolean =>
  runCommandOrShowError(ed, 'SET_COMPONENT_PROPERTY', {
    ref: instanceId,
    prop: def.id,
    value: toPlainValue(def.type, value),
  })

/** Sets a variant property of an instance. Returns true if the instance has that value now. */
export const setInstanceVariantProperty = (
  ed: EditorController,
  instanceId: string,
  property: string,
  value: string,
): boolean => runCommandOrShowError(ed, 'SET_COMPONENT_PROPERTY', { ref: instanceId, prop: property, value })

/**
 * Replaces the component of instances. If `componentId` is a component set, each instance gets the variant that is most
 * similar to its present one.
 */
export function swapInstances(
  ed: EditorController,
  instanceIds: readonly string[],
  componentId: string,
  undoLabel = 'Swap instance',
): void {
  if (!instanceIds.length || !isInstantiable(readLayerRecord(ed, componentId))) return
  ed.batch(undoLabel, () =>
    runCommandOrShowError(ed, 'SWAP_INSTANCE', { main: componentId, refs: instanceIds }),
  )
}

// ---------------------------------------------------------------- defining the properties of components

interface NewProperty {
  name?: string
  value?: PropertyValue
  bind?: { layer: string; also?: readonly string[]; field: string }
}

export function addProperty(
  ed: EditorController,
  ownerId: string,
  type: ComponentPropType,
  { name, value, bind }: NewProperty = {},
  extraArgs: Record<string, unknown> = {},
): PropertyDef | null {
  const { created, refusal } = runEngineCommand(ed, 'ADD_COMPONENT_PROPERTY', {
    ref: ownerId,
    type,
    ...(name?.trim() && { name: name.trim() }),
    ...(value && { defaultValue: toPlainValue(type, value) }),
    ...(bind && { bind: [bind.layer, ...(bind.also ?? [])] }),
    ...extraArgs,
  })
  if (refusal) showRefusal(refusal)
  const [id] = created
  const node = readLayerRecord(ed, ownerId)
  const holder = node && isComponent(node) ? propertyOwnerOf(ed, node) : node
  return holder?.componentPropDefs?.find((def) => def.id === id) ?? null
}

export interface SlotForm {
  name: string
  minChildren?: number
  maxChildren?: number
  allowPreferredValuesOnly?: boolean
  displayByDefault?: boolean
  stretchChildOnInsert?: boolean
  description?: string
  preferred?: readonly { type: string; key: string }[]
}

export function createSlotProperty(
  ed: EditorController,
  ownerId: string,
  form: SlotForm,
  bind?: NewProperty['bind'],
): PropertyDef | null {
  const config = {
    ...(form.minChildren !== undefined && { minChildren: form.minChildren }),
    ...(form.maxChildren !== undefined && { maxChildren: form.maxChildren }),
    ...(form.allowPreferredValuesOnly && { allowPreferredValuesOnly: true }),
    ...(form.displayByDefault && { displayByDefault: true }),
    ...(form.stretchChildOnInsert && { stretchChildOnInsert: true }),
  }
  const node = readLayerRecord(ed, ownerId)
  const name = form.name.trim() || uniquePropertyName((node?.componentPropDefs ?? []) as DefLike[], 'Slot')
  return addProperty(
    ed,
    ownerId,
    'SLOT',
    { name, ...(bind && { bind }) },
    {
      ...(Object.keys(config).length && { slotPropConfig: config }),
      ...(form.description?.trim() && { description: form.description }),
      ...(form.preferred?.length && { preferredValues: form.preferred.map((each) => ({ ...each })) }),
    },
  )
}

export function updateProperty(
  ed: EditorController,
  ownerId: string,
  def: PropertyDef,
  patch: Partial<PropertyDef>,
  undoLabel = 'Edit property',
): boolean {
  const preferred = patch.preferredValues?.instanceSwapValues
  const args = {
    ref: ownerId,
    prop: def.id,
    ...(patch.name !== undefined && { name: patch.name }),
    ...(patch.initialValue && { defaultValue: toPlainValue(def.type, patch.initialValue) }),
    ...(preferred && { preferredValues: preferred }),
    ...(patch.description !== undefined && { description: patch.description }),
    ...(patch.slotPropConfig && { slotPropConfig: patch.slotPropConfig }),
  }
  return ed.batch(undoLabel, () => runCommandOrShowError(ed, 'EDIT_COMPONENT_PROPERTY', args))
}

/**
 * Changes only those settings of a slot property that `settings` contains. A setting with the value undefined is
 * removed.
 */
export function updateSlotSettings(
  ed: EditorController,
  ownerId: string,
  def: PropertyDef,
  settings: SlotPropConfig,
): boolean {
  const slotPropConfig = Object.fromEntries(
    Object.entries({ ...def.slotPropConfig, ...settings }).filter(([, value]) => value !== undefined),
  )
  return updateProperty(ed, ownerId, def, { slotPropConfig }, 'Edit slot settings')
}

/**
 * Deletes a component property. Returns false for the last variant property of a component set, which can't be deleted.
 */
export const deleteProperty = (ed: EditorController, owner: string, def: PropertyDef): boolean =>
  runCommandOrShowError(ed, 'DELETE_COMPONENT_PROPERTY', { ref: owner, prop: def.id })

/**
 * Moves a component property in front of `insertBefore`, or to the end if that is null. Variant properties and other
 * properties are listed in separate groups, and a property always stays in its group.
 */
export function reorderProperty(
  ed: EditorController,
  ownerId: string,
  def: PropertyDef,
  insertBefore: PropertyDef | null,
): void {
  const defs = sortPropertyDefs(
    (readLayerRecord(ed, ownerId)?.componentPropDefs ?? []) as DefLike[],
  ) as PropertyDef[]
  const inGroup = (each: PropertyDef) => (each.type === 'VARIANT') === (def.type === 'VARIANT')
  const group = defs.filter((each) => inGroup(each) && each.id !== def.id)
  const at = insertBefore ? group.findIndex(({ id }) => id === insertBefore.id) : group.length
  const moved = defs.find(({ id }) => id === def.id)
  if (at < 0 || !moved) return
  group.splice(at, 0, moved)
  const others = defs.filter((each) => !inGroup(each))
  let last = ''
  const ordered = (def.type === 'VARIANT' ? [...group, ...others] : [...others, ...group]).map((each) => {
    last = keyAfter(last)
    return { ...each, sortPosition: last }
  })
  ed.setProps([ownerId], { componentPropDefs: ordered }, 'Reorder properties')
}

/** Returns the component property that a field of a layer is bound to, or null if there is none. */
export function propertyBoundToField(
  layer: NodeRecord,
  field: string,
  defs: readonly PropertyDef[],
): PropertyDef | null {
  const entry = layer.parameterConsumptionMap?.entries?.find(({ variableField }) => variableField === field)
  const id = entry && boundPropertyId(entry)
  return (id && defs.find((def) => def.id === id)) || null
}

/** Binds a field of layers to a component property. Null removes the binding. */
export const bindFieldToProperty = (
  ed: EditorController,
  refs: readonly string[],
  field: string,
  def: PropertyDef | null,
): boolean => runCommandOrShowError(ed, 'BIND_COMPONENT_PROPERTY', { refs, field, prop: def?.id ?? '' })

/**
 * Whether properties can be added to a component. This isn't possible for library components, which can only be edited
 * in the library's own file.
 */
export const canAddProperties = (ed: EditorController, owner: string): boolean => {
  const node = readLayerRecord(ed, owner)
  return node !== null && !node.sourceLibraryKey
}

export const setInstanceExposed = (ed: EditorController, nested: string, exposed: boolean): boolean =>
  runCommandOrShowError(ed, 'SET_EXPOSED_INSTANCE', { ref: nested, exposed })

const variantIdsOrSelf = (ed: EditorController, owner: string): string[] => {
  const node = readLayerRecord(ed, owner)
  return node && isComponentSet(node) ? variantsOf(ed, node).map(({ guid }) => guid) : [owner]
}

export const layerIdsBoundToProperty = (ed: EditorController, owner: string, def: string): string[] =>
  componentInfoOf(ed, owner)?.properties.find(({ id }) => id === def)?.boundLayers ?? []

/**
 * Returns the ids of those component properties that have an effect: variant properties, and others that are bound to
 * at least one layer.
 */
export const usedPropertyIds = (ed: EditorController, ownerId: string): Set<string> =>
  new Set(
    (componentInfoOf(ed, ownerId)?.properties ?? []).flatMap(({ id, type, boundLayers }) =>
      type === 'VARIANT' || boundLayers?.length ? [id] : [],
    ),
  )

/**
 * Returns the outermost instances inside a component, or in all variants of a component set. Instances inside another
 * instance or its slots are left out.
 */
function outermostInstancesIn(ed: EditorController, ownerId: string): NodeRecord[] {
  const found: NodeRecord[] = []
  for (let level = variantIdsOrSelf(ed, ownerId); level.length > 0; ) {
    const rows = ed.engine.readNodes(level, {
      fields: ['name', 'layerKey', 'propsAreBubbled'],
      childIds: true,
    })
    for (const row of rows) if (isInstance(row)) found.push(row)
    level = rows.flatMap((row) => (isInstance(row) ? [] : (row.childIds ?? [])))
  }
  return found
}

/**
 * Returns the instances inside a component or component set. An instance that occurs in several variants is listed
 * once.
 */
export function distinctNestedInstancesOf(ed: EditorController, ownerId: string): NodeRecord[] {
  const found = new Map<string, NodeRecord>()
  for (const nested of outermostInstancesIn(ed, ownerId)) {
    const key = layerKeyOf(nested)
    if (!found.has(key)) found.set(key, nested)
  }
  return [...found.values()]
}

export const hasPropertiesToExpose = (ed: EditorController, nested: string): boolean =>
  (componentInfoOf(ed, nested)?.properties.length ?? 0) > 0

export function propertyValueFromLayer(
  layer: NodeRecord,
  type: ComponentPropType,
): PropertyValue | undefined {
  if (type === 'BOOL') return { boolValue: layer.visible !== false }
  if (type === 'TEXT') return { textValue: { characters: layer.textData?.characters ?? '' } }
  const main = layer.overriddenSymbolID ?? layer.symbolData?.symbolID
  return type === 'INSTANCE_SWAP' && main ? { guidValue: main } : undefined
}

// ---------------------------------------------------------------- editing the variants of a component set

export const setVariantPropertyValue = (
  ed: EditorController,
  variantId: string,
  property: string,
  value: string,
): boolean =>
  runCommandOrShowError(ed, 'SET_VARIANT_PROPERTIES', { ref: variantId, values: { [property]: value } })

export const renameVariantValue = (
  ed: EditorController,
  componentSetId: string,
  property: string,
  from: string,
  to: string,
): boolean =>
  runCommandOrShowError(ed, 'EDIT_COMPONENT_PROPERTY', {
    ref: componentSetId,
    prop: property,
    oldValue: from,
    newValue: to,
  })

export function reorderVariantValues(
  ed: EditorController,
  componentSetId: string,
  property: string,
  values: readonly string[],
): void {
  const orders = readLayerRecord(ed, componentSetId)?.stateGroupPropertyValueOrders ?? []
  const at = orders.findIndex((order) => order.property === property)
  const order = { property, values: [...values] }
  const next = at < 0 ? [...orders, order] : orders.with(at, order)
  ed.setProps([componentSetId], { stateGroupPropertyValueOrders: next }, 'Reorder values')
}
