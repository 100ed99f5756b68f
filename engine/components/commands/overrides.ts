import { type ArgumentValues, layerRefs, oneOf, optional, text } from '../../../src/shared/calls/arguments.ts'
import {
  findOverride,
  isInheritedRootField,
  overriddenFieldsOf,
  PATH_FIELDS,
  pathKey,
  RESET_KINDS,
  resetKindOf,
  withOverride,
} from '../../../src/shared/components/overrides.ts'
import { boundPropertyId } from '../../../src/shared/components/properties.ts'
import type { GUID, NodeChange, VariableDataMapEntry } from '../../../src/shared/schema/index.ts'
import { layerNameFromText } from '../../../src/shared/text/truncate.ts'
import { FIELDS_BY_PROPERTY } from '../../../src/shared/variables/fields.ts'
import { defineCommand } from '../../commands/command.ts'
import { storedNodeOf, withAncestors } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Command } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'
import { setUndoLabel } from '../../variables/asset-lists.ts'
import { assetRegistryOf } from '../../variables/asset-registry.ts'
import { applyOverrides } from '../apply-overrides.ts'
import { toDetachedRecord } from '../detached-layers.ts'
import { findLayerByPath, InnerLayer } from '../inner-layer.ts'
import { contentOf, findInstanceProperty } from '../property-values.ts'
import { resolvedInstanceOf } from '../visible-values.ts'
import { setPropertyValue, updatePropertyDefaults } from '../write-overrides.ts'
import { fieldsCopiedToInstance, guidText, isInstance, runOnApplicableLayers } from './common.ts'

type Rec = Readonly<NodeChange>
type Entries = readonly Rec[]

const hasNoOverrides = (entry: Rec) => !overriddenFieldsOf(entry).length

/**
 * Returns a layer's overrides without those of one kind, such as text or name. A variable binding belongs to the same
 * kind as the field that it sets.
 */
function withoutOverridesOfKind(entry: Rec, kind: string): Rec {
  const kept: Record<string, unknown> = {}
  for (const field in entry) {
    const value = entry[field as keyof NodeChange]
    if (PATH_FIELDS.has(field)) kept[field] = value
    else if (field === 'parameterConsumptionMap') {
      const entries = entry.parameterConsumptionMap?.entries?.filter((each) => kindOfBinding(each) !== kind)
      if (entries?.length) kept[field] = { entries }
    } else if (resetKindOf(field) !== kind) kept[field] = value
  }
  return kept as Rec
}

/** Whether an overridden layer name was created automatically from the overridden text. */
function isNamedByText(top: DocNode, { guidPath, name, textData }: Rec): boolean {
  return (
    name !== undefined &&
    name === layerNameFromText(textData?.characters ?? '') &&
    !!findLayerByPath(top, guidPath?.guids)?.get('autoRename')
  )
}

/** Replaces the overrides of an instance. Fields without an override get the component's values again. */
function replaceOverrides(
  engine: EngineInstance,
  instance: DocNode,
  entries: Entries,
  fields: Partial<NodeChange> = {},
) {
  const kept = entries.filter((entry) => !hasNoOverrides(entry))
  const root = kept.find((entry) => !entry.guidPath?.guids?.length) ?? {}
  const main = resolvedInstanceOf(instance).content?.main.node
  const copies = Object.entries(main ? fieldsCopiedToInstance(main) : {}).filter(
    ([field]) => !(field in root),
  )
  engine.steps.write!.set(instance, {
    ...Object.fromEntries(copies),
    ...fields,
    symbolData: { ...instance.rec.symbolData, symbolOverrides: kept as NodeChange[] },
  })
}

const RESET_ARGS = {
  refs: layerRefs,
  kind: optional(oneOf(...RESET_KINDS.map(({ kind }) => kind))),
  prop: optional(text('a property alone: its id or name')),
}

function resetOverrides(
  engine: EngineInstance,
  { kind, prop }: ArgumentValues<typeof RESET_ARGS>,
  layer: Layer,
) {
  const top = storedNodeOf(layer)
  if (prop !== undefined) return resetProperty(engine, layer, prop)
  const group = RESET_KINDS.find((each) => each.kind === kind)
  setUndoLabel(engine, group ? `Reset ${group.label.toLowerCase()}` : 'Reset all changes')
  const path = layer instanceof InnerLayer
  const inside = ({ guidPath }: Rec) =>
    !path ||
    withAncestors<Layer>(findLayerByPath(top, guidPath?.guids)).includes(layer) ||
    leadsInto(guidPath?.guids, layer)
  const entries = (top.rec.symbolData?.symbolOverrides ?? []).flatMap((entry) => {
    if (!inside(entry)) return [entry]
    if (!kind) return []
    const rest = withoutOverridesOfKind(entry, kind)
    return [kind === 'TEXT' && isNamedByText(top, entry) ? withoutOverridesOfKind(rest, 'NAME') : rest]
  })
  const values = !kind || kind === 'PROPERTY_ASSIGNMENTS'
  replaceOverrides(engine, top, entries, {
    ...(values && !path && { componentPropAssignments: undefined }),
    ...(!path && (!kind || kind === 'MODES') && { variableModeBySetMap: undefined }),
  })
  // the layer's value may come from a property that is set on its instance, so reset this, too
  for (const entry of path ? (layer.sharedLayer.merged.rec.parameterConsumptionMap?.entries ?? []) : []) {
    const id = boundPropertyId(entry as never)
    if (id && (!kind || kind === kindOfBinding(entry)))
      setPropertyValue(engine.steps.write!, layer.containingInstance!, id, null)
  }
}

