import type { Canvas } from 'canvaskit-wasm'
import type { Effect, Paint } from '../../src/shared/schema/index.ts'
import { placeWithin } from '../doc/layers.ts'
import type { EnginePixels } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { isP3 } from '../look/blend.ts'
import { type ColorLetters, onlyGlyphs } from '../look/color-letters.ts'
import { ink } from '../look/ink.ts'
import { Scratch } from '../look/kit.ts'
import { paintShadows } from '../look/painter.ts'
import { isShown, nativeMatrix, setPaint } from '../look/paints.ts'
import { paintMotifs } from '../look/pattern.ts'
import { drawRuns } from '../look/text.ts'
import { variant } from '../look/variant.ts'
import { drawOnPage, drawPixels, type Ground, MOST_PIXELS, MOST_SIDE, pictureLook } from './pixels.ts'

/** Pictures inside vector files stay below this, whatever the scale asked for. */
const MOST = MOST_PIXELS / 4

function sizeAt(box: Box, density: number): { width: number; height: number } {
  const fit = Math.min(density, Math.sqrt(MOST / Math.max(1, box.width * box.height)))
  // a thin line may be longer than any picture
  const side = (length: number) => Math.min(MOST_SIDE, Math.max(1, Math.ceil(length * fit)))
  return { width: side(box.width), height: side(box.height) }
}

/** Draws when it is called: pictures take longer than all else in a file. Null when there is no memory. */
export type Drawing = (spare?: ArrayBuffer[]) => EnginePixels | null

function drawing(
  layer: Layer,
  box: Box,
  density: number,
  draw: (canvas: Canvas) => void,
  ground: Ground | null = null,
): Drawing {
  const { width, height } = sizeAt(box, density)
  return (spare) => drawPixels(box, width, height, ground, isP3(layer.node), draw, { spare })
}

/** Files may give a layer a size that is no number. */
const isArea = ({ width, height }: Box) => width > 0 && height > 0 && Number.isFinite(width * height)

/** A layer (or only its shadows) as pixels, over a box in its own space. */
export function partPixels(
  instance: EngineInstance,
  layer: Layer,
  box: Box,
  density: number,
  shadows?: readonly Effect[],
): Drawing | null {
  if (!isArea(box)) return null
  const look = pictureLook(instance, density)
  return drawing(layer, box, density, (canvas) => {
    if (shadows) paintShadows(canvas, variant(layer, { effects: [...shadows] }), look)
    else hooks.paint(canvas, layer, look)
  })
}

/** One of a layer's paints by itself, unblended, over any box of the layer's space. */
export function paintPixels(
  instance: EngineInstance,
  layer: Layer,
  paint: Paint,
  box: Box,
  density: number,
): Drawing | null {
  if (!isArea(box)) return null
  const look = pictureLook(instance, density)
  return drawing(layer, box, density, (canvas) => {
    const [pen, scratch] = [ink(), new Scratch()]
    const plain: Paint = { ...paint, blendMode: 'NORMAL' }
    const isDone = paintMotifs(canvas, plain, 1, layer, look, scratch, (mask) => canvas.drawPaint(mask))
    if (!isDone && setPaint(pen, plain, 1, layer, look, scratch)) canvas.drawPaint(pen.native)
    pen.plain()
    scratch.release()
  })
}

/** Letters that have colours of their own, over their box. */
export function letterPixels(
  instance: EngineInstance,
  layer: Layer,
  { run, glyphs, box }: ColorLetters,
  density: number,
): Drawing | null {
  if (!isArea(box)) return null
  const look = pictureLook(instance, density)
  return drawing(layer, box, density, (canvas) => {
    const [pen, scratch] = [ink(), new Scratch()]
    drawRuns(canvas, layer, [onlyGlyphs(run, glyphs)], (paints, draw) => {
      for (const paint of paints.filter(isShown)) {
        if (setPaint(pen, paint, 1, layer, look, scratch)) draw(pen.native, paint)
        pen.plain()
      }
    })
    scratch.release()
  })
}

/** What a background effect makes of all that lies under its layer, over a box of the roots' space. */
export function groundUnder(
  instance: EngineInstance,
  roots: readonly { layer: Layer; matrix: Matrix }[],
  layer: Layer,
  box: Box,
  effect: Effect,
  density: number,
  ground: Ground | null,
): Drawing {
  let reached = false
  const bare = variant(layer, { effects: [effect], fillPaints: [], strokePaints: [], opacity: 1 }, [])
  const look = pictureLook(instance, density, (canvas, child) => {
    if (reached) return
    if (child === layer) reached = true
    canvas.save()
    canvas.concat(nativeMatrix(placeWithin(child)))
    hooks.paint(canvas, reached ? bare : child, look)
    canvas.restore()
  })
  return drawing(
    layer,
    box,
    density,
    (canvas) => {
      reached = false
      for (const root of roots) {
        if (reached) break
        if (root.layer === layer) reached = true
        drawOnPage(canvas, look, [{ layer: reached ? bare : root.layer, matrix: root.matrix }])
      }
    },
    ground,
  )
}
