import { extendBox, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { DYNAMIC_STROKE_DEFAULTS, SCATTER_STROKE_DEFAULTS } from '../../src/shared/look/option-ranges.ts'
import type { Effect } from '../../src/shared/schema/index.ts'
import { clipsChildren, visibleTransformInParent } from '../doc/layer-tree.ts'
import { CAP_REACH } from '../geom/line-caps.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { isShownUntruncated } from '../text/shown-untruncated.ts'
import { toPixels } from '../text/text-spec.ts'
import { usesMissingFont } from '../text/texts.ts'
import { glassBlurRadius, isBackdropEffect, upgradeGlassEffect } from './effects.ts'
import { childrenBoxOf, computeCopyTransforms } from './repeat-transforms.ts'
import { hasStroke } from './stroke.ts'

interface Bounds {
  x0: number
  y0: number
  x1: number
  y1: number
}

/** Returns how far outside a layer an effect can paint, on the left, top, right and bottom. */
export function effectMargins(e: Effect): [number, number, number, number] {
  if (e.visible === false) return [0, 0, 0, 0]
  const blur = (e.radius ?? 0) * 1.5
  switch (e.type) {
    case 'DROP_SHADOW': {
      const grow = blur + (e.spread ?? 0)
      const x = e.offset?.x ?? 0
      const y = e.offset?.y ?? 0
      return [grow - x, grow - y, grow + x, grow + y].map((v) => Math.max(0, v)) as [
        number,
        number,
        number,
        number,
      ]
    }
    case 'FOREGROUND_BLUR': {
      const most = Math.max(blur, (e.startRadius ?? 0) * 1.5)
      return [most, most, most, most]
    }
    case 'GRAIN': {
      const r = e.clipToShape ? 0 : (e.radius ?? 0)
      return [r, r, r, r]
    }
    case 'CUSTOM': {
      const r = e.clipToShape ? 0 : 40
      return [r, r, r, r]
    }
    default:
      return [0, 0, 0, 0]
  }
}

/**
 * Returns how far outside a layer the background still affects the layer's appearance, because of effects such as a
 * background blur. `shorterSide` is the length of the layer's shorter side.
 */
export function backdropReachOfEffects(effects: readonly Effect[], shorterSide = 0): number {
  let reach = 0
  for (const effect of effects) {
    if (!isBackdropEffect(effect)) continue
    if (effect.type === 'GLASS') {
      const { refractionIntensity = 0, refractionRadius = 0 } = upgradeGlassEffect(effect)
      // Glass shows parts of the background from further inside the layer. In a small layer, these parts can be outside
      // the opposite edge
      const bent = refractionIntensity * refractionRadius - shorterSide
      // a rotated layer's glass is painted through an intermediate image, which also needs some pixels around the layer
      reach = Math.max(reach, 12, glassBlurRadius(effect) * 2, bent)
    } else reach = Math.max(reach, (effect.radius ?? 0) * 2, (effect.startRadius ?? 0) * 2)
  }
  return reach
}

/**
 * Returns how far outside a layer the background still affects the layer's appearance. 0 for layers without background
 * blur or glass.
 */
export function backdropReach(layer: Layer): number {
  const effects = layer.get('effects')
  if (!effects.length) return 0
  const { x, y } = layer.laid.size
  return backdropReachOfEffects(effects, Math.min(x, y))
}

const PATHS = new Set(['VECTOR', 'LINE', 'TEXT_PATH', 'BRUSH'])
const PLAIN_CAPS = new Set([undefined, 'NONE', 'ROUND', 'SQUARE'])

/**
 * Returns how far a layer's stroke can extend beyond its outline, estimated from the layer's fields. Exact outlines
 * aren't available yet when a page needs this for all its layers, before the first frame.
 */
export function strokeReach(layer: Layer): number {
  const type = layer.get('type')
  // a boolean operation includes the area of an open path's stroke, even if the stroke has no colour
  const joins = () => PATHS.has(type) && layer.parent?.get('type') === 'BOOLEAN_OPERATION'
  if (!hasStroke(layer) && !joins()) return 0
  const all = layer.get('strokeWeight')
  // only rectangles and frames can have a different stroke weight on each side
  const weight = layer.get('borderStrokeWeightsIndependent')
    ? Math.max(
        all,
        layer.get('borderTopWeight'),
        layer.get('borderRightWeight'),
        layer.get('borderBottomWeight'),
        layer.get('borderLeftWeight'),
      )
    : all
  if (layer.get('strokeBrush')) {
    const brush = layer.node.doc.node(layer.get('strokeBrush'))
    const s = {
      ...SCATTER_STROKE_DEFAULTS,
      ...brush?.get('scatterStrokeSettings'),
      ...layer.get('scatterStrokeSettings'),
    }
    return weight * (1 + s.wiggle * 4)
  }
  const align = layer.get('strokeAlign')
  const path = PATHS.has(type)
  // An open path has no inside, so its stroke is centred on it.
  const outer = align === 'OUTSIDE' ? 1 : align === 'CENTER' || path || type === 'ELLIPSE' ? 0.5 : 0
  const dynamic = layer.get('dynamicStrokeSettings')
  const wiggle = dynamic ? { ...DYNAMIC_STROKE_DEFAULTS, ...dynamic }.wiggle : 0
  let reach = weight * outer + wiggle
  const points = layer.get('variableWidthPoints')
  if (points?.length) {
    reach = Math.max(
      reach,
      weight * Math.max(...points.map((p) => Math.max(p.ascent ?? 0.5, p.descent ?? 0.5))),
    )
  }
  const boxy = !path && type !== 'STAR' && type !== 'REGULAR_POLYGON' && type !== 'BOOLEAN_OPERATION'
  const miters = (layer.get('strokeJoin') ?? 'MITER') === 'MITER'
  const corner = miters ? Math.max(1, Math.min(10, layer.get('miterLimit') ?? 4)) : 1
  if (!boxy && type !== 'LINE') reach *= corner
  // a wavy stroke is always centred on the outline, and its waves have corners that can extend further
  if (dynamic) reach = Math.max(reach, wiggle + (weight / 2) * corner)
  const drawnEnds = !PLAIN_CAPS.has(layer.get('strokeCap')) || !!layer.get('vectorData')?.styleOverrideTable
  return path && drawnEnds ? Math.max(reach, weight * CAP_REACH) : reach
}

function boundsWithoutEffects(layer: Layer): Bounds {
  const { x: w, y: h } = layer.laid.size
  if (layer.get('type') === 'TEXT') return paintedTextBounds(layer, w, h)
  if (layer.get('type') === 'TRANSFORM') return repeatedContentBounds(layer)
  // text on a path can be on either side of it
  const letters = layer.get('type') === 'TEXT_PATH' ? layer.get('fontSize') * 1.4 : 0
  const reach = strokeReach(layer) + letters
  return { x0: -reach, y0: -reach, x1: w + reach, y1: h + reach }
}

function repeatedContentBounds(layer: Layer): Bounds {
  let content: Box = childrenBoxOf(layer)
  const places = computeCopyTransforms(content, layer.get('transformModifiers'))
  const moved = (box: Box, by: Matrix) => transformedBounds(by, box.x, box.y, box.width, box.height)
  for (const child of layer.children)
    content = extendBox(content, moved(paintedBoundsOf(child), visibleTransformInParent(child)))
  // the layer's own box is included, as a background blur is painted there
  const own = { x: 0, y: 0, width: layer.laid.size.x, height: layer.laid.size.y }
  const { x, y, width, height } = places.map((place) => moved(content, place)).reduce(extendBox, own)
  return { x0: x, y0: y, x1: x + width, y1: y + height }
}

function paintedTextBounds(layer: Layer, w: number, h: number): Bounds {
  const runs = layer.get('textData')?.styleOverrideTable ?? []
  const size = runs.reduce((most, { fontSize = 0 }) => Math.max(most, fontSize), layer.get('fontSize'))
  // Characters can extend beyond their line, for example in italics or with flourishes. No common font exceeds this
  // margin. A line can also be lower than its characters, because of the line height or the font's own measurements.
  const pad = size * 0.4 + Math.max(0, size - h) + strokeReach(layer)
  const cut = layer.get('textTruncation') === 'ENDING'
  // with a fallback font, the text may need more lines than its box was measured for
  const isFixed = (layer.get('textAutoResize') ?? 'NONE') === 'NONE' || usesMissingFont(layer)
  // text is cut off at its box only if no maximum number of lines is set
  const isLoose = isFixed && !(cut && !layer.get('maxLines'))
  const runsOver = isLoose || (cut && isShownUntruncated(layer))
  const height = runsOver ? Math.max(h, estimateTextHeight(layer)) : h
  // Text that doesn't fit extends beyond the box on the side opposite to its alignment, or on both sides if it is
  // centred
  const align = layer.get('textAlignVertical')
  const top = (h - height) * (align === 'BOTTOM' ? 1 : align === 'CENTER' ? 0.5 : 0)
  let box: Box = { x: 0, y: top, width: w, height }
  for (const { matrix, box: own } of layer.animationState?.elements ?? [])
    box = extendBox(box, transformedBounds(matrix, own.x, own.y, own.width, own.height))
  return { x0: box.x - pad, y0: box.y - pad, x1: box.x + box.width + pad, y1: box.y + box.height + pad }
}

/**
 * Returns an upper estimate of the height that a text needs, for texts in a box of fixed size. Laying out the text
 * would take much longer.
 */
export function estimateTextHeight(layer: Layer): number {
  const { characters = '', styleOverrideTable } = layer.get('textData') ?? {}
  const own = layer.get('fontSize')
  let [letter, line] = [0, 0]
  const fit = (size: number, spacing: number | null, height: number | null) => {
    letter = Math.max(letter, size * 0.8 + (spacing ?? 0))
    line = Math.max(line, size * 1.6, height ?? 0)
  }
  fit(own, toPixels(layer.get('letterSpacing'), own), toPixels(layer.get('lineHeight'), own))
  for (const { fontSize = own, letterSpacing, lineHeight } of styleOverrideTable ?? [])
    fit(fontSize, toPixels(letterSpacing, fontSize), toPixels(lineHeight, fontSize))
  const lines =
    characters.split('\n').length + (characters.length * letter) / Math.max(layer.laid.size.x, own)
  return lines * line
}

/**
 * Returns the box around everything that a layer itself paints, including strokes and effects, in the layer's
 * coordinates.
 */
export function ownPaintedBoxOf(layer: Layer, effects: readonly Effect[] = layer.get('effects')): Box {
  const ink = boundsWithoutEffects(layer)
  let [left, top, right, bottom] = [0, 0, 0, 0]
  for (const effect of effects) {
    const reach = effectMargins(effect)
    // Shadows overlap, so only the largest reach counts. A blur is applied to the shadows too, so its reach is added.
    if (effect.type === 'DROP_SHADOW') {
      left = Math.max(left, reach[0])
      top = Math.max(top, reach[1])
      right = Math.max(right, reach[2])
      bottom = Math.max(bottom, reach[3])
    } else {
      left += reach[0]
      top += reach[1]
      right += reach[2]
      bottom += reach[3]
    }
  }
  return {
    x: ink.x0 - left,
    y: ink.y0 - top,
    width: ink.x1 - ink.x0 + left + right,
    height: ink.y1 - ink.y0 + top + bottom,
  }
}

/**
 * Returns the box around everything that a layer and its children show, in the layer's coordinates. With
 * `isOutlineMode`, hidden and clipped layers are included, because outline mode shows them too. `effects` replaces the
 * layer's own effects.
 */
export function paintedBoundsOf(layer: Layer, isOutlineMode = false, effects?: readonly Effect[]): Box {
  const own = ownPaintedBoxOf(layer, effects)
  if (!isOutlineMode && (clipsChildren(layer) || layer.get('type') === 'TRANSFORM')) return own
  if (layer.children.length === 0) return own
  const e = { x0: own.x, y0: own.y, x1: own.x + own.width, y1: own.y + own.height }
  // A group's effects are applied to its children, so they extend beyond the outermost child.
  const { x: w, y: h } = layer.laid.size
  const margin = [-own.x, -own.y, own.x + own.width - w, own.y + own.height - h].map((v) => Math.max(0, v))
  for (const child of layer.children) {
    if (!isOutlineMode && !child.get('visible')) continue
    const b = paintedBoundsOf(child, isOutlineMode)
    const m = visibleTransformInParent(child)
    for (const [x, y] of [
      [b.x, b.y],
      [b.x + b.width, b.y],
      [b.x, b.y + b.height],
      [b.x + b.width, b.y + b.height],
    ]) {
      const px = m.m00 * x + m.m01 * y + m.m02
      const py = m.m10 * x + m.m11 * y + m.m12
      e.x0 = Math.min(e.x0, px - margin[0])
      e.y0 = Math.min(e.y0, py - margin[1])
      e.x1 = Math.max(e.x1, px + margin[2])
      e.y1 = Math.max(e.y1, py + margin[3])
    }
  }
  return { x: e.x0, y: e.y0, width: e.x1 - e.x0, height: e.y1 - e.y0 }
}
