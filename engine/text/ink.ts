import type { CanvasKit, Paint, Shader } from 'canvaskit-wasm'

const inks = new WeakMap<CanvasKit, Map<number | string, Shader>>()
const KEPT = 4096

/**
 * Draws letters in the plain colour that a paint has. The drawing library thins dark letters and thickens light ones
 * by the brightness of their colour, a fifth at text sizes, which browsers don't. It can't tell the brightness of a
 * mixed shader, so letters that get their colour from one come out as heavy as their outlines are.
 */
export function withEvenInk(kit: CanvasKit, paint: Paint, draw: () => void) {
  paint.setShader(shaderOf(kit, paint.getColor()))
  draw()
  paint.setShader(null)
}

/** None for what is no colour. */
function shaderOf(kit: CanvasKit, [r, g, b]: Float32Array): Shader | null {
  let own = inks.get(kit)
  if (!own) inks.set(kit, (own = new Map()))
  const key = keyOf(r, g, b)
  let shader = own.get(key)
  if (!shader) {
    if (own.size >= KEPT) {
      for (const old of own.values()) old.delete()
      own.clear()
    }
    // The paint's own opacity still acts on it
    const color = kit.Shader.MakeColor(kit.Color4f(r, g, b, 1), kit.ColorSpace.SRGB)
    if (!color) return null
    // laid over itself it stays the same colour
    own.set(key, (shader = kit.Shader.MakeBlend(kit.BlendMode.SrcOver, color, color)))
    color.delete()
  }
  return shader
}

/** Returns a number for colours with eight bits per channel, which is much faster to create than a string. */
function keyOf(r: number, g: number, b: number): number | string {
  const [red, green, blue] = [Math.round(r * 255), Math.round(g * 255), Math.round(b * 255)]
  const isWhole =
    Math.fround(red / 255) === r && Math.fround(green / 255) === g && Math.fround(blue / 255) === b
  return isWhole ? (red << 16) | (green << 8) | blue : `${r},${g},${b}`
}
