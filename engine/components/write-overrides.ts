import {
  findOverride,
  isInheritedRootField,
  isUninheritedBinding,
  SLOT_CONTENT_FIELDS,
  withOverride,
} from '../../src/shared/components/overrides.ts'
import {
  parseVariantName,
  toVariantSpecs,
  type VariantValuePair,
} from '../../src/shared/components/variants.ts'
import { isAutoLayoutMode, isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import { scaleLayerFields } from '../../src/shared/look/scale-fields.ts'
import {
  areInteractionsEqual,
  createInteractionOverrides,
} from '../../src/shared/prototype/inherited-interactions.ts'
import {
  type GUID,
  guidKey,
  type NodeChange,
  type PrototypeInteraction,
  parseGuid,
  type TextData,
  type VariableDataMapEntry,
} from '../../src/shared/schema/index.ts'
import { FIELDS_BY_STYLE_SLOT, STYLE_SLOT, STYLE_SLOTS, styleIdOf } from '../../src/shared/styles/styles.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { DocNode } from '../doc/node.ts'
import { toValidFields } from '../doc/record-values.ts'
import { E_INVALID, OK, type Status } from '../engine.ts'
import type { Layer } from '../layer.ts'
import {
  affectsChildSizes,
  affectsOwnSize,
  sizeSourceOf,
  sizeToStore,
} from '../layout/keep-instance-sizes.ts'
import { storeChildLayoutBeforeWrite } from '../layout/store-layout.ts'
import type { Write } from '../steps/write.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { hasNoBindingsOrStyles } from '../variables/resolved-fields.ts'
import { isApproximatelyEqual, reduceToEffectiveChanges } from './effective-write.ts'
import { findLayerByPath, InnerLayer, slotReplacedBy } from './inner-layer.ts'
import { closestComponent, propertyOwnerOf, variantsIn } from './main-components.ts'
import { matchPropertyAssignments } from './properties.ts'
import { contentOf } from './property-values.ts'
import { type PropertyValue, splitPropertyWrites, withPropertyValue } from './property-writes.ts'
import { isSelfContained, visibleRecordOf } from './visible-values.ts'

type Fields = Partial<NodeChange>

/** Fields that can't be overridden in an instance, because only the component determines them. */
const FIXED_FIELDS = new Set(['parentIndex', 'type', 'transform', 'vectorData', 'mask', 'guid'])

/**
 * Changes the visible values of a layer. Depending on the layer, they are stored in the layer's record, in the
 * overrides of the outermost instance, or as the value of a component property.
 */
export function writeVisibleFields(
  write: Write,
  layer: Layer,
  newFields: Fields,
  keepChildren: boolean,
): Status {
  if (!(layer instanceof InnerLayer) && isSelfContained(layer as DocNode)) {
    write.set(layer as DocNode, newFields, keepChildren)
    return OK
  }
  const fields = updateVariantSpecsForName(write, layer, newFields)
  const slot = layer instanceof InnerLayer ? null : slotReplacedBy(layer as DocNode)
  if (slot) return writeSlotContentFields(write, layer as DocNode, slot, fields)
  if (
    !(layer instanceof InnerLayer) &&
    hasNoBindingsOrStyles(layer.node.rec) &&
    layer.node.type !== 'INSTANCE'
  ) {
    write.set(layer.node, fields, keepChildren)
    return OK
  }
  let changes = reduceToEffectiveChanges(
    visibleRecordForComparison(layer, fields),
    storedFieldsOf(layer),
    withoutUnchangedStyleFields(layer, fields),
  )
  if (!changes) return OK
  if ('prototypeInteractions' in changes && (layer instanceof InnerLayer || layer.node.type === 'INSTANCE')) {
    const own = ownOverridesOf(layer)?.prototypeInteractions
    const { prototypeInteractions: next } = changes
    changes.prototypeInteractions = createInteractionOverrides(layer.get('prototypeInteractions'), own, next)
  }
  if (layer instanceof InnerLayer) return writeInnerLayerFields(write, layer, changes)
  const node = layer as DocNode
  changes = keepFontVariableOfStyle(node, fields, changes)
  updatePropertyDefaults(write, node, changes)
  write.set(node, node.rec.type === 'INSTANCE' ? withRootOverrides(node.rec, changes) : changes, keepChildren)
  return OK
}

/**
 * Returns the layer's visible values before a write, to find out what the write changes. If a side followed the content
 * or auto layout and becomes fixed, its former length is returned as NaN. Its new length is then stored even if it's
 * the same as before.
 */
function visibleRecordForComparison(layer: Layer, fields: Fields): NodeChange {
  const shown = visibleRecordOf(layer)
  const { size } = shown
  if (!size || !fields.size || !affectsOwnSize(fields)) return shown
  const own = layer.get('size')
  const isFreed = (axis: 'x' | 'y') =>
    !isApproximatelyEqual(own[axis], size[axis]) &&
    sizeSourceOf(layer, axis) !== 'SIZE' &&
    sizeSourceOf(layer, axis, fields) === 'SIZE'
  const sideOf = (axis: 'x' | 'y') => (isFreed(axis) ? Number.NaN : size[axis])
  return { ...shown, size: { x: sideOf('x'), y: sideOf('y') } }
}

/**
 * Updates the default values of component properties after a write to a layer of the component. The component shows
 * these defaults, so a new value for the layer is also a new default.
 */
export function updatePropertyDefaults(write: Write, node: DocNode, fields: Fields) {
  const main = closestComponent(node.parent)
  const definer = main && propertyOwnerOf(main)
  const defs = definer?.rec.componentPropDefs
  const { props } = splitPropertyWrites(node.rec, fields, defs)
  if (!props.length) return
  write.set(definer!, {
    componentPropDefs: defs!.map((def) => {
      const given = props.find(({ id }) => def.id && guidKey(def.id) === id)
      return given ? { ...def, initialValue: given.value, varValue: undefined } : def
    }),
  })
}

/** Removes styles that an instance already takes from its component, so that they aren't stored as overrides. */
function withoutUnchangedStyleFields(layer: Layer, fields: Fields): Fields {
  if (!(layer instanceof InnerLayer) && layer.node.type !== 'INSTANCE') return fields
  const [shown, own = {}] = [visibleRecordOf(layer), ownOverridesOf(layer)]
  const same = STYLE_SLOTS.flatMap((slot): readonly string[] => {
    const { field } = STYLE_SLOT[slot]
    const isSame = (each: keyof NodeChange) =>
      !(each in own) &&
      (each === field || !(each in fields) || isApproximatelyEqual(shown[each], fields[each]))
    const names = [field, ...FIELDS_BY_STYLE_SLOT[slot]]
    return field in fields && styleIdOf(shown, slot) === styleIdOf(fields, slot) && names.every(isSame)
      ? names
      : []
  })
  if (!same.length) return fields
  return Object.fromEntries(Object.entries(fields).filter(([field]) => !same.includes(field)))
}

/**
 * Keeps the variable for the font family when a text is detached from its style. A headline, for example, then still
 * changes with the brand's font.
 */
function keepFontVariableOfStyle({ doc, rec }: DocNode, fields: Fields, changes: Fields): Fields {
  const style = styleIdOf(rec, 'text')
  const isLeaving = changes.styleIdForText && !changes.styleIdForText.guid
  if (!style || !isLeaving || fields.fontName) return changes
  const fontIn = (from?: Fields['parameterConsumptionMap']) =>
    from?.entries?.find(({ variableField }) => variableField === 'FONT_FAMILY')
  const own = changes.parameterConsumptionMap ?? rec.parameterConsumptionMap
  const font = fontIn(assetRegistryOf(doc).style(style)?.rec.parameterConsumptionMap)
  if (!font || fontIn(own)) return changes
  return { ...changes, parameterConsumptionMap: { entries: [...(own?.entries ?? []), font] } }
}

/** Returns the overrides stored for a layer inside an instance, or for the instance itself. */
const ownOverridesOf = (layer: Layer) =>
  layer instanceof InnerLayer ? findOverridesOf(layer)?.entry : findOverride(layer.node.rec.symbolData, [])

/** Whether a layer in an instance has an interaction exactly as it is in the component. */
export function isInheritedInteraction(layer: Layer, interaction: PrototypeInteraction): boolean {
  const isInside = layer instanceof InnerLayer
  if (!isInside && layer.node.type !== 'INSTANCE') return false
  const theirs = [
    ...((isInside && layer.node.rec.prototypeInteractions) || []),
    ...(contentOf(layer)?.main.node.rec.prototypeInteractions ?? []),
  ]
  return theirs.some((each) => areInteractionsEqual(each, interaction))
}

/** When a variant is renamed, adds the variant values that its new name contains. */
function updateVariantSpecsForName(write: Write, layer: Layer, fields: Fields): Fields {
  const set = layer.node.parent
  const pairs =
    fields.name && layer.node.type === 'SYMBOL' && isComponentSet(set) && parseVariantName(fields.name)
  if (!pairs) return fields
  const specs = toVariantSpecs(updateDefinitionsAfterRename(write, set!, layer.node, pairs), pairs)
  return { variantPropSpecs: specs.length === pairs.length ? specs : undefined, ...fields }
}

/**
 * Returns a component set's property definitions after a variant was renamed. If a property no longer occurs in any
 * variant's name and a new one occurs in all of them, the property is renamed.
 */
function updateDefinitionsAfterRename(
  write: Write,
  set: DocNode,
  variant: DocNode,
  pairs: readonly VariantValuePair[],
) {
  const defs = set.rec.componentPropDefs ?? []
  const isDefined = (name: string) => defs.some((def) => def.type === 'VARIANT' && def.name === name)
  const fresh = pairs.map(([name]) => name).filter((name) => !isDefined(name))
  if (!fresh.length) return defs
  const variants = variantsIn(set).map((each) => {
    const theirs = each === variant ? pairs : (parseVariantName(each.rec.name ?? '') ?? [])
    return { each, theirs, names: new Set(theirs.map(([name]) => name)) }
  })
  const shared = fresh.filter((name) => variants.every(({ names }) => names.has(name)))
  const lost = defs.filter(
    ({ type, name }) => type === 'VARIANT' && !variants.some(({ names }) => names.has(name ?? '')),
  )
  const renamed = new Map<string | undefined, string>()
  const before = new Map(parseVariantName(variant.rec.name ?? ''))
  const now = new Map(pairs)
  for (const { name = '' } of lost.slice(0, shared.length)) {
    // if several names are new, choose the name whose value is the same as that of the former property
    const same = shared.findIndex((next) => now.get(next) === before.get(name))
    renamed.set(name, shared.splice(Math.max(0, same), 1)[0]!)
  }
  if (!renamed.size) return defs
  const next = defs.map((def) =>
    def.type === 'VARIANT' && renamed.has(def.name) ? { ...def, name: renamed.get(def.name) } : def,
  )
  write.set(set, {
    componentPropDefs: next,
    stateGroupPropertyValueOrders: set.rec.stateGroupPropertyValueOrders?.map((order) => {
      const property = renamed.get(order.property)
      if (!property) return order
      const used = new Set(variants.flatMap(({ theirs }) => theirs.map((pair) => pair.join('='))))
      return { property, values: order.values?.filter((value) => used.has(`${property}=${value}`)) }
    }),
  })
  for (const { each, theirs } of variants)
    if (each !== variant) write.set(each, { variantPropSpecs: toVariantSpecs(next, theirs) })
  return next
}

/**
 * Splits the fields that are written to the frame with an instance's own slot content. `look` contains the fields to
 * store as overrides of the slot, `own` those to store in the frame itself.
 */
function splitSlotFields(fields: Fields): { look: Fields; own: Fields } {
  const [look, own]: Record<string, unknown>[] = [{}, {}]
  for (const field in fields) {
    const ofSlot = SLOT_CONTENT_FIELDS.includes(field as 'name') || FIXED_FIELDS.has(field)
    ;(ofSlot ? look : own)[field] = fields[field as keyof NodeChange]
  }
  return { look: look!, own: own! }
}

/**
 * Writes to the frame with an instance's own slot content. Position and appearance are stored as overrides of the slot,
 * because the frame takes them from there.
 */
function writeSlotContentFields(
  write: Write,
  slotContent: DocNode,
  slot: InnerLayer,
  fields: Fields,
): Status {
  const { look, own } = splitSlotFields(fields)
  const status = writeVisibleFields(write, slot, look, false)
  if (status === OK) write.set(slotContent, own)
  return status
}

/** Writes fields unchanged to the record that stores a layer's values or overrides. */
export function writeFieldsDirectly(write: Write, layer: Layer, fields: Fields) {
  if (layer instanceof InnerLayer) return writeOverrides(write, layer, fields)
  const node = layer as DocNode
  const slot = slotReplacedBy(node)
  const { look, own } = slot ? splitSlotFields(fields) : { look: {}, own: fields }
  if (slot && Object.keys(look).length) writeOverrides(write, slot, look)
  write.set(node, node.rec.type === 'INSTANCE' ? withRootOverrides(node.rec, own) : own)
}

/**
 * Returns the values that are stored for a layer, which are the ones that a write changes. For a layer inside an
 * instance, these are its overrides in the outermost instance.
 */
export function storedFieldsOf(layer: Layer): Readonly<NodeChange> {
  if (layer instanceof InnerLayer) return findOverridesOf(layer)?.entry ?? {}
  const { rec } = layer as DocNode
  const slot = slotReplacedBy(layer as DocNode)
  if (slot) return { ...splitSlotFields(rec).own, ...findOverridesOf(slot)?.entry }
  if (rec.type !== 'INSTANCE' || !rec.parameterConsumptionMap) return rec
  // the record contains a copy of the component's bindings, which may be outdated, so only use the overrides and the
  // instance's own bindings
  const changed = findOverride(rec.symbolData, [])?.parameterConsumptionMap?.entries ?? []
  const own = rec.parameterConsumptionMap.entries?.filter(isUninheritedBinding) ?? []
  return { ...rec, parameterConsumptionMap: { entries: [...changed, ...own] } }
}

/**
 * Adds overrides to a write on an instance. Fields that normally come from the component are stored both in the
 * instance's record and in its overrides. Others are only stored in the record.
 */
function withRootOverrides(rec: Readonly<NodeChange>, fields: Fields): Fields {
  const data = fields.symbolData ?? rec.symbolData ?? {}
  const root: Record<string, unknown> = {}
  const unscaled = toUnscaled(fields, data.uniformScaleFactor)
  for (const field in fields)
    if (isInheritedRootField(field)) root[field] = unscaled[field as keyof NodeChange]
  if (fields.parameterConsumptionMap) {
    const entries = fields.parameterConsumptionMap.entries?.filter((each) => !isUninheritedBinding(each))
    root.parameterConsumptionMap = entries?.length ? { entries } : undefined
  }
  for (const _ in root) return { ...fields, symbolData: withOverride(data, [], root) }
  return fields
}

/**
 * Returns the fields to store for a direct write to an instance. A write that contains the list of overrides
 * (`symbolData`) stays unchanged. Bindings aren't copied to the overrides, because the record may still contain
 * bindings that were reset.
 */
export function toInstanceRecordFields(rec: Readonly<NodeChange>, fields: Fields): Fields {
  if ('symbolData' in fields || 'type' in fields) return fields
  if (!('parameterConsumptionMap' in fields)) return withRootOverrides(rec, fields)
  const { parameterConsumptionMap, ...rest } = fields
  return { ...withRootOverrides(rec, rest), parameterConsumptionMap }
}

/**
 * Converts overrides to the component's original scale, because they are scaled together with the instance when it is
 * shown.
 */
const toUnscaled = (fields: Fields, scale = 1): Fields =>
  scale === 1 ? fields : { ...fields, ...scaleLayerFields(fields, 1 / scale, true) }

/**
 * Writes to a layer inside an instance. Ignores fields that can't be overridden. Returns an error if no other fields
 * are left.
 */
function writeInnerLayerFields(write: Write, layer: InnerLayer, newFields: Fields): Status {
  const parent = layer.parent
  const flows = isAutoLayoutMode(parent.get('stackMode')) && layer.get('stackPositioning') !== 'ABSOLUTE'
  const sized = flows || layer.sharedLayer.isInstance
  const entries = Object.entries(newFields)
  const open = entries.filter(([field]) => !FIXED_FIELDS.has(field) && (field !== 'size' || sized))
  if (open.length === 0 && entries.length > 0) return E_INVALID
  const size = sizeToStore(layer, newFields)
  const fields = {
    ...(open.length < entries.length ? (Object.fromEntries(open) as Fields) : newFields),
    ...(size && { size }),
  }
  const known = contentOf(layer.containingInstance)?.main.propertyDefs.values()
  const unscaled = toUnscaled(fields, (contentOf(layer) ?? layer.sharedLayer.content).scale)
  const text = newFields.textData && layer.get('textData')
  const defs = [...(known ?? [])]
  const { props, rest: others } = splitPropertyWrites(
    layer.sharedLayer.merged.rec,
    unscaled,
    defs,
    text?.characters ?? '',
  )
  const rest =
    text && !others.textData ? { ...others, ...textFormattingOverride(layer, text, unscaled) } : others
  for (const { id, value } of props) {
    const seen = text && value.textValue && { textValue: { characters: text.characters ?? '' } }
    setPropertyValue(write, layer.containingInstance, id, { value }, seen)
  }
  const { instanceSlotContent } = layer.sharedLayer
  if (instanceSlotContent) storeChildLayoutBeforeWrite(write.doc, instanceSlotContent, fields)
  else if (affectsChildSizes(fields)) keepNestedSizes(write, layer, fields)
  for (const _ in rest) {
    const { symbolData = {} } = layer.top.rec
    writeOverrides(write, layer, rest)
    if (text && rest.textData)
      write.noteShownText(layer.top, {
        symbolData: withOverride(symbolData, overridePathOf(layer), { textData: text }),
      })
    break
  }
  return OK
}

/**
 * Returns the formatting of a text whose characters are controlled by a property. It is stored as an override of the
 * layer, together with the binding, so that the characters still follow the property.
 */
function textFormattingOverride(layer: InnerLayer, shown: TextData, fields: Fields): Fields {
  const { merged } = layer.sharedLayer
  const { textData } = fields
  const { characters, characterStyleIDs, lines } = textData!
  const hasLook =
    characterStyleIDs?.some(Boolean) || lines?.some(({ lineType = 'PLAIN' }) => lineType !== 'PLAIN')
  if (characters !== shown.characters && !hasLook) return {}
  const isWords = ({ variableField }: VariableDataMapEntry) => variableField === 'TEXT_DATA'
  const binding = merged.rec.parameterConsumptionMap?.entries?.find(isWords)
  // a text override that is older than the property has priority over it, so don't add the binding
  if (!binding || merged.fixed?.has('TEXT_DATA')) return { textData }
  const own = (fields.parameterConsumptionMap ?? storedFieldsOf(layer).parameterConsumptionMap)?.entries ?? []
  return {
    textData,
    parameterConsumptionMap: { entries: [...own.filter((each) => !isWords(each)), binding] },
  }
}

/**
 * Stores the current size of nested instances if a change of their container's layout means that the container no
 * longer resizes them.
 */
function keepNestedSizes(write: Write, container: InnerLayer, fields: Fields) {
  for (const child of container.children) {
    const size = child instanceof InnerLayer && child.sharedLayer.isInstance && sizeToStore(child, {}, fields)
    if (size) writeInnerLayerFields(write, child, { size })
  }
}

/** Returns the path under which the outermost instance stores a layer's overrides. */
const overridePathOf = (layer: InnerLayer): readonly GUID[] =>
  findOverridesOf(layer)?.path ?? layer.path.map(parseGuid)

/** Adds overrides for a layer to the outermost instance. */
export function writeOverrides(write: Write, layer: InnerLayer, fields: Fields) {
  const { top } = layer
  const checked = toValidFields(fields as Record<string, unknown>)
  write.set(top, { symbolData: withOverride(top.rec.symbolData ?? {}, overridePathOf(layer), checked) })
}

/**
 * Finds the stored overrides of a layer. If there are none for its exact path, returns overrides that were made for
 * another component and match the layer by name.
 */
export function findOverridesOf(layer: InnerLayer): { entry: NodeChange; path: GUID[] } | null {
  const { top } = layer
  const exact = findOverride(top.rec.symbolData, layer.path)
  if (exact) return { entry: exact, path: exact.guidPath!.guids! }
  for (const entry of top.rec.symbolData?.symbolOverrides ?? []) {
    const path = entry.guidPath?.guids
    if (path && findLayerByPath(top, path) === layer) return { entry, path }
  }
  return null
}

/**
 * Sets the value of a component property on an instance, or removes it if `newValue` is null. `textBefore` is the text
 * that the user saw before, which is needed to merge it with another user's typing.
 */
export function setPropertyValue(
  write: Write,
  instance: Layer,
  propertyId: string,
  newValue: PropertyValue | null,
  textBefore?: PropertyValue['value'],
) {
  const known = storedFieldsOf(instance).componentPropAssignments
  // a value that was set for another component's property of the same name also applies here, so replace it
  const main = contentOf(instance)?.main
  const old = main && matchPropertyAssignments(main, known).get(propertyId)
  const others = known?.filter((each) => each !== old || idText(each.defID) === propertyId)
  const list = withPropertyValue(others, propertyId, newValue)
  const componentPropAssignments = list.length ? list : undefined
  const before = textBefore && {
    componentPropAssignments: withPropertyValue(others, propertyId, { value: textBefore }),
  }
  if (instance instanceof InnerLayer) {
    const { symbolData = {} } = instance.top.rec
    writeOverrides(write, instance, { componentPropAssignments })
    if (before)
      write.noteShownText(instance.top, {
        symbolData: withOverride(symbolData, overridePathOf(instance), before),
      })
  } else {
    write.set(instance as DocNode, { componentPropAssignments })
    if (before) write.noteShownText(instance as DocNode, before)
  }
}
