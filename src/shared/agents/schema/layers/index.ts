import { isAutoLayoutMode, isGroup, isText } from '../../../document/layer-kinds.ts'
import { sizingOf } from '../../../geometry/sizing.ts'
import { NEW_LAYER_DEFAULTS, type NewLayerType } from '../../../look/new-layer-defaults.ts'
import {
  APPEARANCE_PROPERTIES,
  type ConvertedProperties,
  type ConvertOptions,
  propertiesToFields as convert,
  LAYOUT_PROPERTIES,
  type Layer,
  type LayerFields,
  POSITION_PROPERTIES,
  type PropertiesByName,
  propertyNameOfField,
  RejectedValueError,
  readProperties as read,
} from '../../../properties/index.ts'
import { FIELDS_WITHOUT_EFFECT_ON_GROUPS } from '../../../schema/index.ts'
import { withCommonCharacterStyle } from '../../../text/edit-text.ts'
import { isEquivalentForAgents } from '../values.ts'
import { AGENT_STROKE_PROPERTIES, PAINT_PROPERTIES, padding, SHAPE_PROPERTIES } from './agent-properties.ts'
import { DOCUMENT_FIELD_PROPERTIES } from './document-fields.ts'
import { GRID_PROPERTIES } from './grids.ts'
import { styledRanges } from './ranges.ts'
import { TEXT_PROPERTIES } from './texts.ts'
import { layerTypeForAgents } from './types.ts'

export { paintListSchema } from './agent-properties.ts'
export { layerTypeForAgents }

const { layoutMode, ...layouts } = LAYOUT_PROPERTIES

/**
 * The properties of layers, by the names that agents use. Properties are written in this order. For example, the layout
 * comes before padding and sizes, because it changes their meaning.
 */
export const LAYER_PROPERTIES: PropertiesByName = {
  layoutMode,
  padding,
  ...layouts,
  ...GRID_PROPERTIES,
  ...SHAPE_PROPERTIES,
  ...POSITION_PROPERTIES,
  ...AGENT_STROKE_PROPERTIES,
  ...APPEARANCE_PROPERTIES,
  ...AGENT_STROKE_PROPERTIES,
  ...PAINT_PROPERTIES,
  ...TEXT_PROPERTIES,
  // must follow all other text properties, because a range only stores how it differs from them
  styledRanges,
  ...DOCUMENT_FIELD_PROPERTIES,
}
export const PROP_NAMES: readonly string[] = Object.keys(LAYER_PROPERTIES)
/** Whether a property is a document field that agents write under the field's own name. */
export const isDocumentFieldName = (name: string): boolean => Object.hasOwn(DOCUMENT_FIELD_PROPERTIES, name)

type ShownValues = Readonly<Record<string, unknown>>

/** Keys in a layer's description that aren't properties. */
const NON_PROPERTY_KEYS: ReadonlySet<string> = new Set(['type', 'children', 'nodeId'])

export function convertLayerProperties(
  spec: Readonly<Record<string, unknown>>,
  node: Layer,
  parent: Layer | null,
  {
    creating: isNewLayer,
    knowsText: knowsFullText,
    skip = [],
  }: { creating?: boolean; knowsText?: boolean; skip?: Iterable<string> } = {},
): ConvertedProperties {
  const left = new Set([...NON_PROPERTY_KEYS, ...skip])
  const placed = Object.keys(POSITION_PROPERTIES).filter(
    (name) => spec[name] !== undefined && !left.has(name),
  )
  const wrong = node.type === 'CANVAS' ? placed : []
  const shown = withCommonCharacterStyle(node)
  const kept = isNewLayer || shown === node ? [] : findUnchangedCharacterStyles(spec, node, parent)
  const converted = convert(isNewLayer ? spec : restoreExactNumbers(spec, shown, parent), shown, parent, {
    creating: isNewLayer,
    knowsText: knowsFullText,
    skip: new Set([...left, ...wrong, ...kept]),
    properties: LAYER_PROPERTIES,
  } satisfies ConvertOptions)
  const refused = wrong.map((property) => ({ property, reason: 'a page has no place and no size' }))
  return {
    ...converted,
    applied: [...converted.applied, ...kept],
    rejected: [...converted.rejected, ...refused],
  }
}

/**
 * Returns the names of properties in `spec` that have their current value and get it from the common style of all
 * characters. They must be skipped, because writing them would store the value in the text layer itself.
 */
function findUnchangedCharacterStyles(spec: ShownValues, node: Layer, parent: Layer | null): string[] {
  const names = Object.keys(spec)
  const [told, own] = [
    readProps(node, parent, names),
    roundNumbersDeep(read(node, parent, names, LAYER_PROPERTIES)) as ShownValues,
  ]
  return names.filter(
    (name) => name in told && isSameJson(spec[name], told[name]) && !isSameJson(own[name], told[name]),
  )
}

