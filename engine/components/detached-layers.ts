import { overriddenFieldsOf, pathKey } from '../../src/shared/components/overrides.ts'
import { deepEqual } from '../../src/shared/document/index.ts'
import { scaleAnimationDistances } from '../../src/shared/motion/scale-animation.ts'
import { type GUID, guidKey, keyBetween, type NodeChange } from '../../src/shared/schema/index.ts'
import { FIELDS_BY_STYLE_SLOT } from '../../src/shared/styles/styles.ts'
import { FIELDS_BY_PROPERTY } from '../../src/shared/variables/fields.ts'
import { idText } from '../../src/shared/variables/values.ts'
import { DocNode } from '../doc/node.ts'
import { replaceIds } from '../doc/record-values.ts'
import type { Layer } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { applyOverrides, type OverriddenRecord, scaleRecord } from './apply-overrides.ts'
import { InnerLayer, slotReplacedBy } from './inner-layer.ts'
import type { InstanceOverrides } from './instance-content.ts'
import { toStoredPropertyValue } from './property-values.ts'
import { animationDelayOf, type SharedLayer } from './shared-layers.ts'

type Fields = Partial<NodeChange>

/** Creates the new layers, either in the document or only in memory for the clipboard. */
interface LayerCreator {
  create(home: DocNode, fields: Fields): DocNode
  /** Moves stored layers from a slot of the instance into a new layer. */
  take(home: DocNode, nodes: readonly DocNode[]): void
  /** Called with the frame that contained an instance's own slot content, after the layers were moved out of it. */
  onSlotEmptied(filling: DocNode): void
}

/**
 * Converts layers that an instance shows into ordinary layers that look the same. Layers in the instance's slots are
 * moved along. Returns a map from the component's layers to the new ones.
 */
export const createDetachedLayers = (write: Write, sharedLayers: readonly SharedLayer[], parent: DocNode) =>
  createLayersWith(sharedLayers, parent, animationDelayOf(parent.rec), {
    create: (home, fields) => write.create(home, fields),
    take(home, nodes) {
      for (const node of [...nodes]) write.move(node, home, Number.POSITIVE_INFINITY, { keepLocal: true })
    },
    onSlotEmptied: (filling) => write.remove(filling),
  })

/** Copies a layer inside an instance as ordinary layers for the clipboard. The document isn't changed. */
export function copyAsIndependentLayers(layer: Layer): DocNode[] {
  const shown = layer instanceof InnerLayer ? layer : slotReplacedBy(layer as DocNode)
  if (!shown) return []
  const { doc, page } = shown.top
  const loose: DocNode[] = []
  const lastIn = new Map<DocNode, string>()
  const create = (home: DocNode, fields: Fields) => {
    const position = keyBetween(lastIn.get(home) ?? '', null, 'LOW')
    lastIn.set(home, position)
    const rec = { ...fields, parentIndex: { guid: home.guid, position } }
    if (home === page) rec.transform = doc.pageMatrix(shown)
    const node = new DocNode(doc, rec.guid!, rec)
    node.parent = home
    loose.push(node)
    return node
  }
  const take = (home: DocNode, nodes: readonly DocNode[]) => {
    for (const node of nodes) take(create(home, node.rec), [...node.nodes, ...node.motion])
  }
  createLayersWith([shown.sharedLayer], page!, animationDelayOf(shown.top.rec), {
    create,
    take,
    onSlotEmptied() {},
  })
  return loose
}

/**
 * Creates ordinary layers for the given layers of an instance. `delayUs` is the instance's animation delay in
 * microseconds. It is added to the new layers' keyframes, because they no longer have an instance that delays them.
 */
function createLayersWith(
  sharedLayers: readonly SharedLayer[],
  parent: DocNode,
  delayUs: number,
  layerCreator: LayerCreator,
): Map<DocNode, DocNode> {
  const guids = new Map<string, GUID>()
  const number = (node: DocNode) => {
    if (!guids.has(node.key)) guids.set(node.key, parent.doc.newGuid())
    node.nodes.forEach(number)
  }
  const made = new Map<DocNode, DocNode>()
  const create = (source: DocNode, home: DocNode, fields: Fields, scale = 1) => {
    const layer = layerCreator.create(home, { ...replaceIds(fields, guids), guid: guids.get(source.key) })
    made.set(source, layer)
    for (const node of source.motion) animate(node, layer, BigInt(delayUs), scale)
    return layer
  }
  const animate = (node: DocNode, home: DocNode, late: bigint, scale: number) => {
    const { guid, parentIndex, ...fields } = {
      ...node.rec,
      ...(scale !== 1 && scaleAnimationDistances(node.rec, node.parent?.rec, scale)),
    }
    const isClip = node.type === 'ANIMATION_PRESET_INSTANCE'
    if (isClip) fields.timelineOffset = addDelay(fields.timelineOffset, late)
    if (node.type === 'KEYFRAME') fields.keyframeTimeUs = addDelay(fields.keyframeTimeUs, late)
    const copy = layerCreator.create(home, { ...replaceIds(fields, guids), guid: parent.doc.newGuid() })
    // keyframes in a clip are relative to the start of the clip, which is already delayed
    for (const child of node.motion) animate(child, copy, isClip ? 0n : late, scale)
  }
  const build = (sub: SharedLayer, home: DocNode) => {
    number(sub.source)
    const layer = create(sub.source, home, { ...detachedFieldsOf(sub), ...sub.laid }, sub.content.scale)
    if (sub.instanceSlotContent) {
      layerCreator.take(layer, sub.instanceSlotContent.nodes)
      layerCreator.onSlotEmptied(sub.instanceSlotContent)
    } else if (!sub.isInstance) for (const child of sub.children) build(child as SharedLayer, layer)
    else
      for (const inner of sub.nestedTree?.allLayersDeep() ?? []) {
        const { instanceSlotContent, componentSlotContent } = inner
        if (instanceSlotContent) layerCreator.take(layer, [instanceSlotContent])
        if (componentSlotContent?.node.parent !== sub.source) continue
        const { guid, parentIndex, layerKey, ...fields } = componentSlotContent.node.rec
        const content = create(componentSlotContent.node, layer, fields)
        for (const child of inner.children) build(child as SharedLayer, content)
      }
  }
  // assign all ids first, because a layer can refer to a later one
  for (const { source } of sharedLayers) number(source)
  for (const sub of sharedLayers) build(sub, parent)
  return made
}

