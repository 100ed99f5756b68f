import type { BlendMode, Canvas, ImageFilter, RuntimeEffect, Shader } from 'canvaskit-wasm'
import type { PathData } from '../../src/shared/look/path-data.ts'
import { blurStandardDeviation } from '../../src/shared/look/svg-filter.ts'
import type { Effect } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import { colorSpaceOf } from './blend.ts'
import { fillPath } from './draw-shapes.ts'
import { glassBlurRadius, upgradeGlassEffect } from './effects.ts'
import { kit, type TemporaryObjects } from './kit.ts'
import { cornerRadiiOf, outlineOf } from './outline.ts'

/**
 * Shader code that returns the distance from a point to the edge of a rounded rectangle (negative inside), and the
 * direction to that edge.
 */
const BOX_EDGE = `
  uniform float2 size;
  uniform float corner;
  float3 edge(float2 p) {
    float2 q = abs(p - size * 0.5) - size * 0.5 + corner;
    float2 way = sign(p - size * 0.5);
    float2 out1 = max(q, 0.0);
    float d = length(out1) + min(max(q.x, q.y), 0.0) - corner;
    float2 n = length(out1) > 0.001 ? normalize(out1) : (q.x > q.y ? float2(1, 0) : float2(0, 1));
    return float3(d, n * way);
  }`

/**
 * Shader code that returns the distance from a point to the edge of any shape, and the direction to that edge. It reads
 * both from a blurred image of the shape: the alpha value shows how near the edge is.
 */
const SHAPE_EDGE = `
  uniform float2 size;
  uniform float soft;
  uniform shader area;
  float3 edge(float2 p) {
    float step = max(0.5, soft * 0.5);
    float2 out1 = float2(
      area.eval(p - float2(step, 0)).a - area.eval(p + float2(step, 0)).a,
      area.eval(p - float2(0, step)).a - area.eval(p + float2(0, step)).a);
    float left = clamp(float(area.eval(p).a), 0.02, 0.998);
    float2 n = length(out1) > 0.004 ? normalize(out1) : float2(0);
    return float3(-soft * log(left / (1.0 - left)) / 1.702, n);
  }`

const REFRACTION_CODE = `
  uniform float depth;
  half4 main(float2 p) {
    float3 e = edge(p);
    float k = clamp(1.0 + e.x / depth, 0.0, 1.0);
    float2 v = 0.5 - 0.5 * e.yz * k * k;
    return half4(half2(v), 0.5, 1.0);
  }`

const REFLECTION_CODE = `
  uniform float2 sun;
  uniform float light;
  half4 main(float2 p) {
    float3 e = edge(p);
    float rim = clamp(1.5 + e.x, 0.0, 1.0);
    float facing = dot(e.yz, sun);
    float a = rim * light * (facing > 0.0 ? facing : -0.5 * facing);
    return half4(half(a));
  }`

/**
 * Width of the strip along the edge in which glass can shine. The light itself is only 1.5 units wide, but pixels that
 * it partly covers must be painted too.
 */
const RIM = 4

const effects = new Map<string, RuntimeEffect | null>()

/**
 * Creates a shader from `code`, which can call `edge(p)` to get the distance and direction from a point to the layer's
 * edge. `edgeDistance`: up to which distance from the edge this must be precise.
 */
function createEdgeShader(
  scratch: TemporaryObjects,
  layer: Layer,
  code: string,
  edgeDistance: number,
  values: readonly number[],
): Shader | null {
  const { x: w, y: h } = layer.laid.size
  const corner = cornerRadiusOfBox(layer)
  const source = (corner === null ? SHAPE_EDGE : BOX_EDGE) + code
  let effect = effects.get(source)
  if (effect === undefined) effects.set(source, (effect = kit().RuntimeEffect.Make(source)))
  if (!effect) return null
  if (corner !== null) return scratch.deleteLater(effect.makeShader([w, h, corner, ...values]))
  const soft = Math.max(0.75, edgeDistance / 2)
  const area = blurredShapeShader(scratch, outlineOf(layer).fill, soft, w, h)
  return scratch.deleteLater(effect.makeShaderWithChildren([w, h, soft, ...values], [area]))
}

function blurredShapeShader(
  scratch: TemporaryObjects,
  path: PathData,
  blurSigma: number,
  w: number,
  h: number,
): Shader {
  const module = kit()
  const room = Math.ceil(blurSigma * 3)
  // the image must begin at (0, 0), as shaders always start there, whatever the bounds are
  const bounds = [0, 0, w + 2 * room, h + 2 * room]
  const recorder = new module.PictureRecorder()
  const canvas = recorder.beginRecording(bounds)
  const paint = scratch.deleteLater(new module.Paint())
  paint.setAntiAlias(true)
  paint.setMaskFilter(
    scratch.deleteLater(module.MaskFilter.MakeBlur(module.BlurStyle.Normal, blurSigma, true)),
  )
  canvas.translate(room, room)
  fillPath(canvas, path, paint)
  const picture = scratch.deleteLater(recorder.finishRecordingAsPicture())
  recorder.delete()
  const { Decal } = module.TileMode
  const place = [1, 0, -room, 0, 1, -room, 0, 0, 1]
  return scratch.deleteLater(picture.makeShader(Decal, Decal, module.FilterMode.Linear, place, bounds))
}

