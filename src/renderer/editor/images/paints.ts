/*
 * Converts document paints to the form the colour picker works with and back, and makes the edits
 * that bypass that form: quarter turns of gradients, image adjustments and shader parameters. A
 * picker edit goes through `toPickerPaint` and then `applyPickerPaint`, which needs the original
 * paint as well, because the picker's form leaves fields out. Adjustments and shader values are
 * stored sparsely: a missing entry means 0 or the preset's initial value. The swatch functions
 * turn the same data into CSS, with a plain background where there is nothing to show.
 */
import { rgbToHex } from '../../../shared/design/color.ts'
import {
  isGradient,
  isMedia,
  PAINT_TYPES,
  type PaintType,
  type PickerPaint,
  previewPaintCss,
} from '../../../shared/design/paint.ts'
import { findShaderPreset, type ShaderParam } from '../../../shared/look/shader-presets.ts'
import type { EngineNodeChange } from '../../../shared/schema/index.ts'
import { hashToBytes, type ImagePreviews, normalizeImageHash, placeholderFields } from './thumb-hash.ts'

/** Reading and changing paints, which are the fills and strokes of layers. A changed paint is always a new object. */

export type Paint = NonNullable<EngineNodeChange['fillPaints']>[number]
type Matrix = NonNullable<Paint['transform']>
type Color = { r: number; g: number; b: number; a: number }

export const IDENTITY_MATRIX: Matrix = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }
/** The transform of a new linear gradient, which runs from the top of the layer to its bottom. */
export const DEFAULT_LINEAR_TRANSFORM: Matrix = { m00: 0, m01: 1, m02: 0, m10: -1, m11: 0, m12: 1 }

/**
 * Also fills in channels that a stored colour lacks, so a colour without alpha counts as opaque.
 */
const BLACK: Color = { r: 0, g: 0, b: 0, a: 1 }
const PLAIN_SWATCH = 'var(--vuzir-color-bg-tertiary)'

export const isImageLike = (paint: Pick<Paint, 'type'>): boolean =>
  paint.type === 'IMAGE' || paint.type === 'VIDEO'
export const isGradientType = (type: string | undefined): boolean => type?.startsWith('GRADIENT_') ?? false
/**
 * Gives null for other paint types, and also when the hash is missing or can't be normalized.
 */
export const paintImageHash = (paint: Paint): string | null =>
  (isImageLike(paint) && normalizeImageHash(paint.image?.hash)) || null

/** Returns the paint that shows an imported image. */
export function createImagePaint(
  imageHash: string,
  size: { width: number; height: number } & ImagePreviews,
  name?: string,
): Paint {
  return {
    type: 'IMAGE',
    image: { hash: hashToBytes(imageHash), ...(name ? { name } : {}) },
    imageScaleMode: 'FILL',
    opacity: 1,
    visible: true,
    blendMode: 'NORMAL',
    transform: IDENTITY_MATRIX,
    originalImageWidth: size.width,
    originalImageHeight: size.height,
    ...placeholderFields(size),
  } as Paint
}

// ---------------------------------------------------------------- converting paints for the colour picker and back

const IMAGE_FIELDS = [
  'image',
  'imageThumbnail',
  'animatedImage',
  'animationFrame',
  'video',
  'imageScaleMode',
  'originalImageWidth',
  'originalImageHeight',
  'thumbHash',
  'paintFilter',
  'rotation',
] as const satisfies readonly (keyof Paint)[]
/**
 * `scale` also belongs to tiled images, so this list can't be deleted blindly when a paint stops
 * being a pattern.
 */
const PATTERN_FIELDS = [
  'sourceNodeId',
  'scale',
  'spacing',
  'patternSpacing',
  'patternTileType',
  'horizontalAlignment',
  'verticalAlignment',
] as const satisfies readonly (keyof Paint)[]

/**
 * Changes the paint it is given, so pass it a copy and not a paint of the document.
 */
function deleteFields(paint: Paint, fields: readonly (keyof Paint)[]): void {
  for (const field of fields) delete paint[field]
}

/**
 * Converts an image's scale mode for the colour picker. The mode of an image that the user positions freely is called
 * `STRETCH` in documents, but `CROP` in the picker.
 */