/**
 * Rounds numbers to four decimals. Files store some numbers with a low precision, so that 0.8 is read as 0.800000012.
 */
function roundNumbersDeep(value: unknown): unknown {
  if (typeof value === 'number') return Math.round(value * 10_000) / 10_000
  if (Array.isArray(value)) return value.map(roundNumbersDeep)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, roundNumbersDeep(each)]))
}

/**
 * Replaces a rounded number with the layer's exact one if both are equal after rounding. An agent that writes back a
 * number that it has read then changes nothing.
 */
const restoreExactNumbers = (spec: Readonly<Record<string, unknown>>, node: Layer, parent: Layer | null) =>
  Object.fromEntries(
    Object.entries(spec).map(([name, value]) => {
      const isNumber = typeof value === 'number' && Object.hasOwn(LAYER_PROPERTIES, name)
      const now = isNumber && LAYER_PROPERTIES[name]!.read(node, parent)
      return [name, typeof now === 'number' && roundNumbersDeep(now) === value ? now : value]
    }),
  )

export const readProps = (node: Layer, parent: Layer | null, names: readonly string[]): ShownValues =>
  roundNumbersDeep(read(withCommonCharacterStyle(node), parent, names, LAYER_PROPERTIES)) as ShownValues

/** Returns the name under which agents write a document field, if it differs from the field's own name. */
export const propertyNameForField = (field: string): string | undefined => {
  const name = propertyNameOfField(field, LAYER_PROPERTIES)
  return name === field ? undefined : name
}

// ---------------------------------------------------------------- descriptions of layers for agents

/**
 * Returns the default properties of a layer that an agent creates. Returns null for types that can't be created this
 * way.
 */
export function defaultPropertiesOfNewLayer(layerType: string): Layer | null {
  if (!Object.hasOwn(NEW_LAYER_DEFAULTS, layerType)) return null
  const made: Layer = NEW_LAYER_DEFAULTS[layerType as NewLayerType]
  return layerType === 'TEXT' ? { ...made, fontSize: 16 } : made
}

/** Default values by type of layer, computed once for each type. */
const defaultValuesByType = new Map<string, Record<string, unknown>[]>()
/** Returns two sets of default values: those of a layer that stores nothing, and those of a new layer. */
function defaultValueSetsOf(node: Layer): Record<string, unknown>[] {
  const kind = layerTypeForAgents(node)
  const known = defaultValuesByType.get(kind)
  if (known) return known
  const { type, resizeToFit } = node
  const bare = { type, resizeToFit }
  const made = defaultPropertiesOfNewLayer(kind) ?? bare
  // include the defaults of properties that only apply inside auto layout. Otherwise the description of each layer in
  // an auto layout frame would list them
  const found = [bare, made].map((layer) =>
    Object.fromEntries(
      PROP_NAMES.map((name) => [name, roundNumbersDeep(LAYER_PROPERTIES[name]!.read(layer as Layer, null))]),
    ),
  )
  defaultValuesByType.set(kind, found)
  return found
}

/**
 * Properties that descriptions leave out, because other properties contain the same information. For example, `padding`
 * replaces the paddings of the four sides.
 */
const REDUNDANT_PROPERTIES: ReadonlySet<string> = new Set([
  // a long text may have thousands of ranges, so the description only has the flag `mixedStyles`
  'styledRanges',
  ...['name', 'primaryAxisSizingMode', 'counterAxisSizingMode', 'layoutGrow'],
  ...['paddingTop', 'paddingRight', 'paddingBottom', 'paddingLeft'],
])

/**
 * Whether a group stores this property without showing it, such as a fill. It only becomes visible if the group is
 * turned into a frame.
 */
const isStoredInvisibly = (node: Layer, name: string) =>
  isGroup(node) && FIELDS_WITHOUT_EFFECT_ON_GROUPS.includes(LAYER_PROPERTIES[name]!.fields[0] as never)

const isSameJson = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/**
 * Describes a layer by all properties that differ from the defaults. An agent that creates a layer with these
 * properties gets the same appearance.
 */
