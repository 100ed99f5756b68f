import {
  type Effect,
  type GridTrackSize,
  type NodeChange,
  type Paint,
  SPACING_FIELDS,
  STROKE_AND_CORNER_LENGTHS,
} from '../schema/index.ts'
import { DYNAMIC_STROKE_DEFAULTS } from './option-ranges.ts'

/** Lengths that change in proportion when a layer is scaled together with its strokes, texts and spacing. */
const SCALED_FIELDS = [
  ...STROKE_AND_CORNER_LENGTHS,
  'fontSize',
  'paragraphSpacing',
  'paragraphIndent',
  'listSpacing',
  ...SPACING_FIELDS,
  'gridRowGap',
  'gridColumnGap',
] as const

const PIXEL_VALUE_FIELDS = ['lineHeight', 'letterSpacing'] as const

type Vector = { x: number; y: number }
const scaleVector = ({ x, y }: Vector, factor: number): Vector => ({ x: x * factor, y: y * factor })

function scaleNumericFields<Field extends string, Item extends { [F in Field]?: number }>(
  item: Item,
  fields: readonly Field[],
  factor: number,
): Item {
  const next = { ...item }
  for (const name of fields) if (item[name] !== undefined) next[name] = (item[name] * factor) as Item[Field]
  return next
}

const GUIDE_LENGTHS = ['offset', 'sectionSize', 'gutterSize'] as const
const EFFECT_LENGTHS = ['radius', 'startRadius', 'spread', 'refractionRadius'] as const

function scaleEffect(effect: Effect, factor: number): Effect {
  const next = scaleNumericFields(effect, EFFECT_LENGTHS, factor)
  for (const name of ['offset', 'noiseSize'] as const)
    if (effect[name]) next[name] = scaleVector(effect[name], factor)
  return next
}

/** Scales a grid column or row with a fixed size. Flexible ones stay as they are. */
function scaleGridTrack(track: GridTrackSize | undefined, factor: number): GridTrackSize {
  const next = { ...track }
  for (const name of ['minSizing', 'maxSizing'] as const)
    if (track?.[name]?.type === 'FIXED') next[name] = scaleNumericFields(track[name], ['value'], factor)
  return next
}

/** Scales tiled images, patterns and noise. All other paints adapt to the layer's size. */
function scalePaint(paint: Paint, factor: number): Paint {
  if (paint.type === 'PATTERN' || paint.imageScaleMode === 'TILE')
    return { ...paint, scale: (paint.scale ?? 1) * factor }
  return paint.noiseSize ? { ...paint, noiseSize: scaleVector(paint.noiseSize, factor) } : paint
}

/** Maps a list like `Array.map`, but returns the same list if no item has changed. */
function mapIfChanged<Item>(items: readonly Item[], scale: (item: Item) => Item): Item[] {
  const next = items.map(scale)
  return next.some((item, i) => item !== items[i]) ? next : (items as Item[])
}

/** Scales the special styles that single points of a path or ranges of a text have. */
function scaleStyleOverrides<Holder extends { styleOverrideTable?: NodeChange[] }>(
  holder: Holder,
  factor: number,
): Holder {
  if (!holder.styleOverrideTable?.length) return holder
  const styleOverrideTable = mapIfChanged(holder.styleOverrideTable, (entry) => {
    const fields = scaleLayerFields(entry, factor, false)
    return Object.keys(fields).length ? { ...entry, ...fields } : entry
  })
  return styleOverrideTable === holder.styleOverrideTable ? holder : { ...holder, styleOverrideTable }
}

/**
 * Returns the fields that change when a layer is scaled in proportion: size, strokes, radii, fonts, effects and
 * spacing. With `scalesPosition`, its position in the parent is scaled, too.
 */
export function scaleLayerFields(
  record: Readonly<NodeChange>,
  factor: number,
  scalesPosition: boolean,
): Partial<NodeChange> {
  const fields: Record<string, unknown> = {}
  for (const name of SCALED_FIELDS) if (record[name] !== undefined) fields[name] = record[name]! * factor
  // complete records may leave out default values, which have to be scaled, too
  if (record.type === 'TEXT' && record.fontSize === undefined) fields.fontSize = 12 * factor
  if (record.type && record.strokePaints?.length && record.strokeWeight === undefined)
    fields.strokeWeight = factor
  for (const name of PIXEL_VALUE_FIELDS) {
    const length = record[name]
    if (length?.units === 'PIXELS') fields[name] = { ...length, value: (length.value ?? 0) * factor }
  }
  if (record.size) fields.size = scaleVector(record.size, factor)
  if (scalesPosition && record.transform)
    fields.transform = {
      ...record.transform,
      m02: record.transform.m02 * factor,
      m12: record.transform.m12 * factor,
    }
  if (record.dashPattern) fields.dashPattern = record.dashPattern.map((length) => length * factor)
  if (record.dynamicStrokeSettings) {
    const { frequency, wiggle, ...rest } = { ...DYNAMIC_STROKE_DEFAULTS, ...record.dynamicStrokeSettings }
    fields.dynamicStrokeSettings = { ...rest, frequency: frequency / factor, wiggle: wiggle * factor }
  }
  if (record.effects) fields.effects = record.effects.map((effect) => scaleEffect(effect, factor))
  for (const name of ['fillPaints', 'strokePaints'] as const) {
    const paints = record[name] && mapIfChanged(record[name], (paint) => scalePaint(paint, factor))
    if (paints !== record[name]) fields[name] = paints
  }
  for (const name of ['vectorData', 'textData'] as const) {
    const table = record[name] && scaleStyleOverrides(record[name], factor)
    if (table !== record[name]) fields[name] = table
  }
  if (record.transformModifiers?.length)
    fields.transformModifiers = record.transformModifiers.map((modifier) =>
      modifier.offset && modifier.unitType !== 'RELATIVE'
        ? { ...modifier, offset: scaleVector(modifier.offset, factor) }
        : modifier,
    )
  if (record.layoutGrids?.length)
    fields.layoutGrids = record.layoutGrids.map((grid) => scaleNumericFields(grid, GUIDE_LENGTHS, factor))
  for (const name of ['gridRowSizes', 'gridColumnSizes'] as const) {
    const entries = record[name]?.entries
    if (entries?.length)
      fields[name] = {
        entries: entries.map((entry) => ({ ...entry, trackSize: scaleGridTrack(entry.trackSize, factor) })),
      }
  }
  for (const name of ['minSize', 'maxSize'] as const) {
    const value = record[name]?.value
    if (value) fields[name] = { value: scaleVector(value, factor) }
  }
  if (record.type === 'INSTANCE' && record.symbolData)
    fields.symbolData = {
      ...record.symbolData,
      uniformScaleFactor: (record.symbolData.uniformScaleFactor ?? 1) * factor,
    }
  return fields as Partial<NodeChange>
}
