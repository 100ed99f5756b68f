import {
  BEZIER_PRESETS,
  bezierControlPointsOf,
  DEFAULT_KEYFRAME_EASING,
  type Easing,
  type EasingName,
  springToBounce,
} from '../../../shared/motion/easing.ts'
import { evaluateEasing, SPRING_PRESETS } from '../../../shared/motion/easing-curves.ts'

/** The geometry of the easing graph: time runs from left to right, and values go upwards, usually from -0.5 to 1.5. */

export const GRAPH_PX = 200
/** The side of the square in the middle of the graph, in px. In this square, time and value go from 0 to 1. */
const UNIT_PX = 100
const UNIT_OFFSET_PX = (GRAPH_PX - UNIT_PX) / 2
const MIN_VALUE = -0.5
const MAX_VALUE = 1.5
const MIN_TYPED_VALUE = -2
const MAX_TYPED_VALUE = 3
const SAMPLES = 80
/** The bounce of a new custom spring if the previous easing wasn't a spring. */
const DEFAULT_BOUNCE = 0.3

const clamp = (low: number, value: number, high: number) => Math.min(high, Math.max(low, value))
const round = (value: number) => Math.round(value * 100) / 100 + 0

/** Converts time and value of an easing to pixels of the graph, and back. */
export interface CurveLayout {
  x(progress: number): number
  y(value: number): number
  progress(x: number): number
  value(y: number): number
}

function createCurveLayout(
  topValue: number,
  topY: number,
  bottomValue: number,
  bottomY: number,
): CurveLayout {
  const unit = (bottomY - topY) / (topValue - bottomValue)
  return {
    x: (progress) => UNIT_OFFSET_PX + progress * UNIT_PX,
    y: (value) => bottomY - (value - bottomValue) * unit,
    progress: (x) => (x - UNIT_OFFSET_PX) / UNIT_PX,
    value: (y) => bottomValue + (bottomY - y) / unit,
  }
}
export const FIXED_LAYOUT = createCurveLayout(1, UNIT_OFFSET_PX, 0, GRAPH_PX - UNIT_OFFSET_PX)

/** If a handle of the curve is further than this above 1 or below 0, the graph is scaled to show the handle. */
const RESCALE_THRESHOLD = 0.35
/** The distance in px between the highest or lowest handle and the edge of the graph, after the graph was scaled. */
const RESCALED_EDGE_PX = 14

/**
 * Returns the layout for the graph of a curve. If the curve has handles far above 1 or below 0, the graph is scaled to
 * show them.
 */
export function layoutForCurve(bezier: readonly [number, number, number, number] | null): CurveLayout {
  const [, y1 = 0, , y2 = 1] = bezier ?? []
  const [high, low] = [Math.max(1, y1, y2), Math.min(0, y1, y2)]
  const [up, down] = [high > 1 + RESCALE_THRESHOLD, low < -RESCALE_THRESHOLD]
  return createCurveLayout(
    up ? high : 1,
    up ? RESCALED_EDGE_PX : UNIT_OFFSET_PX,
    down ? low : 0,
    down ? GRAPH_PX - RESCALED_EDGE_PX : GRAPH_PX - UNIT_OFFSET_PX,
  )
}

export const progressToX = FIXED_LAYOUT.x
export const valueToY = FIXED_LAYOUT.y
export const xToProgress = (x: number, { progress } = FIXED_LAYOUT): number => round(clamp(0, progress(x), 1))
export const yToValue = (y: number): number => round(clamp(MIN_VALUE, FIXED_LAYOUT.value(y), MAX_VALUE))
/**
 * Converts a vertical position in the graph to a value of the easing. Allows the same range as for typed curves, which
 * is wider than that of `yToValue`.
 */
export const yToTypedValue = (y: number, { value }: CurveLayout): number =>
  round(clamp(MIN_TYPED_VALUE, value(y), MAX_TYPED_VALUE))

