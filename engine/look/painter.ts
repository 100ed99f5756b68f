import type { Blender, Canvas, Paint as NativePaint, RuntimeEffect } from 'canvaskit-wasm'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import { blurStandardDeviation } from '../../src/shared/look/svg-filter.ts'
import type { Effect, Paint } from '../../src/shared/schema/index.ts'
import { clipsChildren, hasOwnPaints, paintsChildren } from '../doc/layer-tree.ts'
import type { Sides } from '../geom/rounded-box.ts'
import type { PaintSettings } from '../hooks.ts'
import type { Box, Layer, TextElementAnimation } from '../layer.ts'
import { childrenInPaintOrder, draggedAmong } from '../layout/paint-order.ts'
import { dependsOnBackground } from './background-dependence.ts'
import { colorSpaceOf, mixesWithBackground, nativeBlendMode } from './blend.ts'
import { type CoveredEdge, findCoveredEdges } from './covered-edges.ts'
import {
  blurFilter,
  isBackdropEffect,
  isPostEffect,
  isShadow,
  MIN_VISIBLE_SIGMA,
  shadowFilter,
} from './effects.ts'
import { glassFilter, paintGlassTintAndRim } from './glass.ts'
import { kit, TemporaryObjects } from './kit.ts'
import { paintLayersWithMasks } from './masks.ts'
import { type Outline, outlineOf } from './outline.ts'
import { paintedBoundsOf } from './painted-bounds.ts'
import { applyPaint, isOpaqueColor, isOpaqueFill, isVisiblePaint, nativeMatrix } from './paints.ts'
import { paintPatternIfLarge } from './pattern.ts'
import { paintWithPostEffects } from './post-effects.ts'
import { paintRepeatedChildren } from './repeats.ts'
import { castsOutlineShadow, paintInnerShadow, paintOutlineDropShadow } from './shadows.ts'
import {
  clipPath,
  clipToOutline,
  drawStrokePiece,
  fillOutline,
  fillPath,
  MIN_DISTINCT_WIDTH,
} from './shape.ts'
import { sharedPaint } from './shared-paint.ts'
import {
  ClippedStroke,
  isStrokeOutside,
  strokePartsOf,
  strokeSharesOf,
  strokeWeightsOfSides,
} from './stroke.ts'
import { countTextDrawingOperations, drawText, drawTextElement, isTextOpaque } from './text.ts'
import { withoutCulling } from './without-culling.ts'

/** Paints a layer and everything in it. The canvas must use the layer's coordinates. */
export function paintLayer(canvas: Canvas, layer: Layer, settings: PaintSettings): void {
  const opacity = Math.min(1, layer.get('opacity'))
  if (!(opacity > 0) || layer.get('type') === 'SLICE') return
  const scratch = new TemporaryObjects()
  const depth = canvas.getSaveCount()
  try {
    new LayerPainter(canvas, layer, settings, scratch).paint(opacity)
  } catch (error) {
    // the caller may leave this layer out and continue, so the canvas must be as it was before
    canvas.restoreToCount(depth)
    throw error
  } finally {
    scratch.deleteAll()
  }
}

/** Paints only the shadows of a layer. Vector exports include shadows as an image, and the layer itself as shapes. */
export function paintShadows(canvas: Canvas, layer: Layer, settings: PaintSettings): void {
  const scratch = new TemporaryObjects()
  try {
    new LayerPainter(canvas, layer, settings, scratch).paintOnlyShadows()
  } finally {
    scratch.deleteAll()
  }
}

const toNativeRect = (b: Box): number[] => [b.x, b.y, b.x + b.width, b.y + b.height]

const excludeFromPainting = (canvas: Canvas, part: readonly number[]) =>
  canvas.clipRect([...part], kit().ClipOp.Difference, false)

const NOTHING: readonly Paint[] = []
const withColors = (paints: readonly Paint[], colors: readonly (Paint['color'] | null)[]): readonly Paint[] =>
  paints.map((paint, i) => (colors[i] ? { ...paint, color: colors[i]! } : paint))
