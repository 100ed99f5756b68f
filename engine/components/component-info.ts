/*
 * Answers the `componentInfo` call with a plain description of a layer's part in components: its
 * kind, main component, properties, overrides and variant errors. The call updates the derived
 * state first and then branches by the kind of layer. The owner's definitions give the list of
 * properties; for an instance, `instanceInfo` puts its current values over the defaults and runs
 * again for exposed nested instances through `exposedInstancesIn`. The only state kept between
 * calls is a cache of the variant errors of component sets.
 */
import {
  boundPropertyId,
  sortPropertyDefs,
  toPlainPropValue,
} from '../../src/shared/components/properties.ts'
import {
  type DefLike,
  MOST_VARIANTS,
  VARIANT_ERRORS,
  variantErrors,
  variantProperties,
  variantValues,
} from '../../src/shared/components/variants.ts'
import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import type { ComponentPropDef } from '../../src/shared/schema/index.ts'
import { variableIdOfBinding } from '../../src/shared/variables/records.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { CallTable } from '../calls/run-call.ts'
import type { DocNode } from '../doc/node.ts'
import type { ComponentInfo, ComponentPropertyInfo } from '../engine.ts'
import type { Layer } from '../layer.ts'
import { layersFrom } from './commands/merge-properties.ts'
import { canPushToMainComponent, listOverriddenFields } from './commands/overrides.ts'
import { InnerLayer } from './inner-layer.ts'
import type { InstanceContent } from './instance-content.ts'
import { closestComponent, componentSetOf, propertyOwnerOf, variantsIn } from './main-components.ts'
import { matchPropertyAssignments } from './properties.ts'
import { contentOf, propertyValueOf } from './property-values.ts'

/**
 * Describes a layer's role in components, such as main component, variant or instance, with its properties and
 * overrides.
 */
function componentInfo(layer: Layer): ComponentInfo {
  // Inner layers belong to an instance, so they are handled before stored layers. Having content
  // of its own tells a nested instance from another layer in the instance.
  if (layer instanceof InnerLayer) {
    const around = { source: layer.node.key, holder: layer.containingInstance.id }
    const content = contentOf(layer)
    if (!content)
      return { kind: 'INSTANCE_SUBLAYER', properties: [], ...around, overrides: listOverriddenFields(layer) }
    return { kind: 'NESTED_INSTANCE', ...instanceInfo(layer, content), ...around, canPush: false }
  }
  const node = layer as DocNode
  if (node.type === 'INSTANCE') {
    // Without content, the layer is still reported as an instance, with its overrides but no
    // properties.
    const content = contentOf(node)
    return {
      kind: 'INSTANCE',
      ...(content ? instanceInfo(node, content) : { properties: [], overrides: listOverriddenFields(node) }),
      canPush: canPushToMainComponent(node),
    }
  }
  if (isComponentSet(node)) return componentSetInfo(node)
  if (node.type === 'SYMBOL') {
    // A component that isn't in a set is its own property owner, which tells it from a variant. A
    // variant takes the definitions from its set, but lists only the bound layers inside itself.
    const set = propertyOwnerOf(node)
    if (set === node)
      return { kind: 'COMPONENT', main: mainComponentInfo(node), properties: definedProperties(node, [node]) }
    const error = variantErrorsIn(set).get(node)
    return {
      kind: 'VARIANT',
      main: mainComponentInfo(node),
      properties: definedProperties(set, [node]),
      variantProperties: Object.fromEntries(variantValues(node.rec, propertyDefsOf(set))),
      ...(error && { variantError: error }),
    }
  }
  return { kind: closestComponent(node) ? 'COMPONENT_SUBLAYER' : 'NONE', properties: [] }
}

const propertyDefsOf = (definer: DocNode) => (definer.rec.componentPropDefs ?? []) as readonly DefLike[]

function mainComponentInfo(main: DocNode): NonNullable<ComponentInfo['main']> {
  // For a variant, `ref` is the variant itself, while the name is that of its set. A library key
  // on either one makes the component remote.
  const definer = componentSetOf(main)
  const remote = !!(definer.rec.sourceLibraryKey || main.rec.sourceLibraryKey)
  return {
    ref: main.key,
    ...(definer !== main && { set: definer.key }),
    name: definer.rec.name ?? '',
    ...(remote && { remote }),
  }
}

/**
 * Stores the errors with the `rev` that the set had at the time, so that asking about one variant
 * after another doesn't check the whole set again. Being weak, the map doesn't keep unused sets in
 * memory.
 */
const errors = new WeakMap<DocNode, { rev: number; found: Map<DocNode, string> }>()

