import type { Canvas, MaskFilter, Paint as NativePaint } from 'canvaskit-wasm'
import { isText } from '../../src/shared/document/kinds.ts'
import { translation } from '../../src/shared/geometry/matrix.ts'
import { isSeeThrough } from '../../src/shared/look/image-map.ts'
import { EMPTY_PATH, type PathData, Pen, transformPath } from '../../src/shared/look/path.ts'
import { type ShadowCast, sigma } from '../../src/shared/look/svg-filter.ts'
import type { Effect } from '../../src/shared/schema/index.ts'
import { clipsChildren, paintsItself } from '../doc/layers.ts'
import { movedBox, movedOval, type RoundBox, roundBoxPath, rrectOf, type Sides } from '../geom/box.ts'
import { simplified } from '../geom/ops.ts'
import type { Layer } from '../layer.ts'
import { colorSpaceOf, nativeBlend } from './blend.ts'
import { drawnBox, effectReach } from './bounds.ts'
import { isShadow, shadowColor } from './effects.ts'
import { kit, Scratch } from './kit.ts'
import { type Outline, outline } from './outline.ts'
import { hidesGround, isShown } from './paints.ts'
import { clipOutline, fillPath } from './shape.ts'
import { hasStroke, sideWeights, strokeSplit } from './stroke.ts'

/**
 * Shapes and clipping frames with a fill throw the shadow of their outline, all others that of their picture, such as a
 * photo without its background.
 */
export function castsOutline(layer: Layer): boolean {
  const type = layer.get('type')
  if (layer.castsPicture || !paintsItself(layer) || isText(type)) return false
  if (!layer.get('fillPaints').some((paint) => isShown(paint) && !isSeeThrough(paint))) return false
  const shape = outline(layer)
  if (!shape.box && hasStroke(layer) && strokeSplit(layer).outer > 0) return false
  const alone = layer.children.length === 0 || type === 'BOOLEAN_OPERATION'
  return shape.filled && (alone || clipsChildren(layer))
}

export function castOf(layer: Layer): ShadowCast {
  const whole = castsOutline(layer)
  const { box, oval } = outline(layer)
  return {
    whole,
    spreads: whole && (box !== null || !!oval),
    covered: whole && layer.get('fillPaints').some(hidesGround),
  }
}

/** Boxes and ellipses grown by an amount on each side; null for other shapes. */
function grown(shape: Outline, layer: Layer, by: Sides): RoundBox | null {
  const { x: w, y: h } = layer.laid.size
  const out = by.map((v) => -v) as unknown as Sides
  if (shape.box) return movedBox(w, h, shape.box, out)
  // only boxes have sides of their own
  return shape.oval ? movedOval(w, h, out[0]) : null
}

/**
 * The module looks no further than 128 device pixels beyond a tile for what casts a shadow there, and what it recorded may
 * be shown half as near again. Up to half of that nobody sees where tiles meet.
 */
const MOST_SIGMA = 64 / 1.5
/** Wider ones are drawn as small as this and stretched: nothing in them is finer. */
const SMALL_SIGMA = 20

/** Blur filters by their sigma. Creating one takes longer than drawing with it. */
const blurs = new Map<number, MaskFilter>()
const MOST_BLURS = 100

/** Returns null for a sharp shadow, and for a radius that isn't finite, which the drawing library refuses. */
function blurOf(s: number): MaskFilter | null {
  if (!(s > 0.01 && Number.isFinite(s))) return null
  let blur = blurs.get(s)
  if (blur) return blur
  if (blurs.size >= MOST_BLURS) {
    for (const old of blurs.values()) old.delete()
    blurs.clear()
  }
  const module = kit()
  blur = module.MaskFilter.MakeBlur(module.BlurStyle.Normal, s, true)
  blurs.set(s, blur)
  return blur
}

/** The native paint that all shadows share. Each shadow sets its blur, colour and blend mode. */
let soft: NativePaint | null = null

function softPaint(): NativePaint {
  if (!soft) {
    soft = new (kit().Paint)()
    soft.setAntiAlias(true)
  }
  return soft
}

/** Draws an outline as its shadow, in the effect's colour and softness. `scale`: device pixels to one of the layer's. */
function drawSoft(
  canvas: Canvas,
  effect: Effect,
  layer: Layer,
  scale: number,
  draw: (paint: NativePaint) => void,
): void {
  const module = kit()
  const paint = softPaint()
  const s = sigma(effect.radius)
  paint.setMaskFilter(blurOf(s))
  const [r = 0, g = 0, b = 0, a = 0] = shadowColor(effect.color)
  const mode = nativeBlend(effect.blendMode)
  if (s * scale <= MOST_SIGMA) {
    paint.setColorComponents(r, g, b, a, colorSpaceOf(layer))
    paint.setBlendMode(mode)
    draw(paint)
  } else {
    const scratch = new Scratch()
    const by = (s * scale) / SMALL_SIGMA
    const smooth = { filter: module.FilterMode.Linear }
    const whole = scratch.keep(new module.Paint())
    whole.setImageFilter(
      scratch.keep(module.ImageFilter.MakeMatrixTransform(module.Matrix.scaled(by, by), smooth, null)),
    )
    // the colour is thinned out at the end, where it has all its steps
    whole.setAlphaf(a)
    whole.setBlendMode(mode)
    paint.setColorComponents(r, g, b, 1, colorSpaceOf(layer))
    paint.setBlendMode(module.BlendMode.SrcOver)
    const { x, y, width, height } = drawnBox(layer)
    const { x: across, y: down } = effect.offset ?? { x: 0, y: 0 }
    const [left, top] = [x - across - s, y - down - s]
    // without these bounds all of a tile would be stretched for each shadow; at their very edge it would fade
    const bounds = [left, top, left + width + 2 * s, top + height + 2 * s]
    canvas.saveLayer(
      whole,
      bounds.map((side) => side / by),
    )
    canvas.scale(1 / by, 1 / by)
    draw(paint)
    canvas.restore()
    scratch.release()
  }
}

