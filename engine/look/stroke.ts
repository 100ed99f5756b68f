import { isText } from '../../src/shared/document/layer-kinds.ts'
import {
  EMPTY_PATH,
  joinPaths,
  PathBuilder,
  type PathData,
  pathBounds,
  transformPath,
} from '../../src/shared/look/path-data.ts'
import { parseWidthPoints } from '../../src/shared/look/stroke-width-profile.ts'
import { SIMPLE_STROKE_FIELDS } from '../../src/shared/schema/index.ts'
import { hasOwnPaints } from '../doc/layer-tree.ts'
import { findAndTrackPaintSource } from '../doc/paint-sources.ts'
import { contoursOf } from '../geom/contour.ts'
import { lineWithCaps, variableWidthLineWithCaps } from '../geom/line-caps.ts'
import { normalizeDashPattern, trimmedPath } from '../geom/path-length.ts'
import {
  combinePaths,
  fillableOutlineOfStroke,
  type LineStyle,
  outlineOfStroke,
  unitePaths,
} from '../geom/path-operations.ts'
import {
  insetEllipse,
  insetRoundedBox,
  nativeRoundedBox,
  type RoundBox,
  ringPath,
  roundBoxPath,
  type Sides,
} from '../geom/rounded-box.ts'
import { ellipsePath } from '../geom/shapes.ts'
import { roundSpikyCorners } from '../geom/spikes.ts'
import type { Layer } from '../layer.ts'
import { brushStrokeArea } from './brush.ts'
import { kit } from './kit.ts'
import { coveredAreaOf, type Outline, outlineOf } from './outline.ts'
import { RecentResults } from './recent-results.ts'
import { textOutline } from './text.ts'
import { wigglePath } from './waves.ts'

/**
 * Precision of computed stroke areas. Icons are often shown greatly enlarged, where the errors of a lower precision
 * would be visible.
 */
const FINE_PRECISION = 16

/** A part of a layer's stroke, to be painted with its stroke paints: a line of some width, or an area. */
export interface StrokePiece {
  readonly path: PathData
  /** The width and style of the line. Null if `path` is the area itself. */
  readonly line: LineStyle | null
  /**
   * The stroke as the space between two rounded boxes, if it has this form. Drawing it this way is much faster than
   * drawing a path.
   */
  readonly ring: { outer: Float32Array; inner: Float32Array | null } | null
  /** The stroke as a line of double width, of which only the part inside (or outside) `shape` is visible. */
  readonly clippedLine?: { line: PathData; style: LineStyle; shape: PathData; inside: boolean }
}

/**
 * An inner or outer stroke of a shape that is neither a box nor an ellipse. The canvas draws a line of double width and
 * clips it at the outline, because computing the exact area takes a hundred times longer.
 */
export class ClippedStroke implements StrokePiece {
  readonly line = null
  readonly ring = null
  private both: PathData | null = null
  private area: PathData | null = null

  constructor(readonly clippedLine: NonNullable<StrokePiece['clippedLine']>) {}

  /** The area of the whole line of double width, on both sides of the outline. */
  get unclippedArea(): PathData {
    const { line, style } = this.clippedLine
    this.both ??= fillableOutlineOfStroke(kit(), line, style)
    return this.both
  }

  get path(): PathData {
    const { line, style, shape, inside } = this.clippedLine
    if (!this.area) {
      const whole = outlineOfStroke(kit(), line, style, FINE_PRECISION)
      this.area = combinePaths(kit(), whole, shape, inside ? 'INTERSECT' : 'SUBTRACT') ?? whole
    }
    return this.area
  }
}

interface Cached {
  rev: number
  /** The stroked shape. It can change without a new revision, when the font of a text loads. */
  shape: Outline | PathData
  pieces: readonly StrokePiece[]
}
const cache = new WeakMap<Layer, Cached>()
const ofOutlines = new RecentResults<Outline, readonly StrokePiece[]>()
const NOTHING: readonly StrokePiece[] = []

