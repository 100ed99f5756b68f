import { p3ToSrgb } from '../../src/shared/design/color.ts'
import { BLACK } from '../../src/shared/design/mix.ts'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import { invert, transformPoint } from '../../src/shared/geometry/matrix.ts'
import { bakeColorSpaceIntoStops, layerToGradientTransform } from '../../src/shared/look/gradient.ts'
import { formatSvgPath, MOVE_COMMAND, type PathData } from '../../src/shared/look/path-data.ts'
import {
  EMPTY_PATH_TEXT,
  type GradientPosition,
  isLinearOrCircularGradient,
  type Rgba,
  type ScenePaint,
  type ScenePath,
} from '../../src/shared/motion/vector-scene.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { hasOwnPaints } from '../doc/layer-tree.ts'
import { stopsForSrgbMixing } from '../export/svg-stops.ts'
import { normalizeDashPattern } from '../geom/path-length.ts'
import type { Layer } from '../layer.ts'
import { mixesWithBackground, usesDisplayP3 } from '../look/blend.ts'
import { colorGlyphsOf } from '../look/color-glyphs.ts'
import { layerWithFields } from '../look/layer-variant.ts'
import { outlineOf } from '../look/outline.ts'
import { gradientBoxOf, isVisiblePaint } from '../look/paints.ts'
import { strokePartsOf, strokeWeightsOfSides } from '../look/stroke.ts'
import { type StyledOutlines, textOutlinesByStyle } from '../look/text.ts'

/**
 * Describes what a layer itself paints, without its children, as vector paths with paints. Used to export animations.
 */

/** Converts a colour to sRGB, because videos and animated vector formats support no other colour space. */
export function toSceneColor(color: Paint['color'], layer: Layer, opacity = 1): Rgba {
  const { r, g, b, a } = color ?? BLACK
  return { ...(usesDisplayP3(layer.node) ? p3ToSrgb(r, g, b) : { r, g, b }), a: a * opacity }
}

/** Returns the points where a gradient starts and ends, in the layer's coordinates. Null if the layer has no area. */
export function gradientPositionIn({ type, transform }: Paint, layer: Layer): GradientPosition | null {
  const map = layerToGradientTransform(transform, gradientBoxOf(layer))
  if (!map) return null
  const back = invert(map)
  if (type === 'GRADIENT_RADIAL')
    return {
      from: transformPoint(back, 0.5, 0.5),
      to: transformPoint(back, 1, 0.5),
      side: transformPoint(back, 0.5, 1),
    }
  // A linear gradient runs perpendicular to its lines of equal colour. These are slanted if the gradient is skewed.
  const from = transformPoint(back, 0, 0)
  const steep = map.m00 ** 2 + map.m01 ** 2
  return { from, to: { x: from.x + map.m00 / steep, y: from.y + map.m01 / steep } }
}

/** Converts a paint for vector formats. Null for paints that must be exported as pixels. */
function toScenePaint(paint: Paint, layer: Layer, isStroke: boolean): ScenePaint | null {
  const { type = 'SOLID', opacity = 1, color } = paint
  if (mixesWithBackground(paint.blendMode)) return null
  if (type === 'SOLID') return { type, color: toSceneColor(color, layer, opacity) }
  if (type !== 'GRADIENT_LINEAR' && type !== 'GRADIENT_RADIAL') return null
  const own = bakeColorSpaceIntoStops(paint)
  const stops = (usesDisplayP3(layer.node) ? stopsForSrgbMixing(own) : own).map((stop) => ({
    position: stop.position,
    color: toSceneColor(stop.color, layer, opacity),
  }))
  const place = gradientPositionIn(paint, layer)
  if (!place || stops.length < 2) return stops[0] ? { type: 'SOLID', color: stops.at(-1)!.color } : null
  // Some formats can't paint a stroke with an elliptical gradient, so such a stroke is exported as pixels.
  return isStroke && !isLinearOrCircularGradient(place) ? null : { type, stops, ...place }
}

/** A filled area or a stroke of a layer, with its paints. */
interface PaintedPart {
  shape: Figure
  paints: readonly Paint[]
  source: ScenePath['source']
  /** Whether the stroke is invisible without animation, because its width is 0 or it is trimmed away completely. */
  isBare?: boolean
}

export interface PaintedPaths {
  paths: ScenePath[]
  /** For each path, the name of the area or stroke that it shows. The name stays the same throughout the animation. */
  parts: string[]
  /**
   * Whether the paths contain everything that the layer itself paints. If not, the layer must be exported as an image.
   */
  whole: boolean
}
export const noPaintedPaths = (): PaintedPaths => ({ paths: [], parts: [], whole: true })

type Figure = Pick<ScenePath, 'data' | 'evenOdd' | 'stroke'>
export const toSceneFigure = (path: PathData): Figure => ({
  data: formatSvgPath(path),
  evenOdd: path.evenOdd === true,
})

