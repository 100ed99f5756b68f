import {
  isOwnBinding,
  isRootField,
  overrideAt,
  SLOT_LOOK_FIELDS,
  withOverride,
} from '../../src/shared/components/overrides.ts'
import { type Pair, parseVariantName, variantSpecs } from '../../src/shared/components/variants.ts'
import { isComponentSet, isFlow } from '../../src/shared/document/kinds.ts'
import { scaledFields } from '../../src/shared/look/scaled.ts'
import { ownOf, sameInteractionAs } from '../../src/shared/prototype/inherited.ts'
import {
  type GUID,
  guidKey,
  type NodeChange,
  type PrototypeInteraction,
  parseGuid,
  type TextData,
  type VariableDataMapEntry,
} from '../../src/shared/schema/index.ts'
import { SLOT_FIELDS, STYLE_SLOT, STYLE_SLOTS, styleIdOf } from '../../src/shared/styles/styles.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { DocNode } from '../doc/node.ts'
import { checkedFields } from '../doc/walk.ts'
import { E_INVALID, OK, type Status } from '../engine.ts'
import type { Layer } from '../layer.ts'
import { rulerOf, saysSize, saysSizeInside, sizeLeft } from '../layout/kept-size.ts'
import { noteInside } from '../layout/store.ts'
import type { Write } from '../steps/write.ts'
import { shelfOf } from '../variables/shelf.ts'
import { isPlain } from '../variables/shown.ts'
import { type Given, propertyFields, withAssignment } from './assign.ts'
import { contentOf } from './assigned.ts'
import { endedBy, near } from './ended.ts'
import { InnerLayer, layerAt, slotOfFilling } from './inner.ts'
import { recordOf, standsAlone } from './instances.ts'
import { definerOf, mainAround, variantsIn } from './mains.ts'
import { assignmentsFor } from './properties.ts'

type Fields = Partial<NodeChange>

/** Structure inside an instance is the component's business. */
const CLOSED = new Set(['parentIndex', 'type', 'transform', 'vectorData', 'mask', 'guid'])

/**
 * Writes what a person changed on something shown: into a layer's own record, as the change of an instance, or as
 * the value of a component property.
 */
export function writeShown(write: Write, layer: Layer, given: Fields, keepChildren: boolean): Status {
  if (!(layer instanceof InnerLayer) && standsAlone(layer as DocNode)) {
    write.set(layer as DocNode, given, keepChildren)
    return OK
  }
  const fields = withSpecs(write, layer, given)
  const slot = layer instanceof InnerLayer ? null : slotOfFilling(layer as DocNode)
  if (slot) return writeFilling(write, layer as DocNode, slot, fields)
  if (!(layer instanceof InnerLayer) && isPlain(layer.node.rec) && layer.node.type !== 'INSTANCE') {
    write.set(layer.node, fields, keepChildren)
    return OK
  }
  let changes = endedBy(shownBefore(layer, fields), storedOf(layer), withoutShownStyles(layer, fields))
  if (!changes) return OK
  if ('prototypeInteractions' in changes && (layer instanceof InnerLayer || layer.node.type === 'INSTANCE')) {
    const own = ownEntry(layer)?.prototypeInteractions
    const { prototypeInteractions: next } = changes
    changes.prototypeInteractions = ownOf(layer.get('prototypeInteractions'), own, next)
  }
  if (layer instanceof InnerLayer) return writeInside(write, layer, changes)
  const node = layer as DocNode
  changes = withFontVariable(node, fields, changes)
  setFirstValues(write, node, changes)
  write.set(node, node.rec.type === 'INSTANCE' ? withRoot(node.rec, changes) : changes, keepChildren)
  return OK
}

/**
 * What a layer shows. A side that follows its row or its content is given as none where a write makes it the layer's own, which
 * was another: the length that shows is a change there, too.
 */
function shownBefore(layer: Layer, fields: Fields): NodeChange {
  const shown = recordOf(layer)
  const { size } = shown
  if (!size || !fields.size || !saysSize(fields)) return shown
  const own = layer.get('size')
  const isFreed = (axis: 'x' | 'y') =>
    !near(own[axis], size[axis]) && rulerOf(layer, axis) !== 'SIZE' && rulerOf(layer, axis, fields) === 'SIZE'
  const sideOf = (axis: 'x' | 'y') => (isFreed(axis) ? Number.NaN : size[axis])
  return { ...shown, size: { x: sideOf('x'), y: sideOf('y') } }
}