/**
 * Returns the parts of a layer's stroke, whether or not any paint makes it visible. With `extendsUnderFill`, an outer
 * stroke also extends inwards, so that it can be painted before an opaque fill.
 */
export function strokePartsOf(layer: Layer, extendsUnderFill = false): readonly StrokePiece[] {
  if (extendsUnderFill) {
    const wide = strokeExtendedUnderFill(layer)
    if (wide) return wide
  }
  const known = cache.get(layer)
  const shape = isText(layer.get('type')) ? textOutline(layer) : outlineOf(layer)
  if (known && known.rev === layer.rev && known.shape === shape) return known.pieces
  const from = strokeCacheKeyOf(layer)
  const pieces = from
    ? ofOutlines.get(outlineOf(layer), from, () => createStrokeParts(layer))
    : createStrokeParts(layer)
  cache.set(layer, { rev: layer.rev, shape, pieces })
  return pieces
}

const STROKE_FIELDS = [
  ...SIMPLE_STROKE_FIELDS,
  'pathTrim',
  'variableWidthPoints',
  'dynamicStrokeSettings',
  'scatterStrokeSettings',
  'stretchStrokeSettings',
] as const

/**
 * Returns all values on which a stroke depends, apart from the outline. Null for boxes and text on a path, whose
 * strokes aren't cached by outline.
 */
function strokeCacheKeyOf(layer: Layer): unknown[] | null {
  const shape = outlineOf(layer)
  const brush = findAndTrackPaintSource(layer, layer.get('strokeBrush'))
  if (shape.box || layer.get('type') === 'TEXT_PATH') return null
  return [brush, brush?.rev, ...STROKE_FIELDS.map((field) => layer.get(field))]
}

function strokeExtendedUnderFill(layer: Layer): readonly StrokePiece[] | null {
  const weight = layer.get('strokeWeight')
  const { joins, oval } = outlineOf(layer)
  if (strokeWeightsOfSides(layer) || joins || layer.get('dashPattern')?.length || !(weight > 0)) return null
  const { x: w, y: h } = layer.laid.size
  // the outer edge of an ellipse's stroke is an ellipse too, so the stroke is the space between two of them
  if (oval) return [ringPart(insetEllipse(w, h, -weight), insetEllipse(w, h, weight))]
  const style = { width: weight * 2, join: layer.get('strokeJoin'), miterLimit: layer.get('miterLimit') }
  return [linePart(lineWithoutSpikes(outlineToStroke(layer), style), style)]
}

const soundLines = new RecentResults<PathData, PathData>()

/**
 * Returns the path along which a closed shape is stroked. A sharp corner is rounded if the stroke's pointed tip would
 * cross the shape and stick out on the other side.
 */
function lineWithoutSpikes(shape: Outline, style: LineStyle): PathData {
  const { width, miterLimit, join = 'MITER' } = style
  if (shape.box || shape.oval || !shape.filled || join !== 'MITER') return shape.line
  return soundLines.get(shape.line, [width, miterLimit], () =>
    roundSpikyCorners(shape.line, shape.fill, style),
  )
}

export const hasStroke = (layer: Layer): boolean =>
  layer.get('strokePaints').some((p) => p.visible !== false && (p.opacity ?? 1) > 0)

const areaPart = (path: PathData): StrokePiece => ({ path, line: null, ring: null })
const linePart = (path: PathData, style: LineStyle): StrokePiece => ({ path, line: style, ring: null })
const ringPart = (outer: RoundBox, inner: RoundBox): StrokePiece => new RingStroke(outer, inner)

/** A stroke that is the space between two rounded boxes. Its path is created only for exports and hit tests. */
class RingStroke implements StrokePiece {
  readonly line = null
  readonly ring: NonNullable<StrokePiece['ring']>
  private area: PathData | null = null