function addPaintedPart(
  paintedPaths: PaintedPaths,
  layer: Layer,
  partName: string,
  { shape, paints, source, isBare }: PaintedPart,
): void {
  for (const [index, paint] of paints.entries()) {
    const isSeen = isVisiblePaint(paint) && !isBare
    // An invisible paint is only exported if keyframes can make it visible.
    if (!isSeen && (!source || paint.visible === false)) continue
    const shown = toScenePaint(paint, layer, !!shape.stroke)
    if (!shown) {
      if (isSeen) paintedPaths.whole = false
      continue
    }
    paintedPaths.paths.push({ ...shape, paint: shown, source, index, ...(!isSeen && { isHidden: true }) })
    paintedPaths.parts.push(partName)
  }
}

/**
 * Returns the characters of a text as filled areas. Only paints of the layer itself can be animated, not those of
 * characters with their own style.
 */
const characterParts = (layer: Layer, letters: readonly StyledOutlines[]): PaintedPart[] =>
  letters.map(({ path, paints }) => ({
    shape: toSceneFigure(path),
    paints,
    source: paints === layer.get('fillPaints') ? 'fills' : null,
  }))

export function paintedPathsOfCharacters(layer: Layer, outlines: readonly StyledOutlines[]): PaintedPaths {
  const ink = noPaintedPaths()
  for (const [i, part] of characterParts(layer, outlines).entries())
    addPaintedPart(ink, layer, `fill ${i}`, part)
  return ink
}

/**
 * Returns the layer without its path trim, if export formats can trim its strokes themselves. That works only for
 * continuous lines without dashes. Otherwise null.
 */
export function withoutPathTrimIfLine(layer: Layer): Layer | null {
  if (!layer.get('pathTrim')?.value) return null
  const all = layerWithFields(layer, { pathTrim: undefined })
  const pieces = strokePartsOf(all)
  const isLine = pieces.every(
    ({ path, line }) =>
      line && !line.dash?.length && path.verbs.filter((verb) => verb === MOVE_COMMAND).length < 2,
  )
  return isLine ? all : null
}

function paintedFillParts(layer: Layer): PaintedPart[] {
  if (isText(layer.get('type'))) return characterParts(layer, textOutlinesByStyle(layer))
  const fills = layer.get('fillPaints')
  const { regions, filled, fill } = outlineOf(layer)
  if (regions)
    return regions.map(({ path, style }) => ({
      shape: toSceneFigure(path),
      paints: style?.fillPaints ?? fills,
      source: style?.fillPaints ? null : 'fills',
    }))
  return filled ? [{ shape: toSceneFigure(fill), paints: fills, source: 'fills' }] : []
}

/**
 * Width of strokes that have no width without animation. They are exported so that keyframes can widen them, but are
 * too thin to be seen.
 */
export const INVISIBLE_STROKE_WIDTH = 0.001

function withStrokeWidthIfZero(layer: Layer): Layer | null {
  const sides = strokeWeightsOfSides(layer)
  if (sides ? sides.some((weight) => weight > 0) : layer.get('strokeWeight') > 0) return null
  return layerWithFields(layer, {
    strokeWeight: INVISIBLE_STROKE_WIDTH,
    ...(sides && { borderTopWeight: INVISIBLE_STROKE_WIDTH }),
  })
}

function paintedStrokeParts(layer: Layer): PaintedPart[] {
  const paints = layer.get('strokePaints')
  if (!paints.some(({ visible }) => visible !== false)) return []
  const wider = withStrokeWidthIfZero(layer)
  const own = wider ?? layer
  let pieces = strokePartsOf(withoutPathTrimIfLine(own) ?? own)
  const isCutOff = !pieces.length && own.get('pathTrim') !== undefined
  if (isCutOff) pieces = strokePartsOf(layerWithFields(own, { pathTrim: undefined }))
  return pieces.map(({ path, line }) => {
    const { width = 1, cap, join, miterLimit = 4, dash } = line ?? {}
    const stroke: Figure['stroke'] = line
      ? {
          weight: width,
          cap: cap === 'ROUND' || cap === 'SQUARE' ? cap : 'NONE',
          join: join === 'ROUND' || join === 'BEVEL' ? join : 'MITER',
          miterLimit,
          dashes: normalizeDashPattern(dash) ?? [],
        }
      : undefined
    const shape = {
      ...toSceneFigure(path),
      ...(isCutOff && { data: EMPTY_PATH_TEXT }),
      ...(stroke && { stroke }),
    }
    return { shape, paints, source: 'strokes', isBare: wider !== null || isCutOff }
  })
}

/** Returns all filled areas and strokes of a layer by name. The names stay the same throughout the animation. */
export function paintedPartsOf(layer: Layer): Map<string, PaintedPart> {
  if (!hasOwnPaints(layer)) return new Map()
  return new Map([
    ...paintedFillParts(layer).map((part, i) => [`fill ${i}`, part] as const),
    ...paintedStrokeParts(layer).map((part, i) => [`line ${i}`, part] as const),
  ])
}

export function paintedPathsOf(layer: Layer): PaintedPaths {
  const ink = noPaintedPaths()
  for (const [name, part] of paintedPartsOf(layer)) addPaintedPart(ink, layer, name, part)
  if (isText(layer.get('type')) && hasOwnPaints(layer) && colorGlyphsOf(layer).length) ink.whole = false
  return ink
}