/** Returns the corner radius of a rounded rectangle or a circle. Null for other shapes. */
function cornerRadiusOfBox(layer: Layer): number | null {
  const { x, y } = layer.laid.size
  const { box, oval } = outlineOf(layer)
  if (!box && !(oval && Math.abs(x - y) < 0.01)) return null
  const most = Math.min(x, y) / 2
  return layer.get('type') === 'ELLIPSE' ? most : Math.min(most, Math.max(...cornerRadiiOf(layer)))
}

/**
 * Creates the filter that shows the background through a layer of glass: blurred, refracted towards the edges, and with
 * its colours separated. `mayBackdropBeTransparent`: whether the background may be transparent.
 */
export function glassFilter(
  scratch: TemporaryObjects,
  effect: Effect,
  layer: Layer,
  mayBackdropBeTransparent: boolean,
): ImageFilter | null {
  const module = kit()
  const e = upgradeGlassEffect(effect)
  const { x: w, y: h } = layer.laid.size
  const frost = blurStandardDeviation(glassBlurRadius(e))
  const soft =
    frost > 0.01
      ? scratch.deleteLater(module.ImageFilter.MakeBlur(frost, frost, module.TileMode.Mirror, null))
      : null
  const depth = Math.max(1, e.refractionRadius ?? 20)
  const strength = (e.refractionIntensity ?? 0) * depth
  if (strength < 0.1) return soft
  const whole = Math.min(w, h) / 2
  const zone = depth + (whole - depth) * Math.min(1, Math.max(0, e.reflectionDistance ?? 0))
  const shader = createEdgeShader(scratch, layer, REFRACTION_CODE, zone, [Math.max(1, zone)])
  if (!shader) return soft
  const map = scratch.deleteLater(module.ImageFilter.MakeShader(shader))
  const bent = (by: number) =>
    scratch.deleteLater(
      module.ImageFilter.MakeDisplacementMap(
        module.ColorChannel.Red,
        module.ColorChannel.Green,
        strength * 2 * by,
        map,
        soft,
      ),
    )
  const c = e.chromaticAberration ?? 0
  if (c < 0.01) return bent(1)
  const { SrcIn, SrcOver, Plus } = module.BlendMode
  /** Multiplies red, green and blue by the factors in `rgb` and alpha by `alpha`, then adds `more` to alpha. */
  const changed = (from: ImageFilter, rgb: readonly number[], alpha: number, more = 0) => {
    const m = new Array(20).fill(0)
    rgb.forEach((by, i) => void (m[i * 6] = by))
    m[18] = alpha
    m[19] = more
    const colors = scratch.deleteLater(module.ColorFilter.MakeMatrix(m))
    return scratch.deleteLater(module.ImageFilter.MakeColorFilter(colors, from))
  }
  const mix = (mode: BlendMode, under: ImageFilter, over: ImageFilter) =>
    scratch.deleteLater(module.ImageFilter.MakeBlend(mode, under, over))
  const [red, green, blue] = [bent(1 - 0.1 * c), bent(1), bent(1 + 0.1 * c)]
  const together = (alpha: number) =>
    mix(
      Plus,
      mix(Plus, changed(red, [1, 0, 0], alpha), changed(green, [0, 1, 0], alpha)),
      changed(blue, [0, 0, 1], alpha),
    )
  if (!mayBackdropBeTransparent) return together(1)
  // Where the background is transparent, adding up the three colour channels would add up their alpha values too, and
  // cause black fringes. So each channel gets a third of the alpha, and the colours are made brighter again. This isn't
  // precise enough for opaque parts, which are added up normally.
  const thin = changed(together(1 / 3), [3, 3, 3], 1)
  const opaque = changed(green, [1, 1, 1], 20, -19)
  return mix(SrcOver, thin, mix(SrcIn, opaque, together(1)))
}

/** Paints the tint and the bright rim of glass. The canvas must be clipped to the layer's shape. */
export function paintGlassTintAndRim(
  canvas: Canvas,
  effect: Effect,
  layer: Layer,
  scratch: TemporaryObjects,
): void {
  const module = kit()
  const e = upgradeGlassEffect(effect)
  const { x: w, y: h } = layer.laid.size
  const paint = scratch.deleteLater(new module.Paint())
  paint.setAntiAlias(true)
  const tint = e.secondaryColor
  if (tint && tint.a > 0) {
    paint.setColor(Float32Array.of(tint.r, tint.g, tint.b, tint.a), colorSpaceOf(layer))
    canvas.drawRect4f(0, 0, w, h, paint)
  }
  const light = e.specularIntensity ?? 0
  if (light <= 0) return
  const angle = ((e.specularAngle ?? 0) * Math.PI) / 180
  const shader = createEdgeShader(scratch, layer, REFLECTION_CODE, 1.5, [
    Math.sin(angle),
    -Math.cos(angle),
    light,
  ])
  if (!shader) return
  paint.setColorComponents(0, 0, 0, 1)
  paint.setShader(shader)
  const corner = cornerRadiusOfBox(layer)
  if (corner === null || Math.min(w, h) <= 2 * RIM) return canvas.drawRect4f(0, 0, w, h, paint)
  // Without a graphics card, the shader takes most of the painting time. It paints nothing further inside than the rim,
  // so only the rim is painted
  const radius = Math.max(0, corner - RIM)
  const dark = module.RRectXY(module.LTRBRect(RIM, RIM, w - RIM, h - RIM), radius, radius)
  canvas.drawDRRect(module.RRectXY(module.LTRBRect(0, 0, w, h), 0, 0), dark, paint)
}
