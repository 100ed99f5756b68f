import type { Canvas, MaskFilter, Paint as NativePaint } from 'canvaskit-wasm'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import { translation } from '../../src/shared/geometry/matrix.ts'
import { isTransparentImage } from '../../src/shared/look/image-placement.ts'
import { EMPTY_PATH, PathBuilder, type PathData, transformPath } from '../../src/shared/look/path-data.ts'
import { blurStandardDeviation, type ShadowShape } from '../../src/shared/look/svg-filter.ts'
import type { Effect } from '../../src/shared/schema/index.ts'
import { clipsChildren, hasOwnPaints } from '../doc/layer-tree.ts'
import { removeOverlaps } from '../geom/path-operations.ts'
import {
  insetEllipse,
  insetRoundedBox,
  nativeRoundedBox,
  type RoundBox,
  roundBoxPath,
  type Sides,
} from '../geom/rounded-box.ts'
import type { Layer } from '../layer.ts'
import { colorSpaceOf, nativeBlendMode } from './blend.ts'
import { clipToOutline, fillPath } from './draw-shapes.ts'
import { isShadow, shadowColor } from './effects.ts'
import { kit, TemporaryObjects } from './kit.ts'
import { type Outline, outlineOf } from './outline.ts'
import { effectMargins, ownPaintedBoxOf } from './painted-bounds.ts'
import { isOpaqueFill, isVisiblePaint } from './paints.ts'
import { hasStroke, strokeSharesOf, strokeWeightsOfSides } from './stroke.ts'

/**
 * Whether a layer's shadow has the shape of its outline. This is so for filled shapes and for frames that clip their
 * content. The shadow of other layers follows everything that they show, such as a photo with a transparent background.
 */
export function castsOutlineShadow(layer: Layer): boolean {
  const type = layer.get('type')
  if (layer.castsContentShadow || !hasOwnPaints(layer) || isText(type)) return false
  if (!layer.get('fillPaints').some((paint) => isVisiblePaint(paint) && !isTransparentImage(paint)))
    return false
  const shape = outlineOf(layer)
  if (!shape.box && hasStroke(layer) && strokeSharesOf(layer).outer > 0) return false
  const alone = layer.children.length === 0 || type === 'BOOLEAN_OPERATION'
  return shape.filled && (alone || clipsChildren(layer))
}

export function shadowTraitsOf(layer: Layer): ShadowShape {
  const whole = castsOutlineShadow(layer)
  const { box, oval } = outlineOf(layer)
  return {
    whole,
    spreads: whole && (box !== null || !!oval),
    covered: whole && layer.get('fillPaints').some(isOpaqueFill),
  }
}

/** Returns a box or ellipse that is enlarged by `growth` on each side. Null for other shapes. */
function expandToRoundBox(shape: Outline, layer: Layer, growth: Sides): RoundBox | null {
  const { x: w, y: h } = layer.laid.size
  const out = growth.map((v) => -v) as unknown as Sides
  if (shape.box) return insetRoundedBox(w, h, shape.box, out)
  // an ellipse grows equally on all sides
  return shape.oval ? insetEllipse(w, h, out[0]) : null
}

/**
 * The largest blur that is drawn directly, as a standard deviation in device pixels. Larger blurs would show edges
 * between tiles, because the drawing module ignores shapes more than 128 pixels outside a tile. The division allows for
 * recordings that are shown 1.5 times larger.
 */
const MOST_SIGMA = 64 / 1.5
/**
 * Blurs above `MOST_SIGMA` are drawn scaled down to this standard deviation and then enlarged. The difference is
 * invisible, as such blurs have no fine details.
 */
const SMALL_SIGMA = 20

/** Blur filters by their sigma. Creating one takes longer than drawing with it. */
const blurs = new Map<number, MaskFilter>()
const MOST_BLURS = 100

/**
 * Returns the filter for a blur with the standard deviation `sigma`. Null for a sharp shadow, and for an infinite
 * radius, which the drawing library refuses.
 */
