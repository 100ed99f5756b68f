import type { Canvas, CanvasKit, ColorSpace, Paint as NativePaint } from 'canvaskit-wasm'
import { boundsOf } from '../doc/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Layer, Matrix, NodeChange } from '../layer.ts'
import { drawnBounds } from '../look/bounds.ts'
import { outline } from '../look/outline.ts'
import { fillBox, type PixelRoom } from './pixels.ts'

/**
 * Most layers are a box in one colour. Those are drawn with a single call in their parent's space, which is what
 * makes pages of many thousand layers sharp within a moment; the pixels are the same as the painters'.
 */
export class PlainBoxes {
  readonly #paint: NativePaint
  /** The document's profile. */
  space: ColorSpace

  constructor(kit: CanvasKit) {
    this.space = kit.ColorSpace.SRGB
    this.#paint = new kit.Paint()
    this.#paint.setAntiAlias(true)
  }

  /** The canvas stands in the parent's space; false leaves the layer to the painters. */
  draw(canvas: Canvas, layer: Layer): boolean {
    const look = lookOf(layer)
    if (!look) return false
    const { m00, m01, m02, m10, m11, m12 } = layer.laid.transform
    if (m00 !== 1 || m01 !== 0 || m10 !== 0 || m11 !== 1) return false
    const { x, y } = layer.laid.size
    const paint = this.#paint
    paint.setColorComponents(look.r, look.g, look.b, look.a, this.space)
    if (look.shape === 'square') canvas.drawRect4f(m02, m12, m02 + x, m12 + y, paint)
    else if (look.shape === 'oval') canvas.drawOval(ltrb(m02, m12, m02 + x, m12 + y), paint)
    else {
      const box = outline(layer).round
      if (!box) return false
      rounded.set(box)
      rounded[0]! += m02
      rounded[1]! += m12
      rounded[2]! += m02
      rounded[3]! += m12
      canvas.drawRRect(rounded, paint)
    }
    return true
  }

  /** The same straight into memory, for upright square boxes on a page that is only scaled and shifted. */
  fill(room: PixelRoom, layer: Layer, { m00: scale, m02: x, m12: y }: Matrix): boolean {
    const look = lookOf(layer)
    if (look?.shape !== 'square') return false
    const { transform, size } = layer.laid
    const { m00, m01, m02, m10, m11, m12 } = transform
    if (m00 !== 1 || m01 !== 0 || m10 !== 0 || m11 !== 1) return false
    const left = m02 * scale + x
    const top = m12 * scale + y
    fillBox(room, left, top, left + size.x * scale, top + size.y * scale, look)
    return true
  }

  /**
   * What is too small to make out, as the eye sees it: setting and outlining it would cost more than all else on a
   * page seen from far. False leaves the layer to the painters.
   */
  drawFar(canvas: Canvas, layer: Layer, scale: number): boolean {
    if (scale >= 1) return false
    if (layer.get('type') === 'TEXT') return this.#drawBars(canvas, layer, scale)
    const { x, y } = layer.laid.size
    const side = Math.max(x, y) * scale
    if (side >= SPECK) return false
    // a small layer may show much more than its box
    const reach = drawnBounds(layer)
    if (Math.max(reach.width, reach.height) * scale >= 2 * SPECK) return false
    if (side >= LEAST_SIDE) this.drawSpeck(canvas, layer)
    return true
  }

