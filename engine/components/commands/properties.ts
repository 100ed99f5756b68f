/*
 * Carries out the commands that add, edit, delete, bind and expose component properties. The
 * handlers find the component or component set that owns the definitions, check the request and
 * write through `engine.steps.write`. A definition lives in the owner's `componentPropDefs`;
 * layers point to it from `parameterConsumptionMap`, and variants repeat variant properties in
 * both their name and `variantPropSpecs`, so these places have to change together. When a binding
 * is replaced or removed, the values that instances have set are saved as overrides before the old
 * binding is overwritten.
 */
import {
  type ArgumentValues,
  anything,
  flag,
  layerRefs,
  list,
  oneOf,
  optional,
  text,
} from '../../../src/shared/calls/arguments.ts'
import {
  BINDING_OF,
  boundPropertyId,
  canBindToLayer,
  createPropertyDef,
  replaceFieldBinding,
  toPlainPropValue,
  uniquePropertyName,
} from '../../../src/shared/components/properties.ts'
import {
  type DefLike,
  formatVariantName,
  parseVariantName,
  renameInVariantName,
} from '../../../src/shared/components/variants.ts'
import { isComponentSet } from '../../../src/shared/document/layer-kinds.ts'
import {
  type ComponentPropDef,
  type ComponentPropType,
  type InstanceSwapPreferredValue,
  keyAfter,
  type NodeChange,
  type SlotPropConfig,
} from '../../../src/shared/schema/index.ts'
import { variableIdOfBinding } from '../../../src/shared/variables/records.ts'
import { defineCommand } from '../../commands/command.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Command } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import { setUndoLabel } from '../../variables/asset-lists.ts'
import { closestComponent, layerKeyOf, propertyOwnerOf, variantsIn } from '../main-components.ts'
import { propertyValueFromFields, toStoredPropertyValue } from '../property-values.ts'
import { visibleRecordOf } from '../visible-values.ts'
import {
  guidText,
  refuseCircularDefault,
  requireComponent,
  requirePropertyOwner,
  requireVariantNames,
  runOnApplicableLayers,
  storedLayers,
} from './common.ts'
import { combineAsVariants } from './create.ts'
import {
  type BoundField,
  keepValuesAsOverrides,
  overrideForVisibleValue,
  unbindNestedProperties,
} from './keep-overrides.ts'
import { layersFrom } from './merge-properties.ts'

/**
 * `word` goes into the undo label, as in "Create instance swap property". `base` is the last
 * choice for a property's name, when neither the caller nor a bound layer supplies one.
 */
const PROPERTY_TYPE_NAMES: Readonly<Record<ComponentPropType, { word: string; base: string }>> = {
  BOOL: { word: 'boolean', base: 'Boolean' },
  TEXT: { word: 'text', base: 'Text' },
  NUMBER: { word: 'number', base: 'Number' },
  INSTANCE_SWAP: { word: 'instance swap', base: 'Instance' },
  VARIANT: { word: 'variant', base: 'Property' },
  SLOT: { word: 'slot', base: 'Slot' },
}

const PROPERTY_ARGS = { refs: layerRefs, prop: text('its id, name or "Name#id"') }
/**
 * Shared by the add and edit commands. An omitted field means that an edit leaves that part of the
 * definition as it is.
 */
const DETAIL_ARGS = {
  name: optional(text()),
  defaultValue: optional(anything()),
  description: optional(text()),
  preferredValues: optional(list(anything('a component’s key'), 'offered first')),
  slotPropConfig: optional(anything()),
}

/**
 * Lets callers loop over components without asking who owns the properties: a set gives its
 * variants, a single component gives itself.
 */
const componentsOf = (definer: DocNode) => (isComponentSet(definer) ? variantsIn(definer) : [definer])

