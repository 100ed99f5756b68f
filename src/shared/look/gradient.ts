import type { Rgba } from '../design/color.ts'
import {
  type HueMethod,
  type InterpolationSpace,
  mixInSpace,
  mixRgba,
  type ColorStop as Stop,
  sortStops,
} from '../design/mix.ts'
import {
  type Box,
  fromUnitBox,
  IDENTITY,
  invert,
  type Matrix,
  multiply,
  type Point,
} from '../geometry/matrix.ts'

export type { Stop }

interface GradientPaint {
  readonly type?: string
  readonly stops?: readonly Stop[]
  readonly interpolationColorSpace?: InterpolationSpace
  readonly interpolationHueMethod?: HueMethod
}

export const isGradient = (paint: { type?: string }): boolean => !!paint.type?.startsWith('GRADIENT_')

/** Most steps between two stops; as many more cost nothing to draw. */
const MOST_STEPS = 64

/**
 * A gradient's stops in order, with as many between them that plain mixing of neighbours shows no difference
 * from mixing in the paint's own colour space. Canvas, SVG and PDF all draw this one list.
 */
export function gradientStops(paint: GradientPaint): Stop[] {
  const stops = sortStops(paint.stops ?? [])
  const { interpolationColorSpace: space = 'DEFAULT', interpolationHueMethod: hue } = paint
  if (space === 'DEFAULT' || stops.length < 2) return stops
  const out: Stop[] = [stops[0]]
  for (let i = 1; i < stops.length; i++) {
    const [a, b] = [stops[i - 1], stops[i]]
    out.push(...stopsBetween(a, b, (t) => mixInSpace(a.color, b.color, t, space, hue)), b)
  }
  return out
}

/** The colour at a share of the way from one to another. */
export type Mix = (a: Rgba, b: Rgba, t: number) => Rgba

/**
 * The same stops for whoever mixes colours in another way than the document does, such as in sRGB. What is off by less
 * than `least` of a channel stays.
 */
export const stopsMixedAs = (stops: readonly Stop[], mix: Mix, least: number): Stop[] =>
  stops.flatMap((b, i) => {
    const a = stops[i - 1]
    return a ? [...stopsBetween(a, b, (t) => mixRgba(a.color, b.color, t), mix, least), b] : [b]
  })

/** `at`: the colour at a share of the way; whoever draws the stops gets it between neighbours by `mix`. */
function stopsBetween(
  a: Stop,
  b: Stop,
  at: (t: number) => Rgba,
  mix: Mix = mixRgba,
  least = 1 / 255,
): Stop[] {
  const length = b.position - a.position
  if (length <= 1e-6) return []
  const shares = sharesNeeded(at, mix, least)
  return shares.map((t) => ({ color: at(t), position: a.position + length * t }))
}

/** Where between two stops others are needed: most where the colour bends most. */
function sharesNeeded(at: (t: number) => Rgba, mix: Mix, least: number): number[] {
  const shares = [0, 1]
  const open: [number, number][] = [[0, 1]]
  // Breadth first, so that the steps left go round fairly.
  for (let next = open.shift(); next && shares.length < MOST_STEPS; next = open.shift()) {
    const [from, to] = next
    const middle = (from + to) / 2
    if (!strays(at, mix, [from, to], least)) continue
    shares.push(middle)
    open.push([from, middle], [middle, to])
  }
  return shares.slice(2).sort((p, q) => p - q)
}

const CHANNELS = ['r', 'g', 'b', 'a'] as const

/** Whether the mix of two shares shows a difference; looked for at three places, since colours may wind. */
function strays(at: (t: number) => Rgba, mix: Mix, [from, to]: [number, number], least: number): boolean {
  const [a, b] = [at(from), at(to)]
  return [0.25, 0.5, 0.75].some((k) => {
    const own = at(from + (to - from) * k)
    const mixed = mix(a, b, k)
    return CHANNELS.some((c) => Math.abs(mixed[c] - own[c]) > least)
  })
}

/** Lines that were drawn level or upright may be off by as much. */
const FLAT = 0.02

/**
 * What gradients lie over: a layer's box. A level line has no height, so there it is as high as the stroke; else its
 * colours would meet in the line's middle.
 */
export function gradientBox({ x: width, y: height }: Point, weight: number): Box {
  const flat = weight || 1
  const [isNarrow, isLow] = [width < FLAT, height < FLAT]
  return {
    x: isNarrow ? (width - flat) / 2 : 0,
    y: isLow ? (height - flat) / 2 : 0,
    width: isNarrow ? flat : width,
    height: isLow ? flat : height,
  }
}

/** Layer point → the gradient's own unit square; null when it is squashed to a line. */
export function gradientMap(transform: Matrix = IDENTITY, box: Box): Matrix | null {
  if (Math.abs(transform.m00 * transform.m11 - transform.m01 * transform.m10) < 1e-9) return null
  return multiply(transform, invert(fromUnitBox(box)))
}
