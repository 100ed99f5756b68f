import {
  type Effect,
  type GridTrackSize,
  type NodeChange,
  OUTLINE_LENGTHS,
  type Paint,
  SPACING_FIELDS,
} from '../schema/index.ts'
import { DYNAMIC_DEFAULTS } from './constants.ts'

/** Fields that grow with a layer when it is scaled as a whole. */
const LENGTHS = [
  ...OUTLINE_LENGTHS,
  'fontSize',
  'paragraphSpacing',
  'paragraphIndent',
  'listSpacing',
  ...SPACING_FIELDS,
  'gridRowGap',
  'gridColumnGap',
] as const

const PIXELS = ['lineHeight', 'letterSpacing'] as const

type Vector = { x: number; y: number }
const scaledVector = ({ x, y }: Vector, by: number): Vector => ({ x: x * by, y: y * by })

function scaledLengths<Field extends string, Item extends { [F in Field]?: number }>(
  item: Item,
  fields: readonly Field[],
  by: number,
): Item {
  const next = { ...item }
  for (const name of fields) if (item[name] !== undefined) next[name] = (item[name] * by) as Item[Field]
  return next
}

const GUIDES = ['offset', 'sectionSize', 'gutterSize'] as const
const REACHES = ['radius', 'startRadius', 'spread', 'refractionRadius'] as const

function scaledEffect(effect: Effect, by: number): Effect {
  const next = scaledLengths(effect, REACHES, by)
  for (const name of ['offset', 'noiseSize'] as const)
    if (effect[name]) next[name] = scaledVector(effect[name], by)
  return next
}

/** Shares of the room stay as they are. */
function scaledTrack(track: GridTrackSize | undefined, by: number): GridTrackSize {
  const next = { ...track }
  for (const name of ['minSizing', 'maxSizing'] as const)
    if (track?.[name]?.type === 'FIXED') next[name] = scaledLengths(track[name], ['value'], by)
  return next
}

/** Tiles and grains have sizes of their own; all other paints fill the layer's box. */
function scaledPaint(paint: Paint, by: number): Paint {
  if (paint.type === 'PATTERN' || paint.imageScaleMode === 'TILE')
    return { ...paint, scale: (paint.scale ?? 1) * by }
  return paint.noiseSize ? { ...paint, noiseSize: scaledVector(paint.noiseSize, by) } : paint
}

/** The same list when nothing in it changes. */
function each<Item>(items: readonly Item[], scale: (item: Item) => Item): Item[] {
  const next = items.map(scale)
  return next.some((item, i) => item !== items[i]) ? next : (items as Item[])
}

/** The looks of single points or words. */
function scaledTable<Holder extends { styleOverrideTable?: NodeChange[] }>(
  holder: Holder,
  by: number,
): Holder {
  if (!holder.styleOverrideTable?.length) return holder
  const styleOverrideTable = each(holder.styleOverrideTable, (entry) => {
    const fields = scaledFields(entry, by, false)
    return Object.keys(fields).length ? { ...entry, ...fields } : entry
  })
  return styleOverrideTable === holder.styleOverrideTable ? holder : { ...holder, styleOverrideTable }
}

/** The fields of a layer scaled as a whole: sizes, strokes, radii, type, effects, gaps; `inside` also its place. */
export function scaledFields(
  rec: Readonly<NodeChange>,
  factor: number,
  inside: boolean,
): Partial<NodeChange> {
  const fields: Record<string, unknown> = {}
  for (const name of LENGTHS) if (rec[name] !== undefined) fields[name] = rec[name]! * factor
  // whole records may leave out what is usual
  if (rec.type === 'TEXT' && rec.fontSize === undefined) fields.fontSize = 12 * factor
  if (rec.type && rec.strokePaints?.length && rec.strokeWeight === undefined) fields.strokeWeight = factor
  for (const name of PIXELS) {
    const length = rec[name]
    if (length?.units === 'PIXELS') fields[name] = { ...length, value: (length.value ?? 0) * factor }
  }
  if (rec.size) fields.size = scaledVector(rec.size, factor)
  if (inside && rec.transform)
    fields.transform = {
      ...rec.transform,
      m02: rec.transform.m02 * factor,
      m12: rec.transform.m12 * factor,
    }
  if (rec.dashPattern) fields.dashPattern = rec.dashPattern.map((length) => length * factor)
  if (rec.dynamicStrokeSettings) {
    const { frequency, wiggle, ...rest } = { ...DYNAMIC_DEFAULTS, ...rec.dynamicStrokeSettings }
    fields.dynamicStrokeSettings = { ...rest, frequency: frequency / factor, wiggle: wiggle * factor }
  }
  if (rec.effects) fields.effects = rec.effects.map((effect) => scaledEffect(effect, factor))
  for (const name of ['fillPaints', 'strokePaints'] as const) {
    const paints = rec[name] && each(rec[name], (paint) => scaledPaint(paint, factor))
    if (paints !== rec[name]) fields[name] = paints
  }
  for (const name of ['vectorData', 'textData'] as const) {
    const table = rec[name] && scaledTable(rec[name], factor)
    if (table !== rec[name]) fields[name] = table
  }
  if (rec.transformModifiers?.length)
    fields.transformModifiers = rec.transformModifiers.map((modifier) =>
      modifier.offset && modifier.unitType !== 'RELATIVE'
        ? { ...modifier, offset: scaledVector(modifier.offset, factor) }
        : modifier,
    )
  if (rec.layoutGrids?.length)
    fields.layoutGrids = rec.layoutGrids.map((grid) => scaledLengths(grid, GUIDES, factor))
  for (const name of ['gridRowSizes', 'gridColumnSizes'] as const) {
    const entries = rec[name]?.entries
    if (entries?.length)
      fields[name] = {
        entries: entries.map((entry) => ({ ...entry, trackSize: scaledTrack(entry.trackSize, factor) })),
      }
  }
  for (const name of ['minSize', 'maxSize'] as const) {
    const value = rec[name]?.value
    if (value) fields[name] = { value: scaledVector(value, factor) }
  }
  if (rec.type === 'INSTANCE' && rec.symbolData)
    fields.symbolData = {
      ...rec.symbolData,
      uniformScaleFactor: (rec.symbolData.uniformScaleFactor ?? 1) * factor,
    }
  return fields as Partial<NodeChange>
}