/** Returns the visible paints. If all are visible, as usual, this returns the same list instead of a new one. */
const visiblePaints = (paints: readonly Paint[]): readonly Paint[] =>
  paints.every(isVisiblePaint) ? paints : paints.filter(isVisiblePaint)

/**
 * Returns how many drawing operations a layer's paints need. If there is only one, the layer's opacity can be applied
 * to it directly. With several, overlapping parts would show through each other.
 */
export function countDrawingOperations(
  layer: Layer,
  fills: readonly Paint[],
  strokes: readonly Paint[],
): number {
  if (paintsChildren(layer)) return 2
  const drawn = isText(layer.get('type')) ? countTextDrawingOperations(layer) * fills.length : fills.length
  return drawn + strokes.length * (strokes.length ? strokePartsOf(layer).length : 0)
}

class LayerPainter {
  private readonly type: string
  private readonly shape: Outline
  private readonly effects: readonly Effect[]
  private readonly fills: readonly Paint[]
  private readonly strokes: readonly Paint[]
  private readonly group: boolean
  private readonly text: boolean
  /**
   * The opacity to apply to each paint. It stays 1 if the layer is painted opaque first and then made transparent as a
   * whole.
   */
  private alpha = 1
  /** Whether the fills hide everything behind them. */
  private readonly opaque: boolean
  private readonly coveredEdges: readonly CoveredEdge[]

  constructor(
    private canvas: Canvas,
    private readonly layer: Layer,
    private look: PaintSettings,
    private readonly scratch: TemporaryObjects,
  ) {
    this.type = layer.get('type')
    this.shape = outlineOf(layer)
    this.group = !hasOwnPaints(layer)
    this.text = isText(this.type)
    const effects = layer.get('effects')
    this.effects = look.shadowless?.includes(layer)
      ? effects.filter((e) => !isShadow(e, 'DROP_SHADOW'))
      : effects
    this.fills = this.group ? NOTHING : visiblePaints(layer.get('fillPaints'))
    this.strokes = this.group ? NOTHING : visiblePaints(layer.get('strokePaints'))
    this.opaque = this.fills.some(isOpaqueFill)
    this.coveredEdges =
      this.shape.box && this.fills.length > 0 && paintsChildren(layer)
        ? findCoveredEdges(layer, look.isAway)
        : []
  }

  paint(opacity: number): void {
    const { canvas, layer, scratch } = this
    const mode = layer.get('blendMode')
    const shadows = this.effects.some((e) => isShadow(e, 'DROP_SHADOW') || isShadow(e, 'INNER_SHADOW'))
    const post = this.effects.filter(isPostEffect)
    for (const e of this.effects) if (isBackdropEffect(e)) this.paintBackdropEffect(e, opacity)
    const filtered = shadows && !castsOutlineShadow(layer)
    const apart =
      mixesWithBackground(mode) ||
      (opacity < 1 && (shadows || countDrawingOperations(layer, this.fills, this.strokes) > 1)) ||
      post.length > 0 ||
      filtered ||
      (mode === 'NORMAL' && dependsOnBackground(layer))
    if (!apart) {
      this.alpha = opacity
      return this.content(shadows)
    }
    if (post.length > 0 || filtered) this.look = withoutCulling(this.look)
    // The filter itself adds the space that shadows need. Larger bounds would make it slower, as it processes each
    // pixel in them
    const bounds = filtered ? this.boundsWithoutShadows() : toNativeRect(paintedBoundsOf(layer))
    const whole = scratch.deleteLater(new (kit().Paint)())
    whole.setAlphaf(opacity)
    whole.setBlendMode(nativeBlendMode(mode))
    if (filtered) whole.setImageFilter(shadowFilter(scratch, this.effects, colorSpaceOf(layer)))
    // Without bounds, the graphics card would clear and blend the whole view
    canvas.saveLayer(whole, bounds)
    if (shadows && !filtered) this.paintDropShadows()
    paintWithPostEffects(canvas, layer, this.look, scratch, post, bounds, (into) => {
      this.canvas = into
      this.paintBody(shadows && !filtered)
    })
    canvas.restore()
  }