/** Finds a property by its id, its name or "Name#id". */
function findProperty(propertyOwner: DocNode, idOrName: string): ComponentPropDef | undefined {
  // Without a "#", `lastIndexOf` gives -1 and the slice starts at 0, so the whole text is tried as
  // an id. "Label#1:2" gives "1:2".
  const id = idOrName.slice(idOrName.lastIndexOf('#') + 1)
  const defs = propertyOwner.rec.componentPropDefs ?? []
  // The id is tried first because names can repeat among properties that aren't variant
  // properties. A lookup by name returns the first match.
  return defs.find((def) => guidText(def.id) === id) ?? defs.find((def) => def.name === idOrName)
}

/**
 * Finds a variant property by its name. The names are unique within a component set, because the names of its variants
 * refer to properties by name and not by id.
 */
const findVariantProperty = (definer: DocNode, name: string) =>
  definer.rec.componentPropDefs?.find((def) => def.type === 'VARIANT' && def.name === name)

function requireProperty(engine: EngineInstance, propertyOwner: DocNode, idOrName: string): ComponentPropDef {
  const def = findProperty(propertyOwner, idOrName)
  // `refuse` doesn't return, which is why `def` counts as defined below.
  if (!def) engine.refuse({ code: 'not-found', name: 'The property' })
  return def
}

const ADD_ARGS = {
  refs: layerRefs,
  type: oneOf('BOOL', 'TEXT', 'NUMBER', 'INSTANCE_SWAP', 'VARIANT', 'SLOT'),
  bind: optional(list(text(), 'layers that go by it')),
  ...DETAIL_ARGS,
  plugin: optional(flag('a plugin asks')),
}

/**
 * Adds a definition to the owner and returns its id in a list of one. The layers in `bind` are
 * connected last, because their bindings need the finished definition with its id.
 */
export function addComponentProperty(
  engine: EngineInstance,
  args: ArgumentValues<typeof ADD_ARGS>,
  layerIds: readonly string[],
): string[] {
  const { type } = args
  const kind = PROPERTY_TYPE_NAMES[type]
  setUndoLabel(engine, `Create ${kind.word} property`)
  const write = engine.steps.write!
  let definer = requirePropertyOwner(engine, layerIds)
  const given = args.name?.trim() ?? ''
  // Names are checked before `wrapInComponentSet` writes anything. The fallbacks are checked as
  // well, since they can end up in the names of variants.
  if (type === 'VARIANT')
    requireVariantNames(engine, given || kind.base, String(args.defaultValue ?? 'Default'))
  // `definer` is replaced here, so everything below works with the new set.
  if (type === 'VARIANT' && !isComponentSet(definer)) definer = wrapInComponentSet(engine, definer)
  if (type === 'INSTANCE_SWAP' && args.defaultValue !== undefined)
    refuseCircularDefault(engine, requireComponent(engine, args.defaultValue), definer)
  const layers = storedLayers(engine, args.bind ?? [])
  // The property has no id yet, so `canBindToLayer` gets a definition with just the type.
  const def0 = { type, id: null }
  // The search starts at the parent, so a component's root layer doesn't count as inside itself.
  // Comparing owners allows layers from different variants of the same set.
  const inside = (layer: DocNode) => {
    const main = closestComponent(layer.parent)
    return !!main && propertyOwnerOf(main) === definer
  }
  if (layers.some((layer) => !inside(layer) || !canBindToLayer(def0 as DefLike, layer.rec.type)))
    engine.refuse({ code: 'wrong-type', name: layers[0]!.rec.name })
  const defs = definer.rec.componentPropDefs ?? []
  // Only a variant property needs a free name. Other types keep a given name even if it's taken,
  // because their ids tell them apart. A second variant property "Size" gets its name from
  // `uniquePropertyName` instead.
  const isFree = given && !(type === 'VARIANT' && findVariantProperty(definer, given))
  const name = isFree
    ? given
    : uniquePropertyName(defs as DefLike[], given || layers[0]?.get('name') || kind.base)
  const id = engine.doc.newGuid()
  // If the caller gives no default, the property starts with what the first layer shows.
  const shown = layers[0] && propertyValueFromFields(visibleRecordOf(layers[0]), type)
  const value =
    args.defaultValue === undefined ? shown : toStoredPropertyValue({ type }, args.defaultValue).value
  // Finds the highest `sortPosition` by comparing strings, where a missing one counts as "". From
  // "a", "c" and "b" this gives "c", and `keyAfter` then puts the new property at the end.
  const last = defs.reduce((key, def) => ((def.sortPosition ?? '') > key ? def.sortPosition! : key), '')
  // if the layer's value comes from a variable, use the variable as the property's default too, so that the value still
  // changes with the mode; this doesn't apply if the caller sets another default
  const { field } = BINDING_OF[type] ?? {}
  const binding = layers[0]?.rec.parameterConsumptionMap?.entries?.find(
    (each) => each.variableField === field,
  )
  // Plain values are compared, so a caller who passes the value that the layer already shows keeps
  // the variable, too. If the layer shows 8, a default of 8 keeps it and 12 drops it.
  const isShown = toPlainPropValue(type, value) === toPlainPropValue(type, shown)
  const varValue = isShown ? binding?.variableData : undefined
  const def: ComponentPropDef = {
    ...createPropertyDef(type, id, name, value),
    ...(variableIdOfBinding(varValue) && { varValue }),
    sortPosition: keyAfter(last),
    ...toPropertyDetailFields(args),
  }
  write.set(definer, { componentPropDefs: [...defs, def] })
  if (type === 'VARIANT') {
    // Each variant stores its value twice, in its name and in `variantPropSpecs`, and both get the
    // same first value. With the new property State, a variant with the pair Size=Small also gets
    // State=Default.
    const first = def.initialValue?.textValue?.characters ?? 'Default'
    for (const variant of variantsIn(definer))
      write.set(variant, {
        name: formatVariantName([...(parseVariantName(variant.rec.name ?? '') ?? []), [name, first]]),
        variantPropSpecs: [...(variant.rec.variantPropSpecs ?? []), { propDefId: id, value: first }],
      })
  }
  // A layer may already be bound to another property, so this goes through
  // `changePropertyBinding`, which saves the values of instances first.
  for (const layer of layers) changePropertyBinding(engine, layer, BINDING_OF[type]!.field, def)
  return [guidText(id)]
}

