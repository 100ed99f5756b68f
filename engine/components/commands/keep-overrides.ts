import { withOverride } from '../../../src/shared/components/overrides.ts'
import { boundPropertyId, slotPropertyId } from '../../../src/shared/components/properties.ts'
import { deepEqual, valueOrDefault } from '../../../src/shared/document/index.ts'
import { isComponentSet } from '../../../src/shared/document/layer-kinds.ts'
import { scaleLayerFields } from '../../../src/shared/look/scale-fields.ts'
import {
  AUTO_LAYOUT_FIELDS,
  type ComponentPropAssignment,
  type ComponentPropDef,
  type NodeChange,
  parseGuid,
  SHAPE_PROPERTIES,
  TEXT_PROPERTIES,
} from '../../../src/shared/schema/index.ts'
import { FIELDS_BY_PROPERTY } from '../../../src/shared/variables/fields.ts'
import { idText } from '../../../src/shared/variables/values.ts'
import { storedNodeOf } from '../../doc/layer-tree.ts'
import { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import { layerKeyReference } from '../../variables/asset-references.ts'
import { assetRegistryOf } from '../../variables/asset-registry.ts'
import { findLayerByPath, InnerLayer } from '../inner-layer.ts'
import { closestComponent, componentSetOf, layerKeyOf } from '../main-components.ts'
import { matchPropertyAssignments } from '../properties.ts'
import { contentOf, toStoredPropertyValue } from '../property-values.ts'
import type { SharedLayer } from '../shared-layers.ts'
import { visibleRecordOf } from '../visible-values.ts'
import { setPropertyValue, storedFieldsOf, writeOverrides } from '../write-overrides.ts'

type Fields = Partial<NodeChange>
type PropertyValues = readonly ComponentPropAssignment[] | undefined

/** Returns the visible value of a field that a component property controls, as fields to write to the layer. */
export function overrideForVisibleValue(layer: Layer, field: string): Fields {
  const shown = visibleRecordOf(layer)
  if (field === 'VISIBLE') return { visible: shown.visible }
  if (field === 'TEXT_DATA') return { textData: shown.textData }
  if (field === 'SLOT_CONTENT_ID') return layer instanceof InnerLayer ? slotContentOverride(layer) : {}
  if (field !== 'OVERRIDDEN_SYMBOL_ID') return {}
  const main = layer instanceof InnerLayer ? contentOf(layer)?.main.node.guid : shown.overriddenSymbolID
  return main ? { overriddenSymbolID: main } : {}
}

/**
 * Returns the overrides with which an instance keeps a slot and its content, after the component has lost this slot.
 */
function slotContentOverride(layer: InnerLayer): Fields {
  const guid = layer.sharedLayer.instanceSlotContent?.guid
  const field = 'SLOT_CONTENT_ID'
  const own = storedFieldsOf(layer).parameterConsumptionMap?.entries ?? []
  const others = own.filter(({ variableField }) => variableField !== field)
  const variableData = {
    dataType: field,
    resolvedDataType: field,
    value: { slotContentIdValue: { guid } },
  } as const
  return guid
    ? {
        isSlot: true,
        parameterConsumptionMap: { entries: [...others, { variableField: field, variableData }] },
      }
    : {}
}

/** Finds the layers of an instance whose fields are controlled by the given property values. */
function* layersControlledBy(
  holder: Layer,
  given: PropertyValues,
): Generator<{ layer: InnerLayer; field: string; id: string }> {
  const main = given?.length ? contentOf(holder)?.main : null
  if (!main) return
  const values = matchPropertyAssignments(main, given)
  const before = holder instanceof InnerLayer ? holder.path : []
  for (const [key, { rec }] of main.layersByKey)
    for (const entry of rec.parameterConsumptionMap?.entries ?? []) {
      const id = boundPropertyId(entry as never)
      const layer =
        id && values.has(id) && findLayerByPath(storedNodeOf(holder), [...before, key].map(parseGuid))
      if (layer) yield { layer, field: entry.variableField!, id }
    }
}

interface PassedOnValue {
  /** The nested instance that receives a value. */
  layer: InnerLayer
  /** The id of the outer instance's property from which the value comes. */
  id: string
  /** The value, as it is set for a property of the nested instance. */
  assignment: ComponentPropAssignment
}

/** Finds the nested instances to which an instance passes on its property values. */
function* passedOnValues(holder: Layer, given: PropertyValues): Generator<PassedOnValue> {
  const content = given?.length ? contentOf(holder) : null
  if (!content) return
  const { main, propertyValues } = content
  const values = matchPropertyAssignments(main, given)
  const before = holder instanceof InnerLayer ? holder.path : []
  for (const [key, { rec }] of main.layersByKey) {
    if (!rec.componentPropAssignments?.some(refersToProperty)) continue
    const layer = findLayerByPath(storedNodeOf(holder), [...before, key].map(parseGuid))
    if (!(layer instanceof InnerLayer)) continue
    // read the property values after overrides were applied, because an outer instance can override a passed-on value
    for (const { defID, varValue } of layer.sharedLayer.merged.rec.componentPropAssignments ?? []) {
      const id = boundPropertyId({ variableData: varValue })
      const value = id && values.get(id)
      if (!value) continue
      // a reference to a property of the outer component isn't valid inside the nested one, so use the present value
      const plain = refersToProperty(value)
        ? toStoredPropertyValue(main.propertyDefs.get(id)!, propertyValues.get(id))
        : value
      yield { layer, id, assignment: { ...plain, defID } }
    }
  }
}

const refersToProperty = ({ varValue }: ComponentPropAssignment) =>
  boundPropertyId({ variableData: varValue }) !== null

/** Yields an instance and all instances inside it to which it gives property values, each with these values. */
function* propertyValuesSetBy(top: DocNode): Generator<[holder: Layer, given: PropertyValues]> {
  yield* withPassedOnValues(top, top.rec.componentPropAssignments)
  for (const { guidPath, componentPropAssignments } of top.rec.symbolData?.symbolOverrides ?? []) {
    const holder =
      componentPropAssignments && guidPath?.guids?.length ? findLayerByPath(top, guidPath.guids) : null
    if (holder) yield* withPassedOnValues(holder, componentPropAssignments)
  }
}

function* withPassedOnValues(
  holder: Layer,
  given: PropertyValues,
): Generator<[holder: Layer, given: PropertyValues]> {
  yield [holder, given]
  for (const { layer, assignment } of passedOnValues(holder, given))
    yield* withPassedOnValues(layer, [assignment])
}

export type BoundField = readonly [layer: DocNode, field: string]

/**
 * Keeps instances unchanged when layers of their component are disconnected from a property. Stores the values that
 * instances have set for the property as overrides of these layers.
 */
export function keepValuesAsOverrides(
  engine: EngineInstance,
  boundFields: readonly BoundField[],
  propertyId: string,
) {
  engine.updateDerivedState()
  const kept: [InnerLayer, Fields][] = []
  for (const [holder, given] of propertyValuesForLayers(
    engine,
    boundFields.map(([layer]) => layer),
  ))
    for (const { layer, field, id } of layersControlledBy(holder, given))
      if (id === propertyId && boundFields.some(([node, own]) => node === layer.node && own === field))
        kept.push([layer, overrideForVisibleValue(layer, field)])
  for (const [layer, fields] of kept) writeOverrides(engine.steps.write!, layer, fields)
}

/** Yields all instances of the components that contain these layers, each with the property values that it sets. */
function* propertyValuesForLayers(it: EngineInstance, layers: readonly DocNode[]) {
  const registry = assetRegistryOf(it.doc)
  const tops = new Set<DocNode>()
  const add = (user: DocNode) => user.type === 'INSTANCE' && tops.add(user)
  const mains = new Set(layers.map((layer) => closestComponent(layer)))
  for (const main of mains)
    for (const instance of main ? registry.nodesUsing(main.key) : []) {
      if (!add(instance)) continue
      for (const user of registry.nodesUsing(layerKeyReference(layerKeyOf(instance.rec)))) add(user)
      if (instance.rec.componentPropAssignments?.some(refersToProperty))
        mains.add(closestComponent(instance.parent))
    }
  for (const top of tops) yield* propertyValuesSetBy(top)
}

/**
 * Keeps instances unchanged when nested instances in their component are disconnected from a property. The value that a
 * nested instance has received from the property is then stored for the nested instance itself.
 */
export function keepNestedPropertyValues(
  engine: EngineInstance,
  nestedInstances: readonly DocNode[],
  propertyId: string,
) {
  engine.updateDerivedState()
  const kept: PassedOnValue[] = []
  for (const [holder, given] of propertyValuesForLayers(engine, nestedInstances))
    for (const each of passedOnValues(holder, given))
      if (each.id === propertyId && nestedInstances.includes(each.layer.node)) kept.push(each)
  for (const { layer, assignment } of kept) {
    const { defID, value, varValue } = assignment
    setPropertyValue(engine.steps.write!, layer, idText(defID)!, { value, varValue })
  }
}

/**
 * Prepares the deletion of a component property that passes its value on to nested instances. These instances keep the
 * value as their own, both in the component and in its instances.
 */
export function unbindNestedProperties(
  engine: EngineInstance,
  layers: readonly DocNode[],
  def: ComponentPropDef,
) {
  const id = idText(def.id)
  const goesBy = ({ varValue }: ComponentPropAssignment) =>
    idText(varValue?.value?.propRefValue?.defId) === id
  const nested = layers.filter(({ rec }) => rec.componentPropAssignments?.some(goesBy))
  if (!nested.length) return
  keepNestedPropertyValues(engine, nested, id!)
  for (const node of nested)
    for (const own of node.rec.componentPropAssignments!.filter(goesBy))
      setPropertyValue(
        engine.steps.write!,
        node,
        idText(own.defID)!,
        def.type === 'SLOT' ? null : { value: def.initialValue, varValue: def.varValue },
      )
}

/**
 * The fields that determine how a layer looks, except for its size. The size follows from these fields, or can't be
 * overridden.
 */
const APPEARANCE_FIELDS: readonly (keyof NodeChange)[] = [
  'visible',
  'textData',
  ...SHAPE_PROPERTIES,
  ...TEXT_PROPERTIES,
  ...AUTO_LAYOUT_FIELDS,
]

interface LayerAppearance {
  /** The layer inside the instance. Null for the instance itself. */
  layer: InnerLayer | null
  shown: Fields
}

/**
 * Returns the visible values of an instance and the layers inside it, as they would be without scaling. The keys are
 * the layers of the component.
 */
function appearancesIn(instance: Layer): Map<DocNode, LayerAppearance> {
  const { main, ownRecord, scale } = contentOf(instance)!
  const looks = new Map<DocNode, LayerAppearance>()
  const note = (node: DocNode, layer: LayerAppearance['layer'], fields: Fields) =>
    looks.set(node, {
      layer,
      shown: scale === 1 ? fields : { ...fields, ...scaleLayerFields(fields, 1 / scale, true) },
    })
  const visit = ({ children }: Layer) => {
    for (const child of children) {
      if (!(child instanceof InnerLayer)) continue
      note(child.node, child, child.sharedLayer.fieldsWithoutAnimation)
      if (!child.sharedLayer.isInstance) visit(child)
    }
  }
  note(main.node, null, { ...ownRecord, visible: undefined })
  visit(instance)
  return looks
}

const fieldsControlledByProperties = ({ rec }: DocNode): readonly string[] =>
  (rec.parameterConsumptionMap?.entries ?? []).flatMap((entry) =>
    boundPropertyId(entry as never) ? (FIELDS_BY_PROPERTY[entry.variableField!] ?? []) : [],
  )

/** Finds the overrides that make the layers of a nested instance look like the variant that `holder` shows. */
function* overridesForVariant(
  nested: DocNode,
  holder: Layer,
): Generator<[layer: LayerAppearance['layer'], fields: Fields]> {
  const [main, other] = [nested, holder].map((each) => contentOf(each)?.main)
  // an unrelated component has different layers, so its look can't be transferred
  if (!main || !other || main === other || componentSetOf(main.node) !== componentSetOf(other.node)) return
  const theirs = appearancesIn(holder)
  for (const [node, { layer, shown: own }] of appearancesIn(nested)) {
    const stands = layer ? other.correspondingLayer(node) : other.node
    const look = stands && theirs.get(stands)?.shown
    if (!look) {
      yield [layer, { visible: false }]
      continue
    }
    // skip fields that are controlled by properties, as their values are transferred separately
    const given = new Set([node, stands].flatMap(fieldsControlledByProperties))
    const differing = APPEARANCE_FIELDS.filter(
      (field) => !given.has(field) && !deepEqual(valueOrDefault(own, field), valueOrDefault(look, field)),
    )
    const fields = Object.fromEntries(
      // an empty reference removes a style that the other variant doesn't have
      differing.map((field) => [
        field,
        valueOrDefault(look, field) ?? (field.startsWith('styleId') ? {} : undefined),
      ]),
    )
    if (differing.length) yield [layer, fields]
  }
}

interface OuterOverride {
  /** The outermost instance, which stores the override. */
  top: DocNode
  /** The override as it is stored before the replacement. */
  entry: NodeChange
  /** The keys of the instances that contain the replaced instance. */
  before: readonly string[]
  /**
   * The component's layer to which the override applies, or null for the replaced instance itself. If the override
   * applies to a layer inside a nested instance, `layer` is the nested instance, and `after` contains the keys that
   * lead on from there.
   */
  layer: DocNode | null
  after: readonly string[]
  /**
   * The names of the layer's ancestors inside the replaced instance, followed by the layer's own name. `nth`
   * distinguishes siblings with the same name.
   */
  names: readonly (readonly [name: string, nth: number])[]
  fields: Fields
  /** The id of the frame with the content that the instance has put into a slot. */
  content?: string
}

function namePathTo(sharedLayer: SharedLayer): OuterOverride['names'] {
  const { parent } = sharedLayer
  if (!parent) return []
  const name = sharedLayer.node.rec.name ?? ''
  return [...namePathTo(parent), [name, layersWithName(name, parent.children).indexOf(sharedLayer)]]
}

/**
 * The new layer to which an override applies after the replacement. If the override applies to a layer inside a nested
 * instance, `layer` is the nested instance, and `after` contains the keys that lead on from there.
 */
interface NewTarget {
  layer: DocNode
  after: readonly string[]
}

/**
 * Finds the layer for an override by name, in a frame that has replaced the instance. The layer may have been moved
 * into another frame or a component in the meantime.
 */
function findTargetByName(frame: DocNode, { names }: OuterOverride): NewTarget | null {
  let found: Layer | undefined = frame
  for (const [name, nth] of names) found = found && layersWithName(name, found.children)[nth]
  if (!found) {
    const alike = layersWithName(names.at(-1)![0], descendantsOf(frame))
    if (alike.length === 1) found = alike[0]
  }
  return found ? { layer: storedNodeOf(found), after: found instanceof InnerLayer ? found.path : [] } : null
}

const layersWithName = (name: string, layers: readonly Layer[]) =>
  layers.filter(({ node }) => node.rec.name === name)
const descendantsOf = (layer: Layer): Layer[] =>
  layer.children.flatMap((each) => [each, ...descendantsOf(each)])

function findTargetInCreated(
  createdLayers: ReadonlyMap<DocNode, DocNode>,
  nestedInstance: DocNode,
  { layer, after }: OuterOverride,
): NewTarget | null {
  const own = layer ? createdLayers.get(layer) : nestedInstance
  return own ? { layer: own, after } : null
}

/**
 * Prepares the replacement of a nested instance in a component, for example when it is detached. Outer instances may
 * override layers inside it, and these overrides must then apply to the new layers. After the replacement, call the
 * returned function with a map from the old layers to the new ones, or with the frame that has replaced the instance.
 * `makeSlot` converts a frame to a slot again, if the component allows this.
 */
export function prepareOverrideTransfer(
  engine: EngineInstance,
  nestedInstance: DocNode,
): (made: ReadonlyMap<DocNode, DocNode> | DocNode, makeSlot?: (frame: DocNode) => string | null) => void {
  const around = closestComponent(nestedInstance.parent)
  const registry = assetRegistryOf(engine.doc)
  const key = layerKeyReference(layerKeyOf(nestedInstance.rec))
  // check this before updating the layout, which is slow if thousands of other instances were detached just before
  if (!around || !registry.nodesUsing(key).length) return () => {}
  engine.updateDerivedState()
  const { main, scale = 1 } = contentOf(nestedInstance) ?? {}
  const changes: OuterOverride[] = []
  for (const top of registry.nodesUsing(key))
    for (const entry of top.rec.symbolData?.symbolOverrides ?? []) {
      const way = instancesTo(findLayerByPath(top, entry.guidPath?.guids))
      const at = way.findIndex(({ node }) => node === nestedInstance)
      if (at < 0) continue
      const holder = way[at]!
      const add = (inside: readonly InnerLayer[], fields: Fields, content?: string) => {
        const [layer, ...deeper] = inside
        changes.push({
          top,
          entry,
          before: holder.path.slice(0, -1),
          // the outer instance may show another variant here, so find the corresponding layer of this one
          layer: layer ? (main?.correspondingLayer(layer.node) ?? layer.node) : null,
          after: deeper.map(({ path }) => path.at(-1)!),
          names: inside.flatMap(({ sharedLayer }) => namePathTo(sharedLayer)),
          fields,
          content,
        })
      }
      if (at < way.length - 1) {
        add(way.slice(at + 1), entry)
        continue
      }
      const { componentPropAssignments, overriddenSymbolID, ...fields } = entry
      for (const [layer, look] of overridesForVariant(nestedInstance, holder)) add(layer ? [layer] : [], look)
      add([], fields)
      for (const { layer, field } of layersControlledBy(holder, componentPropAssignments))
        add([layer], overrideForVisibleValue(layer, field), layer.sharedLayer.instanceSlotContent?.key)
      const handed = new Map<InnerLayer, ComponentPropAssignment[]>()
      for (const { layer, assignment } of passedOnValues(holder, componentPropAssignments))
        handed.set(layer, [...(handed.get(layer) ?? []), assignment])
      for (const [layer, assignments] of handed) add([layer], { componentPropAssignments: assignments })
    }
  return (made, makeSlot) => {
    // other variants may still contain the nested instance, so keep the overrides for it
    const keeps = isComponentSet(closestComponent(made instanceof DocNode ? made : nestedInstance)?.parent)
    for (const change of changes) {
      const { top, entry, before, fields, content } = change
      const own =
        made instanceof DocNode
          ? findTargetByName(made, change)
          : findTargetInCreated(made, nestedInstance, change)
      if (!own) continue
      const { layer, after } = own
      // if the new layer is a slot or can become one, fill it with the instance's slot content; otherwise the new layer
      // becomes a slot in this instance only
      const property = content && !after.length && (slotPropertyId(layer.rec) ?? makeSlot?.(layer))
      if (property) {
        engine.updateDerivedState()
        const holder = before.length ? findLayerByPath(top, before.map(parseGuid)) : top
        if (holder)
          setPropertyValue(engine.steps.write!, holder, property, {
            value: { guidValue: parseGuid(content) },
          })
        continue
      }
      const path = [...before, layerKeyOf(layer.rec), ...after].map(parseGuid)
      const { symbolData } = top.rec
      const isScaled = scale !== 1 && after.length === 0
      const others = keeps
        ? symbolData?.symbolOverrides
        : symbolData?.symbolOverrides?.filter(({ guidPath }) => guidPath !== entry.guidPath)
      engine.steps.write!.set(top, {
        symbolData: withOverride(
          { ...symbolData, symbolOverrides: others },
          path,
          isScaled ? { ...fields, ...scaleLayerFields(fields, scale, true) } : fields,
        ),
      })
    }
  }
}

/** Returns the nested instances that contain a layer, outermost first, and then the layer itself. */
const instancesTo = (layer: Layer | null): InnerLayer[] =>
  layer instanceof InnerLayer ? [...instancesTo(layer.containingInstance), layer] : []
