import type { CanvasKit, Paint, Shader } from 'canvaskit-wasm'

const inks = new WeakMap<CanvasKit, Map<number | string, Shader>>()
const MAX_SHADERS = 4096

/**
 * Draws text in the plain colour of `paint` without adjusting its weight. The drawing library normally thins dark text
 * and thickens light text by up to a fifth, which browsers don't. It can't do this if the colour comes from a blend
 * shader, so this function uses one.
 */
export function drawWithColorShader(kit: CanvasKit, paint: Paint, draw: () => void) {
  paint.setShader(colorShaderOf(kit, paint.getColor()))
  draw()
  paint.setShader(null)
}

/** Returns the blend shader for a colour, or null if the colour is invalid. */
function colorShaderOf(kit: CanvasKit, [r, g, b]: Float32Array): Shader | null {
  let own = inks.get(kit)
  if (!own) inks.set(kit, (own = new Map()))
  const key = colorKeyOf(r, g, b)
  let shader = own.get(key)
  if (!shader) {
    if (own.size >= MAX_SHADERS) {
      for (const old of own.values()) old.delete()
      own.clear()
    }
    // The shader is opaque; the paint's own opacity still applies
    const color = kit.Shader.MakeColor(kit.Color4f(r, g, b, 1), kit.ColorSpace.SRGB)
    if (!color) return null
    // Blends the colour with itself, which doesn't change it, only to get a blend shader
    own.set(key, (shader = kit.Shader.MakeBlend(kit.BlendMode.SrcOver, color, color)))
    color.delete()
  }
  return shader
}

/**
 * Returns the cache key of a colour. For colours with eight bits per channel, this is a number, which is much faster to
 * create than a string.
 */
function colorKeyOf(r: number, g: number, b: number): number | string {
  const [red, green, blue] = [Math.round(r * 255), Math.round(g * 255), Math.round(b * 255)]
  const isWhole =
    Math.fround(red / 255) === r && Math.fround(green / 255) === g && Math.fround(blue / 255) === b
  return isWhole ? (red << 16) | (green << 8) | blue : `${r},${g},${b}`
}
