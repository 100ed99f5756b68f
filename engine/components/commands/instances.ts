/*
 * Creates component instances, changes which component an instance shows, and sets component
 * properties on instances. The three commands meet in one path: setting a variant property looks
 * for the fitting variant and then swaps to it, just as an explicit swap does. A swap is checked
 * for invalid nesting before anything is written, and the write runs inside a wrapper that carries
 * the overrides over. Layers stored in the document and layers inside an instance are written
 * differently, so the code compares a layer with its stored node.
 */
import {
  type ArgumentValues,
  anything,
  flag,
  layerRefs,
  number,
  optional,
  text,
} from '../../../src/shared/calls/arguments.ts'
import { findOverride } from '../../../src/shared/components/overrides.ts'
import { toPlainPropValue } from '../../../src/shared/components/properties.ts'
import {
  type DefLike,
  findMostSimilarVariant,
  findVariantWithValue,
  variantValues,
} from '../../../src/shared/components/variants.ts'
import {
  canContainLayers,
  isAutoLayoutMode,
  isComponentSet,
} from '../../../src/shared/document/layer-kinds.ts'
import { invert, transformPoint, translation } from '../../../src/shared/geometry/matrix.ts'
import type { ComponentPropDef, NodeChange } from '../../../src/shared/schema/index.ts'
import { createAliasData } from '../../../src/shared/variables/values.ts'
import { defineCommand } from '../../commands/command.ts'

import { isLibraryCopy, storedNodeOf } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import { E_READONLY } from '../../engine.ts'
import { type Command, hooks } from '../../hooks.ts'
import { type EngineInstance, FailedWithStatus } from '../../instance.ts'
import type { Layer, Vector } from '../../layer.ts'
import { setUndoLabel } from '../../variables/asset-lists.ts'
import { assetRegistryOf } from '../../variables/asset-registry.ts'
import { aliasIdIn } from '../../variables/parse-value.ts'
import { changeComponentsKeepingOverrides } from '../carry-overrides.ts'
import { closestComponent, componentSetOf, propertyOwnerOf, variantsIn } from '../main-components.ts'
import {
  canBindVariableType,
  contentOf,
  findInstanceProperty,
  toStoredPropertyValue,
} from '../property-values.ts'
import { getOrCreateSlotContent } from '../slot-content.ts'
import { setPropertyValue } from '../write-overrides.ts'
import {
  fieldsCopiedToInstance,
  hasInstance,
  isInstance,
  refuseCircularDefault,
  refuseInsideOwnInstance,
  requireComponent,
  requireValidNesting,
  runOnApplicableLayers,
} from './common.ts'

/**
 * `type` and `symbolData` follow the copied fields, so a copied value can't replace them. The
 * override list starts empty, so the new instance has no overrides of its own.
 */
export function newInstanceFields(main: DocNode): Partial<NodeChange> {
  return {
    ...fieldsCopiedToInstance(main),
    type: 'INSTANCE',
    symbolData: { symbolID: main.guid, symbolOverrides: [] },
  }
}

const INSERT_ARGS = {
  main: text('a component or set'),
  x: optional(number('of its corner on the page')),
  y: optional(number()),
  centered: optional(flag('x and y are its middle')),
  parent: optional(text('a layer; else the page')),
}

/**
 * Checks the component, the parent and the nesting before it creates the instance. It returns the
 * new layer's key, which also becomes the selection.
 */
