import type { NodeRecord } from '../../../../../engine/index.ts'
import { canBind } from '../../../../shared/components/properties.ts'
import { isComponent, isInner } from '../../../../shared/document/kinds.ts'
import type { ComponentPropType } from '../../../../shared/schema/index.ts'
import { derivedId, type PropertyDef, parseDerivedId } from '../../components/instance-model.ts'
import { boundProperty } from '../../components/properties.ts'
import { engineInfo, owningComponent, readC } from '../../components/reads.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useDocumentVersion, useEditor } from '../../controller/hooks.ts'

/** A field of a layer, and the type of property it can go by. */
export interface BindTarget {
  layer: string
  /** Others that go by the same property: the same label in each variant. */
  also?: readonly string[]
  field: 'VISIBLE' | 'TEXT_DATA' | 'OVERRIDDEN_SYMBOL_ID' | 'SLOT_CONTENT_ID'
  type: ComponentPropType
}

export interface BindData {
  /** The layer in the component, also where one inside an instance is selected. */
  node: NodeRecord
  /** The component or set that defines the properties. */
  definer: NodeRecord
  /** Those that the field can go by; none inside an instance. */
  defs: readonly PropertyDef[]
  bound: PropertyDef | null
  /** Around a layer inside an instance: the one that gives the value. */
  instance: string | null
}

/** More than these are a drawing, not the variants of one layer. */
const MOST_TOGETHER = 200

/** Selected layers as one target; null where one of them lies inside an instance. */
export function layersTogether(refs: readonly string[]): Pick<BindTarget, 'layer' | 'also'> | null {
  const [layer, ...also] = refs
  if (!layer || also.length >= MOST_TOGETHER) return null
  return also.length > 0 && refs.some(isInner) ? null : { layer, also }
}

function bindData(ed: EditorController, target: BindTarget): BindData | null {
  const { layer, also = [], field, type } = target
  const inner = parseDerivedId(layer)
  const source = inner ? (engineInfo(ed, layer)?.source ?? inner.path.at(-1) ?? '') : layer
  const node = readC(ed, source)
  const definer = node && owningComponent(ed, node)?.definer
  if (!node || !definer) return null
  const all = definer.componentPropDefs ?? []
  const bound = boundProperty(node, field, all)
  if (inner) {
    const { instance, path } = inner
    const holder = path.length > 1 ? derivedId(instance, path.slice(0, -1)) : instance
    return { node, definer, defs: [], bound, instance: engineInfo(ed, layer)?.holder ?? holder }
  }
  // whoever hides a component hides it, not a layer of its instances
  if (!canBind({ type }, node.type) || (field === 'VISIBLE' && isComponent(node) && !bound)) return null
  const others = also.map((id) => readC(ed, id))
  const isAlike = (other: NodeRecord | null) =>
    other?.type === node.type && owningComponent(ed, other)?.definer.guid === definer.guid
  if (!others.every(isAlike)) return null
  const shared = others.every((other) => boundProperty(other!, field, all) === bound) ? bound : null
  // a number can write a text as well
  const fits = (def: PropertyDef) => def.type === type || (type === 'TEXT' && def.type === 'NUMBER')
  return { node, definer, defs: all.filter(fits), bound: shared, instance: null }
}

export function useBindData(target: BindTarget): BindData | null {
  const ed = useEditor()
  useDocumentVersion(-4)
  return bindData(ed, target)
}
