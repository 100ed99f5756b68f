/*
 * Converts paints between the document's format and the objects that plugins see, and provides the
 * colour, matrix, enum and variable helpers that the conversion of effects uses too. Each paint is
 * translated according to its type, with defaults filled in on reading and values checked on
 * writing. To write a list, the given paints are parsed, the current ones are converted there and
 * back for comparison, and both go into a merge whose result is checked once more. The two
 * directions have to mirror each other, or an untouched paint would look changed after the round
 * trip.
 */
import { applyPartialWrite } from '../../../../../shared/document/partial-writes.ts'
import { IDENTITY_MATRIX, type Matrix } from '../../../../../shared/geometry/matrix.ts'
import { MAX_STORED_CONTRAST } from '../../../../../shared/look/option-ranges.ts'
import { PAINT_BLEND_MODES } from '../../../../../shared/properties/index.ts'
import type { Color, EngineNodeChange } from '../../../../../shared/schema/index.ts'
import { createAliasData, parseVariableData } from '../../../../../shared/variables/values.ts'
import { hashToBytes, normalizeImageHash } from '../../../images/thumb-hash.ts'
import { clamp, type Fields, isNumber, isObject, numberOr, refuse, undefinedOnApiError } from '../context.ts'

export type Paint = NonNullable<EngineNodeChange['fillPaints']>[number]
type Stop = NonNullable<Paint['stops']>[number]
type Bindings = NonNullable<Paint['colorVar']>

const TRANSPARENT: Color = { r: 0, g: 0, b: 0, a: 0 }
/**
 * Leaves out alpha because requireColor refuses an `a` key for solid paints. With it, a plugin
 * could not write back the colour it has just read.
 */
export const rgb = ({ r, g, b }: Color = TRANSPARENT) => ({ r, g, b })
/**
 * A colour without alpha counts as opaque, but a missing colour becomes TRANSPARENT with alpha 0.
 */
export const rgba = ({ r, g, b, a }: Color = TRANSPARENT) => ({ r, g, b, a: a ?? 1 })
/**
 * Gives the two rows in the order that matrixFromApi expects.
 */
export const matrixToApi = ({ m00, m01, m02, m10, m11, m12 }: Matrix = IDENTITY_MATRIX) => [
  [m00, m01, m02],
  [m10, m11, m12],
]

/**
 * Red, green and blue outside 0 to 1 are refused, while alpha is clamped: r 1.5 is an error, but a
 * 1.5 becomes 1. When alpha isn't allowed, the result is always opaque.
 */
export function requireColor(value: unknown, path: string, allowsAlpha: boolean): Color {
  if (!isObject(value)) return refuse(`${path}: expected an object {r, g, b${allowsAlpha ? ', a' : ''}}`)
  for (const key of ['r', 'g', 'b'] as const) {
    const part = value[key]
    if (!isNumber(part) || part < 0 || part > 1) refuse(`${path}.${key}: expected a number between 0 and 1`)
  }
  // Tests for the key, not its value, so even `a: undefined` is refused.
  if (!allowsAlpha && 'a' in value) refuse(`${path}: Unrecognized key(s) in object: 'a'`)
  // The loop has checked the three channels, but alpha is still unchecked, which is why it goes
  // through numberOr.
  const { r, g, b, a } = value as unknown as Color
  return { r, g, b, a: allowsAlpha ? clamp(numberOr(a, 1), 0, 1) : 1 }
}

/**
 * Accepts exactly two rows of three numbers. Anything else, including a full 3×3 matrix, is
 * refused, so the destructuring below can't meet a missing entry.
 */
export function matrixFromApi(value: unknown, path: string): Matrix {
  const rows = Array.isArray(value) ? (value as unknown[]) : []
  const isRow = (row: unknown) => Array.isArray(row) && row.length === 3 && row.every(isNumber)
  if (rows.length !== 2 || !rows.every(isRow))
    return refuse(`${path}: expected a Transform [[a, b, c], [d, e, f]]`)
  const [[m00, m01, m02], [m10, m11, m12]] = rows as number[][]
  return { m00, m01, m02, m10, m11, m12 }
}