/** What a component shows is its properties' first values: they take what is written to a layer that goes by them. */
export function setFirstValues(write: Write, node: DocNode, fields: Fields) {
  const main = mainAround(node.parent)
  const definer = main && definerOf(main)
  const defs = definer?.rec.componentPropDefs
  const { props } = propertyFields(node.rec, fields, defs)
  if (!props.length) return
  write.set(definer!, {
    componentPropDefs: defs!.map((def) => {
      const given = props.find(({ id }) => def.id && guidKey(def.id) === id)
      return given ? { ...def, initialValue: given.value, varValue: undefined } : def
    }),
  })
}

/** Styles that an instance shows by its component already are no change of its own. */
function withoutShownStyles(layer: Layer, fields: Fields): Fields {
  if (!(layer instanceof InnerLayer) && layer.node.type !== 'INSTANCE') return fields
  const [shown, own = {}] = [recordOf(layer), ownEntry(layer)]
  const same = STYLE_SLOTS.flatMap((slot): readonly string[] => {
    const { field } = STYLE_SLOT[slot]
    const isSame = (each: keyof NodeChange) =>
      !(each in own) && (each === field || !(each in fields) || near(shown[each], fields[each]))
    const names = [field, ...SLOT_FIELDS[slot]]
    return field in fields && styleIdOf(shown, slot) === styleIdOf(fields, slot) && names.every(isSame)
      ? names
      : []
  })
  if (!same.length) return fields
  return Object.fromEntries(Object.entries(fields).filter(([field]) => !same.includes(field)))
}

/** A text that leaves its style goes on following the variable of its font: a brand's headline stays the brand's. */
function withFontVariable({ doc, rec }: DocNode, fields: Fields, changes: Fields): Fields {
  const style = styleIdOf(rec, 'text')
  const isLeaving = changes.styleIdForText && !changes.styleIdForText.guid
  if (!style || !isLeaving || fields.fontName) return changes
  const fontIn = (from?: Fields['parameterConsumptionMap']) =>
    from?.entries?.find(({ variableField }) => variableField === 'FONT_FAMILY')
  const own = changes.parameterConsumptionMap ?? rec.parameterConsumptionMap
  const font = fontIn(shelfOf(doc).style(style)?.rec.parameterConsumptionMap)
  if (!font || fontIn(own)) return changes
  return { ...changes, parameterConsumptionMap: { entries: [...(own?.entries ?? []), font] } }
}

/** What an instance says about a layer that it shows, or about itself. */
const ownEntry = (layer: Layer) =>
  layer instanceof InnerLayer ? entryOf(layer)?.entry : overrideAt(layer.node.rec.symbolData, [])

/** Whether a layer that an instance shows has an interaction just as its component has it. */
export function isInherited(layer: Layer, interaction: PrototypeInteraction): boolean {
  const isInside = layer instanceof InnerLayer
  if (!isInside && layer.node.type !== 'INSTANCE') return false
  const theirs = [
    ...((isInside && layer.node.rec.prototypeInteractions) || []),
    ...(contentOf(layer)?.main.node.rec.prototypeInteractions ?? []),
  ]
  return theirs.some((each) => sameInteractionAs(each, interaction))
}

/** A variant's new name says what its values are, also those of properties that its set doesn't define. */
function withSpecs(write: Write, layer: Layer, fields: Fields): Fields {
  const set = layer.node.parent
  const pairs =
    fields.name && layer.node.type === 'SYMBOL' && isComponentSet(set) && parseVariantName(fields.name)
  if (!pairs) return fields
  const specs = variantSpecs(definitionsAfter(write, set!, layer.node, pairs), pairs)
  return { variantPropSpecs: specs.length === pairs.length ? specs : undefined, ...fields }
}

/**
 * A set's definitions once a variant has new values. A property that no variant's name has any more goes by the name
 * that all of them have in its place.
 */
function definitionsAfter(write: Write, set: DocNode, variant: DocNode, pairs: readonly Pair[]) {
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
    // of several new names it is the one with the value, wherever that stands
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
    if (each !== variant) write.set(each, { variantPropSpecs: variantSpecs(next, theirs) })
  return next
}

/** What of a write on a slot's content concerns the slot, and what the content itself. */
function partedAtSlot(fields: Fields): { look: Fields; own: Fields } {
  const [look, own]: Record<string, unknown>[] = [{}, {}]
  for (const field in fields) {
    const ofSlot = SLOT_LOOK_FIELDS.includes(field as 'name') || CLOSED.has(field)
    ;(ofSlot ? look : own)[field] = fields[field as keyof NodeChange]
  }
  return { look: look!, own: own! }
}

