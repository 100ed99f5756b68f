import { CORNER_FIELDS, effectiveCornerRadius, valueOrDefault } from '../../../document/default-values.ts'
import { isText } from '../../../document/layer-kinds.ts'
import { deepEqual } from '../../../document/schema-values.ts'
import { isObject } from '../../../json.ts'
import {
  APPEARANCE_PROPERTIES,
  type Layer,
  type LayerProperty,
  rejectValue,
  requireNumber,
} from '../../../properties/index.ts'
import { requireTextWithinLimit } from '../limits.ts'
import { createRecordSchema } from '../schemas.ts'
import { describeList, type ListField, parseAndMergeList } from './lists.ts'

/** Properties that only agents use, or whose values have another form than for plugins. */

const NUMBERS = { type: 'array', items: { type: 'number' } }

const isNumberList = (value: unknown, ...lengths: number[]): value is number[] =>
  Array.isArray(value) && lengths.includes(value.length) && value.every(Number.isFinite)

/** Rejects a list with a negative or too large length, for example for paddings or corner radii. */
function checkLengths(values: readonly number[]): void {
  if (values.some((value) => value < 0)) rejectValue('0 or more')
  for (const value of values) requireNumber(value)
}

const SIDES = [
  'stackVerticalPadding',
  'stackPaddingRight',
  'stackPaddingBottom',
  'stackHorizontalPadding',
] as const

export const padding: LayerProperty = {
  fields: SIDES,
  read(node) {
    const each = SIDES.map((side) => valueOrDefault(node, side))
    return each.every((side) => side === each[0]) ? each[0] : each
  },
  toFields(value) {
    const given = typeof value === 'number' && Number.isFinite(value) ? [value, value] : value
    if (!isNumberList(given, 2, 4))
      return rejectValue('a number, [vertical, horizontal] or [top, right, bottom, left]')
    checkLengths(given)
    const [top, right, bottom, left] = given as [number, number, number?, number?]
    return {
      stackVerticalPadding: top,
      stackPaddingRight: right,
      stackPaddingBottom: bottom ?? top,
      stackHorizontalPadding: left ?? right,
    }
  },
  schema: {
    anyOf: [{ type: 'number' }, NUMBERS],
    description: 'or [vertical, horizontal] or [top, right, bottom, left]',
  },
}

function cornerRadiiOf(node: Layer): number | number[] {
  const each = CORNER_FIELDS.map((corner) => effectiveCornerRadius(node, corner))
  return each.every((radius) => radius === each[0]) ? each[0]! : each
}

const cornerRadius: LayerProperty = {
  fields: ['cornerRadius', 'rectangleCornerRadiiIndependent', ...CORNER_FIELDS],
  read: cornerRadiiOf,
  toFields(value, { node }) {
    // don't write unchanged radii. A component would then store a separate radius for each corner, and these would
    // override the common radius of its instances
    if (deepEqual(value, cornerRadiiOf(node))) return {}
    const given = typeof value === 'number' ? [value, value, value, value] : value
    if (!isNumberList(given, 4))
      return rejectValue('a number, or [top-left, top-right, bottom-right, bottom-left]')
    checkLengths(given)
    return {
      cornerRadius: given[0],
      rectangleCornerRadiiIndependent: given.some((radius) => radius !== given[0]),
      ...Object.fromEntries(CORNER_FIELDS.map((corner, i) => [corner, given[i]])),
    }
  },
  schema: {
    anyOf: [{ type: 'number' }, NUMBERS],
    description: 'or [top-left, top-right, bottom-right, bottom-left]',
  },
}

const trim: LayerProperty = {
  fields: ['pathTrim'],
  read({ pathTrim }) {
    const value = pathTrim?.value
    return value && { start: value.x ?? 0, end: value.y ?? 1 }
  },
  toFields(value) {
    const { start = 0, end = 1, ...others } = isObject(value) ? value : value === null ? {} : { value }
    if (Object.keys(others).length > 0) rejectValue('{start, end} (0–1)')
    const [x, y] = [requireNumber(start, 0, 1), requireNumber(end, 0, 1)]
    return { pathTrim: (x === 0 && y === 1 ? null : { value: { x, y } }) as Layer['pathTrim'] }
  },
  schema: { type: 'object', properties: { start: { type: 'number' }, end: { type: 'number' } } },
}

