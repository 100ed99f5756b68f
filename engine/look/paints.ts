import type { Image, RuntimeEffect, Shader } from 'canvaskit-wasm'
import { invert } from '../../src/shared/geometry/matrix.ts'
import {
  bakeColorSpaceIntoStops,
  gradientBounds,
  isGradient,
  layerToGradientTransform,
} from '../../src/shared/look/gradient.ts'
import {
  calculateImagePlacement,
  type ImagePlacement,
  isTransparentImage,
} from '../../src/shared/look/image-placement.ts'
import type { Affine } from '../../src/shared/look/path-data.ts'
import type { Color, Paint } from '../../src/shared/schema/index.ts'
import { findAndTrackPaintSource } from '../doc/paint-sources.ts'
import type { PaintSettings } from '../hooks.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { colorSpaceOf, usesDisplayP3 } from './blend.ts'
import { adjustedImageCopy, colorAdjustmentShader } from './image-adjustments.ts'
import { nativeImageFor } from './image-copies.ts'
import { REUSE_MAGNIFICATION, recordImageUse, uncroppedImageSide } from './image-requests.ts'
import { decodedImageOf, hasImageFailed, imageHashToHex } from './images.ts'
import { kit, type TemporaryObjects } from './kit.ts'
import { coloredNoiseShader } from './noise.ts'
import { createPatternShader } from './pattern.ts'
import { createCustomShader } from './shaders.ts'
import type { SharedPaint } from './shared-paint.ts'

export const nativeMatrix = (m: Affine): number[] => [m.m00, m.m01, m.m02, m.m10, m.m11, m.m12, 0, 0, 1]

/** Returns the box over which a layer's gradients extend. */
export const gradientBoxOf = (layer: Layer): Box => gradientBounds(layer.laid.size, layer.get('strokeWeight'))

export const isVisiblePaint = (paint: Paint): boolean => paint.visible !== false && (paint.opacity ?? 1) > 0

const isNormalPaint = (paint: Paint): boolean =>
  paint.visible !== false &&
  (paint.opacity ?? 1) >= 1 &&
  (!paint.blendMode || paint.blendMode === 'NORMAL' || paint.blendMode === 'PASS_THROUGH')

/** Whether a paint is a single colour that hides everything behind it. */
export const isOpaqueColor = (paint: Paint): boolean =>
  isNormalPaint(paint) && (paint.type ?? 'SOLID') === 'SOLID' && (paint.color?.a ?? 1) >= 1

/**
 * Whether a paint is an image that fills its box and hides everything behind it. Its placeholder says whether it has
 * transparent parts.
 */
export const isOpaqueImage = (paint: Paint): boolean =>
  isNormalPaint(paint) &&
  paint.type === 'IMAGE' &&
  (paint.imageScaleMode ?? 'FILL') === 'FILL' &&
  !!paint.thumbHash?.length &&
  !isTransparentImage(paint)

/** Whether a paint is a colour or a gradient that hides everything behind it. */
export const isOpaqueFill = (paint: Paint): boolean =>
  isOpaqueColor(paint) ||
  (isNormalPaint(paint) && isGradient(paint) && !!paint.stops?.every(({ color }) => (color?.a ?? 1) >= 1))

const toColorArray = (c: Color | undefined, alpha = 1): Float32Array =>
  Float32Array.of(c?.r ?? 0, c?.g ?? 0, c?.b ?? 0, (c?.a ?? 1) * alpha)

/**
 * Sets `nativePaint` to one of a layer's paints. Returns false if there is nothing to paint. Native objects that are
 * created for this are deleted with `scratch`.
 */
export function applyPaint(
  nativePaint: SharedPaint,
  paint: Paint,
  alpha: number,
  layer: Layer,
  settings: PaintSettings,
  scratch: TemporaryObjects,
): boolean {
  const opacity = (paint.opacity ?? 1) * alpha
  if (paint.visible === false || !(opacity > 0)) return false
  if ((paint.type ?? 'SOLID') === 'SOLID') {
    if (!paint.color) return false
    nativePaint.setColor(paint.color, opacity, colorSpaceOf(layer), paint.blendMode)
    return true
  }
  const shader = createPaintShader(paint, layer, settings, scratch)
  if (shader === null) return false
  if (shader instanceof Float32Array) {
    const [r, g, b, a] = shader
    nativePaint.setColor({ r, g, b, a }, opacity, colorSpaceOf(layer), paint.blendMode)
  } else nativePaint.setShader(shader, opacity, paint.blendMode)
  return true
}

