import {
  type ArgumentValues,
  anything,
  flag,
  layerRefs,
  number,
  optional,
  text,
} from '../../../src/shared/calls/args.ts'
import { findOverride } from '../../../src/shared/components/overrides.ts'
import { toPlainPropValue } from '../../../src/shared/components/properties.ts'
import {
  type DefLike,
  findMostSimilarVariant,
  findVariantWithValue,
  variantValues,
} from '../../../src/shared/components/variants.ts'
import { canContainLayers, isAutoLayoutMode, isComponentSet } from '../../../src/shared/document/kinds.ts'
import { invert, transformPoint, translation } from '../../../src/shared/geometry/matrix.ts'
import type { ComponentPropDef, NodeChange } from '../../../src/shared/schema/index.ts'
import { aliasData } from '../../../src/shared/variables/values.ts'
import { command } from '../../commands/command.ts'

import { isLibraryCopy, storedAround } from '../../doc/layers.ts'
import type { DocNode } from '../../doc/node.ts'
import { E_READONLY } from '../../engine.ts'
import { type Command, hooks } from '../../hooks.ts'
import { type EngineInstance, Failed } from '../../instance.ts'
import type { Layer, Vector } from '../../layer.ts'
import { aliasIn } from '../../variables/given.ts'
import { named } from '../../variables/lists.ts'
import { shelfOf } from '../../variables/shelf.ts'
import { contentOf, propertyOn, schemaValue, takesVariable } from '../assigned.ts'
import { carryOver } from '../carry.ts'
import { definerOf, familyOf, mainAround, variantsIn } from '../mains.ts'
import { slotTarget } from '../slots.ts'
import { assign } from '../write.ts'
import {
  isInstance,
  needMain,
  onEach,
  refuseCircle,
  refuseCircleIn,
  refuseWithin,
  rootCopies,
  someInstance,
} from './common.ts'