  paintOnlyShadows(): void {
    if (castsOutlineShadow(this.layer)) {
      this.paintDropShadows()
      for (const e of this.effects) {
        if (isShadow(e, 'INNER_SHADOW'))
          paintInnerShadow(this.canvas, e, this.layer, this.shape, this.look.scale)
      }
      return
    }
    const paint = this.scratch.deleteLater(new (kit().Paint)())
    paint.setImageFilter(shadowFilter(this.scratch, this.effects, colorSpaceOf(this.layer), false))
    this.canvas.saveLayer(paint, this.boundsWithoutShadows())
    this.paintBody(false)
    this.canvas.restore()
  }

  /**
   * Returns the bounds of the layer without its drop shadows. The shadows are created from the content that is painted
   * within these bounds.
   */
  private boundsWithoutShadows(): number[] {
    // grain in a rotated layer moves pixels further than its radius, so the full bounds are used
    if (this.effects.some(({ type }) => type === 'GRAIN')) return toNativeRect(paintedBoundsOf(this.layer))
    const others = this.effects.filter((e) => !isShadow(e, 'DROP_SHADOW'))
    return toNativeRect(paintedBoundsOf(this.layer, false, others))
  }

  private content(shadows: boolean): void {
    if (shadows) this.paintDropShadows()
    this.paintBody(shadows)
  }

  private paintDropShadows(): void {
    for (const e of this.effects) {
      if (isShadow(e, 'DROP_SHADOW')) {
        paintOutlineDropShadow(
          this.canvas,
          e,
          this.layer,
          this.shape,
          this.opaque,
          this.strokes.length > 0,
          this.look.scale,
        )
      }
    }
  }

  private paintBody(innerShadows: boolean): void {
    const { canvas, layer, look } = this
    if (!innerShadows && this.paintInnerStrokeFirst()) return
    const under = this.paintsStrokesFirst
    if (under) this.paintStrokes()
    this.paintFills()
    if (innerShadows) {
      for (const e of this.effects)
        if (isShadow(e, 'INNER_SHADOW')) paintInnerShadow(canvas, e, layer, this.shape, look.scale)
    }
    if (this.type === 'TRANSFORM') paintRepeatedChildren(canvas, layer, look)
    else if (paintsChildren(layer)) {
      const clips = clipsChildren(layer)
      if (clips) {
        canvas.save()
        clipToOutline(canvas, this.shape, layer)
      }
      this.paintChildren()
      if (clips) canvas.restore()
    }
    if (!under) this.paintStrokes()
  }

  private paintChildren(): void {
    const { canvas, layer, look } = this
    const children = childrenInPaintOrder(layer, layer.children)
    const held = draggedAmong(children)
    if (!held) return this.paintBehindCoveredEdges(children)
    // Dragged layers are painted after the others, in front of them. Masks are painted both times, so that they apply
    // to the dragged layers as well.
    const isMask = (child: Layer) => child.get('mask')
    const rest = children.filter((child) => isMask(child) || !held.has(child))
    paintLayersWithMasks(canvas, rest, look)
    const inFront = children.filter((child) => isMask(child) || held.has(child))
    paintLayersWithMasks(canvas, inFront, look)
  }

  private paintBehindCoveredEdges(children: readonly Layer[]): void {
    const { canvas, look } = this
    const rims = this.coveredEdges.filter(({ under }) => under.length > 0)
    if (rims.length === 0) return paintLayersWithMasks(canvas, children, look)
    // there is no mask among these children, as a container with masks has no covered edges
    for (const child of children) {
      if (!child.get('visible')) continue
      canvas.save()
      for (const { part, under } of rims) if (under.includes(child)) excludeFromPainting(canvas, part)
      look.child(canvas, child)
      canvas.restore()
    }
  }

  /**
   * Whether to paint an outer stroke before the fill, and extend it inwards under the fill. If the two only touched,
   * both would cover the pixels between them partly, which leaves a light seam. The fill must be opaque to hide the
   * stroke under it.
   */
  private get paintsStrokesFirst(): boolean {
    return (
      this.strokes.length > 0 &&
      isStrokeOutside(this.layer) &&
      // animated characters are painted together with their strokes
      (this.text
        ? !this.layer.posed?.elements && isTextOpaque(this.layer)
        : this.fills.some(isOpaqueColor)) &&
      !this.shape.regions &&
      (this.layer.children.length === 0 || clipsChildren(this.layer))
    )
  }