/**
 * Creates a component set around a single component, to which the caller adds a variant property. Removes the property
 * that `combineAsVariants` creates by default, unless it comes from the component's name.
 */
function wrapInComponentSet(engine: EngineInstance, main: DocNode): DocNode {
  // Read before combining, so that the test applies to the name that the component had on its own.
  const isNamed = parseVariantName(main.rec.name ?? '') !== null
  const set = combineAsVariants(engine, [main])
  if (isNamed) return set
  const write = engine.steps.write!
  write.set(set, { componentPropDefs: set.rec.componentPropDefs?.filter(({ type }) => type !== 'VARIANT') })
  // The pair that the caller appends must become the variant's only one. A leftover pair would
  // refer to the property removed above.
  write.set(main, { name: '', variantPropSpecs: [] })
  return set
}

function toPropertyDetailFields(args: ArgumentValues<typeof DETAIL_ARGS>): Partial<ComponentPropDef> {
  const found: Partial<ComponentPropDef> = {}
  // An empty description is stored as undefined, which clears it. The key is still present, so
  // `editComponentProperty` counts it as a change.
  if (args.description !== undefined) found.description = args.description || undefined
  if (args.preferredValues)
    found.preferredValues = {
      instanceSwapValues: args.preferredValues.map((each) =>
        typeof each === 'string' ? { type: 'COMPONENT', key: each } : (each as InstanceSwapPreferredValue),
      ),
    }
  if (args.slotPropConfig) found.slotPropConfig = args.slotPropConfig as SlotPropConfig
  return found
}

/**
 * Connects a layer's field to a component property, or disconnects it if `def` is null. Instances keep the values that
 * they have set for the previous property.
 */
