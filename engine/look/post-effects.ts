/*
 * Each effect wraps the drawing below it: its painting step gets a callback that paints the layer
 * with the effects before it, and calls that callback once. Calls therefore run from the last
 * effect down to the layer itself, and the pixels come back up through the effects in order. Grain
 * and blur filter a canvas layer, noise is painted over the content inside one, and a custom
 * shader reads a recording.
 */
import type { Canvas } from 'canvaskit-wasm'
import { MULTICOLOR_NOISE_OPACITY } from '../../src/shared/look/option-ranges.ts'
import type { Effect } from '../../src/shared/schema/index.ts'
import type { PaintSettings } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { mixesWithBackground, nativeBlendMode } from './blend.ts'
import { clipToOutline } from './draw-shapes.ts'
import { blurFilter, noiseDisplacementFilter } from './effects.ts'
import { kit, type TemporaryObjects } from './kit.ts'
import { coloredNoiseShader } from './noise.ts'
import { outlineOf } from './outline.ts'
import { createCustomShader } from './shaders.ts'

/**
 * Paints a layer with `drawContent` and applies effects to the result: noise, grain and shaders in their order, then
 * blurs.
 */
export function paintWithPostEffects(
  canvas: Canvas,
  layer: Layer,
  settings: PaintSettings,
  scratch: TemporaryObjects,
  effects: readonly Effect[],
  bounds: number[],
  drawContent: (canvas: Canvas) => void,
): void {
  // The last entry is the outermost. For blur, noise, grain the list becomes noise, grain, blur:
  // `run` starts at index 2 and opens the blur's layer first, so the blur is applied last, to
  // content that already has noise and grain.
  const ordered = [
    ...effects.filter((e) => e.type !== 'FOREGROUND_BLUR'),
    ...effects.filter((e) => e.type === 'FOREGROUND_BLUR'),
  ]
  const run = (i: number, canvas: Canvas): void => {
    const e = ordered[i]
    // Index -1 has no entry, which ends the recursion and also covers an empty effect list.
    if (!e) return drawContent(canvas)
    const inner = (into: Canvas) => run(i - 1, into)
    if (e.type === 'NOISE') return paintWithNoise(canvas, e, layer, settings, scratch, bounds, inner)
    if (e.type === 'CUSTOM') return paintWithCustomShader(canvas, e, layer, settings, scratch, bounds, inner)
    const filter =
      e.type === 'GRAIN'
        ? noiseDisplacementFilter(scratch, e, settings.scale)
        : blurFilter(scratch, e, layer, false)
    if (!filter) return inner(canvas)
    const paint = scratch.deleteLater(new (kit().Paint)())
    paint.setImageFilter(filter)
    canvas.save()
    // The clip is set before the layer opens, so it cuts the filtered result. The filter runs when
    // `saveLayer` is restored, and the second `restore` removes the clip.
    if (e.clipToShape) clipToOutline(canvas, outlineOf(layer), layer)
    canvas.saveLayer(paint, bounds)
    inner(canvas)
    canvas.restore()
    canvas.restore()
  }
  run(ordered.length - 1, canvas)
}

function paintWithNoise(
  canvas: Canvas,
  effect: Effect,
  layer: Layer,
  settings: PaintSettings,
  scratch: TemporaryObjects,
  bounds: number[],
  drawContent: (canvas: Canvas) => void,
): void {
  const module = kit()
  // Keeps a grain at least one unit divided by the scale in size: at scale 0.5 the least is 2, so
  // a size of 0.5 becomes 2, while at scale 4 it stays 0.5.
  const least = 1 / (settings.scale || 1)
  const size = effect.noiseSize ?? { x: 0.5, y: 0.5 }
  const color = (c: Effect['color'], a: number) => Float32Array.of(c?.r ?? 0, c?.g ?? 0, c?.b ?? 0, c?.a ?? a)
  const paint = scratch.deleteLater(new module.Paint())
  paint.setShader(
    coloredNoiseShader(scratch, {
      type: effect.noiseType ?? 'MONOTONE',
      color: color(effect.color, 0.25),
      second: color(effect.secondaryColor, 0.25),
      density: effect.density ?? 1,
      opacity: effect.opacity ?? MULTICOLOR_NOISE_OPACITY,
      size: { x: Math.max(size.x, least), y: Math.max(size.y, least) },
      seed: effect.seed ?? 0,
    }),
  )
  // `SrcATop` paints only where its target already has pixels. Without this separate layer, the
  // noise would also land on the background around the content.
  canvas.saveLayer(undefined, bounds)
  drawContent(canvas)
  canvas.save()
  if (mixesWithBackground(effect.blendMode)) {
    // Some blend modes also paint where the layer is transparent, so the noise is clipped to the outline
    paint.setBlendMode(nativeBlendMode(effect.blendMode))
    clipToOutline(canvas, outlineOf(layer), layer)
  } else paint.setBlendMode(module.BlendMode.SrcATop)
  canvas.drawRect(bounds, paint)
  canvas.restore()
  canvas.restore()
}

function paintWithCustomShader(
  canvas: Canvas,
  effect: Effect,
  layer: Layer,
  settings: PaintSettings,
  scratch: TemporaryObjects,
  bounds: number[],
  drawContent: (canvas: Canvas) => void,
): void {
  const module = kit()
  const recorder = new module.PictureRecorder()
  drawContent(recorder.beginRecording(bounds))
  const picture = scratch.deleteLater(recorder.finishRecordingAsPicture())
  recorder.delete()
  // a shader starts at (0, 0), so the recorded drawing must be moved back to its position
  const place = [1, 0, bounds[0], 0, 1, bounds[1], 0, 0, 1]
  const content = scratch.deleteLater(
    picture.makeShader(module.TileMode.Decal, module.TileMode.Decal, module.FilterMode.Linear, place, bounds),
  )
  const shader = createCustomShader(scratch, effect, content, layer, settings)
  canvas.save()
  if (effect.clipToShape) clipToOutline(canvas, outlineOf(layer), layer)
  // Without a shader the recording is drawn unchanged, so the layer stays visible.
  if (shader) {
    const paint = scratch.deleteLater(new module.Paint())
    paint.setShader(shader)
    paint.setBlendMode(nativeBlendMode(effect.blendMode))
    canvas.drawRect(bounds, paint)
  } else canvas.drawPicture(picture)
  canvas.restore()
}
