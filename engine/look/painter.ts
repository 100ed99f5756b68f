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
  clipPath,
  clipToOutline,
  drawStrokePiece,
  fillOutline,
  fillPath,
  MIN_DISTINCT_WIDTH,
} from './draw-shapes.ts'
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
  private readonly outline: Outline
  private readonly effects: readonly Effect[]
  private readonly fills: readonly Paint[]
  private readonly strokes: readonly Paint[]
  private readonly hasNoPaints: boolean
  private readonly isTextLayer: boolean
  /**
   * The opacity to apply to each paint. It stays 1 if the layer is painted opaque first and then made transparent as a
   * whole.
   */
  private alpha = 1
  /** Whether the fills hide everything behind them. */
  private readonly hasOpaqueFill: boolean
  private readonly coveredEdges: readonly CoveredEdge[]

  constructor(
    private canvas: Canvas,
    private readonly layer: Layer,
    private settings: PaintSettings,
    private readonly scratch: TemporaryObjects,
  ) {
    this.type = layer.get('type')
    this.outline = outlineOf(layer)
    this.hasNoPaints = !hasOwnPaints(layer)
    this.isTextLayer = isText(this.type)
    const effects = layer.get('effects')
    this.effects = settings.shadowless?.includes(layer)
      ? effects.filter((e) => !isShadow(e, 'DROP_SHADOW'))
      : effects
    this.fills = this.hasNoPaints ? NOTHING : visiblePaints(layer.get('fillPaints'))
    this.strokes = this.hasNoPaints ? NOTHING : visiblePaints(layer.get('strokePaints'))
    this.hasOpaqueFill = this.fills.some(isOpaqueFill)
    this.coveredEdges =
      this.outline.box && this.fills.length > 0 && paintsChildren(layer)
        ? findCoveredEdges(layer, settings.isAway)
        : []
  }

  paint(opacity: number): void {
    const { canvas, layer, scratch } = this
    const mode = layer.get('blendMode')
    const shadows = this.effects.some((e) => isShadow(e, 'DROP_SHADOW') || isShadow(e, 'INNER_SHADOW'))
    const postEffects = this.effects.filter(isPostEffect)
    for (const e of this.effects) if (isBackdropEffect(e)) this.paintBackdropEffect(e, opacity)
    const needsShadowFilter = shadows && !castsOutlineShadow(layer)
    const needsOwnSurface =
      mixesWithBackground(mode) ||
      (opacity < 1 && (shadows || countDrawingOperations(layer, this.fills, this.strokes) > 1)) ||
      postEffects.length > 0 ||
      needsShadowFilter ||
      (mode === 'NORMAL' && dependsOnBackground(layer))
    if (!needsOwnSurface) {
      this.alpha = opacity
      return this.paintShadowsAndBody(shadows)
    }
    if (postEffects.length > 0 || needsShadowFilter) this.settings = withoutCulling(this.settings)
    // The filter itself adds the space that shadows need. Larger bounds would make it slower, as it processes each
    // pixel in them
    const bounds = needsShadowFilter ? this.boundsWithoutShadows() : toNativeRect(paintedBoundsOf(layer))
    const groupPaint = scratch.deleteLater(new (kit().Paint)())
    groupPaint.setAlphaf(opacity)
    groupPaint.setBlendMode(nativeBlendMode(mode))
    if (needsShadowFilter) groupPaint.setImageFilter(shadowFilter(scratch, this.effects, colorSpaceOf(layer)))
    // Without bounds, the graphics card would clear and blend the whole view
    canvas.saveLayer(groupPaint, bounds)
    if (shadows && !needsShadowFilter) this.paintDropShadows()
    paintWithPostEffects(canvas, layer, this.settings, scratch, postEffects, bounds, (into) => {
      this.canvas = into
      this.paintBody(shadows && !needsShadowFilter)
    })
    canvas.restore()
  }

  paintOnlyShadows(): void {
    if (castsOutlineShadow(this.layer)) {
      this.paintDropShadows()
      for (const e of this.effects) {
        if (isShadow(e, 'INNER_SHADOW'))
          paintInnerShadow(this.canvas, e, this.layer, this.outline, this.settings.scale)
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

  private paintShadowsAndBody(shadows: boolean): void {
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
          this.outline,
          this.hasOpaqueFill,
          this.strokes.length > 0,
          this.settings.scale,
        )
      }
    }
  }

  private paintBody(innerShadows: boolean): void {
    const { canvas, layer, settings } = this
    if (!innerShadows && this.paintInnerStrokeFirst()) return
    const strokesFirst = this.paintsStrokesFirst
    if (strokesFirst) this.paintStrokes()
    this.paintFills()
    if (innerShadows) {
      for (const e of this.effects)
        if (isShadow(e, 'INNER_SHADOW')) paintInnerShadow(canvas, e, layer, this.outline, settings.scale)
    }
    if (this.type === 'TRANSFORM') paintRepeatedChildren(canvas, layer, settings)
    else if (paintsChildren(layer)) {
      const clips = clipsChildren(layer)
      if (clips) {
        canvas.save()
        clipToOutline(canvas, this.outline, layer)
      }
      this.paintChildren()
      if (clips) canvas.restore()
    }
    if (!strokesFirst) this.paintStrokes()
  }

  private paintChildren(): void {
    const { canvas, layer, settings } = this
    const children = childrenInPaintOrder(layer, layer.children)
    const draggedLayers = draggedAmong(children)
    if (!draggedLayers) return this.paintBehindCoveredEdges(children)
    // Dragged layers are painted after the others, in front of them. Masks are painted both times, so that they apply
    // to the dragged layers as well.
    const isMask = (child: Layer) => child.get('mask')
    const rest = children.filter((child) => isMask(child) || !draggedLayers.has(child))
    paintLayersWithMasks(canvas, rest, settings)
    const inFront = children.filter((child) => isMask(child) || draggedLayers.has(child))
    paintLayersWithMasks(canvas, inFront, settings)
  }

  private paintBehindCoveredEdges(children: readonly Layer[]): void {
    const { canvas, settings } = this
    const rims = this.coveredEdges.filter(({ under }) => under.length > 0)
    if (rims.length === 0) return paintLayersWithMasks(canvas, children, settings)
    // there is no mask among these children, as a container with masks has no covered edges
    for (const child of children) {
      if (!child.get('visible')) continue
      canvas.save()
      for (const { part, under } of rims) if (under.includes(child)) excludeFromPainting(canvas, part)
      settings.child(canvas, child)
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
      (this.isTextLayer
        ? !this.layer.animationState?.elements && isTextOpaque(this.layer)
        : this.fills.some(isOpaqueColor)) &&
      !this.outline.regions &&
      (this.layer.children.length === 0 || clipsChildren(this.layer))
    )
  }

  /**
   * Fills a shape with the colour of its opaque inner stroke, and then paints the fill inside the stroke. In the usual
   * order, the fill's colour would be visible as a fringe outside the stroke. Returns false, without painting, if this
   * isn't possible for the layer.
   */
  private paintInnerStrokeFirst(): boolean {
    const { canvas, layer, outline, strokes } = this
    if (strokes.length !== 1 || this.fills.length === 0 || outline.box || outline.oval || outline.regions)
      return false
    // the stroke's colour would be visible through a transparent fill
    if (this.isTextLayer || !isOpaqueColor(strokes[0]) || !this.fills.some(isOpaqueFill)) return false
    if (paintsChildren(layer)) return false
    const [piece, more] = strokePartsOf(layer)
    if (
      more ||
      !(piece instanceof ClippedStroke) ||
      !piece.clippedLine.inside ||
      piece.clippedLine.style.dash
    )
      return false
    // a stroke thinner than a pixel blends with the fill anyway, and computing its area takes long
    if (layer.get('strokeWeight') * this.settings.scale < MIN_DISTINCT_WIDTH) return false
    this.drawWithPaints(strokes, (paint) => fillPath(canvas, outline.fill, paint))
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
    if (!(this.outline.box || this.outline.oval) || !this.strokes.some(isOpaqueColor)) return null
    if (strokeSharesOf(this.layer).inner !== 1) return null
    const [piece] = strokePartsOf(this.layer)
    if (!piece?.ring || strokePartsOf(this.layer).length !== 1) return null
    const sides = strokeWeightsOfSides(this.layer)
    if (sides) return [sides[0] / 2, sides[1] / 2, sides[2] / 2, sides[3] / 2]
    const half = this.layer.get('strokeWeight') / 2
    return [half, half, half, half]
  }

  private paintFills(): void {
    const { canvas, layer, outline } = this
    if (this.isTextLayer && layer.animationState?.elements)
      return this.paintAnimatedText(layer.animationState.elements)
    if (this.isTextLayer) {
      drawText(canvas, layer, (paints, draw) => this.drawWithPaints(visiblePaints(paints), draw))
      return
    }
    if (outline.regions) {
      for (const region of outline.regions) {
        const paints = region.style?.fillPaints?.filter(isVisiblePaint) ?? this.fills
        this.drawWithPaints(paints, (paint) => fillPath(canvas, region.path, paint))
      }
      return
    }
    if (this.fills.length === 0 || !outline.filled) return
    const inset = this.fillInset()
    const fill = (paints: readonly Paint[]) =>
      this.drawWithPaints(paints, (paint) => fillOutline(canvas, outline, layer, paint, inset))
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
    const { canvas, settings, scratch } = this
    const pen = sharedPaint()
    if (!applyPaint(pen, paint, this.alpha, by, settings, scratch)) return false
    clipToOutline(canvas, this.outline, this.layer)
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
    if (this.strokes.length === 0 || this.layer.animationState?.elements) return
    this.drawStrokes()
  }

  private drawStrokes(): void {
    const pieces = strokePartsOf(this.layer, this.paintsStrokesFirst)
    if (pieces.length === 0) return
    this.drawWithPaints(this.strokes, (paint) => {
      for (const piece of pieces) drawStrokePiece(this.canvas, piece, paint, this.settings)
    })
  }

  private drawWithPaints(paints: readonly Paint[], draw: (paint: NativePaint, source: Paint) => void): void {
    const pen = sharedPaint()
    const { canvas, alpha, layer, settings, scratch } = this
    for (const paint of paints) {
      if (paintPatternIfLarge(canvas, paint, alpha, layer, settings, scratch, (mask) => draw(mask, paint)))
        continue
      if (!applyPaint(pen, paint, alpha, layer, settings, scratch)) continue
      draw(pen.native, paint)
      pen.removeShader()
    }
  }

  private paintBackdropEffect(e: Effect, opacity: number): void {
    const { canvas, layer, scratch } = this
    const glass = e.type === 'GLASS'
    if (
      !glass &&
      blurStandardDeviation(Math.max(e.radius ?? 0, e.startRadius ?? 0)) * this.settings.scale <
        MIN_VISIBLE_SIGMA
    )
      return
    const filter = glass
      ? glassFilter(scratch, e, layer, !!this.settings.leaves)
      : blurFilter(scratch, e, layer, true)
    if (!filter && !glass) return
    const { x: w, y: h } = layer.laid.size
    canvas.save()
    clipToOutline(canvas, this.outline, layer)
    if (filter) {
      const paint = scratch.deleteLater(new (kit().Paint)())
      // The blurred background must replace the sharp one. If it were painted over it, the sharp one would remain
      // visible where the background is transparent
      if (opacity === 1) paint.setBlendMode(kit().BlendMode.Src)
      else if (this.settings.leaves) paint.setBlender(scratch.deleteLater(interpolatingBlender(opacity)))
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