/** Creates a property for a list. If one entry is invalid, the whole list is rejected. */
const createListProperty = (field: ListField, name: string, schema: object): LayerProperty => ({
  fields: [field],
  read: (node) => describeList(field, node[field]),
  toFields(value, { node }) {
    const errors: string[] = []
    const parsed = parseAndMergeList(field, value, name, errors, node)
    if (errors.length > 0 || !parsed) return rejectValue(errors.join('; '))
    return { [field]: parsed }
  },
  schema,
})

const strokeWeight: LayerProperty = {
  fields: ['strokeWeight', 'borderStrokeWeightsIndependent'],
  read: (node) => valueOrDefault(node, 'strokeWeight'),
  // the common weight replaces the weights of the single sides
  toFields: (value) => ({ strokeWeight: requireNumber(value, 0), borderStrokeWeightsIndependent: false }),
}

/**
 * The component properties of an instance. They are defined in the main component, so the caller reads and sets them
 * with a command. `read` and `toFields` therefore do nothing.
 */
const componentProperties: LayerProperty = {
  fields: ['componentPropAssignments', 'type'],
  on: ({ type }) => (type === 'INSTANCE' ? null : 'only for instances'),
  read: () => undefined,
  toFields: () => ({}),
  schema: { type: 'object', description: "An instance's properties by name" },
}

const PAINT_LIST = `"#RRGGBB" for one solid colour, [] for none, or a list of paints (bottom first) — SOLID {color, opacity?}; GRADIENT_LINEAR / RADIAL / ANGULAR / DIAMOND {stops: [{color, position}], transform?}; IMAGE {imageRef, scaleMode?, rotation?, scale?, paintFilter?}; VIDEO {videoRef, imageRef?}; PATTERN {sourceNodeId, patternTileType?, scale?, patternSpacing?, horizontalAlignment?, verticalAlignment?}; NOISE {noiseType, color, density, noiseSize}; every paint takes visible and blendMode. Missing fields take the Design panel's defaults for that type.`

export const paintListSchema = (label: string) => ({
  description: `${label}: ${PAINT_LIST}`,
  anyOf: [
    { type: 'string' },
    { type: 'array', items: { anyOf: [{ type: 'string' }, createRecordSchema('Paint', 1)] } },
  ],
})

const listSchema = (type: string) => ({ type: 'array', items: createRecordSchema(type, 0) })

/** Name of a layer. A text layer is normally named after its characters. This ends when an agent gives it a name. */
const name: LayerProperty = {
  ...APPEARANCE_PROPERTIES.name,
  toFields: (value, { node }) => ({
    name: requireTextWithinLimit(value, true),
    ...(isText(node.type) && { autoRename: false }),
  }),
}

const isBorder = (each: string) => /^stroke(?:Top|Right|Bottom|Left)Weight$/.test(each)
/** Stroke weights of the single sides. They are only shown if the sides differ. */
const BORDERS = Object.fromEntries(
  Object.entries<LayerProperty>(APPEARANCE_PROPERTIES)
    .filter(([each]) => isBorder(each))
    .map(([each, border]): [string, LayerProperty] => [
      each,
      {
        ...border,
        read: (node, parent) => (node.borderStrokeWeightsIndependent ? border.read(node, parent) : undefined),
      },
    ]),
)

export const SHAPE_PROPERTIES = { cornerRadius, trim } satisfies Record<string, LayerProperty>
/**
 * The name and the stroke weights. They are written before the other appearance properties. The common stroke weight
 * comes first, because it resets the weights of the single sides, which may be set afterwards.
 */
export const AGENT_STROKE_PROPERTIES = { strokeWeight, name, ...BORDERS }

export const PAINT_PROPERTIES = {
  fills: createListProperty('fillPaints', 'fills', paintListSchema('Fills')),
  // refers to `fills`, because a second copy of the long schema would cost tokens in every conversation
  strokes: createListProperty('strokePaints', 'strokes', { description: 'As fills' }),
  effects: createListProperty('effects', 'effects', listSchema('Effect')),
  layoutGrids: createListProperty('layoutGrids', 'layoutGrids', listSchema('LayoutGrid')),
  componentProperties,
} satisfies Record<string, LayerProperty>