  /**
   * Fills a shape with the colour of its opaque inner stroke, and then paints the fill inside the stroke. In the usual
   * order, the fill's colour would be visible as a fringe outside the stroke. Returns false, without painting, if this
   * isn't possible for the layer.
   */
  private paintInnerStrokeFirst(): boolean {
    const { canvas, layer, shape, strokes } = this
    if (strokes.length !== 1 || this.fills.length === 0 || shape.box || shape.oval || shape.regions)
      return false
    // the stroke's colour would be visible through a transparent fill
    if (this.text || !isOpaqueColor(strokes[0]) || !this.fills.some(isOpaqueFill)) return false
    if (paintsChildren(layer)) return false
    const [piece, more] = strokePartsOf(layer)
    if (more || !(piece instanceof ClippedStroke) || !piece.kept.inside || piece.kept.style.dash) return false
    // a stroke thinner than a pixel blends with the fill anyway, and computing its area takes long
    if (layer.get('strokeWeight') * this.look.scale < MIN_DISTINCT_WIDTH) return false
    this.drawWithPaints(strokes, (paint) => fillPath(canvas, shape.fill, paint))
    canvas.save()
    clipPath(canvas, piece.unclippedArea, true)
    this.paintFills()
    canvas.restore()
    return true
  }

  /**
   * Returns by how much to shrink the fill on each side, if an opaque inner stroke covers the edges. Otherwise the
   * fill's colour would be visible as a fringe outside the stroke. Null if the fill must extend to the edges.
   */
  private fillInset(): Sides | null {
    if (!(this.shape.box || this.shape.oval) || !this.strokes.some(isOpaqueColor)) return null
    if (strokeSharesOf(this.layer).inner !== 1) return null
    const [piece] = strokePartsOf(this.layer)
    if (!piece?.ring || strokePartsOf(this.layer).length !== 1) return null
    const sides = strokeWeightsOfSides(this.layer)
    if (sides) return [sides[0] / 2, sides[1] / 2, sides[2] / 2, sides[3] / 2]
    const half = this.layer.get('strokeWeight') / 2
    return [half, half, half, half]
  }

  private paintFills(): void {
    const { canvas, layer, shape } = this
    if (this.text && layer.posed?.elements) return this.paintAnimatedText(layer.posed.elements)
    if (this.text) {
      drawText(canvas, layer, (paints, draw) => this.drawWithPaints(visiblePaints(paints), draw))
      return
    }
    if (shape.regions) {
      for (const region of shape.regions) {
        const paints = region.style?.fillPaints?.filter(isVisiblePaint) ?? this.fills
        this.drawWithPaints(paints, (paint) => fillPath(canvas, region.path, paint))
      }
      return
    }
    if (this.fills.length === 0 || !shape.filled) return
    const inset = this.fillInset()
    const fill = (paints: readonly Paint[]) =>
      this.drawWithPaints(paints, (paint) => fillOutline(canvas, shape, layer, paint, inset))
    const { coveredEdges } = this
    if (coveredEdges.length === 0) return fill(this.fills)
    canvas.save()
    for (const rim of coveredEdges) {
      canvas.save()
      canvas.clipRect([...rim.part], kit().ClipOp.Intersect, false)
      if (isOpaqueColor(rim.paint)) fill([rim.paint])
      else if (!this.paintEdgeWithImage(rim)) fill(this.fills)
      canvas.restore()
      excludeFromPainting(canvas, rim.part)
    }
    fill(this.fills)
    canvas.restore()
  }

  /**
   * Paints the part of this layer's edge that is hidden by a box with an image, using that image. Returns false if the
   * image isn't available.
   */
  private paintEdgeWithImage({ by, x, y, paint }: CoveredEdge): boolean {
    const { canvas, look, scratch } = this
    const pen = sharedPaint()
    if (!applyPaint(pen, paint, this.alpha, by, look, scratch)) return false
    clipToOutline(canvas, this.shape, this.layer)
    canvas.translate(x, y)
    canvas.drawPaint(pen.native)
    pen.removeShader()
    return true
  }

