import type { Image, RuntimeEffect, Shader } from 'canvaskit-wasm'
import type { PaintFilterMessage } from '../../src/shared/schema/index.ts'
import { IMAGE_DISPLAY_P3 } from '../engine.ts'
import type { Layer } from '../layer.ts'
import { usesDisplayP3 } from './blend.ts'
import { colorAdjustedCopy } from './image-copies.ts'
import type { DecodedImage } from './images.ts'
import { kit, type TemporaryObjects } from './kit.ts'

const clampedContrast = ({ contrast = 0 }: PaintFilterMessage): number =>
  Math.min(0.99, Math.max(-0.99, contrast))

let adjustments: RuntimeEffect | null = null

/**
 * Returns a shader that applies an image's colour adjustments to `shader`. Exposure, temperature and tint are applied
 * to linear light, the other adjustments to sRGB values.
 */
export function colorAdjustmentShader(
  filter: PaintFilterMessage,
  shader: Shader,
  scratch: TemporaryObjects,
): Shader {
  adjustments ??= kit().RuntimeEffect.Make(`
    uniform shader picture;
    uniform float exposure;
    uniform float temperature;
    uniform float tint;
    uniform float highlights;
    uniform float shadows;
    uniform float contrast;
    uniform float vibrance;
    float3 toLight(float3 v) {
      return mix(v / 12.92, pow((v + 0.055) / 1.055, float3(2.4)), step(0.04045, v));
    }
    float3 toValue(float3 l) {
      return mix(l * 12.92, 1.055 * pow(max(l, 0.0), float3(1.0 / 2.4)) - 0.055, step(0.0031308, l));
    }
    half4 main(float2 p) {
      half4 c = picture.eval(p);
      if (c.a <= 0.0) return c;
      float3 l = toLight(float3(c.rgb / c.a)) * pow(4.0, exposure);
      l *= float3(1.0 + temperature / 4.0, 1.0 - tint / 5.0, 1.0 - temperature / 4.0);
      float3 v = toValue(clamp(l, 0.0, 1.0));
      float y = dot(v, float3(0.2126, 0.7152, 0.0722));
      v += 0.3 * highlights * smoothstep(0.4, 1.0, y) + 0.3 * shadows * (1.0 - smoothstep(0.0, 0.6, y));
      v = 0.5 + (v - 0.5) * (1.0 + contrast) / (1.0 - contrast);
      y = dot(v, float3(0.2126, 0.7152, 0.0722));
      v = clamp(y + (v - y) * (1.0 + vibrance), 0.0, 1.0);
      return half4(half3(v) * c.a, c.a);
    }`)
  if (!adjustments) return shader
  return scratch.deleteLater(
    adjustments.makeShaderWithChildren(
      [
        filter.exposure ?? 0,
        filter.temperature ?? 0,
        filter.tint ?? 0,
        filter.highlights ?? 0,
        filter.shadows ?? 0,
        clampedContrast(filter),
        filter.vibrance ?? 0,
      ],
      [shader],
    ),
  )
}

/**
 * Returns a copy of an image in memory, with its colour adjustments already applied. Without a graphics card, drawing
 * such a copy is fifty times as fast as running the shader each time. Returns null if the image's colour space differs
 * from the document's, because adjustments are defined in the document's colour space.
 */
export function adjustedImageCopy(
  layer: Layer,
  picture: DecodedImage,
  nativeImage: Image,
  filter: PaintFilterMessage,
): Image | null {
  if (usesDisplayP3(layer.node) !== !!(picture.flags & IMAGE_DISPLAY_P3)) return null
  return colorAdjustedCopy(layer, picture, nativeImage, JSON.stringify(filter), (pixels) =>
    adjustPixels(pixels, filter),
  )
}

const toLinearLight = (v: number) => (v < 0.04045 ? v / 12.92 : ((v + 0.055) / 1.055) ** 2.4)
const toSrgbValue = (l: number) => (l < 0.0031308 ? l * 12.92 : 1.055 * l ** (1 / 2.4) - 0.055)
function smoothstep(from: number, to: number, v: number): number {
  const t = Math.min(1, Math.max(0, (v - from) / (to - from)))
  return t * t * (3 - 2 * t)
}

/** Applies the colour adjustments to premultiplied pixels in memory, with the same result as the shader above. */
export function adjustPixels(pixels: Uint8Array, filter: PaintFilterMessage): void {
  const { exposure = 0, temperature = 0, tint = 0, highlights = 0, shadows = 0, vibrance = 0 } = filter
  const curve = (share: number) =>
    Float32Array.from({ length: 256 }, (_, i) =>
      toSrgbValue(Math.min(1, toLinearLight(i / 255) * 4 ** exposure * share)),
    )
  const [reds, greens, blues] = [curve(1 + temperature / 4), curve(1 - tint / 5), curve(1 - temperature / 4)]
  const lifts = Float32Array.from(
    { length: 1024 },
    (_, i) =>
      0.3 * (highlights * smoothstep(0.4, 1, i / 1023) + shadows * (1 - smoothstep(0, 0.6, i / 1023))),
  )
  const contrast = clampedContrast(filter)
  const steep = (1 + contrast) / (1 - contrast)
  const colour = 1 + vibrance
  for (let i = 0; i < pixels.length; i += 4) {
    const alpha = pixels[i + 3]!
    if (alpha === 0) continue
    const whole = alpha === 255 ? 1 : 255 / alpha
    let r = reds[Math.min(255, Math.round(pixels[i]! * whole))]!
    let g = greens[Math.min(255, Math.round(pixels[i + 1]! * whole))]!
    let b = blues[Math.min(255, Math.round(pixels[i + 2]! * whole))]!
    const lift = lifts[Math.round((0.2126 * r + 0.7152 * g + 0.0722 * b) * 1023)]!
    r = 0.5 + (r + lift - 0.5) * steep
    g = 0.5 + (g + lift - 0.5) * steep
    b = 0.5 + (b + lift - 0.5) * steep
    const y = 0.2126 * r + 0.7152 * g + 0.0722 * b
    pixels[i] = Math.min(1, Math.max(0, y + (r - y) * colour)) * alpha + 0.5
    pixels[i + 1] = Math.min(1, Math.max(0, y + (g - y) * colour)) * alpha + 0.5
    pixels[i + 2] = Math.min(1, Math.max(0, y + (b - y) * colour)) * alpha + 0.5
  }
}
