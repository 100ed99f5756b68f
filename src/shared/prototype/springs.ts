import {
  cubicBezierAt,
  SPRING_PRESETS,
  type Spring,
  springNormalized,
  springSettle,
} from '../motion/curves.ts'
import { BEZIER_PRESETS, type Easing, easingFromData, isSpringEasing } from '../motion/easing.ts'
import type { EasingType } from '../schema/index.ts'

/** The easings of transitions: motion's own, with the numbers of custom ones kept beside the type. */

/** Mass, stiffness, damping. */
export type SpringNumbers = readonly [mass: number, stiffness: number, damping: number]
type Numbers = readonly number[]

/** As the document writes them: what an action holds. */
export interface StoredEasing {
  easingType?: EasingType
  easingFunction?: Numbers
}

const named = (easingType: EasingType | undefined) => easingFromData(easingType && { easingType }).type
const asSpring = ([mass, stiffness, damping]: SpringNumbers): Spring => ({ mass, stiffness, damping })

export const isSpringType = (type: EasingType | undefined): boolean => isSpringEasing(named(type))

export function springOf(type: EasingType, numbers: Numbers = []): SpringNumbers {
  const [mass, stiffness, damping] = numbers as SpringNumbers
  const swings =
    mass > 0 && stiffness > 0 && damping >= 0 && [mass, stiffness, damping].every(Number.isFinite)
  if (type !== 'SPRING' && swings) return [mass, stiffness, damping]
  const preset = SPRING_PRESETS[named(type)]
  return preset ? [preset.mass, preset.stiffness, preset.damping] : [1, 100, 10]
}

/** The seconds that a spring takes by itself. */
export const springSettleTime = (spring: SpringNumbers): number => springSettle(asSpring(spring))

/** 0 rings for ever, 1 and more don't pass the target. */
const dampingRatio = ([mass, stiffness, damping]: SpringNumbers) =>
  damping / (2 * Math.sqrt(stiffness * mass))

const SMALLEST_RATIO = 0.01
const SHORTEST = 0.001
const clamp = (low: number, value: number, high: number) => Math.min(high, Math.max(low, value))

/** The same swing in another time. */
export function springWithEditorDuration(spring: SpringNumbers, seconds: number): SpringNumbers {
  const [mass] = spring
  const ratio = Math.max(SMALLEST_RATIO, dampingRatio(spring))
  const exact = 6 / (Math.max(SHORTEST, seconds) * ratio)
  // four digits, so that the stored numbers stay readable
  const frequency = clamp(0.1, Number(exact.toPrecision(4)), 1000)
  return [mass, frequency ** 2 * mass, 2 * ratio * frequency * mass]
}

/** What the curve editor shows; null where the easing has no numbers of its own. */
export function prototypeCurve(type: EasingType, numbers: Numbers = []): Easing | null {
  if (type === 'CUSTOM_CUBIC') {
    const [x1 = 0, y1 = 0, x2 = 0.58, y2 = 1] = numbers
    return { type: 'CUSTOM_CUBIC_BEZIER', easingFunctionCubicBezier: { x1, y1, x2, y2 } }
  }
  if (type !== 'CUSTOM_SPRING') return null
  const bounce = clamp(0, 1 - dampingRatio(springOf(type, numbers)), 1)
  return { type: 'CUSTOM_SPRING', easingFunctionSpring: { bounce } }
}

/** The numbers to store for what the curve editor gives; a spring keeps its mass and stiffness. */
export function easingFunctionOfCurve(curve: Easing, current: Numbers = []): number[] {
  const bezier = curve.easingFunctionCubicBezier
  if (curve.type === 'CUSTOM_CUBIC_BEZIER' && bezier) return [bezier.x1, bezier.y1, bezier.x2, bezier.y2]
  const [mass, stiffness] = springOf('CUSTOM_SPRING', current)
  const ratio = Math.max(SMALLEST_RATIO, 1 - (curve.easingFunctionSpring?.bounce ?? 0))
  const damping = Math.round(ratio * 2 * Math.sqrt(stiffness * mass) * 100) / 100
  return [mass, stiffness, clamp(0.01, damping, 1000), ...current.slice(3)]
}

/** How far a transition has come at a progress of 0 to 1. A spring ends with the transition, however long that is. */
export function transitionProgress(
  { easingType, easingFunction = [] }: StoredEasing,
  progress: number,
): number {
  if (easingType && isSpringType(easingType))
    return springNormalized(asSpring(springOf(easingType, easingFunction)), progress)
  if (easingType === 'CUSTOM_CUBIC') {
    const [x1 = 0, y1 = 0, x2 = 0.58, y2 = 1] = easingFunction
    return cubicBezierAt([x1, y1, x2, y2], progress)
  }
  const type = easingType === 'IN_CUBIC' ? 'EASE_IN' : named(easingType)
  return cubicBezierAt(BEZIER_PRESETS[type] ?? BEZIER_PRESETS.EASE_OUT!, progress)
}
