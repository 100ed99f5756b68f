import type { Rgb } from '../design/color.ts'
import { cssInterpolation } from '../design/paint.ts'
import { mixHalf, needsP3Mixing, type WideColor } from '../design/wide-colors.ts'
import { IDENTITY_MATRIX, invert, transformPoint } from '../geometry/matrix.ts'
import { bakeColorSpaceIntoStops, isGradient, type Stop } from '../look/gradient.ts'
import type { BlendMode, EnginePaint, Vector } from '../schema/index.ts'
import { createCssVariableWriter } from './code-variables.ts'
import type { CodeHint, InspectInput } from './inspection.ts'
import { formatPercent, formatPixels, formatShortNumber, roundToDigits } from './numbers.ts'
import { formatCssColor } from './paints.ts'

export type PaintField = 'fillPaints' | 'strokePaints'

/**
 * Returns a paint as a single colour, for CSS properties that accept nothing else. Gradients are replaced by their
 * first colour.
 */
export function paintAsCssColor(
  paint: EnginePaint,
  input: Pick<InspectInput, 'variables'>,
  paintField: PaintField,
  paintIndex: number,
): { value: string; hint?: CodeHint } {
  const { opacity = 1 } = paint
  if (paint.type === 'SOLID' && paint.color)
    return {
      value: createCssVariableWriter(input)(
        `${paintField}[${paintIndex}].color`,
        formatCssColor(paint.color, opacity),
      ),
    }
  if (isGradient(paint) && paint.stops?.length)
    return {
      value: formatCssColor(paint.stops[0].color, opacity),
      hint: { id: 'unsupported_gradient_paint' },
    }
  return { value: '#000', hint: { id: 'unsupported_paint' } }
}

export interface GradientHandles {
  start: Vector
  end: Vector
  center: Vector
  width: Vector
}
/** Returns the positions of a gradient's handles on its layer. Returns null if the gradient is squashed to a line. */
export function gradientHandles(
  { transform = IDENTITY_MATRIX }: Pick<EnginePaint, 'transform'>,
  size: Vector = { x: 1, y: 1 },
): GradientHandles | null {
  if (transform.m00 * transform.m11 - transform.m01 * transform.m10 === 0) return null
  const back = invert(transform)
  const at = (gx: number, gy: number) => {
    const { x, y } = transformPoint(back, gx, gy)
    return { x: x * size.x, y: y * size.y }
  }
  return { start: at(0, 0.5), end: at(1, 0.5), center: at(0.5, 0.5), width: at(0.5, 1) }
}

const degrees = (x: number, y: number) => (roundToDigits((Math.atan2(y, x) * 180) / Math.PI, 2) + 450) % 360

/**
 * Returns the angle of a gradient for CSS, in degrees clockwise from the top.
 * In a linear gradient, the lines of equal colour must be perpendicular to this angle, even if the layer is stretched.
 * The angle can therefore differ from the line between the gradient's handles.
 */
export function cssGradientAngle(paint: EnginePaint, size: Vector): number {
  const [w, h] = [size.x || 1, size.y || 1]
  const { m00, m01 } = paint.transform ?? IDENTITY_MATRIX
  if (paint.type !== 'GRADIENT_ANGULAR') return roundToDigits(degrees(m00 / w, m01 / h), 2)
  const handles = gradientHandles(paint, { x: w, y: h })
  if (!handles) return 90
  const { center, end } = handles
  return roundToDigits(degrees(end.x - center.x, end.y - center.y), 2)
}

const isMirrored = ({ m00, m01, m10, m11 }: typeof IDENTITY_MATRIX) => m00 * m11 - m01 * m10 < 0

/**
 * Returns a function that converts the position of a gradient's stop from the canvas to CSS. The positions differ
 * because linear gradients in CSS always reach from corner to corner, and angular ones always run clockwise.
 */
function createStopPositionConverter(paint: EnginePaint, size: Vector): (position: number) => number {
  const m = paint.transform ?? IDENTITY_MATRIX
  const length = Math.abs(m.m00) + Math.abs(m.m01)
  if (paint.type === 'GRADIENT_LINEAR' && length)
    return (position) => 0.5 + (position - (m.m00 + m.m01) / 2 - m.m02) / length
  return paint.type === 'GRADIENT_ANGULAR' ? createAngularPositionConverter(m, size) : (position) => position
}

/**
 * Returns a function that converts the positions of an angular gradient's stops to CSS. On the canvas, the gradient is
 * stretched with the layer, whereas browsers distribute the colours evenly around the centre.
 */