function variantErrorsIn(set: DocNode): Map<DocNode, string> {
  const known = errors.get(set)
  // This relies on the set's `rev` changing whenever a variant or a definition changes. Otherwise
  // old errors would be returned.
  if (known?.rev === set.rev) return known.found
  const variants = variantsIn(set)
  const found = new Map<DocNode, string>()
  // The errors come in the order of the variants, so the index leads back to the node. If only the
  // second of three variants has an error, the map gets one entry, for `variants[1]`.
  for (const [i, error] of variantErrors(
    variants.map(({ rec }) => rec),
    propertyDefsOf(set),
  ).entries())
    if (error) found.set(variants[i]!, error)
  errors.set(set, { rev: set.rev, found })
  return found
}

function componentSetInfo(set: DocNode): ComponentInfo {
  const found = variantErrorsIn(set)
  const variants = variantsIn(set)
  const kinds = new Set(found.values())
  // This error is about the set as a whole, so it's added from the count. Exactly `MOST_VARIANTS`
  // variants are still allowed.
  if (variants.length > MOST_VARIANTS) kinds.add('TOO_MANY_STATES_ERROR')
  // The order of `VARIANT_ERRORS` decides: the first one that occurs is reported, and
  // `errorVariants` lists only the variants with that error.
  const worst = VARIANT_ERRORS.find((error) => kinds.has(error))
  return {
    kind: 'COMPONENT_SET',
    main: {
      ref: set.key,
      set: set.key,
      name: set.rec.name ?? '',
      ...(set.rec.sourceLibraryKey && { remote: true }),
    },
    properties: definedProperties(set, variants),
    ...(worst && {
      variantError: worst,
      errorVariants: [...found].flatMap(([variant, error]) => (error === worst ? [variant.key] : [])),
    }),
  }
}

/**
 * `value` starts as the default, and `instanceInfo` replaces it for an instance. A text property
 * "Label" with the id 1:2 gets the `apiName` "Label#1:2", while a variant property keeps its bare
 * name, which is unique in its set.
 */
function propertyInfo(def: ComponentPropDef): ComponentPropertyInfo {
  const id = idText(def.id) ?? ''
  const initial = toPlainPropValue(def.type ?? 'TEXT', def.initialValue) ?? null
  return {
    id,
    name: def.name ?? '',
    apiName: def.type === 'VARIANT' ? (def.name ?? '') : `${def.name}#${id}`,
    type: def.type ?? 'TEXT',
    value: initial,
    defaultValue: initial,
    ...(def.preferredValues?.instanceSwapValues && {
      preferredValues: def.preferredValues.instanceSwapValues,
    }),
  }
}

/**
 * Returns the properties that a component or component set defines, each with the ids of the layers that it controls.
 * These include nested instances to which the property's value is passed on.
 */
function definedProperties(propertyOwner: DocNode, components: readonly DocNode[]): ComponentPropertyInfo[] {
  const bound = new Map<string, string[]>()
  for (const root of components)
    for (const layer of layersFrom(root)) {
      // ignore values for properties that the nested component no longer has
      const main = layer.rec.componentPropAssignments && contentOf(layer)?.main
      const given = main
        ? [...matchPropertyAssignments(main, layer.rec.componentPropAssignments).values()]
        : []
      // A layer can depend on a property in two ways: one of its fields is bound to it, or the
      // layer is a nested instance that takes the value of one of its own properties from it.
      for (const variableData of [
        ...(layer.rec.parameterConsumptionMap?.entries ?? []).map((entry) => entry.variableData),
        ...given.map(({ varValue }) => varValue),
      ]) {
        const id = boundPropertyId({ variableData } as never)
        // Values that don't refer to a property give no id and are skipped.
        if (id) bound.set(id, [...(bound.get(id) ?? []), layer.key])
      }
    }
  const options = variantValuesByProperty(propertyOwner)
  return propertyDefsWithImplicitVariants(propertyOwner, options).map((def) => {
    const info = propertyInfo(def as ComponentPropDef)
    if (info.type === 'VARIANT') return { ...info, variantOptions: options.get(info.name) ?? [] }
    return { ...info, boundLayers: bound.get(info.id) ?? [] }
  })
}

/** Returns the defined properties, and also variant properties that only occur in the names of variants. */
function propertyDefsWithImplicitVariants(
  propertyOwner: DocNode,
  variantOptions: ReadonlyMap<string, unknown>,
): DefLike[] {
  const defs = propertyDefsOf(propertyOwner)
  // If the set defines Size and its variants are named by Size and State, only State is added. It
  // has no id, so `propertyInfo` gives it an empty one.
  const named = [...variantOptions.keys()].filter(
    (name) => !defs.some((def) => def.type === 'VARIANT' && def.name === name),
  )
  return sortPropertyDefs([...defs, ...named.map((name): DefLike => ({ name, type: 'VARIANT' }))])
}