/**
 * Moves an instance's own animation tracks to the layers that replace it when it is detached. These tracks have
 * priority over those from the component.
 */
export function moveAnimationTracks(
  write: Write,
  instance: DocNode,
  findLayer: (id: string) => DocNode | undefined,
) {
  for (const track of [...instance.motion]) {
    const [first, ...rest] = track.rec.guidPath?.guids ?? []
    if (!first) continue
    const layer = findLayer(guidKey(first))
    const isSame = ({ rec }: DocNode) =>
      !rec.guidPath && deepEqual(rec.keyframeBindingLocation, track.rec.keyframeBindingLocation)
    if (layer && !rest.length) for (const old of layer.motion.filter(isSame)) write.remove(old)
    const put = (home: DocNode, { rec, motion }: DocNode, more: Fields = {}) => {
      const { guid, parentIndex, ...fields } = rec
      const copy = write.create(home, { ...fields, ...more })
      for (const child of motion) put(copy, child)
    }
    if (layer) put(layer, track, { guidPath: rest.length ? { guids: rest } : undefined })
    write.remove(track)
  }
}

const addDelay = (time = 0n, by: bigint) => (time + by > 0n ? time + by : 0n)

function detachedFieldsOf(sharedLayer: SharedLayer): Fields {
  const { merged, visibleFields, content } = sharedLayer
  const fields = toDetachedRecord(scaleRecord(merged, content.scale), visibleFields)
  if (!sharedLayer.isInstance) return { ...fields, isSlot: undefined }
  const inner = sharedLayer.resolvedInstance.content
  if (!inner) return fields
  return {
    ...fields,
    overriddenSymbolID: undefined,
    propsAreBubbled: undefined,
    // a property of the surrounding component can't be used outside it, so store its present value
    componentPropAssignments: merged.rec.componentPropAssignments?.map((each) => {
      const id = idText(each.defID) ?? ''
      const def = each.varValue?.value?.propRefValue && inner.main.propertyDefs.get(id)
      return def ? { defID: each.defID, ...toStoredPropertyValue(def, inner.propertyValues.get(id)) } : each
    }),
    symbolData: {
      ...merged.rec.symbolData,
      symbolID: inner.main.node.guid,
      symbolOverrides: combineOverrides(inner.overrideLevels),
      uniformScaleFactor: inner.scale === 1 ? undefined : inner.scale,
    },
  }
}

/**
 * Returns the record for an ordinary layer that looks like a layer with overrides. Variables and styles stay connected.
 * Values from component properties are stored as plain values, unless the layer stays in its component
 * (`staysInComponent`).
 */
export function toDetachedRecord(
  { rec, fixed }: OverriddenRecord,
  visibleFields: Fields,
  staysInComponent = false,
): Fields {
  const { layerKey, publishID, guid, parentIndex, phase, ...fields } = rec
  const entries = rec.parameterConsumptionMap?.entries
  if (entries?.length && !staysInComponent) {
    const live = entries.filter(({ variableData }) => !variableData?.value?.propRefValue)
    for (const entry of entries)
      if (!live.includes(entry))
        copyFields(FIELDS_BY_PROPERTY[entry.variableField!] ?? [], visibleFields, fields)
    fields.parameterConsumptionMap = live.length ? { entries: live } : undefined
  }
  if (rec.autoRename) copyFields(['name'], visibleFields, fields)
  // a text style can't be kept if some of its fields were overridden
  if (rec.styleIdForText?.guid && FIELDS_BY_STYLE_SLOT.text.some((field) => fixed?.has(field))) {
    copyFields(FIELDS_BY_STYLE_SLOT.text, visibleFields, fields)
    fields.styleIdForText = undefined
  }
  return fields
}

function copyFields(names: readonly (keyof NodeChange)[], from: Fields, to: Fields) {
  for (const name of names) if (from[name] !== undefined) (to as Record<string, unknown>)[name] = from[name]
}

/** Combines the overrides of several nested instances into a list for a single instance. */
function combineOverrides(levels: readonly InstanceOverrides[]): NodeChange[] {
  const entries = new Map<string, OverriddenRecord>()
  for (const level of levels)
    for (const entry of level) {
      const key = pathKey(entry.guidPath?.guids)
      const known = entries.get(key)
      entries.set(key, known ? applyOverrides(known, entry) : { rec: entry, fixed: null })
    }
  return [...entries.values()].flatMap(({ rec }) => (overriddenFieldsOf(rec).length ? [rec] : []))
}
