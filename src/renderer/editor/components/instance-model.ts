import type { ComponentPropertyInfo, NodeRecord } from '../../../../engine/index.ts'
import { toStoredPropValue } from '../../../shared/components/properties.ts'
import { isIdInsideInstance } from '../../../shared/document/layer-kinds.ts'
import type { EngineNodeChange } from '../../../shared/schema/index.ts'
import type { EditorController } from '../controller/controller.ts'
import {
  componentInfoOf,
  componentSetOf,
  mainComponentOf,
  propertyOwnerOf,
  readLayerRecord,
} from './read-components.ts'

/**
 * Returns the id of a layer inside an instance. It consists of the instance's id and `path`, which contains the keys of
 * the nested layers down to this one.
 */
export const layerIdInInstance = (instance: string, path: readonly string[]): string =>
  ['I' + instance, ...path].join(';')

export function parseLayerIdInInstance(id: string): { instance: string; path: string[] } | null {
  if (!isIdInsideInstance(id)) return null
  const [instance = '', ...path] = id.slice(1).split(';')
  return { instance, path }
}

export const layerKeyOf = (layer: Pick<NodeRecord, 'guid' | 'layerKey'>): string =>
  layer.layerKey ?? layer.guid

export type PropertyDef = NonNullable<EngineNodeChange['componentPropDefs']>[number]
export type PropertyValue = NonNullable<PropertyDef['initialValue']>

export interface PropertyRow {
  def: PropertyDef
  /** The current value as documents store it. Absent for a variant property, which has `variantValue`. */
  value?: PropertyValue
  /** All values that a variant property can have. Absent for other types of properties. */
  options?: string[]
  /** The current value of a variant property. */
  variantValue?: string
  /** Id of the variable that provides the property's value, or null if none is bound. */
  variable: string | null
  /** For a slot, id of the layer that contains the slot's content. */
  slotRef?: string | null
}

export interface InstanceInfo {
  instance: NodeRecord
  main: NodeRecord | null
  set: NodeRecord | null
  /** The instance's component properties, variant properties first. */
  rows: PropertyRow[]
  /**
   * Nested instances whose properties are exposed, so that the panel shows them together with those of this instance.
   */
  nested: { id: string; path: string[]; name: string; info: InstanceInfo }[]
}

export function readInstanceInfo(ed: EditorController, instance: NodeRecord): InstanceInfo {
  const info = componentInfoOf(ed, instance.guid)
  const main = info?.main ? readLayerRecord(ed, info.main.ref) : null
  const set = info?.main?.set ? readLayerRecord(ed, info.main.set) : componentSetOf(ed, main)
  return {
    instance,
    main,
    set,
    rows: toPropertyRows(info?.properties ?? [], set ?? main),
    nested: (info?.exposedInstances ?? []).map(({ ref, name, properties }) => {
      const node = readLayerRecord(ed, ref) ?? { guid: ref, type: 'INSTANCE' as const, name }
      const own = mainComponentOf(ed, node)
      const defines = own && propertyOwnerOf(ed, own)
      return {
        id: ref,
        path: parseLayerIdInInstance(ref)?.path ?? [],
        name,
        info: { instance: node, main: own, set: null, rows: toPropertyRows(properties, defines), nested: [] },
      }
    }),
  }
}

/**
 * Whether a preferred instance of a library component can be found in this file. If it was chosen before it was first
 * published, it is stored by its id. That id is only valid in the library's own file.
 */
const isFoundInThisFile = (preferred: unknown, defines: NodeRecord | null) =>
  !defines?.sourceLibraryKey || !(preferred as { key?: string }).key?.includes(':')

/**
 * Returns a row for each property of an instance. `propertyOwner` is the component or component set that defines the
 * properties.
 */
function toPropertyRows(
  properties: readonly ComponentPropertyInfo[],
  propertyOwner: NodeRecord | null,
): PropertyRow[] {
  const defs: readonly PropertyDef[] = propertyOwner?.componentPropDefs ?? []
  return properties.map((property): PropertyRow => {
    const own = defs.find(({ id }) => id === property.id)
    const { id, name, type } = property
    const preferredValues = property.preferredValues?.filter((each) => isFoundInThisFile(each, propertyOwner))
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
    const value = toStoredPropValue(type, property.value) as PropertyValue | undefined
    return {
      def,
      variable,
      ...(value && { value }),
      ...(type === 'SLOT' && { slotRef: property.boundLayers?.[0] ?? null }),
    }
  })
}

/** Sets fields of a layer. On a layer inside an instance they are stored as overrides. */
export const setLayerFields = (ed: EditorController, ref: string, fields: Record<string, unknown>): number =>
  ed.engine.setProps([ref], fields)
