import type { CanvasKit, Paint, RuntimeEffect, Shader } from 'canvaskit-wasm'

/**
 * The drawing library thins dark letters and thickens light ones by the brightness of their colour, a fifth at
 * text sizes, which browsers don't. It can't tell the brightness of a shader, so letters that get their colour
 * from one come out as heavy as their outlines are.
 */
const SOURCE = 'uniform shader color; half4 main(float2 p) { return color.eval(p); }'

interface Inks {
  effect: RuntimeEffect
  shaders: Map<string, Shader>
}

const inks = new WeakMap<CanvasKit, Inks>()
const KEPT = 256

/** Draws letters in the plain colour that a paint has. */
export function withEvenInk(kit: CanvasKit, paint: Paint, draw: () => void) {
  paint.setShader(shaderOf(kit, paint.getColor()))
  draw()
  paint.setShader(null)
}

function shaderOf(kit: CanvasKit, [r, g, b]: Float32Array): Shader {
  let own = inks.get(kit)
  if (!own) {
    const effect = kit.RuntimeEffect.Make(SOURCE)
    if (!effect) throw new Error('The colour of letters has no shader')
    inks.set(kit, (own = { effect, shaders: new Map() }))
  }
  const key = `${r},${g},${b}`
  let shader = own.shaders.get(key)
  if (!shader) {
    if (own.shaders.size >= KEPT) {
      for (const old of own.shaders.values()) old.delete()
      own.shaders.clear()
    }
    // The paint's own opacity still acts on it
    const color = kit.Shader.MakeColor(kit.Color4f(r, g, b, 1), kit.ColorSpace.SRGB)
    own.shaders.set(key, (shader = own.effect.makeShaderWithChildren([], [color])))
    color.delete()
  }
  return shader
}