export function changePropertyBinding(
  engine: EngineInstance,
  layer: DocNode,
  field: string,
  def: ComponentPropDef | null,
) {
  const old = layer.rec.parameterConsumptionMap?.entries?.find((each) => each.variableField === field)
  const left = old && boundPropertyId(old as never)
  // This must come before the write, while the layer still has the old binding. It's skipped if
  // the layer is bound to the same property again, as the values then still belong to it.
  if (left && left !== guidText(def?.id)) keepValuesAsOverrides(engine, [[layer, field]], left)
  writePropertyBinding(engine, layer, field, def)
}

/**
 * Writes the binding without saving the values of instances, so callers must run
 * `keepValuesAsOverrides` first. `deleteComponentProperty` does that once for all layers and then
 * calls this for each.
 */
function writePropertyBinding(
  engine: EngineInstance,
  layer: DocNode,
  field: string,
  def: ComponentPropDef | null,
) {
  if (def?.type === 'SLOT' && layer.get('stackMode') === 'GRID') engine.refuse({ code: 'grid-slot' })
  // a disconnected layer keeps its present value
  if (!def) engine.steps.write!.set(layer, overrideForVisibleValue(layer, field))
  const map = replaceFieldBinding(layer.rec, field, def as DefLike | null)
  // `isSlot` follows the binding: it's set when a slot property is connected and cleared when it's
  // disconnected. A map without entries is stored as undefined.
  engine.steps.write!.set(layer, {
    ...(field === 'SLOT_CONTENT_ID' && { isSlot: def ? true : undefined }),
    parameterConsumptionMap: map.entries.length ? (map as NodeChange['parameterConsumptionMap']) : undefined,
  })
}

const EDIT_ARGS = {
  ...PROPERTY_ARGS,
  ...DETAIL_ARGS,
  oldValue: optional(text('a variant’s value, to rename')),
  newValue: optional(text()),
}

/**
 * Collects the edits of the definition in `change` and writes them near the end. Variants and
 * value orders repeat the property's name and values, so they are updated separately before that.
 */
