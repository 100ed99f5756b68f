import { layerRefs } from '../../../src/shared/calls/arguments.ts'
import { INHERITED_ROOT_FIELDS } from '../../../src/shared/components/overrides.ts'
import { boundPropertyId } from '../../../src/shared/components/properties.ts'
import type { GUID, VariableData } from '../../../src/shared/schema/index.ts'
import { defineCommand } from '../../commands/command.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Command } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'
import { scaleRecord } from '../apply-overrides.ts'
import { createDetachedLayers, moveAnimationTracks, toDetachedRecord } from '../detached-layers.ts'
import { InnerLayer } from '../inner-layer.ts'
import type { InstanceContent } from '../instance-content.ts'
import { closestComponent, propertyOwnerOf } from '../main-components.ts'
import type { SharedLayer } from '../shared-layers.ts'
import { resolvedInstanceOf, visibleRecordOf } from '../visible-values.ts'
import { guidText, hasInstance, isInstance } from './common.ts'
import { prepareOverrideTransfer } from './keep-overrides.ts'
import { convertToSlot } from './slots.ts'

/**
 * Converts an instance to a frame with ordinary layers. The layout must be up to date. Returns a map from the
 * component's layers to the new ones.
 */
function detachInstance(engine: EngineInstance, node: DocNode): Map<DocNode, DocNode> {
  const write = engine.steps.write!
  const { content } = resolvedInstanceOf(node)
  const frame = {
    type: 'FRAME',
    symbolData: undefined,
    overriddenSymbolID: undefined,
    componentPropAssignments: undefined,
    propsAreBubbled: undefined,
  } as const
  if (!content) {
    write.set(node, frame)
    return new Map()
  }
  const { children } = content.layersAtSize(node.laid.size).root
  const tell = prepareOverrideTransfer(engine, node)
  const outer = outerPropertiesByInner(node)
  const own = toDetachedRecord(scaleRecord(content.root, content.scale), content.ownRecord)
  const look: Record<string, unknown> = {}
  for (const field of INHERITED_ROOT_FIELDS) look[field] = own[field]
  const modes = [content.main.node.rec, node.rec].flatMap((rec) => rec.variableModeBySetMap?.entries ?? [])
  const entries = visibleRecordOf(node).parameterConsumptionMap?.entries?.filter(
    ({ variableField }) => variableField !== 'OVERRIDDEN_SYMBOL_ID',
  )
  write.set(
    node,
    {
      ...look,
      ...frame,
      size: node.laid.size,
      name: node.get('name'),
      parameterConsumptionMap: entries?.length ? { entries } : undefined,
      detachedSymbolId: { guid: content.main.node.guid },
      ...(modes.length && { variableModeBySetMap: { entries: modes } }),
    },
    true,
  )
  const made = createDetachedLayers(write, children as SharedLayer[], node)
  connectToOuterProperties(write, content, outer, made)
  moveAnimationTracks(write, node, (id) => made.get(content.main.findLayerByKey(id)!))
  const { label } = write
  tell(made, (frame) => convertToSlot(engine, frame))
  write.label = label
  for (const [source, layer] of made)
    write.noteCopiedFrom(layer, {
      instance: node.key,
      key: content.main.keyOf(source),
      scale: content.scale,
      bound: controlledFields(source),
    })
  // remove slot content that wasn't visible, because the component has no slot for it
  for (const child of [...node.nodes]) if (child.rec.isSlotContent) write.remove(child)
  return made
}

/**
 * Finds the properties of a nested instance whose values come from properties of the component that contains it.
 * Returns a map from the ids of the nested instance's properties to those of the outer properties.
 */
function outerPropertiesByInner(node: DocNode): ReadonlyMap<string, GUID> {
  const around = closestComponent(node)
  const known = new Set(
    around && propertyOwnerOf(around).rec.componentPropDefs?.map(({ id }) => guidText(id)),
  )
  return new Map(
    (node.rec.componentPropAssignments ?? []).flatMap(({ defID, varValue }) => {
      const outer = varValue?.value?.propRefValue?.defId
      return outer && known.has(guidText(outer)) ? [[guidText(defID), outer] as const] : []
    }),
  )
}

/**
 * Connects the layers of a detached nested instance directly to properties of the component that contains it. Before,
 * these properties controlled the layers through the nested instance.
 */
