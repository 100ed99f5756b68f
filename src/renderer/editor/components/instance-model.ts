import type { ComponentPropertyInfo, NodeRecord } from '../../../../engine/index.ts'
import { toPropValue } from '../../../shared/components/properties.ts'
import { isInner } from '../../../shared/document/kinds.ts'
import type { EngineNodeChange } from '../../../shared/schema/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { definer, engineInfo, mainOf, readC, setOf } from './reads.ts'

/** A layer inside an instance is named by the instance and the keys that lead to it. */
export const derivedId = (instance: string, path: readonly string[]): string =>
  ['I' + instance, ...path].join(';')

export function parseDerivedId(id: string): { instance: string; path: string[] } | null {
  if (!isInner(id)) return null
  const [instance = '', ...path] = id.slice(1).split(';')
  return { instance, path }
}

export const effectiveKey = (layer: Pick<NodeRecord, 'guid' | 'layerKey'>): string =>
  layer.layerKey ?? layer.guid

export type PropertyDef = NonNullable<EngineNodeChange['componentPropDefs']>[number]
export type PropertyValue = NonNullable<PropertyDef['initialValue']>

export interface PropertyRow {
  def: PropertyDef
  /** In schema form; none for a variant property. */
  value?: PropertyValue
  /** Of a variant property: the values there are, and the one shown. */
  options?: string[]
  variantValue?: string
  /** The variable that gives the property its value. */
  variable: string | null
  /** The layer that holds a slot's content. */
  slotRef?: string | null
}

export interface InstanceInfo {
  instance: NodeRecord
  main: NodeRecord | null
  set: NodeRecord | null
  /** Variant properties first. */
  rows: PropertyRow[]
  /** Instances inside whose properties are shown here too. */
  nested: { id: string; path: string[]; name: string; info: InstanceInfo }[]
}

export function instanceInfo(ed: EditorController, instance: NodeRecord): InstanceInfo {
  const info = engineInfo(ed, instance.guid)
  const main = info?.main ? readC(ed, info.main.ref) : null
  const set = info?.main?.set ? readC(ed, info.main.set) : setOf(ed, main)
  return {
    instance,
    main,
    set,
    rows: rowsOf(info?.properties ?? [], set ?? main),
    nested: (info?.exposedInstances ?? []).map(({ ref, name, properties }) => {
      const node = readC(ed, ref) ?? { guid: ref, type: 'INSTANCE' as const, name }
      const own = mainOf(ed, node)
      const defines = own && definer(ed, own)
      return {
        id: ref,
        path: parseDerivedId(ref)?.path ?? [],
        name,
        info: { instance: node, main: own, set: null, rows: rowsOf(properties, defines), nested: [] },
      }
    }),
  }
}

/** Chosen before their first publishing, components were named by their ids: elsewhere those are other layers'. */
const isNamedHere = (preferred: unknown, defines: NodeRecord | null) =>
  !defines?.sourceLibraryKey || !(preferred as { key?: string }).key?.includes(':')

/** `defines`: the component or set whose properties they are. */
function rowsOf(properties: readonly ComponentPropertyInfo[], defines: NodeRecord | null): PropertyRow[] {
  const defs: readonly PropertyDef[] = defines?.componentPropDefs ?? []
  return properties.map((property): PropertyRow => {
    const own = defs.find(({ id }) => id === property.id)
    const { id, name, type } = property
    const preferredValues = property.preferredValues?.filter((each) => isNamedHere(each, defines))
    const def = {
      ...own,
      id,
      name,
      type,
      ...(preferredValues && { preferredValues: { instanceSwapValues: preferredValues } }),
    } as PropertyDef
    const variable = property.boundVariable ?? null
    if (type === 'VARIANT')
      return {
        def,
        variable,
        options: property.variantOptions ?? [],
        ...(typeof property.value === 'string' && { variantValue: property.value }),
      }
    const value = toPropValue(type, property.value) as PropertyValue | undefined
    return {
      def,
      variable,
      ...(value && { value }),
      ...(type === 'SLOT' && { slotRef: property.boundLayers?.[0] ?? null }),
    }
  })
}

/** Writes fields on any layer; inside an instance they become its changes. */
export const writeOn = (ed: EditorController, ref: string, fields: Record<string, unknown>): number =>
  ed.engine.setProps([ref], fields)