  constructor(
    private readonly outer: RoundBox,
    private readonly inner: RoundBox,
  ) {
    const open = inner.x1 > inner.x0 && inner.y1 > inner.y0
    this.ring = { outer: nativeRoundedBox(outer), inner: open ? nativeRoundedBox(inner) : null }
  }

  get path(): PathData {
    this.area ??= ringPath(this.outer, this.inner)
    return this.area
  }
}

/** Returns the stroke weights of the four sides. Null if all sides have the same weight. */
export function strokeWeightsOfSides(layer: Layer): Sides | null {
  if (!layer.get('borderStrokeWeightsIndependent') || !outlineOf(layer).box || !hasOwnPaints(layer))
    return null
  return [
    layer.get('borderTopWeight'),
    layer.get('borderRightWeight'),
    layer.get('borderBottomWeight'),
    layer.get('borderLeftWeight'),
  ]
}

/** Returns how much of a stroke's width is inside the outline and how much is outside, as fractions of 1. */
export function strokeSharesOf(layer: Layer): { inner: number; outer: number } {
  const align = outlineOf(layer).closed ? layer.get('strokeAlign') : 'CENTER'
  return align === 'INSIDE'
    ? { inner: 1, outer: 0 }
    : align === 'OUTSIDE'
      ? { inner: 0, outer: 1 }
      : { inner: 0.5, outer: 0.5 }
}

/**
 * Whether a stroke has a brush, waves or a varying width. It is then centred on the outline, whatever its alignment.
 */
const hasBrushOrVaryingWidth = (layer: Layer): boolean =>
  !!layer.get('strokeBrush') ||
  !!layer.get('dynamicStrokeSettings') ||
  !!layer.get('variableWidthPoints')?.length

/** Whether the whole stroke is outside the outline. */
export const isStrokeOutside = (layer: Layer): boolean =>
  strokeSharesOf(layer).outer === 1 && !hasBrushOrVaryingWidth(layer)

const scaleSides = (s: Sides, by: number): Sides => [s[0] * by, s[1] * by, s[2] * by, s[3] * by]

/** Returns the shape whose edges are stroked: the characters of a text, or else the layer's outline. */
function outlineToStroke(layer: Layer): Outline {
  const shape = outlineOf(layer)
  const type = layer.get('type')
  if (!isText(type)) return shape
  const letters = textOutline(layer)
  return {
    ...shape,
    fill: letters,
    line: letters,
    ends: null,
    closed: true,
    box: null,
    round: null,
    oval: false,
  }
}

function createStrokeParts(layer: Layer): readonly StrokePiece[] {
  const shape = outlineToStroke(layer)
  const weight = layer.get('strokeWeight')
  const sides = strokeWeightsOfSides(layer)
  if (!sides && !(weight > 0)) return NOTHING
  // reading the line of a box would create a path that isn't needed here
  if (!shape.box && shape.line.verbs.length === 0) return NOTHING
  const dash = normalizeDashPattern(layer.get('dashPattern'))
  const { inner, outer } = strokeSharesOf(layer)
  const { x: w, y: h } = layer.laid.size
  const style: LineStyle = {
    width: weight,
    cap: layer.get('strokeCap'),
    join: layer.get('strokeJoin'),
    miterLimit: layer.get('miterLimit'),
    ...(dash ? { dash } : {}),
  }
  if (sides && shape.box) {
    if (!sides.some((s) => s > 0)) return NOTHING
    if (dash) return dashedSideLines(w, h, sides, (inner - outer) / 2, style)
    return [
      ringPart(
        insetRoundedBox(w, h, shape.box, scaleSides(sides, -outer)),
        insetRoundedBox(w, h, shape.box, scaleSides(sides, inner)),
      ),
    ]
  }
  const special = createNonUniformStroke(layer, shape, style)
  if (special) return special
  if (shape.joins && !dash) return [areaPart(strokeAreaWithCustomJoins(layer, shape, style, inner))]
  if (inner === 0.5) return centredStroke(layer, shape, style)
  const edge = strokeOfBoxOrEllipse(shape, w, h, weight, inner, outer, style)
  if (edge) return [edge]
  const inside = shape.filled ? shape.fill : shape.line
  const wide = { ...style, width: weight * 2 }
  if (inner && shape.filled && !dash && coversWholeShape(inside, wide.width)) return [areaPart(inside)]
  // an inner stroke is clipped to the shape, which also cuts off any spikes
  const followed = inner ? shape.line : lineWithoutSpikes(shape, wide)
  return [new ClippedStroke({ line: followed, style: wide, shape: inside, inside: inner > 0 })]
}