function blurFilterFor(sigma: number): MaskFilter | null {
  if (!(sigma > 0.01 && Number.isFinite(sigma))) return null
  let blur = blurs.get(sigma)
  if (blur) return blur
  if (blurs.size >= MOST_BLURS) {
    for (const old of blurs.values()) old.delete()
    blurs.clear()
  }
  const module = kit()
  blur = module.MaskFilter.MakeBlur(module.BlurStyle.Normal, sigma, true)
  blurs.set(sigma, blur)
  return blur
}

/** The native paint that all shadows share. Each shadow sets its blur, colour and blend mode. */
let soft: NativePaint | null = null

function sharedShadowPaint(): NativePaint {
  if (!soft) {
    soft = new (kit().Paint)()
    soft.setAntiAlias(true)
  }
  return soft
}

/**
 * Draws the shape of a shadow with the effect's colour and blur. `scale` is the number of device pixels per unit of the
 * layer.
 */
function drawBlurredShadow(
  canvas: Canvas,
  effect: Effect,
  layer: Layer,
  scale: number,
  drawShape: (paint: NativePaint) => void,
): void {
  const module = kit()
  const paint = sharedShadowPaint()
  const s = blurStandardDeviation(effect.radius)
  paint.setMaskFilter(blurFilterFor(s))
  const [r = 0, g = 0, b = 0, a = 0] = shadowColor(effect.color)
  const mode = nativeBlendMode(effect.blendMode)
  if (s * scale <= MOST_SIGMA) {
    paint.setColorComponents(r, g, b, a, colorSpaceOf(layer))
    paint.setBlendMode(mode)
    drawShape(paint)
  } else {
    const scratch = new TemporaryObjects()
    const by = (s * scale) / SMALL_SIGMA
    const smooth = { filter: module.FilterMode.Linear }
    const whole = scratch.deleteLater(new module.Paint())
    whole.setImageFilter(
      scratch.deleteLater(module.ImageFilter.MakeMatrixTransform(module.Matrix.scaled(by, by), smooth, null)),
    )
    // the colour is drawn opaque and made transparent at the end, which gives smoother transitions
    whole.setAlphaf(a)
    whole.setBlendMode(mode)
    paint.setColorComponents(r, g, b, 1, colorSpaceOf(layer))
    paint.setBlendMode(module.BlendMode.SrcOver)
    const { x, y, width, height } = ownPaintedBoxOf(layer)
    const { x: across, y: down } = effect.offset ?? { x: 0, y: 0 }
    const [left, top] = [x - across - s, y - down - s]
    // Without bounds, a whole tile would be enlarged for each shadow. The bounds leave a margin around the shadow,
    // because it would fade at their edges.
    const bounds = [left, top, left + width + 2 * s, top + height + 2 * s]
    canvas.saveLayer(
      whole,
      bounds.map((side) => side / by),
    )
    canvas.scale(1 / by, 1 / by)
    drawShape(paint)
    canvas.restore()
    scratch.deleteAll()
  }
}

/**
 * Returns by how much a drop shadow is larger than the outline on each side, because of strokes outside the outline and
 * the shadow's spread.
 */
function shadowGrowth({ spread = 0 }: Effect, layer: Layer, includesStroke: boolean): Sides {
  const { outer } = strokeSharesOf(layer)
  const weight = includesStroke ? layer.get('strokeWeight') * outer : 0
  const sides = includesStroke ? strokeWeightsOfSides(layer) : null
  return sides
    ? [
        sides[0] * outer + spread,
        sides[1] * outer + spread,
        sides[2] * outer + spread,
        sides[3] * outer + spread,
      ]
    : [weight + spread, weight + spread, weight + spread, weight + spread]
}

const hasBoxArea = (box: RoundBox): boolean => box.x1 > box.x0 && box.y1 > box.y0

/**
 * Returns the shape to blur for a shadow, already moved by the shadow's offset. For an inner shadow, this is everything
 * outside the outline.
 */
function createShadowPath(effect: Effect, layer: Layer): PathData {
  const shape = outlineOf(layer)
  const { spread = 0, offset } = effect
  const inner = isShadow(effect, 'INNER_SHADOW')
  const by: Sides = inner
    ? [-spread, -spread, -spread, -spread]
    : shadowGrowth(effect, layer, hasStroke(layer))
  const box = expandToRoundBox(shape, layer, by)
  const cast = !box ? shape.fill : hasBoxArea(box) ? roundBoxPath(box).path() : EMPTY_PATH
  const path = inner ? areaOutside(cast, layer, innerReach(effect)) : cast
  return transformPath(path, translation(offset?.x ?? 0, offset?.y ?? 0))
}

