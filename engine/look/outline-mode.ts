import type { Canvas, Paint as NativePaint } from 'canvaskit-wasm'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import { transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { hasOwnPaints } from '../doc/layer-tree.ts'
import type { PaintSettings } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { fillPath } from './draw-shapes.ts'
import { kit } from './kit.ts'
import { outlineOf } from './outline.ts'
import { textOutline } from './text.ts'

let line: NativePaint | null = null
/** Returns the paint for lines that are one device pixel wide at any zoom. */
function hairlinePaint(): NativePaint {
  if (!line) {
    line = new (kit().Paint)()
    line.setAntiAlias(true)
    line.setStyle(kit().PaintStyle.Stroke)
    line.setStrokeWidth(0)
    line.setColorComponents(0.35, 0.35, 0.35, 1)
  }
  return line
}

/**
 * Draws the outline of a layer, over its normal appearance or instead of it. `withBox`: whether to draw its box too.
 */
export function drawOutline(canvas: Canvas, layer: Layer, withBox: boolean): void {
  const type = layer.get('type')
  const { x, y } = layer.laid.size
  if (hasOwnPaints(layer)) {
    const text = isText(type)
    fillPath(canvas, text ? textOutline(layer) : outlineOf(layer).line, hairlinePaint())
  }
  if (withBox) canvas.drawRect4f(0, 0, x, y, hairlinePaint())
}

/** Draws only the box of a layer, in outline mode. The canvas must use the parent's coordinates. */
export function drawLayerBox(canvas: Canvas, layer: Layer): void {
  const { x, y, width, height } = transformedBounds(
    layer.laid.transform,
    0,
    0,
    layer.laid.size.x,
    layer.laid.size.y,
  )
  canvas.drawRect4f(x, y, x + width, y + height, hairlinePaint())
}

/** Paints a layer in outline mode: all outlines, but no fills, effects or clipping. */
export function paintInOutlineMode(canvas: Canvas, layer: Layer, settings: PaintSettings): void {
  drawOutline(canvas, layer, settings.view.outlineObjectBounds === true)
  for (const child of layer.children) {
    if (child.get('visible') || settings.view.outlineHiddenLayers) settings.child(canvas, child)
  }
}
