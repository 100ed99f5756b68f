/*
 * Reduces an easing to the moment of its highest speed and the size and time of its overshoot.
 * Springs get fixed estimates that depend only on their bounce. Other easings are turned into
 * Bézier control points, and the curve is sampled in `STEPS` intervals.
 */
import { BEZIER_PRESETS, DEFAULT_KEYFRAME_EASING, type Easing, isSpringEasing } from '../../motion/easing.ts'

export interface EasingShape {
  /** When the value changes fastest, as a fraction of the duration. */
  peak: number
  /** How far the value exceeds its target, as a fraction of the whole change. */
  overshoot: number
  /** When the value exceeds its target most, as a fraction of the duration. */
  overshootAt: number
}

const SPRING_BOUNCE: Partial<Record<Easing['type'], number>> = { BOUNCY: 0.69, QUICK: 0.42, GENTLE: 0.25 }
const STEPS = 64

/**
 * Returns one coordinate of a curve from 0 to 1. `s` is the curve parameter, not the time: the x
 * values give the time and the y values the progress.
 */
const bezier = (s: number, first: number, second: number) =>
  3 * (1 - s) ** 2 * s * first + 3 * (1 - s) * s * s * second + s ** 3

function findTimeOfPeakSpeed(x1: number, y1: number, x2: number, y2: number): number {
  let best = 0
  let at = 0
  for (let k = 1; k <= STEPS; k++) {
    const [before, now] = [(k - 1) / STEPS, k / STEPS]
    const [xBefore, xNow] = [bezier(before, x1, x2), bezier(now, x1, x2)]
    const dx = xNow - xBefore
    // Time may stand still between two samples, for example if x1 is 0, so tiny steps are skipped
    // to avoid dividing by almost 0.
    const slope = dx <= 1e-9 ? 0 : Math.abs(bezier(now, y1, y2) - bezier(before, y1, y2)) / dx
    // The margin keeps rounding errors from moving the peak. If speeds are equal, the earliest
    // interval wins, so a linear curve peaks near 0.
    if (slope <= best + 1e-9) continue
    best = slope
    at = (xBefore + xNow) / 2
  }
  return at
}

function bezierOvershoot(x1: number, y1: number, x2: number, y2: number): { at: number; by: number } {
  // A curve that stays within its target keeps this result: no overshoot, at the end.
  let best = { at: 1, by: 0 }
  for (let k = 0; k <= STEPS; k++) {
    const by = bezier(k / STEPS, y1, y2) - 1
    if (by > best.by) best = { at: bezier(k / STEPS, x1, x2), by }
  }
  return best
}

export function analyzeEasing(easing: Easing): EasingShape {
  if (isSpringEasing(easing.type)) {
    // The easing's own bounce takes precedence over the table. A bounce of 0.42 gives an overshoot
    // of 0.42 × 0.35 = 0.147.
    const bounce = easing.easingFunctionSpring?.bounce ?? SPRING_BOUNCE[easing.type] ?? 0
    return { peak: 0.08, overshoot: Math.max(0, bounce) * 0.35, overshootAt: 0.3 }
  }
  const points = bezierControlPointsOf(easing)
  const { at, by } = bezierOvershoot(...points)
  return { peak: findTimeOfPeakSpeed(...points), overshoot: by, overshootAt: at }
}

function bezierControlPointsOf(easing: Easing): readonly [number, number, number, number] {
  if (easing.type !== 'CUSTOM_CUBIC_BEZIER') return BEZIER_PRESETS[easing.type] ?? BEZIER_PRESETS.EASE_OUT!
  const { x1, y1, x2, y2 } =
    easing.easingFunctionCubicBezier ?? DEFAULT_KEYFRAME_EASING.easingFunctionCubicBezier!
  return [x1, y1, x2, y2]
}
