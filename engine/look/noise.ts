import type { Image, RuntimeEffect, Shader } from 'canvaskit-wasm'
import { kit, type TemporaryObjects } from './kit.ts'

const SIDE = 512
/**
 * Shifts the noise by this fraction of a grain. Without the shift, the centres of many pixels would be exactly on the
 * edge between two grains, and rounding would choose one or the other at random. A larger shift would cause stripes in
 * smooth noise.
 */
const GRAIN_OFFSET = 0.013
let picture: Image | null = null

/**
 * Returns an image of random pixels, which is generated once from a fixed seed. Noise that is computed in a shader
 * would differ between graphics cards.
 */
function noiseImage(): Image {
  if (picture) return picture
  const module = kit()
  const pixels = new Uint8Array(SIDE * SIDE * 4)
  let state = 0x2545f491
  for (let i = 0; i < pixels.length; i++) {
    state ^= state << 13
    state ^= state >>> 17
    state ^= state << 5
    pixels[i] = (i & 3) === 3 ? 255 : (state >>> 11) & 255
  }
  const made = module.MakeImage(
    {
      width: SIDE,
      height: SIDE,
      alphaType: module.AlphaType.Opaque,
      colorType: module.ColorType.RGBA_8888,
      colorSpace: module.ColorSpace.SRGB,
    },
    pixels,
    SIDE * 4,
  )
  if (!made) throw new Error('No memory for the noise picture')
  picture = made
  return made
}

/**
 * Creates a shader that repeats the noise image, with grains of `size` units. The seed shifts and mirrors the image.
 */
export function noiseShader(
  scratch: TemporaryObjects,
  size: { x: number; y: number },
  seed = 0,
  smooth = false,
): Shader {
  const module = kit()
  const flipX = seed & 1 ? -1 : 1
  const flipY = seed & 2 ? -1 : 1
  const shiftX = (((seed >>> 2) & 511) + GRAIN_OFFSET) * size.x
  const shiftY = (((seed >>> 11) & 511) + GRAIN_OFFSET) * size.y
  return scratch.deleteLater(
    noiseImage().makeShaderOptions(
      module.TileMode.Repeat,
      module.TileMode.Repeat,
      smooth ? module.FilterMode.Linear : module.FilterMode.Nearest,
      module.MipmapMode.None,
      [size.x * flipX, 0, shiftX, 0, size.y * flipY, shiftY, 0, 0, 1],
    ),
  )
}

let grains: RuntimeEffect | null = null

export interface NoiseSettings {
  type: string
  color: Float32Array
  second: Float32Array
  density: number
  /** The opacity of noise in many colours. Noise in one or two colours uses the opacity of these colours. */
  opacity: number
  size: { x: number; y: number }
  seed: number
}

/** Creates a shader that paints grains in one, two or many colours on a transparent background. */
export function coloredNoiseShader(scratch: TemporaryObjects, settings: NoiseSettings): Shader {
  const module = kit()
  grains ??= module.RuntimeEffect.Make(`
    uniform shader noise;
    uniform float4 first;
    uniform float4 second;
    uniform float density;
    uniform float opacity;
    uniform float kind;
    half4 main(float2 p) {
      float3 n = noise.eval(p).rgb;
      if (n.r >= density) return half4(0);
      if (kind == 2) {
        float3 c = float3(n.g, n.b, fract(n.g * 7.0 + n.b * 3.0));
        return half4(half3(c * opacity), half(opacity));
      }
      float4 c = kind == 1 && n.b > 0.5 ? second : first;
      float a = c.a * n.g;
      return half4(half3(c.rgb * a), half(a));
    }`)
  if (!grains) throw new Error('The grain shader does not compile')
  const kind = settings.type === 'MULTITONE' ? 2 : settings.type === 'DUOTONE' ? 1 : 0
  return scratch.deleteLater(
    grains.makeShaderWithChildren(
      [
        ...settings.color,
        ...settings.second,
        settings.density >= 1 ? 1.01 : settings.density,
        settings.opacity,
        kind,
      ],
      [noiseShader(scratch, settings.size, settings.seed)],
    ),
  )
}