  /** Letters smaller than a pixel are a grey block, as long and high as so many of them roughly are. */
  #drawBars(canvas: Canvas, layer: Layer, scale: number): boolean {
    const size = layer.get('fontSize')
    if (size * scale > LEAST_LETTERS) return false
    const text = layer.get('textData')
    if (text?.styleOverrideTable?.some((style) => (style.fontSize ?? 0) * scale > LEAST_LETTERS)) return false
    const fill = layer.get('fillPaints').findLast((paint) => paint.visible !== false)
    const color = fill?.color ?? fill?.stops?.[0]?.color
    if (!fill || !color) return true
    const { x: w, y: h } = layer.laid.size
    const length = (text?.characters?.length ?? 0) * size * LETTER_WIDTH
    const fits = (layer.get('textAutoResize') ?? 'NONE') !== 'NONE'
    const width = Math.min(w, length)
    const height = fits ? h : Math.min(h, Math.ceil(length / Math.max(w, size)) * size * LINE_HEIGHT)
    const left = (w - width) * (ALIGNED[layer.get('textAlignHorizontal') ?? ''] ?? 0)
    const top = (h - height) * (ALIGNED[layer.get('textAlignVertical') ?? ''] ?? 0)
    const alpha = color.a * (fill.opacity ?? 1) * layer.get('opacity') * INK_SHARE
    this.#paint.setColorComponents(color.r, color.g, color.b, alpha, this.space)
    this.#fillAround(canvas, boundsOf(layer.laid.transform, left, top, width, height))
    return true
  }

  #fillAround(canvas: Canvas, { x, y, width, height }: Box) {
    canvas.drawRect4f(x, y, x + width, y + height, this.#paint)
  }

  /** A layer of a pixel or two is a speck in its colour, whatever its outline. */
  drawSpeck(canvas: Canvas, layer: Layer) {
    const paints = layer.get('fillPaints').length ? layer.get('fillPaints') : layer.get('strokePaints')
    const paint = paints.findLast((each) => each.visible !== false)
    const color = paint?.color ?? paint?.stops?.[0]?.color
    if (!paint || !color) return
    const { x, y } = layer.laid.size
    const share = layer.get('fillPaints').length ? SHAPE_SHARE : INK_SHARE
    this.#paint.setColorComponents(
      color.r,
      color.g,
      color.b,
      color.a * (paint.opacity ?? 1) * layer.get('opacity') * share,
      this.space,
    )
    this.#fillAround(canvas, boundsOf(layer.laid.transform, 0, 0, x, y))
  }

  destroy() {
    this.#paint.delete()
  }
}

/** A layer of fewer device pixels is a speck, and one of fewer still leaves no trace. */
const SPECK = 2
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

const rounded = new Float32Array(12)
const corners = new Float32Array(4)
function ltrb(left: number, top: number, right: number, bottom: number) {
  corners[0] = left
  corners[1] = top
  corners[2] = right
  corners[3] = bottom
  return corners
}

interface Plain {
  shape: 'square' | 'round' | 'oval'
  r: number
  g: number
  b: number
  a: number
}

function lookOf(layer: Layer): Plain | null {
  const node = layer as Partial<DocNode>
  const { rec } = node
  // a stored layer whose record alone says how it looks
  if (!rec || node.over !== null || node.nodes!.length) return null
  if (node.plain === undefined) node.plain = makeLook(rec)
  return node.plain as Plain | null
}

const SHAPES: Partial<Record<string, 'box' | 'oval'>> = {
  ROUNDED_RECTANGLE: 'box',
  RECTANGLE: 'box',
  FRAME: 'box',
  ELLIPSE: 'oval',
}

function makeLook(rec: Readonly<NodeChange>): Plain | null {
  const shape = SHAPES[rec.type ?? '']
  const [fill] = rec.fillPaints ?? []
  if (!shape || rec.fillPaints?.length !== 1 || fill!.type !== 'SOLID' || fill!.visible === false) return null
  if (rec.strokePaints?.length || rec.effects?.length || rec.mask || rec.resizeToFit) return null
  if (isBlended(rec.blendMode) || isBlended(fill!.blendMode) || rec.layoutGrids?.length) return null
  if (shape === 'oval' ? rec.arcData : rec.cornerSmoothing || rec.invertedCornerMask) return null
  const { r, g, b, a } = fill!.color ?? { r: 0, g: 0, b: 0, a: 1 }
  const alpha = a * (fill!.opacity ?? 1) * (rec.opacity ?? 1)
  const square = shape === 'box' && !rec.cornerRadius && !rec.rectangleCornerRadiiIndependent
  return { shape: shape === 'oval' ? 'oval' : square ? 'square' : 'round', r, g, b, a: alpha }
}

function isBlended(mode: string | undefined): boolean {
  return mode !== undefined && mode !== 'NORMAL' && mode !== 'PASS_THROUGH'
}
