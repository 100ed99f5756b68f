import {
  bezierControlPointsOf,
  bounceToSpring,
  DEFAULT_BOUNCE,
  type Easing,
  type EasingName,
} from './easing.ts'

/**
 * Calculates easings. An easing converts the progress of an animation, from 0 to 1, to the progress of the animated
 * value. In between, the value may exceed 1.
 */

export interface Spring {
  mass: number
  stiffness: number
  damping: number
}

export const SPRING_PRESETS: Readonly<Partial<Record<EasingName, Readonly<Spring>>>> = {
  GENTLE: { mass: 1, stiffness: 100, damping: 15 },
  QUICK: { mass: 1, stiffness: 300, damping: 20 },
  BOUNCY: { mass: 1, stiffness: 600, damping: 15 },
  SLOW: { mass: 1, stiffness: 80, damping: 20 },
}

/** Returns the spring of an easing, or null if it isn't a spring. */
export function springOf({ type, easingFunctionSpring: custom }: Easing): Readonly<Spring> | null {
  if (type === 'CUSTOM_SPRING') return bounceToSpring(custom?.bounce ?? DEFAULT_BOUNCE)
  return SPRING_PRESETS[type] ?? null
}

/** Returns the eased value for a progress from 0 to 1. */
export function evaluateEasing(easing: Easing, progress: number): number {
  if (easing.type === 'HOLD') return progress >= 1 ? 1 : 0
  const bezier = bezierControlPointsOf(easing)
  if (bezier) return evaluateCubicBezier(bezier, progress)
  const spring = springOf(easing)
  return spring ? springPositionAtProgress(spring, progress) : progress
}

const bezierCoordinateAt = (t: number, a1: number, a2: number) => {
  const rest = 1 - t
  return 3 * rest * rest * t * a1 + 3 * rest * t * t * a2 + t * t * t
}

/** Returns y at the position `x` of a cubic Bézier curve from (0, 0) to (1, 1) with the given control points. */
export function evaluateCubicBezier(
  [x1, y1, x2, y2]: readonly [number, number, number, number],
  x: number,
): number {
  if (x <= 0) return 0
  if (x >= 1) return 1
  let t = x
  for (let i = 0; i < 8; i++) {
    const miss = bezierCoordinateAt(t, x1, x2) - x
    const slope = 3 * (1 - t) ** 2 * x1 + 6 * (1 - t) * t * (x2 - x1) + 3 * t ** 2 * (1 - x2)
    if (Math.abs(miss) < 1e-7 || Math.abs(slope) < 1e-6) break
    t -= miss / slope
  }
  if (t >= 0 && t <= 1 && Math.abs(bezierCoordinateAt(t, x1, x2) - x) <= 1e-4)
    return bezierCoordinateAt(t, y1, y2)
  // Newton's method may fail for steep curves; bisection always finds the position
  let [low, high] = [0, 1]
  t = x
  for (let i = 0; i < 40; i++) {
    const miss = bezierCoordinateAt(t, x1, x2) - x
    if (Math.abs(miss) < 1e-7) break
    if (miss < 0) low = t
    else high = t
    t = (low + high) / 2
  }
  return bezierCoordinateAt(t, y1, y2)
}

/** Minimum damping ratio. Without it, an undamped spring would swing for ever. */
const MIN_DAMPING_RATIO = 0.03

const springOscillation = ({ mass, stiffness, damping }: Spring) => ({
  frequency: Math.sqrt(stiffness / mass),
  zeta: Math.max(MIN_DAMPING_RATIO, damping / (2 * Math.sqrt(stiffness * mass))),
})

/** Returns a spring's position after some seconds. It starts at 0, and its target is 1. */
export function springPositionAt(spring: Spring, seconds: number): number {
  if (seconds <= 0) return 0
  const { frequency, zeta } = springOscillation(spring)
  if (zeta === 1) return 1 - Math.exp(-frequency * seconds) * (1 + frequency * seconds)
  if (zeta < 1) {
    const damped = frequency * Math.sqrt(1 - zeta ** 2)
    const wave = Math.cos(damped * seconds) + ((zeta * frequency) / damped) * Math.sin(damped * seconds)
    return 1 - Math.exp(-zeta * frequency * seconds) * wave
  }
  const spread = frequency * Math.sqrt(zeta ** 2 - 1)
  const [slow, fast] = [-zeta * frequency + spread, -zeta * frequency - spread]
  const share = -fast / (slow - fast)
  return 1 - (share * Math.exp(slow * seconds) + (1 - share) * Math.exp(fast * seconds))
}

/** Returns after how many seconds a spring stays within 0.1 % of its target. */
export function springSettlingTime(spring: Spring): number {
  const { frequency, zeta } = springOscillation(spring)
  const under = Math.min(0.9999, zeta)
  return (-Math.log(0.001) + Math.log(1 + under / Math.sqrt(1 - under ** 2))) / (under * frequency)
}

/** Returns a spring's position at a progress from 0 to 1. Its duration is scaled so that it has settled at 1. */
export function springPositionAtProgress(spring: Spring, progress: number): number {
  if (progress <= 0) return 0
  return progress >= 1 ? 1 : springPositionAt(spring, progress * springSettlingTime(spring))
}

const clampToUnit = (value: number) => Math.min(1, Math.max(0, value))

/** Exponent for the height of a spring's handle, which makes small bounces easier to set. */
const SPRING_HANDLE_EXPONENT = 0.87

/** Returns the position of the handle with which users drag a spring's curve, at the curve's first peak. */
export function springHandlePosition(bounce: number): { x: number; y: number } {
  const spring = bounceToSpring(bounce)
  return {
    x: Math.min(1, Math.PI / springOscillation(spring).frequency / springSettlingTime(spring)),
    y: 2 - 2 * clampToUnit(1 - bounce) ** SPRING_HANDLE_EXPONENT,
  }
}

/** Returns the bounce of a spring whose handle is at this height. */
export const bounceFromHandleHeight = (y: number): number =>
  Math.round(clampToUnit(1 - clampToUnit((2 - y) / 2) ** (1 / SPRING_HANDLE_EXPONENT)) * 100) / 100

const formatThousandths = (value: number) => String(Math.round(value * 1000) / 1000 + 0)

/** Formats an easing as a CSS timing function. Springs are approximated by `sampleCount` straight lines. */
export function formatCssEasing(easing: Easing, sampleCount = 40): string {
  if (easing.type === 'HOLD') return 'steps(1, jump-end)'
  const bezier = bezierControlPointsOf(easing)
  if (bezier) return `cubic-bezier(${bezier.map(formatThousandths).join(', ')})`
  const values = Array.from({ length: sampleCount + 1 }, (_, i) =>
    formatThousandths(evaluateEasing(easing, i / sampleCount)),
  )
  return `linear(${values.join(', ')})`
}
