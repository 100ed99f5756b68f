import type { Canvas } from 'canvaskit-wasm'
import { transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { blurStandardDeviation } from '../../src/shared/look/svg-filter.ts'
import type { Color, Effect, Paint } from '../../src/shared/schema/index.ts'
import { clipsChildren, hasOwnPaints } from '../doc/layer-tree.ts'
import { hooks, type PaintSettings } from '../hooks.ts'
import type { Box, Layer } from '../layer.ts'
import { childrenInPaintOrder, draggedAmong } from '../layout/paint-order.ts'
import { dependsOnBackground } from '../look/background-dependence.ts'
import { mixesWithBackground } from '../look/blend.ts'
import { MIN_VISIBLE_SIGMA } from '../look/effects.ts'
import { TemporaryObjects } from '../look/kit.ts'
import { cornerRadiiOf } from '../look/outline.ts'
import { paintedBoundsOf } from '../look/painted-bounds.ts'
import { applyPaint, isOpaqueColor, isVisiblePaint } from '../look/paints.ts'
import { sharedPaint } from '../look/shared-paint.ts'
import { drawLayerIfTiny, type FillBox, TINY_SIZE } from './tiny-layers.ts'

/** Largest scale at which pages are painted in a simplified way. Above it, too many layers have visible details. */
export const MAX_SIMPLIFIED_SCALE = 1 / 16

/** Corner radius, in device pixels, up to which a corner is drawn as a sharp one. */
const MOST_RADIUS = 1
/** Strokes and shadow blurs up to this width, in device pixels, are drawn as plain rectangles. */
const MOST_EDGE = 0.5
/**
 * A blurred shadow is drawn as a sharp shadow that covers about the same area. The sharp shadow is larger on each side
 * by the blur's σ multiplied by this factor.
 */
const BLUR_SHARE = 0.4
const SHADOW: Color = { r: 0, g: 0, b: 0, a: 0.25 }

const BOXES = new Set(['FRAME', 'GROUP', 'RECTANGLE', 'ROUNDED_RECTANGLE', 'SYMBOL', 'INSTANCE', 'SECTION'])

/** Returns the layer whose recording is used for an instance. Instances that look the same share one recording. */
export const equalLayerOf = (layer: Layer): Layer =>
  (layer.node.type === 'INSTANCE' ? hooks.sharedLayerOf(layer) : null) ?? layer

/**
 * Paints layers at a scale where corners, strokes and shadows are smaller than a pixel. Most of a design is then
 * upright boxes within boxes, and filling rectangles takes a fraction of the time of outlines, clips and blurs. Layers
 * with visible details are left to the normal painters.
 */
export class SimplifiedPainter {
  /** Page position of the parent whose children are being painted. */
  #x = 0
  #y = 0
  /**
   * The part of the page in which these children are visible: the painted region, clipped by the frames around them.
   */
  #room: Box

  /** `canvas` and `fill` use page coordinates. */
  constructor(
    private readonly canvas: Canvas,
    private readonly look: PaintSettings,
    private readonly fill: FillBox,
    private readonly region: Box,
  ) {
    this.#room = region
  }

  /** Paints a top-level layer. Returns false if the normal painters have to do it. */
  tryDraw(layer: Layer): boolean {
    const depth = this.canvas.getSaveCount()
    try {
      return this.#draw(layer)
    } catch {
      // the normal painters report which nested layer fails and skip only that one
      this.canvas.restoreToCount(depth)
      this.#x = this.#y = 0
      this.#room = this.region
      return false
    }
  }

  #draw(layer: Layer): boolean {
    const { scale } = this.look
    const { size, transform } = layer.laid
    const type = layer.get('type')
    const small = type === 'TEXT' || Math.max(size.x, size.y) * scale < TINY_SIZE
    if (small && drawLayerIfTiny(layer, scale, this.#fillVisiblePart)) return true
    const { m00, m01, m02, m10, m11, m12 } = transform
    if (m00 !== 1 || m01 !== 0 || m10 !== 0 || m11 !== 1) return false
    const box = { x: m02, y: m12, width: size.x, height: size.y }
    if (type === 'LINE') return this.#drawLine(layer, box)
    if (!BOXES.has(type)) return false
    const shown = equalLayerOf(layer)
    if (!looksLikeRectangles(shown, scale)) return false
    this.#drawBox(shown, box)
    return true
  }

  #drawLine(layer: Layer, { x, y, width }: Box): boolean {
    const weight = layer.get('strokeWeight')
    const plain =
      !layer.get('vectorData') && !layer.get('effects').length && !mixesWithBackground(layer.get('blendMode'))
    if (!plain || !isThinlyStroked(layer, this.look.scale)) return false
    this.#stroke(layer, { x, y: y - weight / 2, width, height: weight })
    return true
  }

  #drawBox(layer: Layer, box: Box) {
    const painted = hasOwnPaints(layer)
    if (painted) {
      for (const effect of layer.get('effects'))
        if (effect.type === 'DROP_SHADOW' && effect.visible !== false) this.#drawShadow(effect, box)
      for (const paint of layer.get('fillPaints'))
        if (isVisiblePaint(paint)) this.#drawFill(layer, paint, box)
    }
    if (layer.children.length) this.#drawChildren(layer, box)
    if (!painted || !layer.get('strokePaints').length) return
    const weight = Math.min(layer.get('strokeWeight'), box.width / 2, box.height / 2)
    const align = layer.get('strokeAlign')
    const out = align === 'INSIDE' ? 0 : align === 'CENTER' ? weight / 2 : weight
    const [x, y, width, height] = [box.x - out, box.y - out, box.width + 2 * out, box.height + 2 * out]
    this.#stroke(layer, { x, y, width, height: weight })
    this.#stroke(layer, { x, y: y + height - weight, width, height: weight })
    this.#stroke(layer, { x, y: y + weight, width: weight, height: height - 2 * weight })
    this.#stroke(layer, { x: x + width - weight, y: y + weight, width: weight, height: height - 2 * weight })
  }

  #drawShadow({ offset, spread = 0, radius, color = SHADOW }: Effect, { x, y, width, height }: Box) {
    const by = spread + blurStandardDeviation(radius) * BLUR_SHARE
    const [left, top] = [x + (offset?.x ?? 0) - by, y + (offset?.y ?? 0) - by]
    this.#fillVisiblePart({ x: left, y: top, width: width + 2 * by, height: height + 2 * by }, color, 1)
  }

  #stroke(layer: Layer, box: Box) {
    for (const paint of layer.get('strokePaints'))
      if (paint.color && isVisiblePaint(paint))
        this.#fillVisiblePart(box, paint.color, (paint.opacity ?? 1) * layer.get('opacity'))
  }

  #drawFill(layer: Layer, paint: Paint, box: Box) {
    const opacity = layer.get('opacity')
    if (isSolidPaint(paint))
      return paint.color && this.#fillVisiblePart(box, paint.color, (paint.opacity ?? 1) * opacity)
    const part = this.#visiblePartOnPage(box)
    if (!part) return
    const { canvas } = this
    const [scratch, pen] = [new TemporaryObjects(), sharedPaint()]
    const [x, y] = [this.#x + box.x, this.#y + box.y]
    canvas.save()
    try {
      canvas.translate(x, y)
      if (applyPaint(pen, paint, opacity, layer, this.look, scratch))
        canvas.drawRect4f(
          part.x - x,
          part.y - y,
          part.x + part.width - x,
          part.y + part.height - y,
          pen.native,
        )
    } finally {
      canvas.restore()
      pen.removeShader()
      scratch.deleteAll()
    }
  }

  #drawChildren(layer: Layer, box: Box) {
    const [x, y, room] = [this.#x, this.#y, this.#room]
    const inside = clipsChildren(layer) ? this.#visiblePartOnPage(box) : room
    if (!inside) return
    this.#room = inside
    this.#x += box.x
    this.#y += box.y
    for (const child of childrenInPaintOrder(layer, layer.children))
      if (child.get('visible') && !this.#draw(child)) this.#paintNormally(child)
    this.#x = x
    this.#y = y
    this.#room = room
  }

  #paintNormally(layer: Layer) {
    const { canvas, look } = this
    const own = paintedBoundsOf(layer)
    const box = transformedBounds(layer.laid.transform, own.x, own.y, own.width, own.height)
    const part = this.#visiblePartOnPage(box)
    if (!part) return
    canvas.save()
    // smooth clipping is slow, so clip only layers that extend beyond the visible part
    if (this.#room !== this.region && part.width * part.height < box.width * box.height * 0.999) {
      const { x, y, width, height } = this.#room
      canvas.clipRect(look.kit.XYWHRect(x, y, width, height), look.kit.ClipOp.Intersect, true)
    }
    canvas.translate(this.#x, this.#y)
    look.child(canvas, layer)
    canvas.restore()
  }

  readonly #fillVisiblePart: FillBox = (box, color, opacity, mode) => {
    const part = this.#visiblePartOnPage(box)
    if (part) this.fill(part, color, opacity, mode)
  }

  /** Returns the visible part of a box in page coordinates, or null if it is clipped away. */
  #visiblePartOnPage(box: Box): Box | null {
    const room = this.#room
    const x = Math.max(room.x, this.#x + box.x)
    const y = Math.max(room.y, this.#y + box.y)
    const width = Math.min(room.x + room.width, this.#x + box.x + box.width) - x
    const height = Math.min(room.y + room.height, this.#y + box.y + box.height) - y
    return width > 0 && height > 0 ? { x, y, width, height } : null
  }
}

const isSolidPaint = (paint: Paint) =>
  (paint.type ?? 'SOLID') === 'SOLID' && !mixesWithBackground(paint.blendMode)

/** Whether a layer looks the same when it is drawn as filled rectangles. */
function looksLikeRectangles(layer: Layer, scale: number): boolean {
  const { children } = layer
  const mode = layer.get('blendMode')
  if (mixesWithBackground(mode) || (mode === 'NORMAL' && dependsOnBackground(layer))) return false
  if (children.some((child) => child.get('mask')) || draggedAmong(children)) return false
  const effects = layer.get('effects')
  const parts =
    children.length + effects.length + layer.get('fillPaints').length + layer.get('strokePaints').length
  if (layer.get('opacity') < 1 && (children.length > 0 || parts > 1)) return false
  const { x, y } = layer.laid.size
  if (Math.min(Math.max(...cornerRadiiOf(layer)), x / 2, y / 2) * scale > MOST_RADIUS) return false
  return isThinlyStroked(layer, scale) && effects.every((effect) => isEffectTooSmall(effect, layer, scale))
}

function isThinlyStroked(layer: Layer, scale: number): boolean {
  const paints = layer.get('strokePaints')
  if (!paints.length) return true
  if (layer.get('strokeWeight') * scale > MOST_EDGE || !paints.every(isSolidPaint)) return false
  return (
    !layer.get('borderStrokeWeightsIndependent') &&
    !layer.get('dashPattern')?.length &&
    !layer.get('strokeBrush')
  )
}

function isEffectTooSmall(effect: Effect, layer: Layer, scale: number): boolean {
  if (effect.visible === false) return true
  const blur = blurStandardDeviation(Math.max(effect.radius ?? 0, effect.startRadius ?? 0)) * scale
  if (effect.type === 'BACKGROUND_BLUR') return blur < MIN_VISIBLE_SIGMA
  if (
    effect.type !== 'DROP_SHADOW' ||
    blur > MOST_EDGE ||
    mixesWithBackground(effect.blendMode) ||
    !hasOwnPaints(layer)
  )
    return false
  // Without an opaque fill, the shadow would have the shape of the children or be visible through the layer. Then it
  // can't be drawn as a rectangle.
  const covers = (paint: Paint) =>
    isOpaqueColor(paint) || (isVisiblePaint(paint) && !!paint.stops?.every(({ color }) => color.a >= 1))
  return layer.get('fillPaints').some(covers) && (layer.children.length === 0 || clipsChildren(layer))
}
