import type { ColorSpace, ImageFilter, Shader } from 'canvaskit-wasm'
import { DEFAULT_GLASS_FROST } from '../../src/shared/look/option-ranges.ts'
import { blurStandardDeviation } from '../../src/shared/look/svg-filter.ts'
import type { Color, Effect } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import { kit, type TemporaryObjects } from './kit.ts'
import { noiseShader } from './noise.ts'

/** Blurs with a smaller standard deviation than this, in device pixels, have no visible effect. */
export const MIN_VISIBLE_SIGMA = 0.3

export const isPostEffect = (e: Effect): boolean =>
  e.visible !== false &&
  (e.type === 'FOREGROUND_BLUR' || e.type === 'NOISE' || e.type === 'GRAIN' || e.type === 'CUSTOM')
export const isBackdropEffect = (e: Effect): boolean =>
  e.visible !== false && (e.type === 'BACKGROUND_BLUR' || e.type === 'GLASS')
export const isShadow = (e: Effect, type: 'DROP_SHADOW' | 'INNER_SHADOW'): boolean =>
  e.visible !== false && e.type === type && (e.color?.a ?? 0.25) > 0

export const shadowColor = (c: Color | undefined): Float32Array =>
  Float32Array.of(c?.r ?? 0, c?.g ?? 0, c?.b ?? 0, c?.a ?? 0.25)

/**
 * Creates the filter that blurs a layer, or the content behind it (`isBackdropBlur`). The strength of a progressive
 * blur changes from one point of the layer's box to another.
 */
export function blurFilter(
  scratch: TemporaryObjects,
  e: Effect,
  layer: Layer,
  isBackdropBlur: boolean,
): ImageFilter | null {
  const module = kit()
  const mode = isBackdropBlur ? module.TileMode.Mirror : module.TileMode.Decal
  const blur = (s: number): ImageFilter | null =>
    s > 0.01 ? scratch.deleteLater(module.ImageFilter.MakeBlur(s, s, mode, null)) : null
  if (e.blurOpType !== 'PROGRESSIVE') return blur(blurStandardDeviation(e.radius))
  const from = blurStandardDeviation(e.startRadius)
  const to = blurStandardDeviation(e.radius)
  const most = Math.max(from, to)
  if (most < 0.01) return null
  const { x: w, y: h } = layer.laid.size
  const a = e.startOffset ?? { x: 0.5, y: 0 }
  const b = e.endOffset ?? { x: 0.5, y: 1 }
  const start = [a.x * w, a.y * h]
  const end = [b.x * w, b.y * h]
  const levels = [0, 1 / 8, 1 / 4, 1 / 2, 1]
  let sum: ImageFilter | null = null
  levels.forEach((level, i) => {
    // A progressive blur is mixed from several uniform blurs. This returns the weight of one of them at a position
    // between start (0) and end (1). It is 1 where the blur has exactly the right strength, and falls to 0 towards the
    // next weaker and stronger blur.
    const weight = (share: number): number => {
      const s = (from + (to - from) * share) / most
      if (s === level) return 1
      const near = s < level ? levels[i - 1] : levels[i + 1]
      if (near === undefined) return 0
      return Math.max(0, 1 - Math.abs(s - level) / Math.abs(near - level))
    }
    const shares = [0, 1]
    for (const other of levels) {
      const at = to === from ? -1 : (other * most - from) / (to - from)
      if (at > 0 && at < 1) shares.push(at)
    }
    shares.sort((p, q) => p - q)
    const weights = shares.map(weight)
    if (weights.every((v) => v === 0)) return
    const ramp = scratch.deleteLater(
      module.Shader.MakeLinearGradient(
        start,
        end,
        weights.map((v) => Float32Array.of(0, 0, 0, v)),
        shares,
        module.TileMode.Clamp,
      ),
    )
    const picture = scratch.deleteLater(
      module.ImageFilter.MakeBlend(module.BlendMode.DstIn, blur(level * most), shaderFilter(scratch, ramp)),
    )
    sum = sum
      ? scratch.deleteLater(module.ImageFilter.MakeBlend(module.BlendMode.Plus, sum, picture))
      : picture
  })
  return sum
}