function insertInstance(engine: EngineInstance, args: ArgumentValues<typeof INSERT_ARGS>): string[] {
  const main = requireComponent(engine, args.main)
  const asked = args.parent === undefined ? engine.page : engine.doc.layer(args.parent)
  if (!asked) engine.refuse({ code: 'not-found', name: 'The parent' })
  if (isLibraryCopy(storedNodeOf(asked))) throw new FailedWithStatus(E_READONLY)
  requireValidNesting(engine, main, storedNodeOf(asked))
  // A slot takes the new layer in its content frame, which is created here if needed. Otherwise
  // the requested layer itself is the parent.
  const parent = getOrCreateSlotContent(engine, asked) ?? (asked as DocNode)
  // A layer inside an instance can only receive the new layer through slot content, so it is
  // refused if the parent is still that layer.
  if (asked.containingInstance && parent === asked) engine.refuse({ code: 'inside-instance' })
  if (!canContainLayers(parent.type)) engine.refuse({ code: 'cannot-hold-layers', name: parent.get('name') })
  let at: Vector | null = null
  // The position counts only if both coordinates are given. With just one of them, the instance
  // keeps the position that `create` gives it.
  if (args.x !== undefined && args.y !== undefined) {
    engine.updateDerivedState()
    at = { x: args.x, y: args.y }
    // Converts the page point to the parent's own coordinates. In an unrotated, unscaled frame at
    // (100, 50), the page point (130, 70) becomes (30, 20). Direct children of the page need no
    // conversion.
    if (parent.type !== 'CANVAS') at = transformPoint(invert(engine.doc.pageMatrix(parent)), at.x, at.y)
  }
  const write = engine.steps.write!
  // in a frame with auto layout, insert the instance between the layers next to this point
  const slot = at && isAutoLayoutMode(parent.get('stackMode')) ? hooks.findDropPosition(parent, at, []) : null
  // The drop position's fields come last, so they win over those copied from the component.
  // Without a drop position, both `fields` and `index` are undefined.
  const instance = write.create(parent, { ...newInstanceFields(main), ...slot?.fields }, slot?.index)
  if (at && !slot) {
    // The size is read from the created instance. With a width of 25 and a middle at x = 100, the
    // left edge would be 87.5 and is rounded to 88.
    const { x, y } = instance.get('size')
    // use whole pixels, because centring an odd width would place the edges between two pixels
    const corner = args.centered ? { x: Math.round(at.x - x / 2), y: Math.round(at.y - y / 2) } : at
    write.set(instance, { transform: translation(corner.x, corner.y) })
  }
  engine.select([instance.key])
  return [instance.key]
}

/** Shows another component in an instance. Its overrides are kept. */
export function swapInstanceComponent(engine: EngineInstance, layer: Layer, main: DocNode) {
  // If the component is already shown, nothing is written.
  if (contentOf(layer)?.main.node === main) return
  const top = storedNodeOf(layer)
  requireValidNesting(engine, main, top)
  refuseInsideOwnInstance(engine, main, layer.containingInstance)
  changeComponentsKeepingOverrides(engine, [top], () => {
    // Only an instance stored in the document has its own `symbolData` to change. For a nested
    // one, the choice is written as a visible field of that layer.
    if (layer === top) swapStoredInstance(engine, top, main)
    else engine.steps.write!.setVisibleFields(layer, { overriddenSymbolID: main.guid })
  })
}

function swapStoredInstance(engine: EngineInstance, node: DocNode, main: DocNode) {
  const write = engine.steps.write!
  const { symbolData, parameterConsumptionMap } = node.rec
  // Here a property of the surrounding component controls which component is shown. The choice is
  // therefore written as a visible field, after the check for a circular default, and `symbolData`
  // stays as it is.
  if (
    parameterConsumptionMap?.entries?.some(({ variableField }) => variableField === 'OVERRIDDEN_SYMBOL_ID')
  ) {
    const around = closestComponent(node.parent)
    if (around) refuseCircularDefault(engine, main, propertyOwnerOf(around))
    write.setVisibleFields(node, { overriddenSymbolID: main.guid })
    return
  }
  // The empty path stands for the instance itself. Fields that it overrides are left out of the
  // copies: if the component supplies fields A and B and the instance overrides A, only B is
  // copied.
  const root = findOverride(symbolData, []) as object | undefined
  const copies = Object.fromEntries(
    Object.entries(fieldsCopiedToInstance(main)).filter(([field]) => !root || !(field in root)),
  )
  // Clears `overriddenSymbolID` so that no earlier choice remains beside the new `symbolID`. The
  // spread keeps the stored overrides.
  write.set(node, {
    ...copies,
    overriddenSymbolID: undefined,
    symbolData: { ...symbolData, symbolID: main.guid },
  })
}

function swapToComponentOrSet(engine: EngineInstance, componentOrSetId: string, layer: Layer) {
  let main = requireComponent(engine, componentOrSetId)
  const set = engine.doc.node(componentOrSetId)
  const shown = contentOf(layer)?.main.node
  // For a set, picks the variant whose values are most similar to those shown now, so a swap
  // between sets keeps matching choices. If the instance shows no component, the one from
  // `requireComponent` is used.
  if (set && isComponentSet(set) && shown) {
    const values = variantValues(shown.rec, componentSetOf(shown).rec.componentPropDefs as DefLike[])
    const variants = variantsIn(set)
    const best = findMostSimilarVariant(
      values,
      variants.map(({ rec }) => rec),
      set.rec.componentPropDefs as DefLike[],
    )
    // The search works on records, so the variant's node is found again by the identity of its
    // record.
    main = variants.find(({ rec }) => rec === best) ?? main
  }
  swapInstanceComponent(engine, layer, main)
}

const SET_PROPERTY_ARGS = { refs: layerRefs, prop: text('its id, name or "Name#id"'), value: anything() }

