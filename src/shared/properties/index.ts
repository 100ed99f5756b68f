import { LAYOUTS } from './layouts.ts'
import { LOOKS } from './looks.ts'
import { PLACES } from './places.ts'
import { type Layer, type LayerFields, type Property, Reject, type WriteContext } from './property.ts'

export { MITER_LIMIT_RANGE, PAINT_BLEND_MODES } from './looks.ts'
export {
  LARGEST,
  type Layer,
  type LayerFields,
  needEnum,
  needNum,
  type Property,
  Reject,
  reject,
} from './property.ts'

/**
 * Layers' properties by the names that plugins and agents use. They are written in this order: a layout before the
 * sizes that it changes the meaning of.
 */
export const PROPERTIES: Readonly<Record<string, Property>> = { ...LAYOUTS, ...LOOKS, ...PLACES }

/** Those of the properties that apply to a layer, with their values. */
export function readProps(
  node: Layer,
  parent: Layer | null,
  names: readonly string[],
): Record<string, unknown> {
  const values: Record<string, unknown> = {}
  for (const name of names) {
    const property = Object.hasOwn(PROPERTIES, name) ? PROPERTIES[name] : undefined
    if (!property || property.on?.(node, parent)) continue
    const value = property.read(node, parent)
    if (value !== undefined) values[name] = value
  }
  return values
}

export interface Converted {
  fields: LayerFields
  applied: string[]
  rejected: { property: string; reason: string }[]
}

/** The document's fields for values by name. What is refused keeps nothing else from being applied. */
export function fieldsOf(
  spec: Readonly<Record<string, unknown>>,
  node: Layer,
  parent: Layer | null,
): Converted {
  const converted: Converted = { fields: {}, applied: [], rejected: [] }
  const refuse = (property: string, reason: string) => converted.rejected.push({ property, reason })
  for (const name of Object.keys(spec)) if (!Object.hasOwn(PROPERTIES, name)) refuse(name, 'unknown property')
  for (const [name, property] of Object.entries(PROPERTIES)) {
    const value = spec[name]
    if (value === undefined) continue
    const context: WriteContext = { node: { ...node, ...converted.fields }, parent, spec }
    const reason = property.on?.(context.node, parent)
    if (reason) {
      refuse(name, reason)
      continue
    }
    try {
      Object.assign(converted.fields, property.write(value, context))
      converted.applied.push(name)
    } catch (error) {
      if (!(error instanceof Reject)) throw error
      refuse(name, error.message)
    }
  }
  return converted
}