/**
 * Returns the shape to blur for a shadow (`path`), and the area in which the shadow is visible (`clip`), which is null
 * if it is visible everywhere.
 */
export function shadowPathAndClip(effect: Effect, layer: Layer): { path: PathData; clip: PathData | null } {
  const edge = outlineOf(layer).fill
  const reach = Math.max(...effectMargins(effect)) + 1
  const isInner = isShadow(effect, 'INNER_SHADOW')
  const clip = isInner ? edge : effect.showShadowBehindNode ? null : areaOutside(edge, layer, reach)
  return { path: createShadowPath(effect, layer), clip }
}

/** Whether a layer's shadows must be cut off at its outline, because they would be visible through the layer. */
export const mustClipShadows = ({ whole, covered }: ShadowShape): boolean => whole && !covered

/** Returns everything outside an area, up to a distance of `reach` from the layer's box. */
function areaOutside(path: PathData, { laid }: Layer, reach: number): PathData {
  const { x: w, y: h } = laid.size
  return new PathBuilder()
    .moveTo(-reach, -reach)
    .lineTo(w + reach, -reach)
    .lineTo(w + reach, h + reach)
    .lineTo(-reach, h + reach)
    .close()
    .addPath(removeOverlaps(kit(), path) ?? path)
    .path(true)
}

const innerReach = ({ radius = 0, spread = 0, offset }: Effect): number =>
  radius * 2 + Math.abs(offset?.x ?? 0) + Math.abs(offset?.y ?? 0) + Math.abs(spread) + 10

/**
 * Paints a drop shadow made from the layer's outline. The part behind the layer is left out, unless the effect is set
 * to show it.
 */
export function paintOutlineDropShadow(
  canvas: Canvas,
  effect: Effect,
  layer: Layer,
  shape: Outline,
  hasOpaqueFill: boolean,
  includesStroke: boolean,
  scale: number,
): void {
  canvas.save()
  // An opaque fill hides the shadow anyway, and cutting it off would leave a light seam
  if (!effect.showShadowBehindNode && !hasOpaqueFill) clipToOutline(canvas, shape, layer, true)
  canvas.translate(effect.offset?.x ?? 0, effect.offset?.y ?? 0)
  const box = expandToRoundBox(shape, layer, shadowGrowth(effect, layer, includesStroke))
  drawBlurredShadow(canvas, effect, layer, scale, (paint) => {
    if (!box) fillPath(canvas, shape.fill, paint)
    else if (hasBoxArea(box)) canvas.drawRRect(nativeRoundedBox(box), paint)
  })
  canvas.restore()
}

/** Paints an inner shadow, which the shape's edges cast into the shape. */
export function paintInnerShadow(
  canvas: Canvas,
  effect: Effect,
  layer: Layer,
  shape: Outline,
  scale: number,
): void {
  const { x: w, y: h } = layer.laid.size
  const x = effect.offset?.x ?? 0
  const y = effect.offset?.y ?? 0
  const spread = effect.spread ?? 0
  const reach = innerReach(effect)
  canvas.save()
  clipToOutline(canvas, shape, layer)
  canvas.translate(x, y)
  const box = expandToRoundBox(shape, layer, [-spread, -spread, -spread, -spread])
  const around: RoundBox = {
    x0: -reach,
    y0: -reach,
    x1: w + reach,
    y1: h + reach,
    radii: [0, 0, 0, 0, 0, 0, 0, 0],
  }
  drawBlurredShadow(canvas, effect, layer, scale, (paint) => {
    if (box && hasBoxArea(box)) canvas.drawDRRect(nativeRoundedBox(around), nativeRoundedBox(box), paint)
    else if (box) canvas.drawRRect(nativeRoundedBox(around), paint)
    else fillPath(canvas, areaOutside(shape.fill, layer, reach), paint)
  })
  canvas.restore()
}
