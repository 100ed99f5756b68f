// Simplified drawing of layers that are too small to be recognised. On a zoomed-out page, laying out their text and
// computing their outlines would take more time than everything else.

import { transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { Color } from '../../src/shared/schema/index.ts'
import type { Box, Layer } from '../layer.ts'
import { mixesWithBackground } from '../look/blend.ts'
import { paintedBoundsOf } from '../look/painted-bounds.ts'

/** Fills an unrotated box in the coordinates of a layer's parent. `mode` is a blend mode other than normal. */
export type FillBox = (box: Box, color: Color, opacity: number, mode?: string) => void

/** Layers smaller than this many device pixels are drawn as a plain box. */
export const TINY_SIZE = 2
/** Layers smaller than this many device pixels aren't drawn at all. */
const LEAST_SIDE = 0.5
/** Average width of a character, as a multiple of the font size. */
const LETTER_WIDTH = 0.5
/** Typical line height, as a multiple of the font size. */
const LINE_HEIGHT = 1.2
const ALIGNED: Partial<Record<string, number>> = { CENTER: 0.5, RIGHT: 1, BOTTOM: 1 }
/** Font size in device pixels up to which a text is drawn as a bar. */
const LEAST_LETTERS = 1.5
/** Share of a text's box that its characters cover. */
const INK_SHARE = 0.3
/** Share of its box that a shape covers on average. */
const SHAPE_SHARE = 0.75

/** Draws a tiny layer in a simplified way. Returns false if it is large enough for the normal painters. */
export function drawLayerIfTiny(layer: Layer, scale: number, fill: FillBox): boolean {
  if (scale >= 1) return false
  if (layer.get('type') === 'TEXT') return drawTextBar(layer, scale, fill)
  const { x, y } = layer.laid.size
  const side = Math.max(x, y) * scale
  if (side >= TINY_SIZE) return false
  // shadows and children can make a small layer appear much larger than its box
  const reach = paintedBoundsOf(layer)
  if (Math.max(reach.width, reach.height) * scale >= 2 * TINY_SIZE) return false
  if (side >= LEAST_SIDE) drawAsBox(layer, fill)
  return true
}

/** Returns the scale up to which a text is drawn as a bar. */
export function maxScaleForTextBar(layer: Layer): number {
  let size = layer.get('fontSize')
  for (const style of layer.get('textData')?.styleOverrideTable ?? [])
    size = Math.max(size, style.fontSize ?? 0)
  return LEAST_LETTERS / size
}

/**
 * Draws a text as a translucent bar that is about as long and high as the text. Returns false if the font is larger
 * than 1.5 device pixels, so that characters must be drawn.
 */
function drawTextBar(layer: Layer, scale: number, fill: FillBox): boolean {
  if (scale > maxScaleForTextBar(layer)) return false
  const size = layer.get('fontSize')
  const text = layer.get('textData')
  const ink = mainColorOf(layer)
  if (!ink) return true
  const { x: w, y: h } = layer.laid.size
  const length = (text?.characters?.length ?? 0) * size * LETTER_WIDTH
  const fits = (layer.get('textAutoResize') ?? 'NONE') !== 'NONE'
  const width = Math.min(w, length)
  const height = fits ? h : Math.min(h, Math.ceil(length / Math.max(w, size)) * size * LINE_HEIGHT)
  const left = (w - width) * (ALIGNED[layer.get('textAlignHorizontal') ?? ''] ?? 0)
  const top = (h - height) * (ALIGNED[layer.get('textAlignVertical') ?? ''] ?? 0)
  fill(
    transformedBounds(layer.laid.transform, left, top, width, height),
    ink.color,
    ink.opacity * INK_SHARE,
    ink.mode,
  )
  return true
}

/** Draws a layer of one or two pixels as a box in its main colour, whatever its shape. */
export function drawAsBox(layer: Layer, fill: FillBox, coverage = SHAPE_SHARE) {
  const ink = mainColorOf(layer)
  if (!ink) return
  const { x, y } = layer.laid.size
  const opacity = ink.opacity * (ink.fills ? coverage : INK_SHARE)
  fill(transformedBounds(layer.laid.transform, 0, 0, x, y), ink.color, opacity, ink.mode)
}

interface MainColor {
  color: Color
  opacity: number
  /** The blend mode, or undefined if it is normal. */
  mode: string | undefined
  /** Whether the colour comes from a fill, not from a stroke. */
  fills: boolean
}

/** Returns the most visible colour of a layer, or null if it has none. */
function mainColorOf(layer: Layer): MainColor | null {
  const fills = layer.get('fillPaints').length > 0
  const paint = layer.get(fills ? 'fillPaints' : 'strokePaints').findLast((each) => each.visible !== false)
  const color = paint?.color ?? paint?.stops?.[0]?.color
  if (!paint || !color) return null
  const own = layer.get('blendMode')
  const mode = mixesWithBackground(paint.blendMode)
    ? paint.blendMode
    : mixesWithBackground(own)
      ? own
      : undefined
  return { color, opacity: (paint.opacity ?? 1) * layer.get('opacity'), mode, fills }
}
