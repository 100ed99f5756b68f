import { easingAt, SPRING_PRESETS } from '../../../shared/motion/curves.ts'
import {
  BEZIER_PRESETS,
  bezierOf,
  DEFAULT_KEYFRAME_EASING,
  type Easing,
  type EasingName,
  physicalSpringToNormalized,
} from '../../../shared/motion/easing.ts'

/** An easing as a picture: time from left to right, the value upwards from -0.5 to 1.5. */

export const GRAPH_PX = 200
/** The side of the square between the first and the last value. */
export const UNIT = 100
const CORNER = (GRAPH_PX - UNIT) / 2
const LEAST = -0.5
const MOST = 1.5
const SAMPLES = 80
/** Of a new spring that takes the place of another kind of easing. */
const FIRST_BOUNCE = 0.3

export const xOf = (progress: number): number => CORNER + progress * UNIT
export const yOf = (value: number): number => GRAPH_PX - CORNER - value * UNIT
const clamp = (low: number, value: number, high: number) => Math.min(high, Math.max(low, value))
const round = (value: number) => Math.round(value * 100) / 100 + 0
export const progressAt = (x: number): number => round(clamp(0, (x - CORNER) / UNIT, 1))
export const valueAt = (y: number): number => round(clamp(LEAST, (GRAPH_PX - CORNER - y) / UNIT, MOST))

export function curvePath(easing: Easing): string {
  const bezier = bezierOf(easing)
  if (bezier) {
    const [x1, y1, x2, y2] = bezier
    return `M${xOf(0)} ${yOf(0)}C${xOf(x1)} ${yOf(y1)} ${xOf(x2)} ${yOf(y2)} ${xOf(1)} ${yOf(1)}`
  }
  if (easing.type === 'HOLD') return `M${xOf(0)} ${yOf(0)}H${xOf(1)}V${yOf(1)}`
  const points = Array.from({ length: SAMPLES + 1 }, (_, i) => {
    const value = clamp(LEAST, easingAt(easing, i / SAMPLES), MOST)
    return `${xOf(i / SAMPLES).toFixed(1)} ${yOf(value).toFixed(1)}`
  })
  return `M${points.join('L')}`
}

/** Four numbers between spaces or commas; null for anything else. */
export function parseBezierText(text: string): [number, number, number, number] | null {
  const parts = text.split(/[\s,]+/).filter(Boolean)
  const numbers = parts.map(Number)
  if (numbers.length !== 4 || !numbers.every(Number.isFinite)) return null
  const [x1, y1, x2, y2] = numbers as [number, number, number, number]
  return [clamp(0, x1, 1), clamp(-2, y1, 3), clamp(0, x2, 1), clamp(-2, y2, 3)]
}

/** The easing of another type that comes closest to the current one. */
export function easingOfType(type: EasingName, current: Easing): Easing {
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
  const bounce = preset ? round(physicalSpringToNormalized(preset)) : FIRST_BOUNCE
  return { type, easingFunctionSpring: { bounce } }
}

/** What somebody typed in place of a curve's numbers; null for what is none. */
export function typedCurve({ type }: Easing, text: string): Easing | null {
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
