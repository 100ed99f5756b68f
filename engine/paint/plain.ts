import type { Canvas, CanvasKit, ColorSpace, Paint as NativePaint } from 'canvaskit-wasm'
import type { DocNode } from '../doc/node.ts'
import type { Layer, Matrix, NodeChange } from '../layer.ts'
import { outline } from '../look/outline.ts'
import { fillBox, type PixelRoom } from './pixels.ts'
import { drawTiny, type FillBox } from './specks.ts'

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

  /** What is too small to make out; false leaves the layer to the painters. */
  drawFar(canvas: Canvas, layer: Layer, scale: number): boolean {
    return scale < 1 && drawTiny(layer, scale, this.filling(canvas))
  }

  /** Fills boxes in the space that the canvas stands in. */
  filling(canvas: Canvas): FillBox {
    return ({ x, y, width, height }, { r, g, b, a }, opacity) => {
      this.#paint.setColorComponents(r, g, b, a * opacity, this.space)
      canvas.drawRect4f(x, y, x + width, y + height, this.#paint)
    }
  }

  destroy() {
    this.#paint.delete()
  }
}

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