/**
 * Returns `value` if it is one of the allowed names, and fails with an error for the plugin if it isn't. Without a
 * value, returns `fallback`.
 */
export function requireOneOf<Name extends string>(
  value: unknown,
  allowed: readonly Name[],
  path: string,
  fallback: Name,
): Name {
  // Both null and undefined select the fallback. An empty string does not, and fails unless it is
  // in the list.
  const name = (value ?? fallback) as Name
  return allowed.includes(name) ? name : refuse(`${path}: invalid enum value '${String(value)}'`)
}

export const requireBlendMode = (value: unknown, path: string) =>
  requireOneOf(value, PAINT_BLEND_MODES, `${path}.blendMode`, 'NORMAL')

/**
 * Stricter than parseVector for effects: {x: 1} without y is refused instead of being completed.
 * Only null or undefined gives the default.
 */
const requireVector = (value: unknown, path: string, otherwise: { x: number; y: number }) => {
  if (value == null) return otherwise
  if (!isObject(value) || !isNumber(value.x) || !isNumber(value.y)) return refuse(`${path}: expected {x, y}`)
  return { x: value.x, y: value.y }
}

// ---------------------------------------------------------------- variables

export interface Alias {
  type: 'VARIABLE_ALIAS'
  id: string
}

/**
 * Returns the variables that are bound to values of a paint or effect. The result is keyed by the names of these values
 * in the plugin interface, for example `color`.
 */
export function boundVariablesToApi(
  value: object,
  fieldsByApiName: Readonly<Record<string, string>>,
): Record<string, Alias> {
  const bound: Record<string, Alias> = {}
  for (const [name, field] of Object.entries(fieldsByApiName)) {
    // Only data of kind alias is reported. A field that is absent or holds something else gets no
    // entry, so the result can be an empty object.
    const data = parseVariableData((value as Record<string, Bindings | undefined>)[field] as never)
    if (data?.kind === 'alias') bound[name] = { type: 'VARIABLE_ALIAS', id: data.id }
  }
  return bound
}

/**
 * Converts the result of `boundVariablesToApi` back to fields. A plugin can therefore read a list, change one value and
 * write the list back, without detaching the variables of the other values.
 */
export function boundVariablesFromApi(
  value: Fields,
  fieldsByApiName: Readonly<Record<string, string>>,
  variableTypeOf: (name: string) => 'COLOR' | 'FLOAT' = () => 'FLOAT',
): Record<string, unknown> {
  // Bindings are optional, so a missing or malformed object gives no fields instead of an error.
  const given = isObject(value.boundVariables) ? value.boundVariables : {}
  const fields: Record<string, unknown> = {}
  for (const [name, field] of Object.entries(fieldsByApiName)) {
    // Goes through the table and not through the plugin's keys, so names outside the table are
    // ignored. An entry without a string id is dropped silently.
    const alias = given[name]
    if (isObject(alias) && typeof alias.id === 'string')
      fields[field] = createAliasData(variableTypeOf(name), alias.id)
  }
  return fields
}

const PAINT_BINDINGS = { color: 'colorVar' }
/**
 * Needed because boundVariablesFromApi assumes FLOAT by default, while the only binding in
 * PAINT_BINDINGS is a colour.
 */
const asColor = () => 'COLOR' as const

// ---------------------------------------------------------------- paints

