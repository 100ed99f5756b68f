import { SLOT_CONTENT_FIELDS } from '../../src/shared/components/overrides.ts'
import { withMissingFields } from '../../src/shared/document/index.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { Fields, Layer } from '../layer.ts'
import { type ModeScope, modeScopeOf } from '../variables/mode-scope.ts'
import { BindingContext, hasNoBindingsOrStyles, resolveBoundFields } from '../variables/resolved-fields.ts'
import { InnerLayer } from './inner-layer.ts'
import { type ResolvedInstance, resolveInstance, resolveTopInstance } from './instance-content.ts'
import { closestComponent, componentDataOf } from './main-components.ts'
import { isTooDeepToNest } from './nesting-depth.ts'
import { SharedLayer, type SharedLayerTree, sizeFromConstraints } from './shared-layers.ts'

/**
 * These functions determine what a stored layer shows after variables, styles and component properties were applied.
 */

/** The cached content of an instance, and the record from which it was determined. */
type CachedInstance = { rec: Readonly<NodeChange>; expansion: ResolvedInstance } | undefined

/** Temporary field values for instances, which aren't stored in their records. Used to preview a change. */
export const previewedFields = new WeakMap<DocNode, Partial<NodeChange>>()

/** Discards the cached content of an instance. It is determined again when it is needed. */
export function discardInstanceContent(node: DocNode) {
  const known = node.instanceContent as CachedInstance
  known?.expansion.content?.removeUser()
  node.instanceContent = undefined
}

/**
 * Whether an instance shows the same content with both records. Thanks to this check, dragging an instance doesn't
 * rebuild the layers inside it.
 */
const hasSameContent = (a: Readonly<NodeChange>, b: Readonly<NodeChange>) =>
  a === b ||
  (a.symbolData === b.symbolData &&
    a.componentPropAssignments === b.componentPropAssignments &&
    a.overriddenSymbolID === b.overriddenSymbolID &&
    a.variableModeBySetMap === b.variableModeBySetMap &&
    a.parentIndex === b.parentIndex &&
    !a.parameterConsumptionMap &&
    !b.parameterConsumptionMap)

/**
 * Returns the context from which a layer's values are resolved: the variable modes that apply at `modesFrom`, and the
 * properties of the component that contains the layer. Inside a component, properties have their default values.
 */
export function valueContextOf(node: DocNode, doc: Doc, modesFrom: DocNode | null = node): BindingContext {
  const main = closestComponent(node)
  return new BindingContext(modeScopeOf(modesFrom, doc), main && componentDataOf(main, doc))
}

export function resolvedInstanceOf(node: DocNode): ResolvedInstance {
  const known = node.instanceContent as CachedInstance
  if (known && hasSameContent(known.rec, node.rec) && !known.expansion.content?.isDiscarded)
    return known.expansion
  const { doc } = node
  // variable modes that are set on the instance apply to the layers inside it, but not to variables that are bound to
  // the instance itself
  const place = valueContextOf(node, doc, node.parent)
  const main = closestComponent(node.parent)
  const rec = previewedFields.has(node) ? { ...node.rec, ...previewedFields.get(node) } : node.rec
  const expansion = main
    ? resolveInstance(doc, { rec, fixed: null }, place, [main])
    : resolveTopInstance(doc, rec, place)
  expansion.content?.addUser()
  known?.expansion.content?.removeUser()
  node.instanceContent = { rec: node.rec, expansion } satisfies CachedInstance
  return expansion
}

export const sharedLayersOf = (node: DocNode): SharedLayerTree | null =>
  resolvedInstanceOf(node)
    .content?.withAnimationDelays(node.animationDelayKey)
    .layersAtSize(node.laid.size) ?? null

const TYPES_WITH_DEPENDENTS = new Set(['INSTANCE', 'SYMBOL', 'VARIABLE', 'VARIABLE_SET', 'VARIABLE_OVERRIDE'])

/**
 * Whether a layer looks exactly as its record says and no other layer depends on it. This is true of most layers. The
 * result is cached, because an edit of thousands of layers asks for each of them several times.
 */
export function isSelfContained(node: DocNode): boolean {
  const { rec } = node
  if (node.independentRecord === rec) return true
  if (
    TYPES_WITH_DEPENDENTS.has(node.type) ||
    rec.isSlotContent ||
    rec.isStateGroup ||
    rec.styleType ||
    !hasNoBindingsOrStyles(rec)
  )
    return false
  node.independentRecord = rec
  return true
}

/** Maps each object that `resolvedFields` returned to a record with the same values, but without defaults. */
const recordsByFields = new WeakMap<object, Partial<NodeChange>>()

/**
 * Returns the fields whose visible values differ from the layer's record, including the effect of a running animation.
 * Returns null if there are none.
 */
export function resolvedFields(node: DocNode): Partial<Fields> | null {
  const rest = resolvedFieldsWithoutAnimation(node)
  const moved = node.animationState?.fields
  if (!moved) return rest
  const both = { ...rest, ...moved }
  recordsByFields.set(both, { ...(rest && (recordsByFields.get(rest) ?? rest)), ...moved })
  return both
}

