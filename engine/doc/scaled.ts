/*
 * Builds a patch holding the fields of one record that change when its layer grows by a factor.
 * The record is only read: nested values are copied with their scaled parts replaced. Fields the
 * record lacks stay out of the patch, apart from a text's font size. Layers inside it aren't
 * visited.
 */
import { SPACING_FIELDS } from '../../src/shared/schema/index.ts'
import type { NodeChange } from '../layer.ts'

/** Fields that grow with a layer when it is scaled as a whole. */
const LENGTHS = [
  'strokeWeight',
  'borderTopWeight',
  'borderRightWeight',
  'borderBottomWeight',
  'borderLeftWeight',
  'cornerRadius',
  'rectangleTopLeftCornerRadius',
  'rectangleTopRightCornerRadius',
  'rectangleBottomRightCornerRadius',
  'rectangleBottomLeftCornerRadius',
  'fontSize',
  'paragraphSpacing',
  'paragraphIndent',
  'listSpacing',
  ...SPACING_FIELDS,
  'gridRowGap',
  'gridColumnGap',
] as const

/**
 * These carry a unit, and values in units other than pixels are left out of the result.
 */
const PIXELS = ['lineHeight', 'letterSpacing'] as const

/** The fields of a layer scaled as a whole: sizes, strokes, radii, type, effects, gaps; `inside` also its place. */
export function scaledFields(
  rec: Readonly<NodeChange>,
  factor: number,
  inside: boolean,
): Partial<NodeChange> {
  const fields: Record<string, unknown> = {}
  for (const name of LENGTHS) if (rec[name] !== undefined) fields[name] = rec[name]! * factor
  // A text without a font size counts as 12, so a factor of 2 writes 24.
  if (rec.type === 'TEXT' && rec.fontSize === undefined) fields.fontSize = 12 * factor
  for (const name of PIXELS) {
    const length = rec[name]
    if (length?.units === 'PIXELS') fields[name] = { ...length, value: (length.value ?? 0) * factor }
  }
  if (rec.size) fields.size = { x: rec.size.x * factor, y: rec.size.y * factor }
  // Only the offset grows; scaling the other four parts too would enlarge the layer twice, as
  // `size` already grows.
  if (inside && rec.transform)
    fields.transform = {
      ...rec.transform,
      m02: rec.transform.m02 * factor,
      m12: rec.transform.m12 * factor,
    }
  if (rec.dashPattern) fields.dashPattern = rec.dashPattern.map((length) => length * factor)
  // Absent parts stay absent, since multiplying undefined would give NaN.
  if (rec.effects)
    fields.effects = rec.effects.map((effect) => ({
      ...effect,
      ...(effect.radius !== undefined && { radius: effect.radius * factor }),
      ...(effect.spread !== undefined && { spread: effect.spread * factor }),
      ...(effect.offset && { offset: { x: effect.offset.x * factor, y: effect.offset.y * factor } }),
    }))
  for (const name of ['minSize', 'maxSize'] as const) {
    const value = rec[name]?.value
    if (value) fields[name] = { value: { x: value.x * factor, y: value.y * factor } }
  }
  // Factors accumulate: 1.5 scaled by 2 becomes 3.
  if (rec.type === 'INSTANCE' && rec.symbolData)
    fields.symbolData = {
      ...rec.symbolData,
      uniformScaleFactor: (rec.symbolData.uniformScaleFactor ?? 1) * factor,
    }
  return fields as Partial<NodeChange>
}