function setInstanceProperty(
  engine: EngineInstance,
  args: ArgumentValues<typeof SET_PROPERTY_ARGS>,
  layer: Layer,
) {
  const property = findInstanceProperty(layer, args.prop)
  const main = contentOf(layer)?.main.node
  const set = main && componentSetOf(main)
  // A name without a matching property also comes here, because it may still name a variant
  // property of the set. Without a set, it is refused.
  if (!property || property.def.type === 'VARIANT') {
    const name = property?.def.name ?? args.prop
    if (!main || !set || !isComponentSet(set)) engine.refuse({ code: 'no-such-field', name })
    setUndoLabel(engine, `Set ${name}`)
    const alias = aliasIdIn(args.value)
    if (alias) {
      if (!property) engine.refuse({ code: 'no-such-field', name })
      setPropertyValue(engine.steps.write!, layer, property.id, {
        varValue: variableBindingFor(engine, alias, property.def),
      })
      return
    }
    const variants = variantsIn(set)
    const defs = set.rec.componentPropDefs as DefLike[]
    const value = String(args.value)
    const best = findVariantWithValue(
      main.rec,
      variants.map(({ rec }) => rec),
      defs,
      name,
      value,
    )
    const variant = variants.find(({ rec }) => rec === best)
    if (!variant) engine.refuse({ code: 'no-such-variant' })
    // Both conditions are needed: the search may return the present variant although its value
    // differs from the requested one.
    if (variant === main && variantValues(main.rec, defs).get(name) === value) return
    // if a variable has selected the variant until now, remove it
    if (property && contentOf(layer)!.propertyValues.has(property.id))
      setPropertyValue(engine.steps.write!, layer, property.id, null)
    swapInstanceComponent(engine, layer, variant)
    return
  }
  const { def, id } = property
  setUndoLabel(engine, `Set ${def.name}`)
  const alias = aliasIdIn(args.value)
  if (alias) {
    // The present value is stored beside the variable binding, so the property keeps a plain value
    // too.
    setPropertyValue(engine.steps.write!, layer, id, {
      ...toStoredPropertyValue(def, property.value),
      varValue: variableBindingFor(engine, alias, def),
    })
    return
  }
  // The value names a component that will be shown inside this instance, so it needs the same kind
  // of nesting checks as a swap.
  if (def.type === 'INSTANCE_SWAP') {
    const shown = requireComponent(engine, args.value)
    requireValidNesting(engine, shown, storedNodeOf(layer))
    refuseInsideOwnInstance(engine, shown, layer)
  }
  const given = toStoredPropertyValue(def, args.value)
  if (!given.value) engine.refuse({ code: 'wrong-type', name: def.name })
  // don't write an unchanged value: code that reads all properties and writes them back would otherwise remove the
  // variables bound to them
  if (toPlainPropValue(def.type ?? 'TEXT', given.value) === property.value) return
  const write = () => setPropertyValue(engine.steps.write!, layer, id, given)
  // A new value for this property type replaces a component inside the instance, so overrides have
  // to be carried over. Other property types are written directly.
  if (def.type === 'INSTANCE_SWAP') changeComponentsKeepingOverrides(engine, [storedNodeOf(layer)], write)
  else write()
}

/**
 * The alias is created with the variable's own type, after checking that the property accepts this
 * type. A missing variable or an unsuitable type is refused, so callers always receive a usable
 * binding.
 */
function variableBindingFor(engine: EngineInstance, variableId: string, def: ComponentPropDef) {
  const variable = assetRegistryOf(engine.doc).variable(variableId)
  if (!variable) engine.refuse({ code: 'not-found', name: 'The variable' })
  if (!canBindVariableType(def, variable.type)) engine.refuse({ code: 'wrong-type', name: variable.name })
  return createAliasData(variable.type, variableId)
}

export const instanceCommands: Record<string, Command> = {
  INSERT_INSTANCE: defineCommand('Insert instance', INSERT_ARGS, insertInstance),
  SWAP_INSTANCE: defineCommand(
    'Swap instance',
    { refs: layerRefs, main: text('a component or set') },
    (it, { main }, refs) =>
      runOnApplicableLayers(it, refs, isInstance, (layer) => swapToComponentOrSet(it, main, layer)),
    hasInstance,
  ),
  SET_COMPONENT_PROPERTY: defineCommand(
    'Set property',
    SET_PROPERTY_ARGS,
    (it, args, refs) =>
      runOnApplicableLayers(it, refs, isInstance, (layer) => setInstanceProperty(it, args, layer)),
    hasInstance,
  ),
}