const toScaleMode = (mode: string | undefined) => (mode === 'STRETCH' ? 'CROP' : (mode ?? 'FILL'))
/**
 * The reverse of `toScaleMode`. A missing mode becomes `FILL` in both directions.
 */
const fromScaleMode = (mode: string | undefined) => (mode === 'CROP' ? 'STRETCH' : (mode ?? 'FILL'))

export function toPickerPaint(paint: Paint): PickerPaint {
  const type = PAINT_TYPES.find((known) => known === paint.type) ?? 'SOLID'
  // `PASS_THROUGH` is left out of the picker's paint. `applyPickerPaint` then finds no blend mode
  // there and keeps the original's.
  const base: PickerPaint = {
    type,
    opacity: paint.opacity ?? 1,
    ...(paint.blendMode && paint.blendMode !== 'PASS_THROUGH' ? { blendMode: paint.blendMode } : {}),
  }
  // Alpha is fixed at 1 because transparency travels in `opacity`.
  if (type === 'SOLID') return { ...base, color: { ...BLACK, ...paint.color, a: 1 } }
  if (isMedia(base)) return { ...base, imageScaleMode: toScaleMode(paint.imageScaleMode) }
  if (type === 'PATTERN') {
    const spacing = paint.spacing ?? 0
    return {
      ...base,
      scale: paint.scale ?? 1,
      patternSpacing: { ...(paint.patternSpacing ?? { x: spacing, y: spacing }) },
      patternTileType: paint.patternTileType ?? 'RECTANGULAR',
      horizontalAlignment: paint.horizontalAlignment ?? 'START',
      verticalAlignment: paint.verticalAlignment ?? 'START',
    }
  }
  const { interpolationColorSpace: space, interpolationHueMethod: method } = paint
  return {
    ...base,
    stops: (paint.stops ?? []).map(({ color, position }) => ({ color: { ...BLACK, ...color }, position })),
    ...(space && space !== 'DEFAULT' ? { interpolationColorSpace: space } : {}),
    ...(method ? { interpolationHueMethod: method } : {}),
  }
}

/**
 * Converts a paint from the colour picker to one for the document. Fields that the picker doesn't know are copied from
 * `original`, the paint that is being replaced.
 */
export function applyPickerPaint(original: Paint, next: PickerPaint): Paint {
  // The copy is shallow: deleting or replacing its fields leaves `original` intact, but nested
  // objects are still shared and must not be changed in place.
  const paint = { ...original, type: next.type, opacity: next.opacity ?? original.opacity ?? 1 } as Paint
  const { type } = next
  const same = (check: (type: PaintType | string | undefined) => boolean) =>
    check(original.type) && check(type)
  // Needed apart from `IMAGE_FIELDS`, which stay when a video paint becomes an image paint.
  if (type !== 'VIDEO') delete paint.video
  if (original.type === 'CUSTOM') deleteFields(paint, ['customEffectId', 'componentPropAssignments'])
  // Tiled images also have a `scale`, so keep it while the paint remains an image.
  if (type !== 'PATTERN' && !(isImageLike(original) && isMedia(next))) deleteFields(paint, PATTERN_FIELDS)
  if (next.blendMode) paint.blendMode = next.blendMode as Paint['blendMode']
  // Cleared for every type and set again below for gradients only. Otherwise, going back to the
  // default colour space, which the picker's paint leaves out, would keep the old one.
  deleteFields(paint, ['interpolationColorSpace', 'interpolationHueMethod'])
  if (!isMedia(next)) deleteFields(paint, IMAGE_FIELDS)
  if (type !== 'SOLID') delete paint.color
  if (!isGradient(next)) delete paint.stops

  if (type === 'SOLID') {
    // Without a colour from the picker, the original's is used, and black if it had none, as after
    // a gradient.
    paint.color = next.color ? { ...next.color, a: 1 } : (original.color ?? BLACK)
    if (original.type !== 'SOLID') delete paint.transform
  } else if (type === 'PATTERN') {
    paint.scale = next.scale ?? 1
    // Written even when the original only had `spacing`, which stays in the copy. `toPickerPaint`
    // prefers this field.
    paint.patternSpacing = next.patternSpacing ?? { x: 0, y: 0 }
    paint.patternTileType = next.patternTileType ?? 'RECTANGULAR'
    paint.horizontalAlignment = next.horizontalAlignment ?? 'START'
    paint.verticalAlignment = next.verticalAlignment ?? 'START'
    if (original.type !== 'PATTERN') paint.transform = IDENTITY_MATRIX
  } else if (isMedia(next)) {
    paint.imageScaleMode = fromScaleMode(next.imageScaleMode) as Paint['imageScaleMode']
    if (!isImageLike(original)) paint.transform = IDENTITY_MATRIX
  } else {
    paint.stops = (next.stops ?? []).map(({ color, position }) => ({ color: { ...color }, position }))
    const { interpolationColorSpace: space, interpolationHueMethod: method } = next
    if (space && space !== 'DEFAULT') paint.interpolationColorSpace = space
    if (method) paint.interpolationHueMethod = method
    // Going from one gradient type to another keeps the direction the user has set. Only a paint
    // that wasn't a gradient gets a starting transform.
    if (!same(isGradientType)) {
      paint.transform = type === 'GRADIENT_LINEAR' ? DEFAULT_LINEAR_TRANSFORM : IDENTITY_MATRIX
    }
  }
  return paint
}