function createAngularPositionConverter(
  transform: typeof IDENTITY_MATRIX,
  size: Vector,
): (position: number) => number {
  const back = invert(transform)
  const start = Math.atan2(back.m10 * size.y, back.m00 * size.x)
  const way = isMirrored(transform) ? -1 : 1
  return (position) => {
    const [x, y] = [Math.cos(position * 2 * Math.PI), Math.sin(position * 2 * Math.PI)]
    const angle = Math.atan2((back.m10 * x + back.m11 * y) * size.y, (back.m00 * x + back.m01 * y) * size.x)
    const turned = ((way * (angle - start)) / (2 * Math.PI) + 1) % 1
    // A stop at the end of the full turn must not be moved to its beginning.
    const whole = Math.round(position - turned)
    return way > 0 ? turned + whole : 1 - (turned + whole)
  }
}

/** How often the interval between two stops can be halved. Each time, a stop is added in its middle. */
const MOST_HALVES = 3
/** The smallest visible difference, both for a colour channel and for the position of a stop. */
const LEAST_SEEN = 0.02

const middleStop = (a: Stop, b: Stop, place: (position: number) => number): PlacedStop => {
  const position = (a.position + b.position) / 2
  return { position, color: mixHalf(a.color, b.color), at: place(position) }
}

interface PlacedStop extends Stop {
  at: number
}

/** Returns the colour channels that browsers use for mixing. */
const mixedChannelsOf = (color: WideColor): Rgb => color.p3 ?? color

/**
 * Returns additional stops to insert between two stops of a gradient, so that browsers show the same colours as the
 * canvas. Browsers mix colours in proportion to their opacity, whereas on the canvas even a transparent stop influences
 * the colours next to it.
 */
function additionalStopsBetween(
  a: PlacedStop,
  b: PlacedStop,
  toCssPosition: (position: number) => number,
  maxDepth = MOST_HALVES,
): PlacedStop[] {
  if (maxDepth === 0 || b.position - a.position < 1e-6) return []
  const middle = middleStop(a, b, toCssPosition)
  const clears = b.color.a - a.color.a
  const [from, to] = [mixedChannelsOf(a.color), mixedChannelsOf(b.color)]
  const lent = Math.max(...(['r', 'g', 'b'] as const).map((c) => Math.abs((to[c] - from[c]) * clears))) / 4
  // At every quarter turn, a stop has the same position on the canvas and in CSS. So the difference between the two is
  // measured in between.
  const strays = Math.max(
    ...[1 / 8, 3 / 8, 5 / 8, 7 / 8].map((share) => {
      const position = a.position + (b.position - a.position) * share
      return Math.abs(toCssPosition(position) - (a.at + (b.at - a.at) * share))
    }),
  )
  if (lent < LEAST_SEEN && strays < LEAST_SEEN / 2) return []
  return [
    ...additionalStopsBetween(a, middle, toCssPosition, maxDepth - 1),
    middle,
    ...additionalStopsBetween(middle, b, toCssPosition, maxDepth - 1),
  ]
}

/**
 * Returns the stops of a gradient in CSS syntax. If browsers must mix the colours in another colour space than sRGB,
 * the space is written before the stops.
 */
function gradientStopsCss(
  paint: EnginePaint,
  input: Pick<InspectInput, 'variables'>,
  paintField: PaintField,
  paintIndex: number,
  size: Vector,
): string {
  const place = createStopPositionConverter(paint, size)
  const write = createCssVariableWriter(input)
  const targetOf = (i: number) => `${paintField}[${paintIndex}].stops[${i}].color`
  const own = (paint.stops ?? []).map((stop, i) => ({ ...stop, target: targetOf(i) }))
  const isBound = ({ target = '' }: { target?: string }) => target in input.variables
  // The stops of a mirrored gradient are written in reverse order. If the browser mixed their colours, it would go
  // through the hues in the wrong direction.
  const isReversed = place(0) > place(1)
  // Additional stops with fixed colours wouldn't adapt to the value of a variable. Next to a variable, the browser
  // mixes the colours itself.
  const space = !isReversed && own.some(isBound) ? cssInterpolation(paint) : ''
  const mixed: (Stop & { target?: string })[] = bakeColorSpaceIntoStops({
    ...paint,
    stops: own,
    ...(space && { interpolationColorSpace: 'DEFAULT' }),
  })
  const placed = mixed.map((stop) => ({ ...stop, at: place(stop.position) }))
  const stops = placed.flatMap((stop, i) => {
    const last = placed[i - 1]
    const isFixed = !space && last && !isBound(last) && !isBound(stop)
    const before = isFixed ? additionalStopsBetween(last, stop, place) : []
    return [
      ...before.map(({ at, color }) => ({ at, color: formatCssColor(color, paint.opacity) })),
      { at: stop.at, color: write(stop.target ?? '', formatCssColor(stop.color, paint.opacity)) },
    ]
  })
  if (isReversed) stops.reverse()
  const inSpace = space || (needsP3Mixing(mixed.map(({ color }) => color)) ? 'in display-p3' : '')
  return `${inSpace && ` ${inSpace}`}, ${stops.map(({ at, color }) => `${color} ${formatPercent(at * 100)}`).join(', ')}`
}

