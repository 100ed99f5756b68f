// What is too small to make out, as the eye sees it: setting and outlining it would cost more than all else on a page
// seen from far.

import { boundsOf } from '../../src/shared/geometry/matrix.ts'
import type { Color } from '../../src/shared/schema/index.ts'
import type { Box, Layer } from '../layer.ts'
import { blends } from '../look/blend.ts'
import { drawnBounds } from '../look/bounds.ts'

/** Fills an upright box of the space that a layer's parent has; `mode`: it blends with what lies there. */
export type FillBox = (box: Box, color: Color, opacity: number, mode?: string) => void

/** A layer of fewer device pixels is a speck, and one of fewer still leaves no trace. */
export const SPECK = 2
const LEAST_SIDE = 0.5
/** Of a common letter and line, in font sizes. */
const LETTER_WIDTH = 0.5
const LINE_HEIGHT = 1.2
const ALIGNED: Partial<Record<string, number>> = { CENTER: 0.5, RIGHT: 1, BOTTOM: 1 }
/** Font size in device pixels up to which a text is drawn as a bar. */
const LEAST_LETTERS = 1.5
/** How much of a text's box its letters cover. */
const INK_SHARE = 0.3
/** How much of its box a shape covers that isn't one. */
const SHAPE_SHARE = 0.75

/** False leaves the layer to the painters. */
export function drawTiny(layer: Layer, scale: number, fill: FillBox): boolean {
  if (scale >= 1) return false
  if (layer.get('type') === 'TEXT') return drawBars(layer, scale, fill)
  const { x, y } = layer.laid.size
  const side = Math.max(x, y) * scale
  if (side >= SPECK) return false
  // a small layer may show much more than its box
  const reach = drawnBounds(layer)
  if (Math.max(reach.width, reach.height) * scale >= 2 * SPECK) return false
  if (side >= LEAST_SIDE) drawSpeck(layer, fill)
  return true
}

/** The scale up to which a text is drawn as a bar. */
export function barsUpTo(layer: Layer): number {
  let size = layer.get('fontSize')
  for (const style of layer.get('textData')?.styleOverrideTable ?? [])
    size = Math.max(size, style.fontSize ?? 0)
  return LEAST_LETTERS / size
}

/** Letters smaller than a pixel are a grey block, as long and high as so many of them roughly are. */
function drawBars(layer: Layer, scale: number, fill: FillBox): boolean {
  if (scale > barsUpTo(layer)) return false
  const size = layer.get('fontSize')
  const text = layer.get('textData')
  const ink = inkOf(layer)
  if (!ink) return true
  const { x: w, y: h } = layer.laid.size
  const length = (text?.characters?.length ?? 0) * size * LETTER_WIDTH
  const fits = (layer.get('textAutoResize') ?? 'NONE') !== 'NONE'
  const width = Math.min(w, length)
  const height = fits ? h : Math.min(h, Math.ceil(length / Math.max(w, size)) * size * LINE_HEIGHT)
  const left = (w - width) * (ALIGNED[layer.get('textAlignHorizontal') ?? ''] ?? 0)
  const top = (h - height) * (ALIGNED[layer.get('textAlignVertical') ?? ''] ?? 0)
  fill(boundsOf(layer.laid.transform, left, top, width, height), ink.color, ink.opacity * INK_SHARE, ink.mode)
  return true
}

/** A layer of a pixel or two is a speck in its colour, whatever its outline. */
export function drawSpeck(layer: Layer, fill: FillBox, share = SHAPE_SHARE) {
  const ink = inkOf(layer)
  if (!ink) return
  const { x, y } = layer.laid.size
  const opacity = ink.opacity * (ink.fills ? share : INK_SHARE)
  fill(boundsOf(layer.laid.transform, 0, 0, x, y), ink.color, opacity, ink.mode)
}

interface Ink {
  color: Color
  opacity: number
  /** How it blends with what lies under it; undefined for nearly all. */
  mode: string | undefined
  /** It isn't a stroke's. */
  fills: boolean
}

/** The colour that a layer is mostly seen in; null when it has none. */
function inkOf(layer: Layer): Ink | null {
  const fills = layer.get('fillPaints').length > 0
  const paint = layer.get(fills ? 'fillPaints' : 'strokePaints').findLast((each) => each.visible !== false)
  const color = paint?.color ?? paint?.stops?.[0]?.color
  if (!paint || !color) return null
  const own = layer.get('blendMode')
  const mode = blends(paint.blendMode) ? paint.blendMode : blends(own) ? own : undefined
  return { color, opacity: (paint.opacity ?? 1) * layer.get('opacity'), mode, fills }
}