function createPaintShader(
  paint: Paint,
  layer: Layer,
  settings: PaintSettings,
  scratch: TemporaryObjects,
): Shader | Float32Array | null {
  if (isGradient(paint)) return gradientShader(paint, layer, scratch)
  switch (paint.type) {
    case 'IMAGE':
    case 'VIDEO':
      return imageShader(paint, layer, settings, scratch)
    case 'NOISE': {
      const size = paint.noiseSize ?? { x: 0.5, y: 0.5 }
      const least = 1 / (settings.scale || 1)
      return coloredNoiseShader(scratch, {
        type: paint.noiseType ?? 'MONOTONE',
        color: toColorArray(paint.color),
        second: toColorArray(paint.color, 0.5),
        density: paint.density ?? 1,
        opacity: 1,
        size: { x: Math.max(size.x, least), y: Math.max(size.y, least) },
        seed: 0,
      })
    }
    case 'PATTERN':
      return findAndTrackPaintSource(layer, paint.sourceNodeId)
        ? createPatternShader(paint, layer, settings, scratch)
        : missingImagePlaceholder(layer, settings, scratch)
    case 'CUSTOM':
      return createCustomShader(scratch, paint, null, layer, settings)
    default:
      return null
  }
}

let diamond: RuntimeEffect | null = null

/**
 * The vertical centre of angular gradients, slightly above the middle. Graphics cards disagree on the angle of pixels
 * that are exactly level with the centre.
 */
const SWEEP_Y = 0.49999

function gradientShader(paint: Paint, layer: Layer, scratch: TemporaryObjects): Shader | Float32Array | null {
  const stops = bakeColorSpaceIntoStops(paint)
  if (stops.length === 0) return null
  const map = layerToGradientTransform(paint.transform, gradientBoxOf(layer))
  const last = stops[stops.length - 1]
  if (!map || stops.length === 1) return toColorArray(last.color)
  const module = kit()
  const local = nativeMatrix(invert(map))
  const colors = stops.map((s) => toColorArray(s.color))
  const positions = stops.map((s) => s.position)
  const space = usesDisplayP3(layer.node) ? module.ColorSpace.DISPLAY_P3 : module.ColorSpace.SRGB
  const clamp = module.TileMode.Clamp
  switch (paint.type) {
    case 'GRADIENT_RADIAL':
      return scratch.deleteLater(
        module.Shader.MakeRadialGradient([0.5, 0.5], 0.5, colors, positions, clamp, local, 0, space),
      )
    case 'GRADIENT_ANGULAR':
      return scratch.deleteLater(
        module.Shader.MakeSweepGradient(0.5, SWEEP_Y, colors, positions, clamp, local, 0, 0, 360, space),
      )
    case 'GRADIENT_DIAMOND': {
      const ramp = scratch.deleteLater(
        module.Shader.MakeLinearGradient([0, 0], [1, 0], colors, positions, clamp, undefined, 0, space),
      )
      diamond ??= module.RuntimeEffect.Make(`
        uniform shader ramp;
        half4 main(float2 p) { return ramp.eval(float2(2.0 * (abs(p.x - 0.5) + abs(p.y - 0.5)), 0.0)); }`)
      return diamond && scratch.deleteLater(diamond.makeShaderWithChildren([], [ramp], local))
    }
    default:
      return scratch.deleteLater(
        module.Shader.MakeLinearGradient([0, 0], [1, 0], colors, positions, clamp, local, 0, space),
      )
  }
}

let missing: RuntimeEffect | null = null

/**
 * Marks an image that is missing: light grey with a diagonal line. Returns null in exports, which leave the area empty.
 */