const kindOfBinding = ({ variableField }: VariableDataMapEntry) =>
  resetKindOf(FIELDS_BY_PROPERTY[variableField!]?.[0] ?? '')

/**
 * Whether a path leads to a layer or to one inside it. This works even if the instance doesn't show these layers at
 * present.
 */
const leadsInto = (guids: readonly GUID[] | undefined, { path }: InnerLayer) =>
  `${pathKey(guids)};`.startsWith(`${path.join(';')};`)

/** Deletes slot content that no property value refers to any more, because it can never be shown again. */
function removeUnusedSlotContent(engine: EngineInstance, instance: DocNode) {
  engine.updateDerivedState()
  const named = assetRegistryOf(engine.doc).refs(instance)
  for (const node of [...instance.nodes])
    if (node.rec.isSlotContent && !named.includes(node.key)) engine.steps.write!.remove(node)
}

/**
 * Removes an instance's value for a property. Also removes older overrides of the layers that the property controls,
 * because they would become visible again.
 */
function resetProperty(engine: EngineInstance, layer: Layer, prop: string) {
  setUndoLabel(engine, 'Reset property')
  const property = findInstanceProperty(layer, prop)
  if (!property) engine.refuse({ code: 'not-found', name: 'The property' })
  setPropertyValue(engine.steps.write!, layer, property.id, null)
  const top = storedNodeOf(layer)
  const { main } = contentOf(layer)!
  const before = layer instanceof InnerLayer ? [...layer.path] : []
  let data = top.rec.symbolData ?? {}
  for (const [key, source] of main.layersByKey)
    for (const { variableField, variableData } of source.rec.parameterConsumptionMap?.entries ?? []) {
      if (guidText(variableData?.value?.propRefValue?.defId) !== property.id) continue
      const path = [...before, key]
      const entry = data.symbolOverrides?.find((each) => pathKey(each.guidPath?.guids) === path.join(';'))
      const hidden = (FIELDS_BY_PROPERTY[variableField!] ?? []).filter((field) => entry && field in entry)
      if (hidden.length)
        data = withOverride(
          data,
          entry!.guidPath!.guids!,
          Object.fromEntries(hidden.map((field) => [field, undefined])),
        )
    }
  if (data !== top.rec.symbolData) replaceOverrides(engine, top, data.symbolOverrides ?? [])
}

/** Overrides that can't be pushed to the component, and stay on the instance. */
const UNPUSHED_FIELDS = new Set(['name', 'size', 'componentPropAssignments'])
const canPushOverrides = (entry: Rec) =>
  overriddenFieldsOf(entry).some((field) => !UNPUSHED_FIELDS.has(field))

/**
 * Whether an instance has overrides that can be pushed to its component. Deleted components and those from libraries
 * don't accept any.
 */
export function canPushToMainComponent(node: DocNode): boolean {
  if (node.rec.type !== 'INSTANCE') return false
  const main = resolvedInstanceOf(node).content?.main.node
  if (!main || withAncestors(main).some(({ rec }) => rec.isSoftDeleted || rec.sourceLibraryKey)) return false
  return !!node.rec.symbolData?.symbolOverrides?.some(canPushOverrides)
}