/** What fills a slot stands and looks like the slot: those are changes of the instance around. */
function writeFilling(write: Write, filling: DocNode, slot: InnerLayer, fields: Fields): Status {
  const { look, own } = partedAtSlot(fields)
  const status = writeShown(write, slot, look, false)
  if (status === OK) write.set(filling, own)
  return status
}

/** Writes fields as they come, wherever this layer's changes are kept. */
export function writeStored(write: Write, layer: Layer, fields: Fields) {
  if (layer instanceof InnerLayer) return writeEntry(write, layer, fields)
  const node = layer as DocNode
  const slot = slotOfFilling(node)
  const { look, own } = slot ? partedAtSlot(fields) : { look: {}, own: fields }
  if (slot && Object.keys(look).length) writeEntry(write, slot, look)
  write.set(node, node.rec.type === 'INSTANCE' ? withRoot(node.rec, own) : own)
}

/** The record that a write lands in: for a layer inside an instance, its entry in the outermost one. */
export function storedOf(layer: Layer): Readonly<NodeChange> {
  if (layer instanceof InnerLayer) return entryOf(layer)?.entry ?? {}
  const { rec } = layer as DocNode
  const slot = slotOfFilling(layer as DocNode)
  if (slot) return { ...partedAtSlot(rec).own, ...entryOf(slot)?.entry }
  if (rec.type !== 'INSTANCE' || !rec.parameterConsumptionMap) return rec
  // its plain copy may still hold bindings that were reset
  const changed = overrideAt(rec.symbolData, [])?.parameterConsumptionMap?.entries ?? []
  const own = rec.parameterConsumptionMap.entries?.filter(isOwnBinding) ?? []
  return { ...rec, parameterConsumptionMap: { entries: [...changed, ...own] } }
}

/** An instance's own fields go into its record alone, those of its component also into the entry for itself. */
function withRoot(rec: Readonly<NodeChange>, fields: Fields): Fields {
  const data = fields.symbolData ?? rec.symbolData ?? {}
  const root: Record<string, unknown> = {}
  const unscaled = atScaleOne(fields, data.uniformScaleFactor)
  for (const field in fields) if (isRootField(field)) root[field] = unscaled[field as keyof NodeChange]
  if (fields.parameterConsumptionMap) {
    const entries = fields.parameterConsumptionMap.entries?.filter((each) => !isOwnBinding(each))
    root.parameterConsumptionMap = entries?.length ? { entries } : undefined
  }
  for (const _ in root) return { ...fields, symbolData: withOverride(data, [], root) }
  return fields
}

/**
 * A plain write on an instance as its record keeps it. Whoever gives its list of changes has seen to that already, and the
 * record may still hold bindings that were reset.
 */
export function ownFields(rec: Readonly<NodeChange>, fields: Fields): Fields {
  if ('symbolData' in fields || 'type' in fields) return fields
  if (!('parameterConsumptionMap' in fields)) return withRoot(rec, fields)
  const { parameterConsumptionMap, ...rest } = fields
  return { ...withRoot(rec, rest), parameterConsumptionMap }
}

/** Changes are kept as the component would have them; the instance scales them with the rest. */
const atScaleOne = (fields: Fields, scale = 1): Fields =>
  scale === 1 ? fields : { ...fields, ...scaledFields(fields, 1 / scale, true) }

/** What a layer inside an instance can't have of its own is left out. */
function writeInside(write: Write, layer: InnerLayer, given: Fields): Status {
  const parent = layer.parent
  const flows = isFlow(parent.get('stackMode')) && layer.get('stackPositioning') !== 'ABSOLUTE'
  const sized = flows || layer.sub.isInstance
  const entries = Object.entries(given)
  const open = entries.filter(([field]) => !CLOSED.has(field) && (field !== 'size' || sized))
  if (open.length === 0 && entries.length > 0) return E_INVALID
  const size = sizeLeft(layer, given)
  const fields = {
    ...(open.length < entries.length ? (Object.fromEntries(open) as Fields) : given),
    ...(size && { size }),
  }
  const known = contentOf(layer.holder)?.main.defs.values()
  const unscaled = atScaleOne(fields, (contentOf(layer) ?? layer.sub.content).scale)
  const text = given.textData && layer.get('textData')
  const defs = [...(known ?? [])]
  const { props, rest: others } = propertyFields(layer.sub.merged.rec, unscaled, defs, text?.characters ?? '')
  const rest = text && !others.textData ? { ...others, ...lookOfText(layer, text, unscaled) } : others
  for (const { id, value } of props) {
    const seen = text && value.textValue && { textValue: { characters: text.characters ?? '' } }
    assign(write, layer.holder, id, { value }, seen)
  }
  const { filling } = layer.sub
  if (filling) noteInside(write.doc, filling, fields)
  else if (saysSizeInside(fields)) keepInside(write, layer, fields)
  for (const _ in rest) {
    const { symbolData = {} } = layer.top.rec
    writeEntry(write, layer, rest)
    if (text && rest.textData)
      write.saw(layer.top, { symbolData: withOverride(symbolData, pathOf(layer), { textData: text }) })
    break
  }
  return OK
}

