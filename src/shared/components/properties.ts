import type {
  ComponentPropDef,
  ComponentPropType,
  ComponentPropValue,
  VariableResolvedDataType,
} from '../schema/index.ts'
import { type Id, idText, type LooseRecord } from '../variables/values.ts'
import type { DefLike } from './variants.ts'

/** Component properties: their definitions, the layers bound to them, and the values that instances set. */

/**
 * Sorts property definitions: variant properties first, then by `sortPosition`. Definitions without a
 * position stay in the order given.
 */
export function sortPropertyDefs<D extends DefLike>(defs: readonly D[]): D[] {
  const group = (def: D) => (def.type === 'VARIANT' ? 0 : 1)
  return [...defs].sort((a, b) => {
    const [left, right] = [(a.sortPosition as string) ?? '', (b.sortPosition as string) ?? '']
    return group(a) - group(b) || (left && right ? (left < right ? -1 : left > right ? 1 : 0) : 0)
  })
}

export function uniquePropertyName(defs: readonly DefLike[], base = 'Property'): string {
  let highest = 0
  for (const { name = '' } of defs) {
    if (name === base) highest = Math.max(highest, 1)
    else if (name.startsWith(`${base} `) && /^\d{1,9}$/.test(name.slice(base.length + 1)))
      highest = Math.max(highest, 1, Number(name.slice(base.length + 1)))
  }
  return highest ? `${base} ${highest + 1}` : base
}

export function createPropertyDef<I extends Id>(
  type: ComponentPropType,
  id: I,
  name: string,
  value?: ComponentPropValue,
): Omit<ComponentPropDef, 'id'> & { id: I } {
  return { id, name, type, initialValue: value ?? defaultPropertyValue(type) }
}

function defaultPropertyValue(type: ComponentPropType): ComponentPropValue {
  switch (type) {
    case 'BOOL':
      return { boolValue: true }
    case 'TEXT':
      return { textValue: { characters: 'Text' } }
    case 'NUMBER':
      return { floatValue: 0 }
    case 'VARIANT':
      return { textValue: { characters: 'Default' } }
    default:
      return {}
  }
}

/** The layer field that each type of component property controls, with the type of its value. */
export const BINDING_OF: Readonly<
  Partial<Record<ComponentPropType, { field: string; resolved: VariableResolvedDataType }>>
> = {
  BOOL: { field: 'VISIBLE', resolved: 'BOOLEAN' },
  TEXT: { field: 'TEXT_DATA', resolved: 'TEXT_DATA' },
  NUMBER: { field: 'TEXT_DATA', resolved: 'TEXT_DATA' },
  INSTANCE_SWAP: { field: 'OVERRIDDEN_SYMBOL_ID', resolved: 'SYMBOL_ID' },
  SLOT: { field: 'SLOT_CONTENT_ID', resolved: 'SYMBOL_ID' },
}

export interface Binding {
  variableField?: string
  variableData?: {
    dataType?: string
    resolvedDataType?: string
    value?: { propRefValue?: { defId?: unknown }; slotContentIdValue?: { guid?: unknown } }
  }
}
export interface BoundLayer {
  parameterConsumptionMap?: { entries?: readonly unknown[] }
}

const bindingsOf = (layer: BoundLayer) => (layer.parameterConsumptionMap?.entries ?? []) as readonly Binding[]

/** Returns the id of the component property to which a binding refers, or null if it refers to a variable. */
export const boundPropertyId = (binding: Binding): string | null =>
  idText(binding.variableData?.value?.propRefValue?.defId)

/** Returns the id of the component property that controls a slot's content, or null. */
export const slotPropertyId = (layer: BoundLayer): string | null =>
  boundPropertyId(bindingsOf(layer).find(({ variableField }) => variableField === 'SLOT_CONTENT_ID') ?? {})

/**
 * Returns the id of the content that an instance keeps in a slot after the slot's component property was
 * deleted.
 */