/**
 * Returns the area of a stroke whose corners have different joins. The stroke is created with bevelled corners, and
 * then each corner's own shape is added.
 */
function strokeAreaWithCustomJoins(
  layer: Layer,
  shape: Outline,
  style: LineStyle,
  innerShare: number,
): PathData {
  const module = kit()
  const cut = { ...style, width: style.width * (innerShare === 0.5 ? 1 : 2), join: 'BEVEL' } as const
  const body = centredStroke(layer, shape, cut).map((p) =>
    p.line ? outlineOfStroke(module, p.path, p.line, 4) : p.path,
  )
  const corners = layer.get('pathTrim') ? [] : (shape.joins ?? [])
  const wedges = corners.map(({ path, join = style.join }) =>
    outlineOfStroke(module, path, { ...cut, cap: 'NONE', join }, 4),
  )
  const band = unitePaths(module, [...body, ...wedges]) ?? joinPaths([...body, ...wedges])
  if (innerShare === 0.5) return band
  return (
    combinePaths(
      module,
      band,
      shape.filled ? shape.fill : shape.line,
      innerShare ? 'INTERSECT' : 'SUBTRACT',
    ) ?? band
  )
}

/**
 * Returns the stroke of a box or an ellipse on one side of its edge. It is the space between two boxes or ellipses or,
 * for dashes, a line along the middle of the stroke. Null for other shapes.
 */
function strokeOfBoxOrEllipse(
  shape: Outline,
  w: number,
  h: number,
  weight: number,
  innerShare: number,
  outerShare: number,
  style: LineStyle,
): StrokePiece | null {
  const all = (by: number): Sides => [by, by, by, by]
  if (shape.oval) {
    if (!style.dash)
      return ringPart(insetEllipse(w, h, -weight * outerShare), insetEllipse(w, h, weight * innerShare))
    const by = ((innerShare - outerShare) * weight) / 2
    const moved = ellipsePath(Math.max(0, w - by * 2), Math.max(0, h - by * 2))
    return linePart(transformPath(moved, { m00: 1, m01: 0, m02: by, m10: 0, m11: 1, m12: by }), style)
  }
  if (!shape.box) return null
  const square = shape.box.some((r) => r === 0)
  if (outerShare && square && style.join && style.join !== 'MITER') return null
  if (style.dash) {
    return linePart(
      roundBoxPath(insetRoundedBox(w, h, shape.box, all(((innerShare - outerShare) * weight) / 2))).path(),
      style,
    )
  }
  return ringPart(
    insetRoundedBox(w, h, shape.box, all(-weight * outerShare)),
    insetRoundedBox(w, h, shape.box, all(weight * innerShare)),
  )
}