/** Returns the CSS blend mode of a layer or a fill. */
export const blendCss = ({ blendMode = 'NORMAL' }: { blendMode?: BlendMode }): string =>
  blendMode === 'PASS_THROUGH' ? 'normal' : blendMode.toLowerCase().replaceAll('_', '-')

const IMAGE = 'url(<path-to-image>)'

/**
 * Returns a fill as one layer of the CSS `background`. `asImageLayer` means that there are other fills below it. In
 * this case, CSS doesn't allow a plain colour.
 */
export function backgroundCss(
  paint: EnginePaint,
  input: Pick<InspectInput, 'variables'>,
  paintIndex: number,
  size: Vector,
  asImageLayer: boolean,
  paintField: PaintField = 'fillPaints',
): string | null {
  const gradient = (kind: string, way: string) =>
    `${kind}-gradient(${way}${gradientStopsCss(paint, input, paintField, paintIndex, size)})`
  switch (paint.type) {
    case 'SOLID': {
      if (!paint.color) return null
      const { value } = paintAsCssColor(paint, input, paintField, paintIndex)
      return asImageLayer ? `linear-gradient(0deg, ${value} 0%, ${value} 100%)` : value
    }
    case 'GRADIENT_LINEAR':
      return gradient('linear', `${formatShortNumber(cssGradientAngle(paint, size))}deg`)
    case 'GRADIENT_RADIAL':
    case 'GRADIENT_DIAMOND':
      return gradient('radial', radialGradientEllipse(paint, size))
    case 'GRADIENT_ANGULAR': {
      const at = cssGradientGeometry(paint, size)?.at ?? '50% 50%'
      return gradient('conic', `from ${formatShortNumber(cssGradientAngle(paint, size))}deg at ${at}`)
    }
    case 'IMAGE':
      return imageBackgroundCss(paint, size, asImageLayer ? IMAGE : `${IMAGE} lightgray`)
    default:
      return null
  }
}

function cssGradientGeometry(paint: EnginePaint, size: Vector) {
  const handles = size.x && size.y ? gradientHandles(paint, size) : null
  const share = ({ x, y }: Vector) =>
    `${formatPercent((x / size.x) * 100)} ${formatPercent((y / size.y) * 100)}`
  return handles && { handles, share, at: share(handles.center) }
}

function radialGradientEllipse(paint: EnginePaint, size: Vector): string {
  const place = cssGradientGeometry(paint, size)
  if (!place) return '50% 50% at 50% 50%'
  const { center, end, width } = place.handles
  const arms = [end, width].map(({ x, y }) => ({ x: x - center.x, y: y - center.y }))
  // After a quarter turn, the handle for the width is vertical, so the two handles are swapped.
  if (Math.abs(arms[0].y) > Math.abs(arms[0].x)) arms.reverse()
  const [x, y] = arms.map((arm) => Math.hypot(arm.x, arm.y))
  return `${place.share({ x, y })} at ${place.at}`
}

function imageBackgroundCss(
  { imageScaleMode, scale = 1, transform: t, originalImageWidth, originalImageHeight }: EnginePaint,
  size: Vector,
  cssImage: string,
) {
  if (imageScaleMode === 'FIT') return `${cssImage} 50% / contain no-repeat`
  if (imageScaleMode === 'TILE') {
    const [width, height] = [originalImageWidth || 100, originalImageHeight || 100]
    return `${cssImage} 0% 0% / ${formatPixels(width * scale)} ${formatPixels(height * scale)} repeat`
  }
  if (imageScaleMode === 'STRETCH' && t?.m00 && t.m11) {
    const at = `${formatPixels((-t.m02 / t.m00) * size.x)} ${formatPixels((-t.m12 / t.m11) * size.y)}`
    return `${cssImage} ${at} / ${formatPercent(100 / t.m00)} ${formatPercent(100 / t.m11)} no-repeat`
  }
  return `${cssImage} 50% / cover no-repeat`
}
