import type { Canvas, CanvasKit, ColorSpace, Paint as NativePaint } from 'canvaskit-wasm'
import type { Color } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer, Matrix, NodeChange } from '../layer.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import { nativeBlendMode } from '../look/blend.ts'
import { type CoveredEdge, findCoveredEdges } from '../look/covered-edges.ts'
import { cornerRadiiOf, outlineOf } from '../look/outline.ts'
import { clipPixelsTo, fillBox, fillRoundBox, pixelsAround, type WritablePixels } from './memory-drawing.ts'
import { drawLayerIfTiny, type FillBox } from './tiny-layers.ts'

const LINES = { r: 0.35, g: 0.35, b: 0.35, a: 1 }
const LINES_SHARE = 0.4

/**
 * Draws layers that are just a box in one colour with a single call. Most layers are such boxes, so pages with many
 * thousand layers appear sharp within a moment. The pixels are the same as those of the normal painters.
 */
export class PlainBoxes {
  readonly #paint: NativePaint
  /** The colour that `#paint` is currently set to. */
  #color: { r: number; g: number; b: number; a: number; space: ColorSpace } | null = null
  /** The document's colour space. */
  space: ColorSpace

  constructor(kit: CanvasKit) {
    this.space = kit.ColorSpace.SRGB
    this.#paint = new kit.Paint()
    this.#paint.setAntiAlias(true)
  }

