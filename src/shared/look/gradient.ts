import type { Rgba } from '../design/color.ts'
import {
  type HueMethod,
  type InterpolationSpace,
  mixColorsInSpace,
  mixRgba,
  type ColorStop as Stop,
  sortStops,
} from '../design/mix.ts'
import {
  type Box,
  IDENTITY_MATRIX,
  invert,
  type Matrix,
  multiply,
  type Point,
  unitSquareToBox,
} from '../geometry/matrix.ts'

export type { Stop }

interface GradientPaint {
  readonly type?: string
  readonly stops?: readonly Stop[]
  readonly interpolationColorSpace?: InterpolationSpace
  readonly interpolationHueMethod?: HueMethod
}

export const isGradient = (paint: { type?: string }): boolean => !!paint.type?.startsWith('GRADIENT_')

/**
 * Maximum number of additional stops between two stops. A gradient with this many stops is drawn as fast as one with
 * two.
 */
const MAX_ADDED_STOPS = 64

/**
 * Returns a gradient's stops in order, and adds stops where its colour space requires them. With these, a renderer can
 * simply mix the RGB values of neighbouring stops and still shows the correct colours. Canvas, SVG and PDF all use
 * these stops.
 */
export function bakeColorSpaceIntoStops(paint: GradientPaint): Stop[] {
  const stops = sortStops(paint.stops ?? [])
  const { interpolationColorSpace: space = 'DEFAULT', interpolationHueMethod: hue } = paint
  if (space === 'DEFAULT' || stops.length < 2) return stops
  const out: Stop[] = [stops[0]]
  for (let i = 1; i < stops.length; i++) {
    const [a, b] = [stops[i - 1], stops[i]]
    out.push(...createIntermediateStops(a, b, (t) => mixColorsInSpace(a.color, b.color, t, space, hue)), b)
  }
  return out
}

/** Mixes two colours. `t` is the share of the second one, from 0 to 1. */
export type MixColors = (a: Rgba, b: Rgba, t: number) => Rgba

/**
 * Adds stops for a renderer that mixes colours in another way than the document, such as in sRGB, so that the gradient
 * looks the same. Differences of less than `tolerance` in each colour channel are ignored.
 */
export const addStopsForRenderer = (
  stops: readonly Stop[],
  mixInRenderer: MixColors,
  tolerance: number,
): Stop[] =>
  stops.flatMap((b, i) => {
    const a = stops[i - 1]
    return a
      ? [...createIntermediateStops(a, b, (t) => mixRgba(a.color, b.color, t), mixInRenderer, tolerance), b]
      : [b]
  })

/**
 * Returns the stops that are needed between two others. `colorAt` returns the correct colour at a position from 0 to 1,
 * and `mixInRenderer` is how the renderer mixes neighbouring stops.
 */
function createIntermediateStops(
  a: Stop,
  b: Stop,
  colorAt: (t: number) => Rgba,
  mixInRenderer: MixColors = mixRgba,
  tolerance = 1 / 255,
): Stop[] {
  const length = b.position - a.position
  if (length <= 1e-6) return []
  const shares = findNeededStopPositions(colorAt, mixInRenderer, tolerance)
  return shares.map((t) => ({ color: colorAt(t), position: a.position + length * t }))
}

/**
 * Returns the positions between two stops, from 0 to 1, at which additional stops are needed. Most of them are where
 * the renderer's colours would deviate most from the correct ones.
 */
function findNeededStopPositions(
  colorAt: (t: number) => Rgba,
  mixInRenderer: MixColors,
  tolerance: number,
): number[] {
  const shares = [0, 1]
  const open: [number, number][] = [[0, 1]]
  // breadth first, so that the limited number of stops is distributed evenly
  for (let next = open.shift(); next && shares.length < MAX_ADDED_STOPS; next = open.shift()) {
    const [from, to] = next
    const middle = (from + to) / 2
    if (!isMixVisiblyDifferent(colorAt, mixInRenderer, [from, to], tolerance)) continue
    shares.push(middle)
    open.push([from, middle], [middle, to])
  }
  return shares.slice(2).sort((p, q) => p - q)
}

const CHANNELS = ['r', 'g', 'b', 'a'] as const

/**
 * Whether mixing the colours at two positions gives visibly wrong colours in between. Checks three points, because the
 * difference may vary.
 */
function isMixVisiblyDifferent(
  colorAt: (t: number) => Rgba,
  mixInRenderer: MixColors,
  [from, to]: [number, number],
  tolerance: number,
): boolean {
  const [a, b] = [colorAt(from), colorAt(to)]
  return [0.25, 0.5, 0.75].some((k) => {
    const own = colorAt(from + (to - from) * k)
    const mixed = mixInRenderer(a, b, k)
    return CHANNELS.some((c) => Math.abs(mixed[c] - own[c]) > tolerance)
  })
}

/** Lines count as horizontal or vertical if they deviate by less than this, in px. */
const FLAT_LINE_TOLERANCE = 0.02

/**
 * Returns the area that a gradient covers, which is the layer's box. A horizontal or vertical line has a box without
 * height or width, so it gets the stroke's thickness. Otherwise all colours would be in the middle of the line.
 */
export function gradientBounds({ x: width, y: height }: Point, strokeWeight: number): Box {
  const flat = strokeWeight || 1
  const [isNarrow, isLow] = [width < FLAT_LINE_TOLERANCE, height < FLAT_LINE_TOLERANCE]
  return {
    x: isNarrow ? (width - flat) / 2 : 0,
    y: isLow ? (height - flat) / 2 : 0,
    width: isNarrow ? flat : width,
    height: isLow ? flat : height,
  }
}

/**
 * Returns the transform from the layer's coordinates to the gradient's unit square. Returns null if the gradient has no
 * width or height.
 */
export function layerToGradientTransform(transform: Matrix = IDENTITY_MATRIX, box: Box): Matrix | null {
  if (Math.abs(transform.m00 * transform.m11 - transform.m01 * transform.m10) < 1e-9) return null
  return multiply(transform, invert(unitSquareToBox(box)))
}