const shaderFilter = (scratch: TemporaryObjects, shader: Shader): ImageFilter =>
  scratch.deleteLater(kit().ImageFilter.MakeShader(shader))

/** Creates the filter of a grain effect, which moves pixels randomly according to a noise image. */
export function noiseDisplacementFilter(
  scratch: TemporaryObjects,
  e: Effect,
  scale: number,
): ImageFilter | null {
  const radius = e.radius ?? 0
  if (!(radius > 0)) return null
  const module = kit()
  const size = e.noiseSize ?? { x: 0.5, y: 0.5 }
  const least = 1 / (scale || 1)
  const noise = noiseShader(
    scratch,
    { x: Math.max(size.x, least), y: Math.max(size.y, least) },
    e.seed ?? 0,
    true,
  )
  return scratch.deleteLater(
    module.ImageFilter.MakeDisplacementMap(
      module.ColorChannel.Red,
      module.ColorChannel.Green,
      radius * 2,
      shaderFilter(scratch, noise),
      null,
    ),
  )
}

/**
 * Creates a filter that adds inner and drop shadows to anything a layer draws, including text and open strokes. The
 * shadows are made from the drawn image. If `includesSource` is false, the result contains only the shadows.
 */
export function shadowFilter(
  scratch: TemporaryObjects,
  effects: readonly Effect[],
  space: ColorSpace,
  includesSource = true,
): ImageFilter | null {
  const module = kit()
  const { SrcIn, SrcOut } = module.BlendMode
  let below: ImageFilter | null = null
  let above: ImageFilter | null = null
  for (const e of effects) {
    const inner = isShadow(e, 'INNER_SHADOW')
    if (!inner && !isShadow(e, 'DROP_SHADOW')) continue
    const s = blurStandardDeviation(e.radius)
    // fills the drawn shape with the shadow's colour; for an inner shadow, fills everything outside the shape
    const color = shadowColor(e.color)
    const tint = scratch.deleteLater(module.ColorFilter.MakeBlend(color, inner ? SrcOut : SrcIn, space))
    let shadow = scratch.deleteLater(module.ImageFilter.MakeColorFilter(tint, null))
    shadow = scratch.deleteLater(module.ImageFilter.MakeOffset(e.offset?.x ?? 0, e.offset?.y ?? 0, shadow))
    if (s > 0.01)
      shadow = scratch.deleteLater(module.ImageFilter.MakeBlur(s, s, module.TileMode.Decal, shadow))
    if (inner) {
      const cut = scratch.deleteLater(module.ImageFilter.MakeBlend(module.BlendMode.DstIn, shadow, null))
      above = above
        ? scratch.deleteLater(module.ImageFilter.MakeBlend(module.BlendMode.SrcOver, above, cut))
        : cut
    } else {
      const cut = e.showShadowBehindNode
        ? shadow
        : scratch.deleteLater(module.ImageFilter.MakeBlend(module.BlendMode.DstOut, shadow, null))
      below = below
        ? scratch.deleteLater(module.ImageFilter.MakeBlend(module.BlendMode.SrcOver, below, cut))
        : cut
    }
  }
  if (!below && !above) return null
  if (!includesSource) {
    if (!below || !above) return below ?? above
    return scratch.deleteLater(module.ImageFilter.MakeBlend(module.BlendMode.SrcOver, below, above))
  }
  let all: ImageFilter | null = null
  if (below) all = scratch.deleteLater(module.ImageFilter.MakeBlend(module.BlendMode.SrcOver, below, null))
  if (above) all = scratch.deleteLater(module.ImageFilter.MakeBlend(module.BlendMode.SrcOver, all, above))
  return all
}

/** Converts glass effects from their older stored form to the present one. */
export function upgradeGlassEffect(e: Effect): Effect {
  if ((e.bevelSize ?? 1) <= 1) return e
  return {
    ...e,
    refractionRadius: e.bevelSize,
    reflectionDistance: e.reflectionDistance ?? Math.min(1, Math.max(0, (e.refractionRadius ?? 0) / 100)),
    bevelSize: 1,
  }
}

export const glassBlurRadius = (e: Effect): number => e.radius ?? DEFAULT_GLASS_FROST