/**
 * Returns the fields whose visible values differ from the layer's record, without the effect of a running animation.
 */
export function resolvedFieldsWithoutAnimation(node: DocNode): Partial<Fields> | null {
  if (isSelfContained(node)) return null
  const { rec, doc } = node
  if (rec.type === 'INSTANCE') {
    const { content, own } = resolvedInstanceOf(node)
    if (content) {
      const size = sizeFromConstraints(rec, node.parent, content)
      const over = own || size ? { ...content.ownFields, ...own, ...(size && { size }) } : content.ownFields
      if (!recordsByFields.has(over))
        recordsByFields.set(
          over,
          own || size ? { ...content.ownRecord, ...own, ...(size && { size }) } : content.ownRecord,
        )
      return over as Partial<Fields>
    }
  }
  if (rec.isSlotContent && node.parent?.rec.type === 'INSTANCE') {
    for (const sub of sharedLayersOf(node.parent)?.allLayersDeep() ?? [])
      if (sub.instanceSlotContent === node) return slotAppearance(sub)
  }
  // most layers have no bindings or styles, so their context isn't needed
  return hasNoBindingsOrStyles(rec)
    ? null
    : (resolveBoundFields(rec, valueContextOf(node, doc)) as Partial<Fields> | null)
}

/**
 * Returns why layers can't be moved into a parent: a component would contain itself, or instances would be nested too
 * deeply. Returns null if the move is possible.
 */
export function nestingProblem(nodes: readonly DocNode[], parent: DocNode): 'circular' | 'too-deep' | null {
  const around = closestComponent(parent)
  if (!around) return null
  let isDeep = false
  const shows = (node: DocNode): boolean => {
    const main = node.rec.type === 'INSTANCE' ? resolvedInstanceOf(node).content?.main : null
    if (main && isTooDeepToNest(main)) isDeep = true
    return (
      node === around ||
      main?.node === around ||
      !!main?.nestedComponents.has(around) ||
      node.nodes.some(shows)
    )
  }
  return nodes.some(shows) ? 'circular' : isDeep ? 'too-deep' : null
}

/**
 * Returns the fields that a frame with an instance's own slot content takes from the slot, such as fills and auto
 * layout.
 */
function slotAppearance(slot: SharedLayer): Partial<Fields> {
  const look: Record<string, unknown> = { isSlot: true }
  for (const field of SLOT_CONTENT_FIELDS) look[field] = slot.get(field)
  return look as Partial<Fields>
}

/**
 * Returns a layer's visible values as a record, with the size and transform computed by layout. Fields that aren't set
 * stay absent.
 */
export function visibleRecordOf(layer: Layer): NodeChange {
  if (layer instanceof InnerLayer) return layer.record
  if (layer instanceof SharedLayer) return { ...layer.visibleFields, ...layer.laid } as NodeChange
  const node = layer as DocNode
  node.get('name')
  const { rec, differingFields } = node
  const shown = differingFields ? (recordsByFields.get(differingFields) ?? differingFields) : null
  // most layers look exactly as their record says, so don't copy it
  if (!shown && rec.size === node.laid.size && rec.transform === node.laid.transform) return rec
  const record = rec.type === 'INSTANCE' && shown ? withMissingFields(shown, rec) : { ...rec, ...shown }
  record.type = rec.type
  record.size = (rec.size || shown?.size) && node.laid.size
  record.transform = rec.transform && node.laid.transform
  return record
}

/** Returns the variable modes that apply to a layer's own fields. */
export function variableModesOf(layer: Layer): ModeScope {
  if (layer instanceof InnerLayer) return layer.sharedLayer.bindingContext.scope
  if (layer instanceof SharedLayer) return layer.bindingContext.scope
  return modeScopeOf(layer as DocNode, layer.node.doc)
}

/**
 * Returns the context from which a layer's values are resolved: its variable modes, and the properties of the component
 * or instance that contains it.
 */
export function valueContextAt(layer: Layer): BindingContext {
  if (layer instanceof InnerLayer) return layer.sharedLayer.bindingContext
  return layer instanceof SharedLayer
    ? layer.bindingContext
    : valueContextOf(layer as DocNode, layer.node.doc)
}

/**
 * Returns the root of the layers that are painted for an instance. Equal instances share these layers, and therefore
 * also their cached image. Returns null if the layer itself must be painted.
 */
export function sharedRootOfInstance(layer: Layer): Layer | null {
  // an instance that is being animated looks different from equal instances
  if (layer.animationState?.fields) return null
  if (layer instanceof SharedLayer) return layer.isInstance ? (layer.nestedTree?.root ?? null) : null
  if (layer instanceof InnerLayer)
    return layer.sharedLayer.isInstance ? (layer.sharedLayer.nestedTree?.root ?? null) : null
  return layer.node.type === 'INSTANCE' ? (sharedLayersOf(layer as DocNode)?.root ?? null) : null
}
