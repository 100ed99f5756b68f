import { CORNER_FIELDS, cornerOf, effective } from '../../../document/absent.ts'
import { isText } from '../../../document/kinds.ts'
import { sameValue } from '../../../document/values.ts'
import { isObject } from '../../../json.ts'
import { type Layer, LOOKS, needNum, type Property, reject } from '../../../properties/index.ts'
import { needShort } from '../limits.ts'
import { structSchema } from '../schemas.ts'
import { type ListField, parseList, tellList } from './lists.ts'

/** What agents alone have, or write in another form than plugins do. */

const NUMBERS = { type: 'array', items: { type: 'number' } }

const isNumbers = (value: unknown, ...lengths: number[]): value is number[] =>
  Array.isArray(value) && lengths.includes(value.length) && value.every(Number.isFinite)

/** Lengths of sides or corners: as large as any other number of a layer. */
function needLengths(values: readonly number[]): void {
  if (values.some((value) => value < 0)) reject('0 or more')
  for (const value of values) needNum(value)
}

const SIDES = [
  'stackVerticalPadding',
  'stackPaddingRight',
  'stackPaddingBottom',
  'stackHorizontalPadding',
] as const

export const padding: Property = {
  fields: SIDES,
  read(node) {
    const each = SIDES.map((side) => effective(node, side))
    return each.every((side) => side === each[0]) ? each[0] : each
  },
  write(value) {
    const given = typeof value === 'number' && Number.isFinite(value) ? [value, value] : value
    if (!isNumbers(given, 2, 4))
      return reject('a number, [vertical, horizontal] or [top, right, bottom, left]')
    needLengths(given)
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

function radiiOf(node: Layer): number | number[] {
  const each = CORNER_FIELDS.map((corner) => cornerOf(node, corner))
  return each.every((radius) => radius === each[0]) ? each[0]! : each
}

const cornerRadius: Property = {
  fields: ['cornerRadius', 'rectangleCornerRadiiIndependent', ...CORNER_FIELDS],
  read: radiiOf,
  write(value, { node }) {
    // said for each corner, a component's would come before that of an instance for all
    if (sameValue(value, radiiOf(node))) return {}
    const given = typeof value === 'number' ? [value, value, value, value] : value
    if (!isNumbers(given, 4)) return reject('a number, or [top-left, top-right, bottom-right, bottom-left]')
    needLengths(given)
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

const trim: Property = {
  fields: ['pathTrim'],
  read({ pathTrim }) {
    const value = pathTrim?.value
    return value && { start: value.x ?? 0, end: value.y ?? 1 }
  },
  write(value) {
    const { start = 0, end = 1, ...others } = isObject(value) ? value : value === null ? {} : { value }
    if (Object.keys(others).length > 0) reject('{start, end} (0–1)')
    const [x, y] = [needNum(start, 0, 1), needNum(end, 0, 1)]
    return { pathTrim: (x === 0 && y === 1 ? null : { value: { x, y } }) as Layer['pathTrim'] }
  },
  schema: { type: 'object', properties: { start: { type: 'number' }, end: { type: 'number' } } },
}

/** A list that is refused as a whole when any part of it is wrong. */
const list = (field: ListField, name: string, schema: object): Property => ({
  fields: [field],
  read: (node) => tellList(field, node[field]),
  write(value, { node }) {
    const errors: string[] = []
    const parsed = parseList(field, value, name, errors, node)
    if (errors.length > 0 || !parsed) return reject(errors.join('; '))
    return { [field]: parsed }
  },
  schema,
})

const strokeWeight: Property = {
  fields: ['strokeWeight', 'borderStrokeWeightsIndependent'],
  read: (node) => effective(node, 'strokeWeight'),
  // one weight for all sides takes their own away
  write: (value) => ({ strokeWeight: needNum(value, 0), borderStrokeWeightsIndependent: false }),
}

/** Set by a command after the write, since they lie in the instance's main; whoever writes reads them, too. */
const componentProperties: Property = {
  fields: ['componentPropAssignments', 'type'],
  on: ({ type }) => (type === 'INSTANCE' ? null : 'only for instances'),
  read: () => undefined,
  write: () => ({}),
  schema: { type: 'object', description: "An instance's properties by name" },
}

const PAINT_LIST = `"#RRGGBB" for one solid colour, [] for none, or a list of paints (bottom first) — SOLID {color, opacity?}; GRADIENT_LINEAR / RADIAL / ANGULAR / DIAMOND {stops: [{color, position}], transform?}; IMAGE {imageRef, scaleMode?, rotation?, scale?, paintFilter?}; VIDEO {videoRef, imageRef?}; PATTERN {sourceNodeId, patternTileType?, scale?, patternSpacing?, horizontalAlignment?, verticalAlignment?}; NOISE {noiseType, color, density, noiseSize}; every paint takes visible and blendMode. Missing fields take the Design panel's defaults for that type.`

/** The schema of fills and strokes. */
export const paintList = (what: string) => ({
  description: `${what}: ${PAINT_LIST}`,
  anyOf: [
    { type: 'string' },
    { type: 'array', items: { anyOf: [{ type: 'string' }, structSchema('Paint', 1)] } },
  ],
})

const each = (type: string) => ({ type: 'array', items: structSchema(type, 0) })

/** A name that somebody gives stays, whatever the text says later. */
const name: Property = {
  ...LOOKS.name,
  write: (value, { node }) => ({
    name: needShort(value, true),
    ...(isText(node.type) && { autoRename: false }),
  }),
}

const isBorder = (each: string) => /^stroke(?:Top|Right|Bottom|Left)Weight$/.test(each)
/** Only where the sides differ. */
const BORDERS = Object.fromEntries(
  Object.entries<Property>(LOOKS)
    .filter(([each]) => isBorder(each))
    .map(([each, border]): [string, Property] => [
      each,
      {
        ...border,
        read: (node, parent) => (node.borderStrokeWeightsIndependent ? border.read(node, parent) : undefined),
      },
    ]),
)

export const SHAPES = { cornerRadius, trim } satisfies Record<string, Property>
/** Before the other looks: one weight for all sides takes away those that each of them had. */
export const OWN_LOOKS = { strokeWeight, name, ...BORDERS }

export const PAINTED = {
  fills: list('fillPaints', 'fills', paintList('Fills')),
  // a second copy of that schema would be read in every conversation
  strokes: list('strokePaints', 'strokes', { description: 'As fills' }),
  effects: list('effects', 'effects', each('Effect')),
  layoutGrids: list('layoutGrids', 'layoutGrids', each('LayoutGrid')),
  componentProperties,
} satisfies Record<string, Property>
