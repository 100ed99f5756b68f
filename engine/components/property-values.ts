import {
  boundPropertyId,
  toPlainPropValue,
  toStoredPropValue,
} from '../../src/shared/components/properties.ts'
import type {
  ComponentPropDef,
  ComponentPropType,
  ComponentPropValue,
  NodeChange,
} from '../../src/shared/schema/index.ts'
import { parseGuid } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import { InnerLayer } from './inner-layer.ts'
import type { InstanceContent } from './instance-content.ts'
import { defaultPropertyValue } from './properties.ts'
import { resolvedInstanceOf } from './visible-values.ts'

/**
 * Returns what an instance shows: its component with all overrides applied. Null for other layers, and if the component
 * is missing.
 */
export function contentOf(layer: Layer): InstanceContent | null {
  if (layer instanceof InnerLayer)
    return layer.sharedLayer.isInstance ? layer.sharedLayer.resolvedInstance.content : null
  return layer.node.type === 'INSTANCE' ? resolvedInstanceOf(layer as DocNode).content : null
}

export interface InstanceProperty {
  id: string
  def: ComponentPropDef
  /** The value that the instance shows at the moment. */
  value: unknown
}

/** Finds a property of an instance by its id, its name, or "Name#id". */
export function findInstanceProperty(layer: Layer, idOrName: string): InstanceProperty | null {
  const content = contentOf(layer)
  if (!content) return null
  const { propertyDefs } = content.main
  const hash = idOrName.lastIndexOf('#')
  const found =
    propertyDefs.get(idOrName) ??
    (hash > 0 ? propertyDefs.get(idOrName.slice(hash + 1)) : undefined) ??
    [...propertyDefs.values()].find((def) => def.name === idOrName)
  if (!found) return null
  const id = idText(found.id)!
  return { id, def: found, value: propertyValueOf(content, found).value }
}

/**
 * Returns the value of a property on an instance, and whether it differs from the component's (`isOwn`). If the
 * instance has no value for the property itself, checks the layers that it controls: they may have been overridden
 * before the property was created.
 */
export function propertyValueOf(
  content: InstanceContent,
  def: ComponentPropDef,
): { value: unknown; isOwn: boolean } {
  const id = idText(def.id)!
  const type = def.type ?? 'TEXT'
  const changed = content.propertyValues.has(id)
    ? content.propertyValues.get(id)
    : overriddenPropertyValue(content, id, type)
  return { value: changed ?? defaultPropertyValue(def, content.valueContext), isOwn: changed !== undefined }
}

function overriddenPropertyValue(content: InstanceContent, id: string, type: ComponentPropType): unknown {
  if (!content.overrideLevels.length) return undefined
  for (const source of content.main.layersByKey.values())
    for (const entry of source.rec.parameterConsumptionMap?.entries ?? []) {
      if (boundPropertyId(entry as never) !== id) continue
      const merged = content.recordWithOverrides(source)
      if (merged.fixed?.has(entry.variableField!))
        return toPlainPropValue(type, propertyValueFromFields(content.resolveFields(merged), type))
    }
  return undefined
}

/** Returns the property value that would make a layer look as it does now. */
export function propertyValueFromFields(
  shown: Readonly<Partial<NodeChange>>,
  type: ComponentPropType,
): ComponentPropValue | undefined {
  switch (type) {
    case 'BOOL':
      return { boolValue: shown.visible !== false }
    case 'TEXT':
      return { textValue: { characters: shown.textData?.characters ?? '' } }
    case 'NUMBER': {
      const number = Number(shown.textData?.characters)
      return { floatValue: Number.isFinite(number) ? number : 0 }
    }
    case 'INSTANCE_SWAP': {
      const guidValue = shown.overriddenSymbolID ?? shown.symbolData?.symbolID
      return guidValue && { guidValue }
    }
    default:
      return undefined
  }
}

/** Converts a plain value into the form in which an instance stores property values. */
export function toStoredPropertyValue(def: ComponentPropDef, value: unknown): { value?: ComponentPropValue } {
  const given = toStoredPropValue(def.type ?? 'TEXT', value)
  if (!given?.guidValue) return given ? { value: given } : {}
  return { value: { guidValue: parseGuid(value as string) } }
}

const VARIABLE_TYPES: Readonly<Record<string, readonly string[]>> = {
  BOOL: ['BOOLEAN'],
  TEXT: ['STRING', 'FLOAT'],
  NUMBER: ['FLOAT'],
  VARIANT: ['STRING', 'FLOAT', 'BOOLEAN'],
}
export const canBindVariableType = (def: ComponentPropDef, type: string): boolean =>
  !!VARIABLE_TYPES[def.type ?? 'TEXT']?.includes(type)