export function instanceFields(main: DocNode): Partial<NodeChange> {
  return {
    ...rootCopies(main),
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

function insertInstance(it: EngineInstance, args: ArgumentValues<typeof INSERT_ARGS>): string[] {
  const main = needMain(it, args.main)
  const asked = args.parent === undefined ? it.page : it.doc.layer(args.parent)
  if (!asked) it.refuse({ code: 'not-found', name: 'The parent' })
  if (isLibraryCopy(storedAround(asked))) throw new Failed(E_READONLY)
  refuseCircle(it, main, storedAround(asked))
  const parent = slotTarget(it, asked) ?? (asked as DocNode)
  if (asked.holder && parent === asked) it.refuse({ code: 'inside-instance' })
  if (!canContainLayers(parent.type)) it.refuse({ code: 'cannot-hold-layers', name: parent.get('name') })
  let at: Vector | null = null
  if (args.x !== undefined && args.y !== undefined) {
    it.settle()
    at = { x: args.x, y: args.y }
    if (parent.type !== 'CANVAS') at = transformPoint(invert(it.doc.pageMatrix(parent)), at.x, at.y)
  }
  const write = it.steps.write!
  // in a frame with auto layout, the point determines between which layers the instance is inserted
  const slot = at && isAutoLayoutMode(parent.get('stackMode')) ? hooks.dropSlot(parent, at, []) : null
  const instance = write.create(parent, { ...instanceFields(main), ...slot?.fields }, slot?.index)
  if (at && !slot) {
    const { x, y } = instance.get('size')
    // use whole pixels, because centring an odd width would place the edges between two pixels
    const corner = args.centered ? { x: Math.round(at.x - x / 2), y: Math.round(at.y - y / 2) } : at
    write.set(instance, { transform: translation(corner.x, corner.y) })
  }
  it.select([instance.key])
  return [instance.key]
}

/** Shows another component in an instance. Its overrides are kept. */
export function swapTo(it: EngineInstance, layer: Layer, main: DocNode) {
  if (contentOf(layer)?.main.node === main) return
  const top = storedAround(layer)
  refuseCircle(it, main, top)
  refuseWithin(it, main, layer.holder)
  carryOver(it, [top], () => {
    if (layer === top) showComponentOnPage(it, top, main)
    else it.steps.write!.setShown(layer, { overriddenSymbolID: main.guid })
  })
}

function showComponentOnPage(it: EngineInstance, node: DocNode, main: DocNode) {
  const write = it.steps.write!
  const { symbolData, parameterConsumptionMap } = node.rec
  if (
    parameterConsumptionMap?.entries?.some(({ variableField }) => variableField === 'OVERRIDDEN_SYMBOL_ID')
  ) {
    const around = mainAround(node.parent)
    if (around) refuseCircleIn(it, main, definerOf(around))
    write.setShown(node, { overriddenSymbolID: main.guid })
    return
  }
  const root = findOverride(symbolData, []) as object | undefined
  const copies = Object.fromEntries(
    Object.entries(rootCopies(main)).filter(([field]) => !root || !(field in root)),
  )
  write.set(node, {
    ...copies,
    overriddenSymbolID: undefined,
    symbolData: { ...symbolData, symbolID: main.guid },
  })
}

function swapComponent(it: EngineInstance, id: string, layer: Layer) {
  let main = needMain(it, id)
  const set = it.doc.node(id)
  const shown = contentOf(layer)?.main.node
  if (set && isComponentSet(set) && shown) {
    const values = variantValues(shown.rec, familyOf(shown).rec.componentPropDefs as DefLike[])
    const variants = variantsIn(set)
    const best = findMostSimilarVariant(
      values,
      variants.map(({ rec }) => rec),
      set.rec.componentPropDefs as DefLike[],
    )
    main = variants.find(({ rec }) => rec === best) ?? main
  }
  swapTo(it, layer, main)
}

const SET_PROPERTY_ARGS = { refs: layerRefs, prop: text('its id, name or "Name#id"'), value: anything() }

function setInstanceProperty(
  it: EngineInstance,
  args: ArgumentValues<typeof SET_PROPERTY_ARGS>,
  layer: Layer,
) {
  const property = propertyOn(layer, args.prop)
  const main = contentOf(layer)?.main.node
  const set = main && familyOf(main)
  if (!property || property.def.type === 'VARIANT') {
    const name = property?.def.name ?? args.prop
    if (!main || !set || !isComponentSet(set)) it.refuse({ code: 'no-such-field', name })
    named(it, `Set ${name}`)
    const alias = aliasIn(args.value)
    if (alias) {
      if (!property) it.refuse({ code: 'no-such-field', name })
      assign(it.steps.write!, layer, property.id, { varValue: variableBindingFor(it, alias, property.def) })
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
    if (!variant) it.refuse({ code: 'no-such-variant' })
    if (variant === main && variantValues(main.rec, defs).get(name) === value) return
    // remove the variable that has selected the variant until now
    if (property && contentOf(layer)!.assigned.has(property.id))
      assign(it.steps.write!, layer, property.id, null)
    swapTo(it, layer, variant)
    return
  }
  const { def, id } = property
  named(it, `Set ${def.name}`)
  const alias = aliasIn(args.value)
  if (alias) {
    assign(it.steps.write!, layer, id, {
      ...schemaValue(def, property.value),
      varValue: variableBindingFor(it, alias, def),
    })
    return
  }
  if (def.type === 'INSTANCE_SWAP') {
    const shown = needMain(it, args.value)
    refuseCircle(it, shown, storedAround(layer))
    refuseWithin(it, shown, layer)
  }
  const given = schemaValue(def, args.value)
  if (!given.value) it.refuse({ code: 'wrong-type', name: def.name })
  // don't write an unchanged value: code that reads all properties and writes them back would otherwise remove the
  // variables bound to them
  if (toPlainPropValue(def.type ?? 'TEXT', given.value) === property.value) return
  const write = () => assign(it.steps.write!, layer, id, given)
  if (def.type === 'INSTANCE_SWAP') carryOver(it, [storedAround(layer)], write)
  else write()
}

function variableBindingFor(it: EngineInstance, id: string, def: ComponentPropDef) {
  const variable = shelfOf(it.doc).variable(id)
  if (!variable) it.refuse({ code: 'not-found', name: 'The variable' })
  if (!takesVariable(def, variable.type)) it.refuse({ code: 'wrong-type', name: variable.name })
  return aliasData(variable.type, id)
}

export const instanceCommands: Record<string, Command> = {
  INSERT_INSTANCE: command('Insert instance', INSERT_ARGS, insertInstance),
  SWAP_INSTANCE: command(
    'Swap instance',
    { refs: layerRefs, main: text('a component or set') },
    (it, { main }, refs) => onEach(it, refs, isInstance, (layer) => swapComponent(it, main, layer)),
    someInstance,
  ),
  SET_COMPONENT_PROPERTY: command(
    'Set property',
    SET_PROPERTY_ARGS,
    (it, args, refs) => onEach(it, refs, isInstance, (layer) => setInstanceProperty(it, args, layer)),
    someInstance,
  ),
}