const SCALE_MODES = { FILL: 'FILL', FIT: 'FIT', TILE: 'TILE', CROP: 'STRETCH' } as const
/** Adjustments of images, from the name in the plugin interface to the name in documents. */
const FILTERS = {
  exposure: 'exposure',
  contrast: 'contrast',
  saturation: 'vibrance',
  temperature: 'temperature',
  tint: 'tint',
  highlights: 'highlights',
  shadows: 'shadows',
} as const
const TILES = ['RECTANGULAR', 'HORIZONTAL_HEXAGONAL', 'VERTICAL_HEXAGONAL'] as const
const ALIGNMENTS = ['START', 'CENTER', 'END'] as const
export const NOISE_TYPES = ['MONOTONE', 'DUOTONE', 'MULTITONE'] as const
const GRADIENTS = ['GRADIENT_LINEAR', 'GRADIENT_RADIAL', 'GRADIENT_ANGULAR', 'GRADIENT_DIAMOND'] as const
const HALF = { x: 0.5, y: 0.5 }
const NO_GAP = { x: 0, y: 0 }
const FAINT: Color = { r: 0, g: 0, b: 0, a: 0.25 }

/**
 * A paint without a type is read as SOLID. Types that no branch handles, CUSTOM among them, show
 * only the common fields, so their details can survive a write only through the merge in
 * paintsFromApi.
 */
export function paintToApi(paint: Paint): Record<string, unknown> {
  const { type = 'SOLID', visible, opacity = 1, blendMode = 'NORMAL' } = paint
  const common = { type, visible: visible !== false, opacity, blendMode }
  if (type === 'SOLID')
    return { ...common, color: rgb(paint.color), boundVariables: boundVariablesToApi(paint, PAINT_BINDINGS) }
  if (type.startsWith('GRADIENT_')) {
    // stopsVar runs parallel to stops and is matched by index. A stop without an entry there is
    // shown with no bound variables.
    const { stops = [], stopsVar } = paint
    return {
      ...common,
      gradientTransform: matrixToApi(paint.transform),
      gradientStops: stops.map(({ position, color }, i) => ({
        position,
        color: rgba(color),
        boundVariables: boundVariablesToApi(stopsVar?.[i] ?? {}, PAINT_BINDINGS),
      })),
    }
  }
  if (type === 'IMAGE' || type === 'VIDEO') {
    const { imageScaleMode = 'FILL', rotation, paintFilter = {} } = paint
    // The document's STRETCH is CROP for plugins; the other modes keep their names. The branches
    // below compare the translated name.
    const scaleMode = imageScaleMode === 'STRETCH' ? 'CROP' : imageScaleMode
    const filters = Object.entries(FILTERS).flatMap(([name, field]): [string, number][] => {
      const value = paintFilter[field]
      // Zero and missing adjustments are both left out. Contrast is stored on a larger scale: a
      // stored value of half MAX_STORED_CONTRAST reads as 0.5, and anything beyond the maximum
      // reads as 1.
      return value ? [[name, field === 'contrast' ? clamp(value / MAX_STORED_CONTRAST, -1, 1) : value]] : []
    })
    return {
      ...common,
      scaleMode,
      imageHash: normalizeImageHash(paint.image?.hash) ?? null,
      ...(type === 'VIDEO' && { videoHash: normalizeImageHash(paint.video?.hash) ?? null }),
      ...(scaleMode === 'CROP' && { imageTransform: matrixToApi(paint.transform) }),
      ...(scaleMode === 'TILE' && { scalingFactor: paint.scale ?? 1 }),
      ...(rotation && { rotation }),
      filters: Object.fromEntries(filters),
    }
  }
  if (type === 'PATTERN')
    return {
      ...common,
      sourceNodeId: paint.sourceNodeId,
      tileType: paint.patternTileType ?? 'RECTANGULAR',
      scalingFactor: paint.scale ?? 1,
      spacing: paint.patternSpacing ?? NO_GAP,
      horizontalAlignment: paint.horizontalAlignment ?? 'START',
      verticalAlignment: paint.verticalAlignment ?? 'START',
    }
  if (type === 'NOISE')
    return {
      ...common,
      color: rgba(paint.color),
      noiseType: paint.noiseType ?? 'MONOTONE',
      density: paint.density ?? 1,
      noiseSize: paint.noiseSize ?? HALF,
    }
  // Reached by CUSTOM and by types without a branch above.
  return common
}

/**
 * Returns undefined for a missing hash, so that the caller omits the field, but refuses a value
 * that can't be normalized. The document stores bytes, the plugin interface uses the normalized
 * hash.
 */