export function curvePath(easing: Easing, { x, y } = FIXED_LAYOUT): string {
  const bezier = bezierControlPointsOf(easing)
  if (bezier) {
    const [x1, y1, x2, y2] = bezier
    return `M${x(0)} ${y(0)}C${x(x1)} ${y(y1)} ${x(x2)} ${y(y2)} ${x(1)} ${y(1)}`
  }
  if (easing.type === 'HOLD') return `M${x(0)} ${y(0)}H${x(1)}V${y(1)}`
  const points = Array.from({ length: SAMPLES + 1 }, (_, i) => {
    const value = clamp(MIN_VALUE, evaluateEasing(easing, i / SAMPLES), MAX_VALUE)
    return `${x(i / SAMPLES).toFixed(1)} ${y(value).toFixed(1)}`
  })
  return `M${points.join('L')}`
}

/** Returns the highest point in the curve of a custom spring. */
export function springPeak(bounce: number): { progress: number; value: number } {
  const easing: Easing = { type: 'CUSTOM_SPRING', easingFunctionSpring: { bounce } }
  let peak = { progress: 1, value: 1 }
  for (let i = 0; i <= SAMPLES; i++) {
    const value = evaluateEasing(easing, i / SAMPLES)
    if (value > peak.value) peak = { progress: i / SAMPLES, value }
  }
  return peak
}

/** Returns the bounce of the custom spring whose curve reaches this highest value. */
export function bounceForPeak(peakValue: number): number {
  if (peakValue <= springPeak(0).value) return 0
  if (peakValue >= springPeak(1).value) return 1
  let [low, high] = [0, 1]
  for (let i = 0; i < 24; i++) {
    const middle = (low + high) / 2
    if (springPeak(middle).value < peakValue) low = middle
    else high = middle
  }
  return round((low + high) / 2)
}

/** Parses a Bézier curve from four numbers, separated by spaces or commas. Returns null for any other text. */
export function parseBezierText(text: string): [number, number, number, number] | null {
  const parts = text.split(/[\s,]+/).filter(Boolean)
  const numbers = parts.map(Number)
  if (numbers.length !== 4 || !numbers.every(Number.isFinite)) return null
  const [x1, y1, x2, y2] = numbers as [number, number, number, number]
  const value = (y: number) => clamp(MIN_TYPED_VALUE, y, MAX_TYPED_VALUE)
  return [clamp(0, x1, 1), value(y1), clamp(0, x2, 1), value(y2)]
}

/** Converts an easing to another type, so that it changes as little as possible. */
export function convertEasing(type: EasingName, current: Easing): Easing {
  if (type === 'CUSTOM_CUBIC_BEZIER') {
    if (current.type === type && current.easingFunctionCubicBezier) return current
    const preset = BEZIER_PRESETS[current.type]
    if (!preset) return DEFAULT_KEYFRAME_EASING
    const [x1, y1, x2, y2] = preset
    return { type, easingFunctionCubicBezier: { x1, y1, x2, y2 } }
  }
  if (type !== 'CUSTOM_SPRING') return { type }
  if (current.type === type && current.easingFunctionSpring) return current
  const preset = SPRING_PRESETS[current.type]
  const bounce = preset ? round(springToBounce(preset)) : DEFAULT_BOUNCE
  return { type, easingFunctionSpring: { bounce } }
}

/** Parses the numbers that the user typed for a curve or a spring. Returns null if they are invalid. */
export function parseEasingText({ type }: Easing, text: string): Easing | null {
  if (type === 'CUSTOM_SPRING') {
    const bounce = Number(text.trim().replace(',', '.'))
    if (!text.trim() || !Number.isFinite(bounce)) return null
    return { type, easingFunctionSpring: { bounce: Math.min(1, Math.max(0, bounce)) } }
  }
  const bezier = parseBezierText(text)
  if (!bezier) return null
  const [x1, y1, x2, y2] = bezier
  return { type, easingFunctionCubicBezier: { x1, y1, x2, y2 } }
}
