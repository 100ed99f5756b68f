import { fromPropValue, propertyOf, toPropValue } from '../../src/shared/components/properties.ts'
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
import type { Content } from './content.ts'
import { InnerLayer } from './inner.ts'
import { expansionOf } from './instances.ts'
import { initialOf } from './properties.ts'

/** What an instance shows; null for other layers and where the component is missing. */
export function contentOf(layer: Layer): Content | null {
  if (layer instanceof InnerLayer) return layer.sub.isInstance ? layer.sub.expansion.content : null
  return layer.node.type === 'INSTANCE' ? expansionOf(layer as DocNode).content : null
}

export interface InstanceProperty {
  id: string
  def: ComponentPropDef
  /** As shown now. */
  value: unknown
}

/** A property of an instance by its id, its name, or "Name#id". */
export function propertyOn(layer: Layer, name: string): InstanceProperty | null {
  const content = contentOf(layer)
  if (!content) return null
  const { defs } = content.main
  const hash = name.lastIndexOf('#')
  const found =
    defs.get(name) ??
    (hash > 0 ? defs.get(name.slice(hash + 1)) : undefined) ??
    [...defs.values()].find((def) => def.name === name)
  if (!found) return null
  const id = idText(found.id)!
  return { id, def: found, value: valueOf(content, found).value }
}

/**
 * What an instance shows for a property, and whether its component says otherwise. Layers that go by it may have been
 * changed there before the property was made.
 */
export function valueOf(content: Content, def: ComponentPropDef): { value: unknown; isOwn: boolean } {
  const id = idText(def.id)!
  const type = def.type ?? 'TEXT'
  const changed = content.assigned.has(id) ? content.assigned.get(id) : changedValue(content, id, type)
  return { value: changed ?? initialOf(def, content.place), isOwn: changed !== undefined }
}

function changedValue(content: Content, id: string, type: ComponentPropType): unknown {
  if (!content.levels.length) return undefined
  for (const source of content.main.keys.values())
    for (const entry of source.rec.parameterConsumptionMap?.entries ?? []) {
      if (propertyOf(entry as never) !== id) continue
      const merged = content.merged(source)
      if (merged.fixed?.has(entry.variableField!))
        return fromPropValue(type, valueIn(content.values(merged), type))
    }
  return undefined
}

/** The value of a property by which a layer would show what it does. */
export function valueIn(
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

/** A plain value as an assignment holds it. */
export function schemaValue(def: ComponentPropDef, value: unknown): { value?: ComponentPropValue } {
  const given = toPropValue(def.type ?? 'TEXT', value)
  if (!given?.guidValue) return given ? { value: given } : {}
  return { value: { guidValue: parseGuid(value as string) } }
}

const VARIABLE_TYPES: Readonly<Record<string, readonly string[]>> = {
  BOOL: ['BOOLEAN'],
  TEXT: ['STRING', 'FLOAT'],
  NUMBER: ['FLOAT'],
  VARIANT: ['STRING', 'FLOAT', 'BOOLEAN'],
}
export const takesVariable = (def: ComponentPropDef, type: string): boolean =>
  !!VARIABLE_TYPES[def.type ?? 'TEXT']?.includes(type)