const hashField = (value: unknown, path: string) => {
  if (value == null) return undefined
  const hash = normalizeImageHash(value)
  return hash ? { hash: hashToBytes(hash) } : refuse(`${path}: expected the hash of an image`)
}

/**
 * Each stop must have a valid colour, while a missing position falls back to a default. `path` is
 * that of the paint; the stop's index is added for errors.
 */
function gradientStopsFromApi(value: unknown, path: string): Pick<Paint, 'stops' | 'stopsVar'> {
  if (!Array.isArray(value)) return refuse(`${path}.gradientStops: required`)
  const stops = value.map((stop: unknown, i): Stop & { colorVar?: Bindings } => {
    const given = isObject(stop) ? stop : {}
    const color = requireColor(given.color, `${path}.gradientStops[${i}].color`, true)
    return {
      position: numberOr(given.position),
      color,
      ...boundVariablesFromApi(given, PAINT_BINDINGS, asColor),
    }
  })
  // When at least one stop has a variable, stopsVar receives all stops, bound or not. With three
  // stops and only the second bound it still has three entries, which keeps the indexes that
  // paintToApi relies on.
  const bound = stops.some(({ colorVar }) => colorVar)
  return {
    stops: stops.map(({ color, position }) => ({ color, position })),
    ...(bound && { stopsVar: stops as Paint['stopsVar'] }),
  }
}

/**
 * Fields that the plugin leaves out, such as the hash, scale or rotation, are omitted from the
 * result and not set to a default. The scale mode and transform always get a value.
 */
function mediaPaintFromApi(value: Fields, type: 'IMAGE' | 'VIDEO', path: string): Paint {
  const mode = String(value.scaleMode ?? 'FILL')
  // Object.hasOwn keeps inherited names such as `toString` from passing as a scale mode.
  if (!Object.hasOwn(SCALE_MODES, mode)) refuse(`${path}.scaleMode: invalid enum value '${mode}'`)
  const image = hashField(value.imageHash, `${path}.imageHash`)
  // A videoHash on an image paint is ignored, even if it is malformed.
  const video = type === 'VIDEO' ? hashField(value.videoHash, `${path}.videoHash`) : undefined
  const given = isObject(value.filters) ? value.filters : null
  // Reverses the contrast scaling of paintToApi: 0.5 is stored as half of MAX_STORED_CONTRAST, and
  // 3 is first limited to 1. Amounts that aren't numbers are skipped, but an explicit 0 is stored.
  const filters = Object.entries(FILTERS).flatMap(([name, field]): [string, number][] => {
    const amount = given?.[name]
    if (!isNumber(amount)) return []
    return [[field, field === 'contrast' ? clamp(amount, -1, 1) * MAX_STORED_CONTRAST : amount]]
  })
  return {
    type,
    imageScaleMode: SCALE_MODES[mode as keyof typeof SCALE_MODES],
    transform:
      value.imageTransform == null
        ? IDENTITY_MATRIX
        : matrixFromApi(value.imageTransform, `${path}.imageTransform`),
    ...(image && { image }),
    ...(video && { video }),
    ...(isNumber(value.scalingFactor) && { scale: value.scalingFactor }),
    ...(isNumber(value.rotation) && { rotation: value.rotation }),
    ...(given && { paintFilter: Object.fromEntries(filters) }),
  }
}

/**
 * Blend mode and opacity are handled before the type, so a paint with a wrong blend mode and a
 * wrong type reports the blend mode. An opacity of 1.4 becomes 1.
 */
