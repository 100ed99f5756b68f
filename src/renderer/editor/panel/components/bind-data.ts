import type { NodeRecord } from '../../../../../engine/index.ts'
import { canBind } from '../../../../shared/components/properties.ts'
import { isComponent } from '../../../../shared/document/kinds.ts'
import type { ComponentPropType } from '../../../../shared/schema/index.ts'
import { derivedId, type PropertyDef, parseDerivedId } from '../../components/instance-model.ts'
import { boundProperty } from '../../components/properties.ts'
import { engineInfo, owningComponent, readC } from '../../components/reads.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useDocumentVersion, useEditor } from '../../controller/hooks.ts'

/** A field of a layer, and the type of property it can go by. */
export interface BindTarget {
  layer: string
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

export function bindData(ed: EditorController, { layer, field, type }: BindTarget): BindData | null {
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
  // a number can write a text as well
  const fits = (def: PropertyDef) => def.type === type || (type === 'TEXT' && def.type === 'NUMBER')
  return { node, definer, defs: all.filter(fits), bound, instance: null }
}

export function useBindData(target: BindTarget): BindData | null {
  const ed = useEditor()
  useDocumentVersion(-4)
  return bindData(ed, target)
}
