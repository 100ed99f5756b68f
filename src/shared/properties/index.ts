export { LARGEST } from '../document/largest.ts'

import { LAYOUTS } from './layouts.ts'
import { LOOKS } from './looks.ts'
import { PLACES } from './places.ts'
import { type Layer, type LayerFields, type Property, Reject, type WriteContext } from './property.ts'

export { LAYOUTS } from './layouts.ts'
export { LOOKS, MITER_LIMIT_RANGE, PAINT_BLEND_MODES } from './looks.ts'
export { PLACES } from './places.ts'
export {
  FLAG,
  type Layer,
  type LayerFields,
  needEnum,
  needNum,
  needText,
  type Property,
  Reject,
  reject,
  type WriteContext,
} from './property.ts'

export type Properties = Readonly<Record<string, Property>>

/**
 * All layer properties by the names that plugins and agents use. They are written in this order: layouts come before
 * sizes, because the meaning of a size depends on the layout.
 */
export const PROPERTIES: Properties = { ...LAYOUTS, ...LOOKS, ...PLACES }

const findProperty = (properties: Properties, name: string) =>
  Object.hasOwn(properties, name) ? properties[name] : undefined

/** Returns the values of those named properties that apply to the layer. */
export function readProps(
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

export interface Converted {
  fields: LayerFields
  applied: string[]
  rejected: { property: string; reason: string }[]
}

export interface Converting {
  creating?: boolean
  knowsText?: boolean
  /** Properties to ignore. They are neither written nor reported as unknown. */
  skip?: ReadonlySet<string>
  properties?: Properties
}

/** Returns the name of the property that writes a field of the document. */
export const propertyOf = (field: string, properties = PROPERTIES): string | undefined =>
  Object.keys(properties).find((name) => properties[name]!.fields[0] === field)

/** The property that is meant by names from CSS and other web technologies. */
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

/** Suggests a property for an unknown name. */
function suggestProperty(name: string, properties: Properties): string {
  const writes = propertyOf(name, properties)
  if (writes) return ` (the document's ${name} is "${writes}")`
  const meant =
    Object.keys(properties).find((each) => each.toLowerCase() === name.toLowerCase()) ??
    (Object.hasOwn(PROPERTIES_BY_WEB_NAME, name) ? PROPERTIES_BY_WEB_NAME[name]! : '')
  return findProperty(properties, meant) ? ` (did you mean "${meant}"?)` : ''
}

/**
 * Converts property values to fields of the document. Invalid values are listed in `rejected`, and the others are still
 * applied.
 */
export function fieldsOf(
  spec: Readonly<Record<string, unknown>>,
  node: Layer,
  parent: Layer | null,
  { creating = false, knowsText, skip, properties = PROPERTIES }: Converting = {},
): Converted {
  const converted: Converted = { fields: {}, applied: [], rejected: [] }
  const refuse = (property: string, reason: string) => converted.rejected.push({ property, reason })
  for (const name of Object.keys(spec))
    if (!findProperty(properties, name) && !skip?.has(name))
      refuse(name, `unknown property${suggestProperty(name, properties)}`)
  // a style can have these values although it isn't a layer of the right type
  const isStyle = node.styleType !== undefined && node.styleType !== 'NONE'
  for (const [name, property] of Object.entries(properties)) {
    const value = Object.hasOwn(spec, name) ? spec[name] : undefined
    if (value === undefined || skip?.has(name)) continue
    const context: WriteContext = {
      node: { ...node, ...converted.fields },
      parent,
      spec,
      creating,
      knowsText,
    }
    const reason = isStyle ? null : property.on?.(context.node, parent)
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