export function describeLayer(node: Layer, parent: Layer | null): Record<string, unknown> {
  const known = defaultValueSetsOf(node)
  const described: Record<string, unknown> = {
    id: node.guid,
    name: node.name ?? '',
    type: layerTypeForAgents(node),
  }
  for (const [name, value] of Object.entries(readProps(node, parent, PROP_NAMES)))
    if (
      !REDUNDANT_PROPERTIES.has(name) &&
      !isStoredInvisibly(node, name) &&
      known.some((each) => !isSameJson(value, each[name]))
    )
      described[name] = value
  // `layoutAlign` only repeats what the layer's sizing says: that it fills its parent
  if (described.layoutAlign === 'STRETCH') delete described.layoutAlign
  if (node.type === 'CANVAS') for (const name of ['x', 'y', 'width', 'height']) delete described[name]
  if (
    isText(node.type) &&
    node.textData?.styleOverrideTable?.length &&
    withCommonCharacterStyle(node) === node
  )
    described.mixedStyles = true
  return described
}

// ---------------------------------------------------------------- properties that weren't applied

export interface UnappliedProperty {
  property: string
  requested: unknown
  actual: unknown
  reason: string
}

const SIDES = { width: ['x', 'Horizontal'], height: ['y', 'Vertical'] } as const

function explainUnappliedProperty(name: string, node: Layer, parent: Layer | null): string {
  if (
    (name === 'x' || name === 'y') &&
    isAutoLayoutMode(parent?.stackMode) &&
    node.stackPositioning !== 'ABSOLUTE'
  )
    return 'its auto layout parent places it (set layoutPositioning ABSOLUTE to place it yourself)'
  if (name === 'width' || name === 'height') {
    const [axis, side] = SIDES[name]
    const sizing = sizingOf(node as never, parent as never, axis)
    const what = sizing === 'HUG' ? 'hugging its content' : 'filling its parent'
    if (sizing !== 'FIXED') return `it is ${what} on that axis (set layoutSizing${side} FIXED first)`
    return node.minSize?.value || node.maxSize?.value
      ? 'clamped by its min / max size'
      : 'the engine laid it out differently'
  }
  return node.type === 'INSTANCE' || node.guid?.includes(';')
    ? 'an instance takes only what its main allows'
    : 'the engine kept another value'
}

/** Returns the properties that an agent wrote but that now have another value, with the reasons. */
export function findUnappliedProperties(
  writtenProperties: readonly string[],
  expected: Layer,
  expectedParent: Layer | null,
  actual: Layer,
  actualParent: Layer | null,
): UnappliedProperty[] {
  const asked = roundNumbersDeep(
    read(expected, expectedParent, writtenProperties, LAYER_PROPERTIES),
  ) as ShownValues
  // a property also counts as applied if its value comes from the common style of all characters
  const kept = readProps(expected, expectedParent, writtenProperties)
  const now = readProps(actual, actualParent, writtenProperties)
  return writtenProperties.flatMap((property) => {
    const [requested, value] = [asked[property], now[property]]
    return isEquivalentForAgents(requested, value, true) || isEquivalentForAgents(kept[property], value, true)
      ? []
      : [
          {
            property,
            requested,
            actual: value,
            reason: explainUnappliedProperty(property, actual, actualParent),
          },
        ]
  })
}

// ---------------------------------------------------------------- auto layout

export const AUTO_LAYOUT_PROPERTIES: readonly string[] = [
  ...['layoutMode', 'itemSpacing', 'padding', 'paddingTop', 'paddingRight', 'paddingBottom', 'paddingLeft'],
  ...['primaryAxisAlignItems', 'counterAxisAlignItems', 'layoutWrap', 'counterAxisSpacing'],
  ...['counterAxisAlignContent', 'primaryAxisSizingMode', 'counterAxisSizingMode', 'itemReverseZIndex'],
  ...['strokesIncludedInLayout', 'gridColumnCount'],
]

/**
 * Converts the auto layout properties in `spec` to document fields. `width` and `height` only decide whether a new
 * frame hugs its content; they aren't written.
 */
export function convertAutoLayoutProperties(
  spec: Readonly<Record<string, unknown>>,
  currentLayer: Layer | null,
  isNewLayer = false,
): LayerFields {
  const own = Object.fromEntries(
    [...AUTO_LAYOUT_PROPERTIES, 'width', 'height'].flatMap((name) =>
      spec[name] === undefined ? [] : [[name, spec[name]]],
    ),
  )
  const { fields, rejected } = convertLayerProperties(own, currentLayer ?? { type: 'FRAME' }, null, {
    creating: isNewLayer,
  })
  if (rejected.length > 0)
    throw new RejectedValueError(rejected.map(({ property, reason }) => `${property}: ${reason}`).join('; '))
  const { size: _, ...rest } = fields
  return rest
}

/** Returns the JSON schema of each property's values. */
export const layerPropertySchemas = (): Record<string, object> =>
  Object.fromEntries(
    Object.entries(LAYER_PROPERTIES).map(([name, { schema }]) => [name, schema ?? { type: 'number' }]),
  )
