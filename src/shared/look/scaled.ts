import {
  type Effect,
  type GridTrackSize,
  type NodeChange,
  OUTLINE_LENGTHS,
  type Paint,
  SPACING_FIELDS,
} from '../schema/index.ts'
import { DYNAMIC_DEFAULTS } from './constants.ts'

/** Lengths that change in proportion when a layer is scaled together with its strokes, texts and spacing. */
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

/** Scales a grid column or row with a fixed size. Flexible ones stay as they are. */
function scaledTrack(track: GridTrackSize | undefined, by: number): GridTrackSize {
  const next = { ...track }
  for (const name of ['minSizing', 'maxSizing'] as const)
    if (track?.[name]?.type === 'FIXED') next[name] = scaledLengths(track[name], ['value'], by)
  return next
}

/** Scales tiled images, patterns and noise. All other paints adapt to the layer's size. */
function scaledPaint(paint: Paint, by: number): Paint {
  if (paint.type === 'PATTERN' || paint.imageScaleMode === 'TILE')
    return { ...paint, scale: (paint.scale ?? 1) * by }
  return paint.noiseSize ? { ...paint, noiseSize: scaledVector(paint.noiseSize, by) } : paint
}

/** Maps a list like `Array.map`, but returns the same list if no item has changed. */
function each<Item>(items: readonly Item[], scale: (item: Item) => Item): Item[] {
  const next = items.map(scale)
  return next.some((item, i) => item !== items[i]) ? next : (items as Item[])
}

/** Scales the styles of single points or ranges of text. */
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

/**
 * Returns the fields that change when a layer is scaled in proportion: size, strokes, radii, fonts, effects and
 * spacing. With `inside`, its position in the parent is scaled, too.
 */
export function scaledFields(
  rec: Readonly<NodeChange>,
  factor: number,
  inside: boolean,
): Partial<NodeChange> {
  const fields: Record<string, unknown> = {}
  for (const name of LENGTHS) if (rec[name] !== undefined) fields[name] = rec[name]! * factor
  // complete records may leave out default values, which have to be scaled, too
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