  /** Paints a text whose characters, words or lines are animated separately. */
  private paintAnimatedText(elements: readonly TextElementAnimation[]): void {
    const { canvas, layer, alpha } = this
    const fills = layer.get('fillPaints')
    for (const element of elements) {
      const { matrix, opacity, colors, clips, box } = element
      if (!(opacity > 0)) continue
      this.alpha = alpha * Math.min(1, opacity)
      canvas.save()
      if (clips) canvas.clipRect(toNativeRect(box), kit().ClipOp.Intersect, true)
      canvas.concat(nativeMatrix(matrix))
      drawTextElement(canvas, layer, element, elements, (paints, draw) => {
        const own = colors && paints === fills ? withColors(paints, colors) : paints
        this.drawWithPaints(visiblePaints(own), draw)
      })
      if (this.strokes.length) {
        canvas.clipRect(toNativeRect(box), kit().ClipOp.Intersect, true)
        this.drawStrokes()
      }
      canvas.restore()
    }
    this.alpha = alpha
  }

  private paintStrokes(): void {
    // animated characters are painted together with their strokes
    if (this.strokes.length === 0 || this.layer.posed?.elements) return
    this.drawStrokes()
  }

  private drawStrokes(): void {
    const pieces = strokePartsOf(this.layer, this.paintsStrokesFirst)
    if (pieces.length === 0) return
    this.drawWithPaints(this.strokes, (paint) => {
      for (const piece of pieces) drawStrokePiece(this.canvas, piece, paint, this.look)
    })
  }

  private drawWithPaints(paints: readonly Paint[], draw: (paint: NativePaint, source: Paint) => void): void {
    const pen = sharedPaint()
    const { canvas, alpha, layer, look, scratch } = this
    for (const paint of paints) {
      if (paintPatternIfLarge(canvas, paint, alpha, layer, look, scratch, (mask) => draw(mask, paint)))
        continue
      if (!applyPaint(pen, paint, alpha, layer, look, scratch)) continue
      draw(pen.native, paint)
      pen.removeShader()
    }
  }

  private paintBackdropEffect(e: Effect, opacity: number): void {
    const { canvas, layer, scratch } = this
    const glass = e.type === 'GLASS'
    if (
      !glass &&
      blurStandardDeviation(Math.max(e.radius ?? 0, e.startRadius ?? 0)) * this.look.scale < MIN_VISIBLE_SIGMA
    )
      return
    const filter = glass
      ? glassFilter(scratch, e, layer, !!this.look.leaves)
      : blurFilter(scratch, e, layer, true)
    if (!filter && !glass) return
    const { x: w, y: h } = layer.laid.size
    canvas.save()
    clipToOutline(canvas, this.shape, layer)
    if (filter) {
      const paint = scratch.deleteLater(new (kit().Paint)())
      // The blurred background must replace the sharp one. If it were painted over it, the sharp one would remain
      // visible where the background is transparent
      if (opacity === 1) paint.setBlendMode(kit().BlendMode.Src)
      else if (this.look.leaves) paint.setBlender(scratch.deleteLater(interpolatingBlender(opacity)))
      else paint.setAlphaf(opacity)
      canvas.saveLayer(paint, [0, 0, w, h], filter, undefined, kit().TileMode.Mirror)
      canvas.restore()
    }
    if (glass) paintGlassTintAndRim(canvas, e, layer, scratch)
    canvas.restore()
  }
}

let share: RuntimeEffect | null = null

/**
 * Returns a blender that interpolates between the background and the painted content, in colour and alpha. Unlike
 * normal painting, this can make the background more transparent.
 */
function interpolatingBlender(opacity: number): Blender {
  share ??= kit().RuntimeEffect.MakeForBlender(
    'uniform half share; half4 main(half4 drawn, half4 ground) { return mix(ground, drawn, share); }',
  )
  return share!.makeBlender([opacity])
}