export function paintFromApi(value: unknown, path: string): Paint {
  if (!isObject(value)) return refuse(`${path}: expected a Paint object`)
  const blendMode = requireBlendMode(value.blendMode, path)
  const type = String(value.type ?? '')
  const opacity = clamp(numberOr(value.opacity, 1), 0, 1)
  const common = { visible: value.visible !== false, opacity, blendMode }
  switch (type) {
    case 'SOLID':
      return {
        type,
        ...common,
        color: requireColor(value.color, `${path}.color`, false),
        ...boundVariablesFromApi(value, PAINT_BINDINGS, asColor),
      }
    // Accepted here without a customEffectId because this function sees one paint alone.
    // paintsFromApi refuses it later if the merge has supplied no id.
    case 'CUSTOM':
      return { type, ...common }
    case 'IMAGE':
    case 'VIDEO':
      return { ...mediaPaintFromApi(value, type, path), ...common }
    case 'NOISE':
      return {
        type,
        ...common,
        color: requireColor(value.color ?? FAINT, `${path}.color`, true),
        noiseType: requireOneOf(value.noiseType, NOISE_TYPES, `${path}.noiseType`, 'MONOTONE'),
        density: numberOr(value.density, 1),
        noiseSize: requireVector(value.noiseSize, `${path}.noiseSize`, HALF),
      }
    case 'PATTERN':
      // refuse does not narrow the type for the compiler, hence the cast below.
      if (typeof value.sourceNodeId !== 'string') refuse(`${path}.sourceNodeId: required`)
      return {
        type,
        ...common,
        sourceNodeId: value.sourceNodeId as string,
        patternTileType: requireOneOf(value.tileType, TILES, `${path}.tileType`, 'RECTANGULAR'),
        scale: numberOr(value.scalingFactor, 1),
        patternSpacing: requireVector(value.spacing, `${path}.spacing`, NO_GAP),
        horizontalAlignment: requireOneOf(
          value.horizontalAlignment,
          ALIGNMENTS,
          `${path}.horizontalAlignment`,
          'START',
        ),
        verticalAlignment: requireOneOf(
          value.verticalAlignment,
          ALIGNMENTS,
          `${path}.verticalAlignment`,
          'START',
        ),
      }
  }
  // Every type without a case above ends here, including a missing one, which has become an empty
  // string. Only the four listed gradients pass; the prefix alone is not enough, unlike in
  // paintToApi.
  if (!GRADIENTS.includes(type as never)) return refuse(`${path}.type: invalid enum value '${type}'`)
  const { gradientTransform: transform } = value
  return {
    type: type as Paint['type'],
    ...common,
    transform: transform == null ? IDENTITY_MATRIX : matrixFromApi(transform, `${path}.gradientTransform`),
    ...gradientStopsFromApi(value.gradientStops, path),
  }
}

export const paintsToApi = (paints: readonly Paint[] | undefined) => (paints ?? []).map(paintToApi)

/**
 * Gives the form a current paint takes after a plugin reads it and writes it back unchanged. The
 * path is empty because an error isn't reported to the plugin; the result is undefined instead.
 */
const convertThereAndBack = (paint: Paint) => undefinedOnApiError(() => paintFromApi(paintToApi(paint), ''))

/**
 * Converts paints from the plugin interface to the document's format. Details of `currentPaints` that plugins can't see
 * are kept, for example shaders, the volume of videos and variables.
 */
export function paintsFromApi(
  value: unknown,
  propertyName: string,
  currentPaints: readonly Paint[] = [],
): Paint[] {
  if (!Array.isArray(value)) return refuse(`in set_${propertyName}: Expected an array of paints`)
  // All given paints are parsed before the merge, so one invalid paint makes the whole write fail.
  const given = value.map((each: unknown, i) => paintFromApi(each, `${propertyName}[${i}]`))
  // The second and third arguments must have the same order and length, since each converted paint
  // belongs to the current paint at its index.
  const paints = applyPartialWrite('Paint', [...currentPaints], currentPaints.map(convertThereAndBack), given)
  // plugins can keep an existing shader, but they can't create one
  const unknown = paints.findIndex(({ type, customEffectId }) => type === 'CUSTOM' && !customEffectId)
  // The index is that of the merged list, which is also the list that is returned.
  if (unknown >= 0) refuse(`${propertyName}[${unknown}].type: invalid enum value 'CUSTOM'`)
  return paints
}
