import type { Canvas } from 'canvaskit-wasm'
import type { Effect, Paint } from '../../src/shared/schema/index.ts'
import { visibleTransformInParent } from '../doc/layer-tree.ts'
import type { EnginePixels } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { usesDisplayP3 } from '../look/blend.ts'
import { type ColorGlyphs, pickGlyphsFromRun } from '../look/color-glyphs.ts'
import { TemporaryObjects } from '../look/kit.ts'
import { layerWithFields } from '../look/layer-variant.ts'
import { paintShadows } from '../look/painter.ts'
import { applyPaint, isVisiblePaint, nativeMatrix } from '../look/paints.ts'
import { paintPatternIfLarge } from '../look/pattern.ts'
import { sharedPaint } from '../look/shared-paint.ts'
import { drawGlyphRuns } from '../look/text.ts'
import {
  type BackgroundColor,
  drawPixels,
  drawPlacedLayers,
  MAX_IMAGE_PIXELS,
  MAX_IMAGE_SIDE,
  pictureLook,
} from './pixels.ts'

/** Maximum number of pixels of an image inside a vector file, at any export scale. */
const MAX_EMBEDDED_PIXELS = MAX_IMAGE_PIXELS / 4

function embeddedImageSize(box: Box, density: number): { width: number; height: number } {
  const fit = Math.min(density, Math.sqrt(MAX_EMBEDDED_PIXELS / Math.max(1, box.width * box.height)))
  // Each side is limited as well: the image of a long thin line has a small area, but could be too long.
  const side = (length: number) => Math.min(MAX_IMAGE_SIDE, Math.max(1, Math.ceil(length * fit)))
  return { width: side(box.width), height: side(box.height) }
}

/**
 * A function that draws an image to embed in a file. Drawing is postponed until this call, because images take longer
 * than everything else in the file. Returns null if there isn't enough memory.
 */
export type DeferredImage = (spare?: ArrayBuffer[]) => EnginePixels | null

function deferImage(
  layer: Layer,
  box: Box,
  density: number,
  draw: (canvas: Canvas) => void,
  background: BackgroundColor | null = null,
): DeferredImage {
  const { width, height } = embeddedImageSize(box, density)
  return (spare) => drawPixels(box, width, height, background, usesDisplayP3(layer.node), draw, { spare })
}

/** Whether a box has a finite area. Files may contain invalid sizes. */
const hasFiniteArea = ({ width, height }: Box) => width > 0 && height > 0 && Number.isFinite(width * height)

/** Returns a function that draws a layer, or only its shadows. `box` is in the layer's coordinates. */
export function deferLayerImage(
  instance: EngineInstance,
  layer: Layer,
  box: Box,
  density: number,
  onlyShadows?: readonly Effect[],
): DeferredImage | null {
  if (!hasFiniteArea(box)) return null
  const look = pictureLook(instance, density)
  return deferImage(layer, box, density, (canvas) => {
    if (onlyShadows) paintShadows(canvas, layerWithFields(layer, { effects: [...onlyShadows] }), look)
    else hooks.paint(canvas, layer, look)
  })
}

/**
 * Returns a function that fills a box with one of a layer's paints, without its blend mode. `box` is in the layer's
 * coordinates.
 */
export function deferPaintImage(
  instance: EngineInstance,
  layer: Layer,
  paint: Paint,
  box: Box,
  density: number,
): DeferredImage | null {
  if (!hasFiniteArea(box)) return null
  const look = pictureLook(instance, density)
  return deferImage(layer, box, density, (canvas) => {
    const [pen, scratch] = [sharedPaint(), new TemporaryObjects()]
    const plain: Paint = { ...paint, blendMode: 'NORMAL' }
    const isDone = paintPatternIfLarge(canvas, plain, 1, layer, look, scratch, (mask) =>
      canvas.drawPaint(mask),
    )
    if (!isDone && applyPaint(pen, plain, 1, layer, look, scratch)) canvas.drawPaint(pen.native)
    pen.removeShader()
    scratch.deleteAll()
  })
}

/** Returns a function that draws characters of a colour font, such as emoji. */
export function deferColorGlyphImage(
  instance: EngineInstance,
  layer: Layer,
  { run, glyphs, box }: ColorGlyphs,
  density: number,
): DeferredImage | null {
  if (!hasFiniteArea(box)) return null
  const look = pictureLook(instance, density)
  return deferImage(layer, box, density, (canvas) => {
    const [pen, scratch] = [sharedPaint(), new TemporaryObjects()]
    drawGlyphRuns(canvas, layer, [pickGlyphsFromRun(run, glyphs)], (paints, draw) => {
      for (const paint of paints.filter(isVisiblePaint)) {
        if (applyPaint(pen, paint, 1, layer, look, scratch)) draw(pen.native, paint)
        pen.removeShader()
      }
    })
    scratch.deleteAll()
  })
}

/**
 * Returns a function that draws the background effect (a blur or glass) of a layer, with everything behind the layer.
 * `box` is in the coordinates of the exported image.
 */
export function deferBackdropImage(
  instance: EngineInstance,
  roots: readonly { layer: Layer; matrix: Matrix }[],
  layer: Layer,
  box: Box,
  effect: Effect,
  density: number,
  background: BackgroundColor | null,
): DeferredImage {
  let reached = false
  const bare = layerWithFields(layer, { effects: [effect], fillPaints: [], strokePaints: [], opacity: 1 }, [])
  const look = pictureLook(instance, density, (canvas, child) => {
    if (reached) return
    if (child === layer) reached = true
    canvas.save()
    canvas.concat(nativeMatrix(visibleTransformInParent(child)))
    hooks.paint(canvas, reached ? bare : child, look)
    canvas.restore()
  })
  return deferImage(
    layer,
    box,
    density,
    (canvas) => {
      reached = false
      for (const root of roots) {
        if (reached) break
        if (root.layer === layer) reached = true
        drawPlacedLayers(canvas, look, [{ layer: reached ? bare : root.layer, matrix: root.matrix }])
      }
    },
    background,
  )
}