/** Returns a CSS background that previews a paint. `imageUrl` is null until the paint's image has loaded. */
export function paintSwatchCss(paint: Paint, imageUrl: string | null): string {
  if (isImageLike(paint)) return imageUrl ? `center / cover no-repeat url("${imageUrl}")` : PLAIN_SWATCH
  if (isGradientType(paint.type)) return previewPaintCss(toPickerPaint(paint))
  if (paint.type === 'PATTERN') return PLAIN_SWATCH
  if (paint.type === 'CUSTOM') return shaderSwatchCss(paint)
  // Solids end up here, and so does any type not handled above, in line with `toPickerPaint`,
  // which treats unknown types as solids.
  return rgbToHex(paint.color ?? BLACK)
}

/**
 * Multiplies the transform by the matrix that maps (x, y) to (y, 1 - x), a quarter turn about the
 * centre (0.5, 0.5). Starting from the identity, this gives m01 = 1, m10 = -1 and m12 = 1, which
 * is `DEFAULT_LINEAR_TRANSFORM`. Four turns lead back to the start.
 */
export function rotateGradient90(paint: Paint): Paint {
  const { m00, m01, m02, m10, m11, m12 } = paint.transform ?? IDENTITY_MATRIX
  // Subtract from 0 instead of negating, because the result could be -0, which some comparisons treat as different from
  // 0.
  const transform = { m00: 0 - m01, m01: m00, m02: m01 + m02, m10: 0 - m11, m11: m10, m12: m11 + m12 }
  return { ...paint, transform }
}

// ---------------------------------------------------------------- adjusting the colours of images

export const IMAGE_ADJUSTMENTS = [
  { field: 'exposure', label: 'Exposure' },
  { field: 'contrast', label: 'Contrast' },
  { field: 'vibrance', label: 'Saturation' },
  { field: 'temperature', label: 'Temperature' },
  { field: 'tint', label: 'Tint' },
  { field: 'highlights', label: 'Highlights' },
  { field: 'shadows', label: 'Shadows' },
] as const
export type Adjustment = (typeof IMAGE_ADJUSTMENTS)[number]['field']

/**
 * The stored value at the slider's end. Reading divides by it and writing multiplies by it, so a
 * contrast of 50 is stored as 0.15 and read as 50 again.
 */
const adjustmentRange = (field: Adjustment) => (field === 'contrast' ? 0.3 : 1)

/** Returns the position of an adjustment's slider, from -100 to 100. */
export const adjustmentValue = (paint: Paint, field: Adjustment): number =>
  Math.round(((paint.paintFilter?.[field] ?? 0) / adjustmentRange(field)) * 100)