/** Returns the dashed stroke of a box whose sides have different weights. Each side is a separate line. */
function dashedSideLines(
  w: number,
  h: number,
  sideWeights: Sides,
  insetRatio: number,
  style: LineStyle,
): StrokePiece[] {
  const [top, right, bottom, left] = sideWeights
  const lines: [number, number, number, number, number][] = [
    [top, 0, top * insetRatio, w, top * insetRatio],
    [right, w - right * insetRatio, 0, w - right * insetRatio, h],
    [bottom, w, h - bottom * insetRatio, 0, h - bottom * insetRatio],
    [left, left * insetRatio, h, left * insetRatio, 0],
  ]
  return lines
    .filter(([weight]) => weight > 0)
    .map(([width, x0, y0, x1, y1]) =>
      linePart(new PathBuilder().moveTo(x0, y0).lineTo(x1, y1).path(), { ...style, width }),
    )
}

function trimPathOf(layer: Layer, path: PathData): PathData {
  const trim = layer.get('pathTrim')?.value
  return trim ? trimmedPath(path, trim.x ?? 0, trim.y ?? 1) : path
}

/** Whether a line of this width along a shape's edge covers everything inside the shape. */
function coversWholeShape(path: PathData, width: number): boolean {
  const box = pathBounds(path)
  return !!box && Math.min(box.x1 - box.x0, box.y1 - box.y0) <= width
}

function centredStroke(layer: Layer, shape: Outline, style: LineStyle): readonly StrokePiece[] {
  const path = trimPathOf(layer, shape.line)
  if (path.verbs.length === 0) return NOTHING
  const whole = path === shape.line
  const ends = whole ? shape.ends : null
  const cap = style.cap ?? 'NONE'
  if (whole && shape.closed)
    return [linePart(lineWithoutSpikes(shape, style), { ...style, cap: withoutDrawnCap(cap) })]
  const capped = lineWithCaps(kit(), path, style, (i) => ({
    start: ends?.[i]?.start ?? cap,
    end: ends?.[i]?.end ?? cap,
  }))
  return capped.line ? [linePart(capped.path, capped.line)] : [areaPart(capped.path)]
}

const withoutDrawnCap = (cap: string) => (cap === 'ROUND' || cap === 'SQUARE' ? cap : 'NONE')

/** Returns a stroke with a brush, waves or a varying width. Null for plain strokes. */
function createNonUniformStroke(
  layer: Layer,
  shape: Outline,
  style: LineStyle,
): readonly StrokePiece[] | null {
  const path = () => trimPathOf(layer, shape.line)
  if (layer.get('strokeBrush')) {
    const brushed = brushStrokeArea(layer, path(), style.width)
    if (brushed) return brushed.verbs.length ? [areaPart(brushed)] : NOTHING
  }
  const dynamic = layer.get('dynamicStrokeSettings')
  if (dynamic)
    return [linePart(wigglePath(path(), dynamic), { ...style, cap: withoutDrawnCap(style.cap ?? 'NONE') })]
  const points = parseWidthPoints(layer.get('variableWidthPoints'))
  if (points.length === 0 || style.dash) return null
  const contours = contoursOf(path())
  // The width varies from one end of the path to the other, so a path with branches can't have it
  if (contours.length !== 1) return null
  const cap = style.cap ?? 'NONE'
  const ends = layer.get('pathTrim') ? null : shape.ends?.[0]
  return [
    areaPart(
      variableWidthLineWithCaps(kit(), contours[0], style, points, {
        start: ends?.start ?? cap,
        end: ends?.end ?? cap,
      }),
    ),
  ]
}

/** Returns the area that a layer's fill and strokes cover together, whatever paints they have. */
export function fillAndStrokeArea(layer: Layer): PathData {
  const fill = coveredAreaOf(layer)
  if (!hasStroke(layer)) return fill
  return unitePaths(kit(), [fill, strokeAreaOf(layer)]) ?? fill
}

export function strokeAreaOf(layer: Layer): PathData {
  const areas = strokePartsOf(layer).map((p) =>
    p.line ? outlineOfStroke(kit(), p.path, p.line, FINE_PRECISION) : p.path,
  )
  if (areas.length < 2) return areas[0] ?? EMPTY_PATH
  return unitePaths(kit(), areas) ?? joinPaths(areas)
}