function connectToOuterProperties(
  write: Write,
  content: InstanceContent,
  outerProperties: ReadonlyMap<string, GUID>,
  createdLayers: ReadonlyMap<DocNode, DocNode>,
) {
  if (!outerProperties.size) return
  const byOuter = (value: VariableData | undefined): VariableData | null => {
    const defId = outerProperties.get(guidText(value?.value?.propRefValue?.defId))
    return defId ? { ...value, value: { propRefValue: { defId } } } : null
  }
  for (const [source, layer] of createdLayers) {
    const { rec, fixed } = content.recordWithOverrides(source)
    const entries = (rec.parameterConsumptionMap?.entries ?? []).flatMap((entry) => {
      const variableData = fixed?.has(entry.variableField!) ? null : byOuter(entry.variableData)
      return variableData ? [{ ...entry, variableData }] : []
    })
    const own = layer.rec.parameterConsumptionMap?.entries ?? []
    const given = new Map(
      rec.componentPropAssignments?.flatMap(({ defID, varValue }) => {
        const outerValue = byOuter(varValue)
        return outerValue ? [[guidText(defID), { defID, varValue: outerValue }]] : []
      }),
    )
    write.set(layer, {
      ...(entries.length && { parameterConsumptionMap: { entries: [...own, ...entries] } }),
      ...(entries.length && rec.isSlot && { isSlot: true }),
      ...(given.size && {
        componentPropAssignments: layer.rec.componentPropAssignments?.map(
          (each) => given.get(guidText(each.defID)) ?? each,
        ),
      }),
    })
  }
}

/** Lists the fields of a layer that component properties control, each with the id of the property. */
const controlledFields = ({ rec }: DocNode): [field: string, property: string][] =>
  (rec.parameterConsumptionMap?.entries ?? []).flatMap((entry) => {
    const property = boundPropertyId(entry as never)
    return property && entry.variableField ? [[entry.variableField, property]] : []
  })

/**
 * The path to an instance. Starts with the outermost instance, which is in the document. Each nested instance follows
 * as a node of the component that contains it.
 */
type InstancePath = readonly DocNode[]
const instancePathTo = (layer: Layer): InstancePath =>
  layer instanceof InnerLayer ? [...instancePathTo(layer.containingInstance), layer.node] : [layer as DocNode]

/** Whether an instance shows any of these components, directly or through nested instances. */
function showsOneOf(instance: DocNode, mains: ReadonlySet<DocNode>): boolean {
  const main = mains.size ? resolvedInstanceOf(instance).content?.main : null
  return !!main && [...mains].some((each) => each === main.node || main.nestedComponents.has(each))
}

function detachInstances(engine: EngineInstance, layerIds: readonly string[]): string[] {
  const ways = engine.layers(layerIds).filter(isInstance).map(instancePathTo)
  if (!ways.length) engine.refuse({ code: layerIds.length ? 'nothing-to-apply' : 'nothing-selected' })
  const done = new Map<DocNode, Map<DocNode, DocNode>>()
  const found = ways.map((way): DocNode | undefined => way[0])
  // Detach outer instances before those inside them, and all of one depth together. Thousands may be in one auto layout
  // frame, which is then laid out only once per depth.
  for (let depth = 0; ways.some((way) => way.length > depth); depth++) {
    let isOld = true
    const changed = new Set<DocNode>()
    for (const [i, way] of ways.entries()) {
      if (way.length <= depth) continue
      const node = depth ? found[i] && done.get(found[i])!.get(way[depth]!) : found[i]
      found[i] = node
      if (!node || done.has(node)) continue
      if (isOld || showsOneOf(node, changed)) {
        engine.updateDerivedState()
        changed.clear()
      }
      isOld = false
      done.set(node, detachInstance(engine, node))
      const around = closestComponent(node)
      if (around) changed.add(around)
    }
  }
  const frames = found.flatMap((node) => node?.key ?? [])
  engine.select(frames)
  return frames
}

export const detachCommands: Record<string, Command> = {
  DETACH_INSTANCE: defineCommand(
    'Detach instance',
    { refs: layerRefs },
    (it, _args, refs) => detachInstances(it, refs),
    hasInstance,
  ),
}
