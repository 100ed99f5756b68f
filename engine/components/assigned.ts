import { fromPropValue, toPropValue } from '../../src/shared/components/properties.ts'
import type { ComponentPropDef, ComponentPropValue } from '../../src/shared/schema/index.ts'
import { parseGuid } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import type { Content } from './content.ts'
import { InnerLayer } from './inner.ts'
import { expansionOf } from './instances.ts'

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
  return {
    id,
    def: found,
    value: content.assigned.get(id) ?? fromPropValue(found.type ?? 'TEXT', found.initialValue),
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