function editComponentProperty(
  engine: EngineInstance,
  args: ArgumentValues<typeof EDIT_ARGS>,
  layerIds: readonly string[],
) {
  const definer = requirePropertyOwner(engine, layerIds)
  const def = requireProperty(engine, definer, args.prop)
  const write = engine.steps.write!
  const variant = def.type === 'VARIANT'
  const old = def.name ?? ''
  const change: Partial<ComponentPropDef> = toPropertyDetailFields(args)
  if (args.defaultValue !== undefined && def.type === 'INSTANCE_SWAP')
    refuseCircularDefault(engine, requireComponent(engine, args.defaultValue), definer)
  // If the conversion gives no value, the old default stays. `varValue` is cleared because the
  // default no longer comes from a variable.
  if (args.defaultValue !== undefined)
    Object.assign(change, {
      initialValue: toStoredPropertyValue(def, args.defaultValue).value ?? def.initialValue,
      varValue: undefined,
    })
  const name = args.name?.trim() ?? ''
  if (name && name !== old) {
    if (variant && findVariantProperty(definer, name)) engine.refuse({ code: 'name-taken', name })
    change.name = name
    // The label is for a pure rename. With a new description as well, `change` has two keys and
    // the label isn't set here.
    if (Object.keys(change).length === 1) setUndoLabel(engine, 'Rename property')
  }
  const orders = definer.rec.stateGroupPropertyValueOrders
  const values = variant && args.oldValue !== undefined ? [args.oldValue, String(args.newValue)] : null
  if (values) setUndoLabel(engine, 'Rename value')
  if (variant) requireVariantNames(engine, change.name ?? old, ...(values?.slice(1) ?? []))
  // The default is stored as the value's text, so it has to follow the rename. If "Small" is the
  // default and becomes "S", the default becomes "S", too.
  if (values && def.initialValue?.textValue?.characters === values[0])
    change.initialValue = toStoredPropertyValue(def, values[1]).value
  if (variant && (change.name || values)) {
    for (const each of variantsIn(definer)) {
      const next = {
        ...(change.name && { property: change.name }),
        ...(values && { value: values as [string, string] }),
      }
      const renamed = renameInVariantName(each.rec.name ?? '', old, next)
      if (!renamed) continue
      // Specs refer to the property by id, so a new property name doesn't affect them. Only a
      // renamed value does.
      const variantPropSpecs = each.rec.variantPropSpecs?.map((spec) =>
        values && guidText(spec.propDefId) === guidText(def.id) && spec.value === values[0]
          ? { ...spec, value: values[1] }
          : spec,
      )
      write.set(each, { name: renamed, ...(variantPropSpecs && { variantPropSpecs }) })
    }
    // Value orders refer to the property by name and would lose their connection without this. The
    // positions stay: "Small", "Large" becomes "S", "Large".
    if (orders)
      write.set(definer, {
        stateGroupPropertyValueOrders: orders.map((order) => {
          if (order.property !== old) return order
          const renamed = values && order.values?.map((value) => (value === values[0] ? values[1]! : value))
          return { ...order, property: change.name ?? old, ...(renamed && { values: renamed }) }
        }),
      })
  }
  // Renaming a value that isn't the default only affects the variants and the value order, so the
  // definition needs no write.
  if (!Object.keys(change).length) return
  write.set(definer, {
    componentPropDefs: definer.rec.componentPropDefs!.map((each) =>
      each === def || guidText(each.id) === guidText(def.id) ? { ...each, ...change } : each,
    ),
  })
  if (!change.initialValue || variant) return
  // store the new default in the layers, too, so that they keep it when they are moved out of the component
  engine.updateDerivedState()
  // `overrideForVisibleValue` takes what the layer shows now, so the derived state has to include
  // the new default by this point. The binding itself stays.
  for (const [layer, field] of layersBoundTo(definer, guidText(def.id)))
    write.set(layer, overrideForVisibleValue(layer, field))
}

/** Returns the layers that a property controls, each with the name of the controlled field. */
const layersBoundTo = (definer: DocNode, id: string): BoundField[] =>
  componentsOf(definer)
    .flatMap((root) => [...layersFrom(root)])
    .flatMap((layer) => {
      // One entry per layer is enough, because `BINDING_OF` names a single field for a property
      // type and `bindLayersToProperty` refuses other fields.
      const entry = layer.rec.parameterConsumptionMap?.entries?.find(
        ({ variableData }) => guidText(variableData?.value?.propRefValue?.defId) === id,
      )
      return entry ? [[layer, entry.variableField!]] : []
    })

function deleteComponentProperty(
  engine: EngineInstance,
  args: ArgumentValues<typeof PROPERTY_ARGS>,
  layerIds: readonly string[],
) {
  const definer = requirePropertyOwner(engine, layerIds)
  const def = requireProperty(engine, definer, args.prop)
  const defs = definer.rec.componentPropDefs!
  const variant = def.type === 'VARIANT'
  if (variant && defs.filter(({ type }) => type === 'VARIANT').length < 2)
    engine.refuse({ code: 'last-variant-property', name: def.name })
  const write = engine.steps.write!
  const id = guidText(def.id)
  // Collected before the writes, because unbinding removes the entries by which `layersBoundTo`
  // finds the layers. The values of instances are saved next, while the bindings still exist.
  const bound = layersBoundTo(definer, id)
  keepValuesAsOverrides(engine, bound, id)
  unbindNestedProperties(
    engine,
    componentsOf(definer).flatMap((root) => [...layersFrom(root)]),
    def,
  )
  for (const [layer, field] of bound) writePropertyBinding(engine, layer, field, null)
  // Only variant properties occur in names. Deleting State turns the pairs Size=S, State=On into
  // Size=S.
  for (const root of variant ? componentsOf(definer) : []) {
    const pairs = (parseVariantName(root.rec.name ?? '') ?? []).filter(([name]) => name !== def.name)
    write.set(root, {
      name: formatVariantName(pairs),
      variantPropSpecs: root.rec.variantPropSpecs?.filter((spec) => guidText(spec.propDefId) !== id),
    })
  }
  // The definition goes last, after the steps that still work with it. Value orders are matched by
  // name, so they are left alone unless a variant property is deleted; a text property may have
  // the same name.
  write.set(definer, {
    componentPropDefs: defs.filter((each) => guidText(each.id) !== id),
    stateGroupPropertyValueOrders: definer.rec.stateGroupPropertyValueOrders?.filter(
      (order) => !variant || order.property !== def.name,
    ),
  })
}