const variantValuesByProperty = (set: DocNode) =>
  new Map(
    isComponentSet(set)
      ? variantProperties(
          { ...set.rec, componentPropDefs: propertyDefsOf(set) },
          variantsIn(set).map(({ rec }) => rec),
        ).map(({ name, values }) => [name, values])
      : [],
  )

function instanceInfo(layer: Layer, content: InstanceContent) {
  const { main } = content
  const definer = componentSetOf(main.node)
  // Variant values are read from the main component that the instance uses now, not from the
  // instance's assignments.
  const shown = variantValues(main.node.rec, propertyDefsOf(definer))
  const options = variantValuesByProperty(definer)
  const { componentPropAssignments } =
    layer instanceof InnerLayer ? layer.sharedLayer.merged.rec : layer.node.rec
  // Finding slot content means walking the instance's layers, so it's done only if the component
  // has a slot property.
  const slots = propertyDefsOf(definer).some(({ type }) => type === 'SLOT')
    ? slotContentByProperty(layer)
    : new Map<string, string[]>()
  const properties = propertyDefsWithImplicitVariants(definer, options).map((each): ComponentPropertyInfo => {
    const info = propertyInfo(each as ComponentPropDef)
    // The assignment only serves to find a bound variable. The value comes from `propertyValueOf`
    // below, or from the default if that gives none.
    const assignment = componentPropAssignments?.find(({ defID }) => idText(defID) === info.id)
    const boundTo = variableIdOfBinding(assignment?.varValue)
    const variable = boundTo ? { boundVariable: boundTo } : {}
    if (info.type === 'VARIANT')
      return {
        ...info,
        ...variable,
        value: shown.get(info.name) ?? null,
        variantOptions: options.get(info.name) ?? [],
      }
    const { value, isOwn } = propertyValueOf(content, each as ComponentPropDef)
    return {
      ...info,
      ...variable,
      value: value ?? info.value,
      overridden: isOwn,
      ...(info.type === 'SLOT' && { boundLayers: slots.get(info.id) ?? [] }),
    }
  })
  return {
    main: mainComponentInfo(main.node),
    properties,
    ...(definer !== main.node && { variantProperties: Object.fromEntries(shown) }),
    overrides: listOverriddenFields(layer),
    exposedInstances: exposedInstancesIn(layer),
  }
}

/** Maps the id of each slot property to the layer that shows the slot's content in an instance. */
function slotContentByProperty(layer: Layer): Map<string, string[]> {
  const found = new Map<string, string[]>()
  const visit = (each: Layer) => {
    // Slots in a nested instance belong to that instance. This is also why the walk starts at the
    // children: `layer` is an instance itself and would end it at once.
    if (each.get('type') === 'INSTANCE') return
    // An inner layer can be the slot itself, recognized by its binding. A stored layer with
    // `isSlotContent` is the instance's own content for a slot.
    const rec = each instanceof InnerLayer ? each.sharedLayer.merged.rec : null
    const filling = !rec && (each as DocNode).rec.isSlotContent
    const entry = rec?.parameterConsumptionMap?.entries?.find(
      ({ variableField }) => variableField === 'SLOT_CONTENT_ID',
    )
    const id = entry && boundPropertyId(entry as never)
    if (id) found.set(id, [each.id])
    if (filling) {
      const owner = contentOf(layer)!
      // The property is found through its value, which is the id of the content frame. If property
      // 1:2 has the value 5:9, the frame 5:9 is listed under 1:2. The walk doesn't go into the
      // content.
      for (const [prop, value] of owner.propertyValues) if (value === each.id) found.set(prop, [each.id])
      return
    }
    for (const child of each.children) visit(child)
  }
  for (const child of layer.children) visit(child)
  return found
}

function exposedInstancesIn(layer: Layer): NonNullable<ComponentInfo['exposedInstances']> {
  const found: NonNullable<ComponentInfo['exposedInstances']> = []
  const nested = [...(contentOf(layer)?.main.layersByKey.values() ?? [])]
  // Saves the walk if the main component contains no instances.
  if (!nested.some(({ rec }) => rec.type === 'INSTANCE')) return found
  const visit = (each: Layer) => {
    const content = contentOf(each)
    // Other layers are searched through, but the walk ends at a nested instance. Instances deeper
    // inside it aren't listed here, even if it isn't exposed itself.
    if (!content) {
      for (const child of each.children) visit(child)
      return
    }
    if (each.get('propsAreBubbled'))
      found.push({ ref: each.id, name: each.get('name'), properties: instanceInfo(each, content).properties })
  }
  for (const child of layer.children) visit(child)
  return found
}

export const componentCalls = {
  componentInfo(engine, layerId) {
    engine.updateDerivedState()
    const layer = engine.doc.layer(layerId)
    // If the id leads to no layer, the caller gets the empty result of the lookup instead of a
    // description.
    return layer && componentInfo(layer)
  },
} satisfies CallTable