/** The property of a text gives its words alone: how they look is a change of the layer, which goes on following them. */
function lookOfText(layer: InnerLayer, shown: TextData, fields: Fields): Fields {
  const { merged } = layer.sub
  const { textData } = fields
  const { characters, characterStyleIDs, lines } = textData!
  const hasLook =
    characterStyleIDs?.some(Boolean) || lines?.some(({ lineType = 'PLAIN' }) => lineType !== 'PLAIN')
  if (characters !== shown.characters && !hasLook) return {}
  const isWords = ({ variableField }: VariableDataMapEntry) => variableField === 'TEXT_DATA'
  const binding = merged.rec.parameterConsumptionMap?.entries?.find(isWords)
  // words that are older than their property stay as they are
  if (!binding || merged.fixed?.has('TEXT_DATA')) return { textData }
  const own = (fields.parameterConsumptionMap ?? storedOf(layer).parameterConsumptionMap)?.entries ?? []
  return {
    textData,
    parameterConsumptionMap: { entries: [...own.filter((each) => !isWords(each)), binding] },
  }
}

/** Instances that nothing sizes any more once their container has these fields keep the size that they show. */
function keepInside(write: Write, container: InnerLayer, fields: Fields) {
  for (const child of container.children) {
    const size = child instanceof InnerLayer && child.sub.isInstance && sizeLeft(child, {}, fields)
    if (size) writeInside(write, child, { size })
  }
}

/** Where the outermost instance keeps its changes of a layer. */
const pathOf = (layer: InnerLayer): readonly GUID[] => entryOf(layer)?.path ?? layer.path.map(parseGuid)

/** Changes what the outermost instance says about a layer inside it. */
export function writeEntry(write: Write, layer: InnerLayer, fields: Fields) {
  const { top } = layer
  const checked = checkedFields(fields as Record<string, unknown>)
  write.set(top, { symbolData: withOverride(top.rec.symbolData ?? {}, pathOf(layer), checked) })
}

/** The entry that answers for a layer: its own, else one made for another component that fits by name. */
export function entryOf(layer: InnerLayer): { entry: NodeChange; path: GUID[] } | null {
  const { top } = layer
  const exact = overrideAt(top.rec.symbolData, layer.path)
  if (exact) return { entry: exact, path: exact.guidPath!.guids! }
  for (const entry of top.rec.symbolData?.symbolOverrides ?? []) {
    const path = entry.guidPath?.guids
    if (path && layerAt(top, path) === layer) return { entry, path }
  }
  return null
}

/** Gives a property a value on the instance that has it, or takes it away for null. `seen` is the text that showed. */
export function assign(
  write: Write,
  instance: Layer,
  id: string,
  given: Given | null,
  seen?: Given['value'],
) {
  const known = storedOf(instance).componentPropAssignments
  // a value that was given to another component's property of this name counts here too
  const main = contentOf(instance)?.main
  const old = main && assignmentsFor(main, known).get(id)
  const others = known?.filter((each) => each !== old || idText(each.defID) === id)
  const list = withAssignment(others, id, given)
  const componentPropAssignments = list.length ? list : undefined
  const before = seen && { componentPropAssignments: withAssignment(others, id, { value: seen }) }
  if (instance instanceof InnerLayer) {
    const { symbolData = {} } = instance.top.rec
    writeEntry(write, instance, { componentPropAssignments })
    if (before) write.saw(instance.top, { symbolData: withOverride(symbolData, pathOf(instance), before) })
  } else {
    write.set(instance as DocNode, { componentPropAssignments })
    if (before) write.saw(instance as DocNode, before)
  }
}