export function withImageAdjustment(paint: Paint, field: Adjustment, percent: number): Paint {
  // Clamped before scaling, so a percentage beyond ±100 is stored as the end of the range.
  const value = Math.min(1, Math.max(-1, percent / 100)) * adjustmentRange(field)
  const { [field]: _, ...others } = paint.paintFilter ?? {}
  const paintFilter = value === 0 ? others : { ...others, [field]: value }
  const { paintFilter: __, ...rest } = paint
  // An empty `paintFilter` is dropped entirely, so a paint whose adjustments are all back at 0
  // equals one that was never adjusted.
  return Object.keys(paintFilter).length > 0 ? { ...rest, paintFilter } : rest
}

// ---------------------------------------------------------------- shader fills

export type ShaderValue = number | boolean | Color
type Assignment = NonNullable<Paint['componentPropAssignments']>[number]

const presetOf = (paint: Paint) => findShaderPreset(shaderKeyOf(paint))
const shaderKeyOf = ({ customEffectId: id }: Paint): string | undefined =>
  (id as { assetRef?: { key?: string } } | undefined)?.assetRef?.key

/**
 * Colours are stored under `varValue`, while toggles and numbers go under `value`. `shaderValue`
 * reads from the same places, so the two must change together.
 */
function createShaderAssignment(param: Pick<ShaderParam, 'id' | 'type'>, value: ShaderValue): Assignment {
  const defID = `0:${param.id}`
  if (param.type === 'color') {
    const colorValue = { ...BLACK, ...(value as Color) }
    return {
      defID,
      varValue: { dataType: 'COLOR', resolvedDataType: 'COLOR', value: { colorValue } },
    } as Assignment
  }
  return {
    defID,
    value: param.type === 'toggle' ? { boolValue: value === true } : { floatValue: Number(value) },
  }
}

/**
 * Only the part after the colon counts, compared as text: `0:3` belongs to the parameter with id
 * 3. An assignment without a `defID` matches none.
 */
const isAssignmentOf = (param: Pick<ShaderParam, 'id'>) => (given: Assignment) =>
  given.defID?.split(':')[1] === String(param.id)

/**
 * Falls back to the preset's initial value if nothing is assigned or the assignment holds another
 * kind of value.
 */
export function shaderValue(paint: Paint, param: ShaderParam): ShaderValue {
  const given = paint.componentPropAssignments?.find(isAssignmentOf(param))
  const { colorValue } = given?.varValue?.value ?? {}
  const { boolValue, floatValue } = given?.value ?? {}
  if (param.type === 'color') return colorValue ? { ...BLACK, ...colorValue } : (param.initial as Color)
  if (param.type === 'toggle') return typeof boolValue === 'boolean' ? boolValue : Boolean(param.initial)
  return typeof floatValue === 'number' ? floatValue : (param.initial as number)
}

export function withShaderValue(paint: Paint, param: ShaderParam, value: ShaderValue): Paint {
  // Removing every earlier assignment of this parameter before adding the new one keeps a single
  // value for each.
  const others = (paint.componentPropAssignments ?? []).filter((given) => !isAssignmentOf(param)(given))
  const params = presetOf(paint)?.params
  // Assignments that the preset doesn't know get -1 and move to the front. Without a known preset
  // all places are equal, and the stable sort leaves the order alone, with the new value last.
  const place = (given: Assignment) => params?.findIndex((each) => isAssignmentOf(each)(given)) ?? 0
  const componentPropAssignments = [...others, createShaderAssignment(param, value)].sort(
    (a, b) => place(a) - place(b),
  )
  return { ...paint, componentPropAssignments }
}

/**
 * Colours follow the preset's parameter order, and those the user hasn't set show their initial
 * value.
 */
export function shaderSwatchCss(paint: Paint): string {
  const colors = (presetOf(paint)?.params ?? [])
    .filter((param) => param.type === 'color')
    .map((param) => {
      const { r, g, b, a } = shaderValue(paint, param) as Color
      // Channels go from 0–1 to 0–255, so 0.5 becomes 128, while CSS takes alpha as it is.
      return `rgba(${[r, g, b].map((v) => Math.round(v * 255)).join(', ')}, ${a})`
    })
  // A gradient needs at least two colours. A single one is used as a flat background, and none, as
  // with an unknown preset, gives the plain swatch.
  if (colors.length > 1) return `linear-gradient(135deg, ${colors.join(', ')})`
  return colors[0] ?? PLAIN_SWATCH
}