function pushOverridesToComponent(engine: EngineInstance, topInstance: DocNode) {
  const content = resolvedInstanceOf(topInstance).content!
  const write = engine.steps.write!
  const rest: Rec[] = []
  // find all layers before the component is changed
  const entries = (topInstance.rec.symbolData?.symbolOverrides ?? []).map((entry) => {
    const layer = findLayerByPath(topInstance, entry.guidPath?.guids)
    let first = layer
    while (first && first.containingInstance !== topInstance) first = first.containingInstance as InnerLayer
    return { entry, at: first?.node, inside: layer?.path.slice(1) ?? [] }
  })
  for (const { entry, at = content.main.node, inside } of entries) {
    const root = !entry.guidPath?.guids?.length
    if (root !== (at === content.main.node) || !canPushOverrides(entry)) {
      rest.push(entry)
      continue
    }
    const stays = (field: string) =>
      root ? UNPUSHED_FIELDS.has(field) : field === 'componentPropAssignments'
    rest.push(pickFields(entry, (field) => PATH_FIELDS.has(field) || stays(field)))
    const pushed = pickFields(entry, (field) => !PATH_FIELDS.has(field) && !stays(field))
    if (inside.length) {
      addToNestedOverrides(write, at, inside, pushed)
      continue
    }
    const isNested = at.rec.type === 'INSTANCE'
    if (isNested) addToNestedOverrides(write, at, [], pickFields(pushed, isInheritedRootField))
    const merged = root ? content.root : content.recordWithOverrides(at)
    const whole = toDetachedRecord(merged, root ? content.ownRecord : content.resolveFields(merged), true)
    const fields = [...changedFieldsWithSources(pushed)].filter((field) =>
      root ? isInheritedRootField(field) : !isNested || !isInheritedRootField(field),
    )
    const given = Object.fromEntries(fields.map((field) => [field, whole[field as keyof NodeChange]]))
    // property values that are set on the instance aren't pushed, so they don't become the default
    const held = new Set(
      at.rec.parameterConsumptionMap?.entries?.flatMap((entry) =>
        content.propertyValues.has(boundPropertyId(entry as never) ?? '')
          ? FIELDS_BY_PROPERTY[entry.variableField!]
          : [],
      ),
    )
    updatePropertyDefaults(
      write,
      at,
      pickFields(given, (field) => !held.has(field as 'name')),
    )
    write.set(at, given)
  }
  replaceOverrides(engine, topInstance, rest)
}

/**
 * Merges overrides that are pushed to a component into the existing overrides of a nested instance in this component.
 */
function addToNestedOverrides(write: Write, nestedInstance: DocNode, path: readonly string[], changes: Rec) {
  const data = nestedInstance.rec.symbolData ?? {}
  const own = findOverride(data, path)
  const { rec, fixed } = own
    ? applyOverrides({ rec: own, fixed: null }, changes)
    : { rec: changes, fixed: null }
  const gone = Object.fromEntries(Object.keys(own ?? {}).map((field) => [field, undefined]))
  // if the pushed override had priority over a property, remove the binding to this property; otherwise the property's
  // value would now replace the pushed one
  const bindings = rec.parameterConsumptionMap?.entries?.filter((each) => !fixed?.has(each.variableField!))
  const parameterConsumptionMap = bindings?.length ? { entries: bindings } : undefined
  write.set(nestedInstance, {
    symbolData: withOverride(data, path, { ...gone, ...rec, parameterConsumptionMap }),
  })
}

const pickFields = (entry: Rec, keeps: (field: string) => boolean): Rec =>
  Object.fromEntries(Object.entries(entry).filter(([field]) => keeps(field)))

/**
 * Returns the overridden fields, and also the fields for styles and bindings, because overriding a value can remove
 * these.
 */
const changedFieldsWithSources = (entry: Rec) =>
  new Set([
    ...overriddenFieldsOf(entry),
    'styleIdForFill',
    'styleIdForStrokeFill',
    'styleIdForText',
    'styleIdForEffect',
    'styleIdForGrid',
    'parameterConsumptionMap',
  ])

/** Lists the overridden fields of a layer and of the layers inside it. */
export function listOverriddenFields(layer: Layer): { ref: string; fields: string[] }[] {
  const top = storedNodeOf(layer)
  return (top.rec.symbolData?.symbolOverrides ?? []).flatMap((entry) => {
    const path = pathKey(entry.guidPath?.guids)
    if (layer instanceof InnerLayer && !leadsInto(entry.guidPath?.guids, layer)) return []
    const fields = overriddenFieldsOf(entry)
    return fields.length ? [{ ref: path ? `I${top.key};${path}` : top.key, fields }] : []
  })
}

export const changeCommands: Record<string, Command> = {
  RESET_OVERRIDES: defineCommand(
    'Reset all changes',
    RESET_ARGS,
    (it, args, refs) =>
      runOnApplicableLayers(
        it,
        refs,
        (layer) => !!layer.containingInstance || isInstance(layer),
        (layer) => {
          resetOverrides(it, args, layer)
          removeUnusedSlotContent(it, storedNodeOf(layer))
        },
      ),
    (it, refs) => refs.some((ref) => ref.startsWith('I') || it.doc.node(ref)?.type === 'INSTANCE'),
  ),
  PUSH_CHANGES_TO_MAIN: defineCommand(
    'Push changes',
    { refs: layerRefs },
    (it, _args, refs) =>
      runOnApplicableLayers(
        it,
        refs,
        (layer) => !layer.containingInstance && canPushToMainComponent(layer as DocNode),
        (layer) => pushOverridesToComponent(it, layer as DocNode),
      ),
    (it, refs) =>
      refs.some((ref) => {
        const node = it.doc.node(ref)
        return node?.rec.type === 'INSTANCE' && !!node.rec.symbolData?.symbolOverrides?.some(canPushOverrides)
      }),
  ),
}
