import type { NodeRecord } from '../../../../../engine/index.ts'
import { canBindToLayer } from '../../../../shared/components/properties.ts'
import { isComponent, isIdInsideInstance } from '../../../../shared/document/layer-kinds.ts'
import type { ComponentPropType } from '../../../../shared/schema/index.ts'
import {
  layerIdInInstance,
  type PropertyDef,
  parseLayerIdInInstance,
} from '../../components/instance-model.ts'
import { propertyBoundToField } from '../../components/properties.ts'
import { componentInfoOf, propertyOwnerAround, readLayerRecord } from '../../components/read-components.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useDocumentVersion, useEditor } from '../../controller/hooks.ts'

/** A layer's field that can be bound to a component property, and the type of property that it needs. */
export interface BindableField {
  layer: string
  /** Further layers to bind to the same property, for example the matching label in each variant. */
  also?: readonly string[]
  field: 'VISIBLE' | 'TEXT_DATA' | 'OVERRIDDEN_SYMBOL_ID' | 'SLOT_CONTENT_ID'
  type: ComponentPropType
}

export interface PropertyBinding {
  /** The layer in the main component, even if the selected layer is its counterpart inside an instance. */
  node: NodeRecord
  /** The component or set that defines the properties. */
  definer: NodeRecord
  /** Properties that the field can be bound to. Empty for a layer inside an instance. */
  defs: readonly PropertyDef[]
  bound: PropertyDef | null
  /** Id of the instance that sets the property's value if the selected layer is inside an instance. Otherwise null. */
  instance: string | null
}

/**
 * The maximum number of layers that can be bound together. A larger selection is unlikely to be the same layer in
 * several variants.
 */
const MAX_BOUND_LAYERS = 200

/**
 * Returns the selected layers as a target for binding. Returns null if there are too many layers, or if several are
 * selected and any of them is inside an instance.
 */
export function toBindTarget(layerIds: readonly string[]): Pick<BindableField, 'layer' | 'also'> | null {
  const [layer, ...also] = layerIds
  if (!layer || also.length >= MAX_BOUND_LAYERS) return null
  return also.length > 0 && layerIds.some(isIdInsideInstance) ? null : { layer, also }
}

function propertyBindingOf(ed: EditorController, target: BindableField): PropertyBinding | null {
  const { layer, also = [], field, type } = target
  const inner = parseLayerIdInInstance(layer)
  const source = inner ? (componentInfoOf(ed, layer)?.source ?? inner.path.at(-1) ?? '') : layer
  const node = readLayerRecord(ed, source)
  const definer = node && propertyOwnerAround(ed, node)?.definer
  if (!node || !definer) return null
  const all = definer.componentPropDefs ?? []
  const bound = propertyBoundToField(node, field, all)
  if (inner) {
    const { instance, path } = inner
    const holder = path.length > 1 ? layerIdInInstance(instance, path.slice(0, -1)) : instance
    return { node, definer, defs: [], bound, instance: componentInfoOf(ed, layer)?.holder ?? holder }
  }
  // hiding a main component doesn't hide its instances, so its visibility can't be bound
  if (!canBindToLayer({ type }, node.type) || (field === 'VISIBLE' && isComponent(node) && !bound))
    return null
  const others = also.map((id) => readLayerRecord(ed, id))
  const isAlike = (other: NodeRecord | null) =>
    other?.type === node.type && propertyOwnerAround(ed, other)?.definer.guid === definer.guid
  if (!others.every(isAlike)) return null
  const shared = others.every((other) => propertyBoundToField(other!, field, all) === bound) ? bound : null
  // a text field can also be bound to a number property
  const fits = (def: PropertyDef) => def.type === type || (type === 'TEXT' && def.type === 'NUMBER')
  return { node, definer, defs: all.filter(fits), bound: shared, instance: null }
}

export function usePropertyBinding(target: BindableField): PropertyBinding | null {
  const ed = useEditor()
  useDocumentVersion(-4)
  return propertyBindingOf(ed, target)
}