/** How much larger than the outline a drop shadow is: by the lines around it and its spread. */
function growth({ spread = 0 }: Effect, layer: Layer, stroked: boolean): Sides {
  const { outer } = strokeSplit(layer)
  const weight = stroked ? layer.get('strokeWeight') * outer : 0
  const sides = stroked ? sideWeights(layer) : null
  return sides
    ? [
        sides[0] * outer + spread,
        sides[1] * outer + spread,
        sides[2] * outer + spread,
        sides[3] * outer + spread,
      ]
    : [weight + spread, weight + spread, weight + spread, weight + spread]
}

const isOpen = (box: RoundBox): boolean => box.x1 > box.x0 && box.y1 > box.y0

/** What an outline's shadow is the blurred picture of, where it lies; for an inner one that is all around. */
function shadowPath(effect: Effect, layer: Layer): PathData {
  const shape = outline(layer)
  const { spread = 0, offset } = effect
  const inner = isShadow(effect, 'INNER_SHADOW')
  const by: Sides = inner ? [-spread, -spread, -spread, -spread] : growth(effect, layer, hasStroke(layer))
  const box = grown(shape, layer, by)
  const cast = !box ? shape.fill : isOpen(box) ? roundBoxPath(box).path() : EMPTY_PATH
  const path = inner ? outsidePath(cast, layer, innerReach(effect)) : cast
  return transformPath(path, translation(offset?.x ?? 0, offset?.y ?? 0))
}

/** An outline's shadow as an area to blur, and the one that it may show in; null where that is everywhere. */
export function cutShadow(effect: Effect, layer: Layer): { path: PathData; clip: PathData | null } {
  const edge = outline(layer).fill
  const reach = Math.max(...effectReach(effect)) + 1
  const isInner = isShadow(effect, 'INNER_SHADOW')
  const clip = isInner ? edge : effect.showShadowBehindNode ? null : outsidePath(edge, layer, reach)
  return { path: shadowPath(effect, layer), clip }
}

/** They end at the outline of a layer that lets them show through. */
export const cutsShadows = ({ whole, covered }: ShadowCast): boolean => whole && !covered

/** All that lies around an area, as far as `reach` from the layer's box. */
function outsidePath(path: PathData, { laid }: Layer, reach: number): PathData {
  const { x: w, y: h } = laid.size
  return new Pen()
    .move(-reach, -reach)
    .line(w + reach, -reach)
    .line(w + reach, h + reach)
    .line(-reach, h + reach)
    .close()
    .add(simplified(kit(), path) ?? path)
    .path(true)
}

const innerReach = ({ radius = 0, spread = 0, offset }: Effect): number =>
  radius * 2 + Math.abs(offset?.x ?? 0) + Math.abs(offset?.y ?? 0) + Math.abs(spread) + 10

/** The blurred outline under a layer, cut out inside it unless it may show through. */
export function paintOutlineShadow(
  canvas: Canvas,
  effect: Effect,
  layer: Layer,
  shape: Outline,
  opaque: boolean,
  stroked: boolean,
  scale: number,
): void {
  canvas.save()
  // Under an opaque fill nothing shows through anyway, and the cut would leave a light seam.
  if (!effect.showShadowBehindNode && !opaque) clipOutline(canvas, shape, layer, true)
  canvas.translate(effect.offset?.x ?? 0, effect.offset?.y ?? 0)
  const box = grown(shape, layer, growth(effect, layer, stroked))
  drawSoft(canvas, effect, layer, scale, (paint) => {
    if (!box) fillPath(canvas, shape.fill, paint)
    else if (isOpen(box)) canvas.drawRRect(rrectOf(box), paint)
  })
  canvas.restore()
}

/** The blurred shadow that the outside throws into the shape. */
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
  clipOutline(canvas, shape, layer)
  canvas.translate(x, y)
  const box = grown(shape, layer, [-spread, -spread, -spread, -spread])
  const around: RoundBox = {
    x0: -reach,
    y0: -reach,
    x1: w + reach,
    y1: h + reach,
    radii: [0, 0, 0, 0, 0, 0, 0, 0],
  }
  drawSoft(canvas, effect, layer, scale, (paint) => {
    if (box && isOpen(box)) canvas.drawDRRect(rrectOf(around), rrectOf(box), paint)
    else if (box) canvas.drawRRect(rrectOf(around), paint)
    else fillPath(canvas, outsidePath(shape.fill, layer, reach), paint)
  })
  canvas.restore()
}
