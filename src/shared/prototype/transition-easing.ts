import { BEZIER_PRESETS, type Easing, easingFromData, isSpringEasing } from '../motion/easing.ts'
import {
  evaluateCubicBezier,
  SPRING_PRESETS,
  type Spring,
  springPositionAtProgress,
  springSettlingTime,
} from '../motion/easing-curves.ts'
import type { EasingType } from '../schema/index.ts'

/**
 * The easings of transitions between screens. Animations use the same easings, but prototypes store them as a type and
 * a list of numbers.
 */

export type SpringParameters = readonly [mass: number, stiffness: number, damping: number]
type Numbers = readonly number[]

/** An easing as stored in a prototype's action. */
export interface StoredEasing {
  easingType?: EasingType
  easingFunction?: Numbers
}

const easingTypeOf = (easingType: EasingType | undefined) => easingFromData(easingType && { easingType }).type
const springFromParameters = ([mass, stiffness, damping]: SpringParameters): Spring => ({
  mass,
  stiffness,
  damping,
})

export const isSpringType = (type: EasingType | undefined): boolean => isSpringEasing(easingTypeOf(type))

export function springParametersOf(type: EasingType, easingFunction: Numbers = []): SpringParameters {
  const [mass, stiffness, damping] = easingFunction as SpringParameters
  const swings =
    mass > 0 && stiffness > 0 && damping >= 0 && [mass, stiffness, damping].every(Number.isFinite)
  if (type !== 'SPRING' && swings) return [mass, stiffness, damping]
  const preset = SPRING_PRESETS[easingTypeOf(type)]
  return preset ? [preset.mass, preset.stiffness, preset.damping] : [1, 100, 10]
}

/** Returns the time in seconds until a spring comes to rest. */
export const springSettleTime = (spring: SpringParameters): number =>
  springSettlingTime(springFromParameters(spring))

/** Returns a spring's damping ratio. At 0 it oscillates forever; from 1 on it doesn't overshoot its target. */
const dampingRatio = ([mass, stiffness, damping]: SpringParameters) =>
  damping / (2 * Math.sqrt(stiffness * mass))

const SMALLEST_RATIO = 0.01
const SHORTEST = 0.001
const clamp = (low: number, value: number, high: number) => Math.min(high, Math.max(low, value))

/** Returns a spring that takes about `seconds` to come to rest. Its mass and damping ratio stay the same. */
export function changeSpringDuration(spring: SpringParameters, seconds: number): SpringParameters {
  const [mass] = spring
  const ratio = Math.max(SMALLEST_RATIO, dampingRatio(spring))
  const exact = 6 / (Math.max(SHORTEST, seconds) * ratio)
  // Rounded to four digits, so that the stored numbers stay readable.
  const frequency = clamp(0.1, Number(exact.toPrecision(4)), 1000)
  return [mass, frequency ** 2 * mass, 2 * ratio * frequency * mass]
}

/** Returns the curve to show in the curve editor. Returns null for preset easings, which can't be edited. */
export function easingForCurveEditor(type: EasingType, easingFunction: Numbers = []): Easing | null {
  if (type === 'CUSTOM_CUBIC') {
    const [x1 = 0, y1 = 0, x2 = 0.58, y2 = 1] = easingFunction
    return { type: 'CUSTOM_CUBIC_BEZIER', easingFunctionCubicBezier: { x1, y1, x2, y2 } }
  }
  if (type !== 'CUSTOM_SPRING') return null
  const bounce = clamp(0, 1 - dampingRatio(springParametersOf(type, easingFunction)), 1)
  return { type: 'CUSTOM_SPRING', easingFunctionSpring: { bounce } }
}

/** Converts the curve editor's result to the numbers to store. A spring keeps its mass and stiffness. */
export function easingFunctionFromCurveEditor(curve: Easing, currentFunction: Numbers = []): number[] {
  const bezier = curve.easingFunctionCubicBezier
  if (curve.type === 'CUSTOM_CUBIC_BEZIER' && bezier) return [bezier.x1, bezier.y1, bezier.x2, bezier.y2]
  const [mass, stiffness] = springParametersOf('CUSTOM_SPRING', currentFunction)
  const ratio = Math.max(SMALLEST_RATIO, 1 - (curve.easingFunctionSpring?.bounce ?? 0))
  const damping = Math.round(ratio * 2 * Math.sqrt(stiffness * mass) * 100) / 100
  return [mass, stiffness, clamp(0.01, damping, 1000), ...currentFunction.slice(3)]
}

/**
 * Returns the eased progress of a transition for a linear progress from 0 to 1. A spring is slowed down or sped up, so
 * that it comes to rest exactly when the transition ends.
 */
export function easeTransitionProgress(
  { easingType, easingFunction = [] }: StoredEasing,
  progress: number,
): number {
  if (easingType && isSpringType(easingType))
    return springPositionAtProgress(
      springFromParameters(springParametersOf(easingType, easingFunction)),
      progress,
    )
  if (easingType === 'CUSTOM_CUBIC') {
    const [x1 = 0, y1 = 0, x2 = 0.58, y2 = 1] = easingFunction
    return evaluateCubicBezier([x1, y1, x2, y2], progress)
  }
  const type = easingType === 'IN_CUBIC' ? 'EASE_IN' : easingTypeOf(easingType)
  return evaluateCubicBezier(BEZIER_PRESETS[type] ?? BEZIER_PRESETS.EASE_OUT!, progress)
}