  /**
   * Draws a layer in its parent's coordinates. Returns false if the layer isn't a plain box, so that the normal
   * painters have to draw it.
   */
  drawIfPlain(canvas: Canvas, layer: Layer): boolean {
    const look = plainBoxOf(layer)
    if (!look || (layer as DocNode).nodes.length) return false
    if (!look.a) return true
    const { transform } = layer.laid
    if (!isUpright(transform)) return false
    const { m02, m12 } = transform
    const { x, y } = layer.laid.size
    const paint = this.#paintWith(look.r, look.g, look.b, look.a)
    if (look.shape === 'square') canvas.drawRect4f(m02, m12, m02 + x, m12 + y, paint)
    else if (look.shape === 'oval') canvas.drawOval(nativeRect(m02, m12, m02 + x, m12 + y), paint)
    else {
      const box = outlineOf(layer).round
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

  /**
   * Writes a box with all boxes inside it directly into memory. The page may be scaled and moved, but not rotated.
   * Returns how many layers were drawn, or 0 if something needs the normal painters.
   */
  fill(target: WritablePixels, layer: DocNode, { m00: scale, m02: x, m12: y }: Matrix): number {
    const count = countPlainBoxes(layer)
    if (count) fillWithChildren(target, layer, scale, x, y)
    return count
  }

  /**
   * Draws a layer in a simplified way if it is too small to be recognised. Otherwise returns false, and the normal
   * painters have to draw it.
   */
  drawIfTiny(canvas: Canvas, layer: Layer, scale: number): boolean {
    return scale < 1 && drawLayerIfTiny(layer, scale, this.boxFillerFor(canvas))
  }

  /**
   * Draws a small layer as a grey box in outline mode, because its lines would run together. Returns false if the layer
   * is large enough for outlines.
   */
  drawTinyOutline(canvas: Canvas, layer: Layer, scale: number): boolean {
    if (scale >= 1) return false
    const fill = this.boxFillerFor(canvas)
    return drawLayerIfTiny(layer, scale, (box) => fill(box, LINES, LINES_SHARE))
  }

  /** Returns a function that fills boxes in the canvas's current coordinates. */
  boxFillerFor(canvas: Canvas): FillBox {
    return ({ x, y, width, height }, { r, g, b, a }, opacity, mode) => {
      const paint = this.#paintWith(r, g, b, a * opacity)
      if (mode) paint.setBlendMode(nativeBlendMode(mode))
      canvas.drawRect4f(x, y, x + width, y + height, paint)
      if (mode) paint.setBlendMode(nativeBlendMode(undefined))
    }
  }

  /**
   * Returns the native paint, set to this colour. Neighbouring boxes mostly have the same colour, and setting it again
   * would take as long as drawing a box.
   */
  #paintWith(r: number, g: number, b: number, a: number): NativePaint {
    const { space } = this
    const known = this.#color
    if (known?.r !== r || known.g !== g || known.b !== b || known.a !== a || known.space !== space) {
      this.#color = { r, g, b, a, space }
      this.#paint.setColorComponents(r, g, b, a, space)
    }
    return this.#paint
  }

  destroy() {
    this.#paint.delete()
  }
}

/** Returns how many layers a box contains, including itself. Returns 0 if one of them isn't a plain box. */
function countPlainBoxes(layer: DocNode): number {
  const look = plainBoxOf(layer)
  if (!look || !isUpright(layer.transform)) return 0
  let count = 1
  for (const child of layer.nodes) {
    if (!child.get('visible')) continue
    const inside = look.holds && isInsideContainer(child, layer, look.shape) ? countPlainBoxes(child) : 0
    if (!inside) return 0
    count += inside
  }
  return count
}

/** Whether a child is completely inside its container, so that nothing has to be clipped. */
function isInsideContainer(
  { transform, size }: DocNode,
  container: DocNode,
  shape: PlainBox['shape'],
): boolean {
  const room = container.size
  // a child's corner at this distance from both edges is inside the rounded corner
  const rim = shape === 'square' ? 0 : Math.max(...cornerRadiiOf(container)) * (1 - Math.SQRT1_2)
  const { m02, m12 } = transform
  return m02 >= rim && m12 >= rim && m02 + size.x <= room.x - rim && m12 + size.y <= room.y - rim
}

function fillWithChildren(target: WritablePixels, layer: DocNode, scale: number, x: number, y: number) {
  const look = plainBoxOf(layer)!
  const { transform, nodes } = layer
  const left = transform.m02 * scale + x
  const top = transform.m12 * scale + y
  const rims = look.a && nodes.length ? findCoveredEdges(layer) : NONE
  let rooms = [target]
  for (const { paint, part } of rims) {
    const pixels = toPixelEdges(part, scale, left, top)
    for (const each of rooms)
      fillWithoutChildren(clipPixelsTo(each, pixels), layer, look, left, top, scale, paint.color)
    rooms = rooms.flatMap((each) => pixelsAround(each, pixels))
  }
  if (look.a) for (const each of rooms) fillWithoutChildren(each, layer, look, left, top, scale)
  if (!nodes.length) return
  for (const child of childrenInPaintOrder(layer, nodes)) {
    if (!child.get('visible')) continue
    rooms = [target]
    for (const { part, under } of rims)
      if (under.includes(child))
        rooms = rooms.flatMap((each) => pixelsAround(each, toPixelEdges(part, scale, left, top)))
    for (const each of rooms) fillWithChildren(each, child, scale, left, top)
  }
}

const NONE: readonly CoveredEdge[] = []

function fillWithoutChildren(
  target: WritablePixels,
  layer: DocNode,
  plainBox: PlainBox,
  left: number,
  top: number,
  scale: number,
  color: Color = plainBox,
) {
  const right = left + layer.size.x * scale
  const bottom = top + layer.size.y * scale
  if (plainBox.shape === 'square') fillBox(target, left, top, right, bottom, color)
  else
    fillRoundBox(target, left, top, right, bottom, cornerRadiiInPixels(layer, plainBox.shape, scale), color)
}

const toPixelEdges = (
  [left, top, right, bottom]: CoveredEdge['part'],
  scale: number,
  x: number,
  y: number,
) => ({
  left: Math.round(left * scale + x),
  top: Math.round(top * scale + y),
  right: Math.round(right * scale + x),
  bottom: Math.round(bottom * scale + y),
})

const isUpright = ({ m00, m01, m10, m11 }: Matrix) => m00 === 1 && m01 === 0 && m10 === 0 && m11 === 1

const radii = new Float64Array(8)
function cornerRadiiInPixels(layer: DocNode, shape: PlainBox['shape'], scale: number): Float64Array {
  const [across, down] = [layer.size.x / 2, layer.size.y / 2]
  const round = shape === 'round' ? cornerRadiiOf(layer) : null
  const most = Math.min(across, down)
  for (let i = 0; i < 4; i++) {
    const radius = round && Math.max(0, Math.min(round[i]!, most))
    radii[i * 2] = (radius ?? across) * scale
    radii[i * 2 + 1] = (radius ?? down) * scale
  }
  return radii
}

const rounded = new Float32Array(12)
const corners = new Float32Array(4)
function nativeRect(left: number, top: number, right: number, bottom: number) {
  corners[0] = left
  corners[1] = top
  corners[2] = right
  corners[3] = bottom
  return corners
}

interface PlainBox {
  shape: 'square' | 'round' | 'oval'
  /**
   * Whether the container's children can be drawn directly, without first being combined into one translucent image.
   */
  holds: boolean
  r: number
  g: number
  b: number
  a: number
}

/** Returns a layer's own shape and colour if it is a plain box, else null. Children aren't considered. */
function plainBoxOf(layer: Layer): PlainBox | null {
  const node = layer as Partial<DocNode>
  // only stored layers without overridden fields qualify
  const unsure = node.simplePaintData === undefined || node.differingFields === undefined
  const rec = unsure && node.guid ? node.visibleRecord : null
  if (rec && node.simplePaintData === undefined) node.simplePaintData = toPlainBox(rec)
  return (node.differingFields === null && (node.simplePaintData as PlainBox | null)) || null
}

const SHAPES: Partial<Record<string, 'box' | 'oval'>> = {
  ROUNDED_RECTANGLE: 'box',
  RECTANGLE: 'box',
  FRAME: 'box',
  ELLIPSE: 'oval',
}

function toPlainBox(rec: Readonly<NodeChange>): PlainBox | null {
  const shape = SHAPES[rec.type ?? '']
  const fills = rec.fillPaints ?? []
  const fill = fills[0]?.visible === false ? undefined : fills[0]
  if (!shape || fills.length > 1 || (fill && fill.type !== 'SOLID')) return null
  if (rec.strokePaints?.length || rec.effects?.length || rec.mask || rec.resizeToFit) return null
  if (isBlended(rec.blendMode) || isBlended(fill?.blendMode) || rec.layoutGrids?.length) return null
  if (shape === 'oval' ? rec.arcData : rec.cornerSmoothing || rec.invertedCornerMask) return null
  const { r, g, b, a } = fill?.color ?? { r: 0, g: 0, b: 0, a: 0 }
  const opacity = rec.opacity ?? 1
  const square = shape === 'box' && !rec.cornerRadius && !rec.rectangleCornerRadiiIndependent
  return {
    shape: shape === 'oval' ? 'oval' : square ? 'square' : 'round',
    holds: rec.type === 'FRAME' && opacity === 1,
    r,
    g,
    b,
    a: a * (fill?.opacity ?? 1) * opacity,
  }
}

function isBlended(mode: string | undefined): boolean {
  return mode !== undefined && mode !== 'NORMAL' && mode !== 'PASS_THROUGH'
}