const BIND_ARGS = {
  refs: layerRefs,
  field: text('VISIBLE, TEXT_DATA …'),
  prop: text('its id or name; "" detaches'),
}

function bindLayersToProperty(
  engine: EngineInstance,
  args: ArgumentValues<typeof BIND_ARGS>,
  layerIds: readonly string[],
) {
  const { field } = args
  setUndoLabel(engine, args.prop ? 'Apply property' : 'Detach property')
  // Leaves out layers inside instances, which is what makes the cast to `DocNode` below valid.
  const isStored = (layer: Layer) => !layer.containingInstance
  runOnApplicableLayers(engine, layerIds, isStored, (shown) => {
    const layer = shown as DocNode
    const main = closestComponent(layer.parent)
    if (!main) engine.refuse({ code: 'not-a-component', name: layer.rec.name })
    const def = args.prop ? requireProperty(engine, propertyOwnerOf(main), args.prop) : null
    // The layer's type must accept the property, and the field must be the one that belongs to the
    // property's type, so a text property can't control visibility.
    if (def && (!canBindToLayer(def as DefLike, layer.rec.type) || BINDING_OF[def.type!]?.field !== field))
      engine.refuse({ code: 'wrong-type', name: def.name })
    changePropertyBinding(engine, layer, field, def)
  })
}

const EXPOSE_ARGS = { refs: layerRefs, exposed: flag() }

/**
 * Sets whether instances of a component also list the properties of an instance nested in it. Applies to the
 * corresponding nested instance in every variant.
 */
function setNestedInstanceExposed(
  engine: EngineInstance,
  { exposed }: ArgumentValues<typeof EXPOSE_ARGS>,
  layerIds: readonly string[],
) {
  const nested = storedLayers(engine, layerIds)[0]
  const main = nested && closestComponent(nested.parent)
  if (!nested || nested.rec.type !== 'INSTANCE' || !main)
    engine.refuse({ code: 'nothing-to-apply', name: nested?.rec.name })
  setUndoLabel(engine, exposed ? 'Expose properties' : 'Hide properties')
  // The key identifies the corresponding instance in the other variants. The given instance is
  // included whatever its key is.
  const key = layerKeyOf(nested.rec)
  for (const root of componentsOf(propertyOwnerOf(main)))
    for (const layer of layersFrom(root))
      if (layer === nested || (layer.rec.type === 'INSTANCE' && layerKeyOf(layer.rec) === key))
        engine.steps.write!.set(layer, { propsAreBubbled: exposed || undefined })
}

export const propertyCommands: Record<string, Command> = {
  ADD_COMPONENT_PROPERTY: defineCommand('Create property', ADD_ARGS, addComponentProperty),
  EDIT_COMPONENT_PROPERTY: defineCommand('Edit property', EDIT_ARGS, editComponentProperty),
  DELETE_COMPONENT_PROPERTY: defineCommand('Delete property', PROPERTY_ARGS, deleteComponentProperty),
  BIND_COMPONENT_PROPERTY: defineCommand('Apply property', BIND_ARGS, bindLayersToProperty),
  SET_EXPOSED_INSTANCE: defineCommand('Expose properties', EXPOSE_ARGS, setNestedInstanceExposed),
}
