import type { Canvas } from 'canvaskit-wasm'
import { MULTICOLOR_NOISE_OPACITY } from '../../src/shared/look/option-ranges.ts'
import type { Effect } from '../../src/shared/schema/index.ts'
import type { PaintSettings } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { mixesWithBackground, nativeBlendMode } from './blend.ts'
import { blurFilter, grainFilter } from './effects.ts'
import { kit, type Scratch } from './kit.ts'
import { grainShader } from './noise.ts'
import { outline } from './outline.ts'
import { createCustomShader } from './shaders.ts'
import { clipOutline } from './shape.ts'

/**
 * Paints a layer with `body` and applies effects to the result: noise, grain and shaders in their order, then blurs.
 */
export function paintWithPostEffects(
  canvas: Canvas,
  layer: Layer,
  look: PaintSettings,
  scratch: Scratch,
  effects: readonly Effect[],
  bounds: number[],
  body: (canvas: Canvas) => void,
): void {
  const ordered = [
    ...effects.filter((e) => e.type !== 'FOREGROUND_BLUR'),
    ...effects.filter((e) => e.type === 'FOREGROUND_BLUR'),
  ]
  const run = (i: number, canvas: Canvas): void => {
    const e = ordered[i]
    if (!e) return body(canvas)
    const inner = (into: Canvas) => run(i - 1, into)
    if (e.type === 'NOISE') return paintWithNoise(canvas, e, layer, look, scratch, bounds, inner)
    if (e.type === 'CUSTOM') return paintWithCustomShader(canvas, e, layer, look, scratch, bounds, inner)
    const filter =
      e.type === 'GRAIN' ? grainFilter(scratch, e, look.scale) : blurFilter(scratch, e, layer, false)
    if (!filter) return inner(canvas)
    const paint = scratch.deleteLater(new (kit().Paint)())
    paint.setImageFilter(filter)
    canvas.save()
    if (e.clipToShape) clipOutline(canvas, outline(layer), layer)
    canvas.saveLayer(paint, bounds)
    inner(canvas)
    canvas.restore()
    canvas.restore()
  }
  run(ordered.length - 1, canvas)
}

function paintWithNoise(
  canvas: Canvas,
  e: Effect,
  layer: Layer,
  look: PaintSettings,
  scratch: Scratch,
  bounds: number[],
  inner: (canvas: Canvas) => void,
): void {
  const module = kit()
  const least = 1 / (look.scale || 1)
  const size = e.noiseSize ?? { x: 0.5, y: 0.5 }
  const color = (c: Effect['color'], a: number) => Float32Array.of(c?.r ?? 0, c?.g ?? 0, c?.b ?? 0, c?.a ?? a)
  const paint = scratch.deleteLater(new module.Paint())
  paint.setShader(
    grainShader(scratch, {
      type: e.noiseType ?? 'MONOTONE',
      color: color(e.color, 0.25),
      second: color(e.secondaryColor, 0.25),
      density: e.density ?? 1,
      opacity: e.opacity ?? MULTICOLOR_NOISE_OPACITY,
      size: { x: Math.max(size.x, least), y: Math.max(size.y, least) },
      seed: e.seed ?? 0,
    }),
  )
  canvas.saveLayer(undefined, bounds)
  inner(canvas)
  canvas.save()
  if (mixesWithBackground(e.blendMode)) {
    // Blend modes also paint where the layer is transparent, so the noise is clipped to the outline
    paint.setBlendMode(nativeBlendMode(e.blendMode))
    clipOutline(canvas, outline(layer), layer)
  } else paint.setBlendMode(module.BlendMode.SrcATop)
  canvas.drawRect(bounds, paint)
  canvas.restore()
  canvas.restore()
}

function paintWithCustomShader(
  canvas: Canvas,
  e: Effect,
  layer: Layer,
  look: PaintSettings,
  scratch: Scratch,
  bounds: number[],
  inner: (canvas: Canvas) => void,
): void {
  const module = kit()
  const recorder = new module.PictureRecorder()
  inner(recorder.beginRecording(bounds))
  const picture = scratch.deleteLater(recorder.finishRecordingAsPicture())
  recorder.delete()
  // a shader starts at (0, 0), so the recorded drawing must be moved back to its position
  const place = [1, 0, bounds[0], 0, 1, bounds[1], 0, 0, 1]
  const content = scratch.deleteLater(
    picture.makeShader(module.TileMode.Decal, module.TileMode.Decal, module.FilterMode.Linear, place, bounds),
  )
  const shader = createCustomShader(scratch, e, content, layer, look)
  canvas.save()
  if (e.clipToShape) clipOutline(canvas, outline(layer), layer)
  if (shader) {
    const paint = scratch.deleteLater(new module.Paint())
    paint.setShader(shader)
    paint.setBlendMode(nativeBlendMode(e.blendMode))
    canvas.drawRect(bounds, paint)
  } else canvas.drawPicture(picture)
  canvas.restore()
}