export const orphanedSlotContentId = (layer: BoundLayer): string | null => {
  const value = bindingsOf(layer).find(({ variableField }) => variableField === 'SLOT_CONTENT_ID')
  return idText(value?.variableData?.value?.slotContentIdValue?.guid)
}

/**
 * Returns a layer's bindings with one field bound to another component property, or unbound if `def` is null.
 */
export function replaceFieldBinding(
  layer: BoundLayer,
  field: string,
  def: DefLike | null,
): { entries: Binding[] } {
  const entries = bindingsOf(layer).filter((each) => each.variableField !== field)
  const kind = def?.type && BINDING_OF[def.type]
  if (def && kind)
    entries.push({
      variableField: field,
      variableData: {
        dataType: 'PROP_REF',
        resolvedDataType: kind.resolved,
        value: { propRefValue: { defId: def.id } },
      },
    })
  return { entries }
}

export function canBindToLayer(def: DefLike, layerType: string | undefined): boolean {
  switch (def.type) {
    case 'BOOL':
      return true
    case 'TEXT':
    case 'NUMBER':
      return layerType === 'TEXT'
    case 'INSTANCE_SWAP':
      return layerType === 'INSTANCE'
    case 'SLOT':
      return layerType === 'FRAME'
    default:
      return false
  }
}

/**
 * Converts a property's value from its stored form to the plain value that commands and plugins use. Returns
 * undefined if there is no value.
 */
export function toPlainPropValue(
  type: ComponentPropType,
  value: LooseRecord<ComponentPropValue> | undefined,
) {
  switch (type) {
    case 'BOOL':
      return value?.boolValue as boolean | undefined
    case 'NUMBER':
      return value?.floatValue as number | undefined
    case 'INSTANCE_SWAP':
    case 'SLOT':
      return idText(value?.guidValue) ?? undefined
    default:
      return (value?.textValue as { characters?: string } | undefined)?.characters
  }
}

export function toStoredPropValue(type: ComponentPropType, value: unknown): ComponentPropValue | undefined {
  if (value === null || value === undefined) return undefined
  switch (type) {
    case 'BOOL':
      return { boolValue: value === true || value === 'true' }
    case 'NUMBER': {
      const number = Number(value)
      return { floatValue: Number.isFinite(number) ? number : 0 }
    }
    case 'INSTANCE_SWAP':
    case 'SLOT':
      return typeof value === 'string' && value.includes(':')
        ? ({ guidValue: value } as unknown as ComponentPropValue)
        : undefined
    default:
      return { textValue: { characters: String(value) } }
  }
}

export type PropertyError =
  'CONFLICTING_NAMES_ERROR' | 'CONFLICTING_NAMES_WITH_VARIANT_ERROR' | 'UNUSED_DEF_ERROR'

/** Returns the errors that prevent a component's properties from being published. */
export function propertyPublishErrors<
  P extends { name: string; type: string; boundLayers?: readonly unknown[] },
>(properties: readonly P[]): { kind: PropertyError; property: P }[] {
  const key = ({ type, name }: P) => `${type === 'VARIANT' ? 'variant' : 'property'}:${name}`
  const counts = new Map<string, number>()
  for (const property of properties) counts.set(key(property), (counts.get(key(property)) ?? 0) + 1)
  const told = new Set<string>()
  const errors: { kind: PropertyError; property: P }[] = []
  for (const property of properties) {
    const own = key(property)
    const other = property.type !== 'VARIANT' && counts.has(`variant:${property.name}`)
    if (!told.has(own) && (counts.get(own)! > 1 || other)) {
      told.add(own)
      const kind = counts.get(own)! > 1 ? 'CONFLICTING_NAMES_ERROR' : 'CONFLICTING_NAMES_WITH_VARIANT_ERROR'
      errors.push({ kind, property })
    }
    if (property.type !== 'VARIANT' && property.boundLayers?.length === 0)
      errors.push({ kind: 'UNUSED_DEF_ERROR', property })
  }
  return errors
}
