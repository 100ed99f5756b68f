export { MAX_EXACT_NUMBER } from '../document/max-exact-number.ts'

import { APPEARANCE_PROPERTIES } from './appearance-properties.ts'
import { LAYOUT_PROPERTIES } from './layout-properties.ts'
import { POSITION_PROPERTIES } from './position-properties.ts'
import {
  type Layer,
  type LayerFields,
  type LayerProperty,
  RejectedValueError,
  type WriteContext,
} from './property.ts'

export { APPEARANCE_PROPERTIES, MITER_LIMIT_RANGE, PAINT_BLEND_MODES } from './appearance-properties.ts'
export { LAYOUT_PROPERTIES } from './layout-properties.ts'
export { POSITION_PROPERTIES } from './position-properties.ts'
export {
  BOOLEAN_SCHEMA,
  type Layer,
  type LayerFields,
  type LayerProperty,
  RejectedValueError,
  rejectValue,
  requireNumber,
  requireOneOf,
  requireString,
  type WriteContext,
} from './property.ts'

export type PropertiesByName = Readonly<Record<string, LayerProperty>>

/**
 * All layer properties by the names that plugins and agents use. They are written in this order: layouts come before
 * sizes, because the meaning of a size depends on the layout.
 */
export const PROPERTIES: PropertiesByName = {
  ...LAYOUT_PROPERTIES,
  ...APPEARANCE_PROPERTIES,
  ...POSITION_PROPERTIES,
}

const findProperty = (properties: PropertiesByName, name: string) =>
  Object.hasOwn(properties, name) ? properties[name] : undefined

/** Returns the values of the properties in `names`. Properties that don't apply to the layer are left out. */
export function readProperties(
  node: Layer,
  parent: Layer | null,
  names: readonly string[],
  properties = PROPERTIES,
): Record<string, unknown> {
  const values: Record<string, unknown> = {}
  for (const name of names) {
    const property = findProperty(properties, name)
    if (!property || property.on?.(node, parent)) continue
    const value = property.read(node, parent)
    if (value !== undefined) values[name] = value
  }
  return values
}

export interface ConvertedProperties {
  fields: LayerFields
  applied: string[]
  rejected: { property: string; reason: string }[]
}

export interface ConvertOptions {
  creating?: boolean
  knowsText?: boolean
  /** Properties to ignore. They are neither written nor reported as unknown. */
  skip?: ReadonlySet<string>
  properties?: PropertiesByName
}

/** Returns the name of the property that writes a field of the document. */
export const propertyNameOfField = (field: string, properties = PROPERTIES): string | undefined =>
  Object.keys(properties).find((name) => properties[name]!.fields[0] === field)

/** Maps names from CSS and other web technologies to our properties, to suggest the right name to callers. */
const PROPERTIES_BY_WEB_NAME: Readonly<Record<string, string>> = {
  gap: 'itemSpacing',
  flexDirection: 'layoutMode',
  flexWrap: 'layoutWrap',
  flexGrow: 'layoutGrow',
  gridTemplateColumns: 'gridColumnSizes',
  gridTemplateRows: 'gridRowSizes',
  columns: 'gridColumnCount',
  justifyContent: 'primaryAxisAlignItems',
  alignItems: 'counterAxisAlignItems',
  color: 'fills',
  fill: 'fills',
  background: 'fills',
  border: 'strokes',
  stroke: 'strokes',
  borderColor: 'strokes',
  borderWidth: 'strokeWeight',
  strokeWidth: 'strokeWeight',
  borderRadius: 'cornerRadius',
  boxShadow: 'effects',
  overflow: 'clipsContent',
  text: 'characters',
  content: 'characters',
  fontWeight: 'fontStyle',
  textAlign: 'textAlignHorizontal',
  textTransform: 'textCase',
}

/**
 * Returns the part of an error message that suggests the right name for an unknown property. Returns an empty text if
 * there is no suggestion.
 */
function formatPropertySuggestion(unknownName: string, properties: PropertiesByName): string {
  const writes = propertyNameOfField(unknownName, properties)
  if (writes) return ` (the document's ${unknownName} is "${writes}")`
  const meant =
    Object.keys(properties).find((each) => each.toLowerCase() === unknownName.toLowerCase()) ??
    (Object.hasOwn(PROPERTIES_BY_WEB_NAME, unknownName) ? PROPERTIES_BY_WEB_NAME[unknownName]! : '')
  return findProperty(properties, meant) ? ` (did you mean "${meant}"?)` : ''
}

/**
 * Converts property values to fields of the document. Invalid values are listed in `rejected`, and the others are still
 * applied.
 */
export function propertiesToFields(
  propertyValues: Readonly<Record<string, unknown>>,
  node: Layer,
  parent: Layer | null,
  { creating = false, knowsText, skip, properties = PROPERTIES }: ConvertOptions = {},
): ConvertedProperties {
  const converted: ConvertedProperties = { fields: {}, applied: [], rejected: [] }
  const refuse = (property: string, reason: string) => converted.rejected.push({ property, reason })
  for (const name of Object.keys(propertyValues))
    if (!findProperty(properties, name) && !skip?.has(name))
      refuse(name, `unknown property${formatPropertySuggestion(name, properties)}`)
  // a style can contain values for any type of layer, so it isn't checked whether they apply
  const isStyle = node.styleType !== undefined && node.styleType !== 'NONE'
  for (const [name, property] of Object.entries(properties)) {
    const value = Object.hasOwn(propertyValues, name) ? propertyValues[name] : undefined
    if (value === undefined || skip?.has(name)) continue
    const context: WriteContext = {
      node: { ...node, ...converted.fields },
      parent,
      spec: propertyValues,
      creating,
      knowsText,
    }
    const reason = isStyle ? null : property.on?.(context.node, parent)
    if (reason) {
      refuse(name, reason)
      continue
    }
    try {
      Object.assign(converted.fields, property.toFields(value, context))
      converted.applied.push(name)
    } catch (error) {
      if (!(error instanceof RejectedValueError)) throw error
      refuse(name, error.message)
    }
  }
  return converted
}