function missingImagePlaceholder(
  layer: Layer,
  settings: PaintSettings,
  scratch: TemporaryObjects,
): Shader | null {
  if (settings.leaves) return null
  const { x: w, y: h } = layer.laid.size
  missing ??= kit().RuntimeEffect.Make(`
    uniform float2 size;
    half4 main(float2 p) {
      float d = abs(p.x * size.y + p.y * size.x - size.x * size.y) / length(size);
      return half4(half3(mix(0.72, 0.9, smoothstep(0.5, 1.5, d))), 1.0);
    }`)
  return missing && scratch.deleteLater(missing.makeShader([w, h]))
}

function imageShader(
  paint: Paint,
  layer: Layer,
  settings: PaintSettings,
  scratch: TemporaryObjects,
): Shader | null {
  const { x: w, y: h } = layer.laid.size
  const hash = imageHashToHex(paint.image?.hash)
  const moves = paint.type === 'VIDEO' || paint.animatedImage !== undefined
  let image = (moves && settings.mediaFrame?.(layer)) || null
  let filter = paint.paintFilter
  if (!image) {
    if (!hash) return missingImagePlaceholder(layer, settings, scratch)
    const side = uncroppedImageSide(layer, paint, hash)
    recordImageUse(settings.instance, layer, paint, hash, side)
    const picture = decodedImageOf(hash)
    if (!picture) return hasImageFailed(hash) ? missingImagePlaceholder(layer, settings, scratch) : null
    const nearer = settings.leaves ? 1 : REUSE_MAGNIFICATION
    image = nativeImageFor(picture, settings.raster, side * settings.scale * nearer, !!settings.leaves)
    if (!image) return null
    const copy = filter && settings.raster && adjustedImageCopy(layer, picture, image, filter)
    if (copy) {
      image = copy
      filter = undefined
    }
  }
  const size = { width: image.width(), height: image.height() }
  const map = calculateImagePlacement(paint, w, h, decodedImageOf(hash) ?? size)
  const shader = scaledImageShader(image, size, map, layer.laid.size, settings, scratch)
  return filter ? colorAdjustmentShader(filter, shader, scratch) : shader
}

/** Whether images are scaled with cubic interpolation. Exports switch this on, as it is better but slower. */
export const imageScaling = { cubic: false }

function scaledImageShader(
  image: Image,
  { width, height }: { width: number; height: number },
  { toPicture, tiled }: ImagePlacement,
  { x: w, y: h }: Vector,
  settings: PaintSettings,
  scratch: TemporaryObjects,
): Shader {
  const module = kit()
  const toPixels: Affine = {
    m00: toPicture.m00 * width,
    m01: toPicture.m01 * width,
    m02: toPicture.m02 * width,
    m10: toPicture.m10 * height,
    m11: toPicture.m11 * height,
    m12: toPicture.m12 * height,
  }
  // If the image covers the whole box, the colours at its edges are continued. Otherwise the box would have a
  // transparent rim
  const covers = [
    [0, 0],
    [w, 0],
    [0, h],
    [w, h],
  ].every(([x, y]) => {
    const u = toPicture.m00 * x + toPicture.m01 * y + toPicture.m02
    const v = toPicture.m10 * x + toPicture.m11 * y + toPicture.m12
    return u > -1e-3 && u < 1.001 && v > -1e-3 && v < 1.001
  })
  const mode = tiled ? module.TileMode.Repeat : covers ? module.TileMode.Clamp : module.TileMode.Decal
  const place = nativeMatrix(invert(toPixels))
  // Cubic interpolation reads only sixteen pixels of the full-size image for each drawn pixel. Images that are drawn
  // much smaller would flicker, so they use linear interpolation
  const perPixel = Math.hypot(toPixels.m00, toPixels.m10) / (settings.scale || 1)
  // Without the graphics card, mixing two smaller copies takes five times as long as using the nearest one
  const smaller = settings.raster ? module.MipmapMode.Nearest : module.MipmapMode.Linear
  return scratch.deleteLater(
    imageScaling.cubic && perPixel < 1.5
      ? // this curve goes through the original values, so an image that isn't scaled stays unchanged
        image.makeShaderCubic(mode, mode, 0, 1 / 2, place)
      : image.makeShaderOptions(mode, mode, module.FilterMode.Linear, smaller, place),
  )
}
