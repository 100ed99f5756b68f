/*
 * Defines the easings between keyframes and converts them to and from the form that documents
 * store. One table ties each plugin name to its label and document name, and the type, the lists
 * and both conversions derive from it. Custom springs are described by a single bounce here but by
 * mass, stiffness and damping in documents, so they pass through a pair of functions that are
 * inverse within limits. Missing or unknown data falls back to defaults instead of failing.
 */
import type { EasingData, EasingType } from '../schema/index.ts'

/** How a value changes between two keyframes. */
export interface Easing {
  type: EasingName
  /**
   * Used only with `CUSTOM_CUBIC_BEZIER`; if it's missing there, the default keyframe curve
   * applies.
   */
  easingFunctionCubicBezier?: { x1: number; y1: number; x2: number; y2: number }
  easingFunctionSpring?: { bounce: number }
}

/** Types of easing, each with its name for plugins, its label for users and its name in documents. */
const EASING_TYPES = [
  ['HOLD', 'Hold', 'HOLD'],
  ['LINEAR', 'Linear', 'LINEAR'],
  ['EASE_IN', 'Ease in', 'EASE_IN'],
  ['EASE_OUT', 'Ease out', 'OUT_CUBIC'],
  ['EASE_IN_AND_OUT', 'Ease in and out', 'INOUT_CUBIC'],
  ['EASE_IN_BACK', 'Ease in back', 'IN_BACK_CUBIC'],
  ['EASE_OUT_BACK', 'Ease out back', 'OUT_BACK_CUBIC'],
  ['EASE_IN_AND_OUT_BACK', 'Ease in and out back', 'INOUT_BACK_CUBIC'],
  ['GENTLE', 'Gentle', 'GENTLE_SPRING'],
  ['QUICK', 'Quick', 'SPRING_PRESET_ONE'],
  ['BOUNCY', 'Bouncy', 'SPRING_PRESET_TWO'],
  ['SLOW', 'Slow', 'SPRING_PRESET_THREE'],
  ['CUSTOM_CUBIC_BEZIER', 'Custom bezier', 'CUSTOM_CUBIC'],
  ['CUSTOM_SPRING', 'Custom spring', 'CUSTOM_SPRING'],
] as const satisfies readonly (readonly [string, string, EasingType])[]

/**
 * Derived from the table, so a new row extends this type and every list built from it.
 */
export type EasingName = (typeof EASING_TYPES)[number][0]
export const MOTION_EASING_TYPES: readonly EasingName[] = EASING_TYPES.map(([type]) => type)
export const EASING_LABELS = Object.fromEntries(
  EASING_TYPES.map(([type, label]) => [type, label]),
) as Readonly<Record<EasingName, string>>

/** Default bounce of a custom spring. */
export const DEFAULT_BOUNCE = 0.25

/**
 * Frozen at both levels, since `Object.freeze` is shallow and `easingFromData` hands out this same
 * object.
 */
export const DEFAULT_KEYFRAME_EASING: Easing = Object.freeze({
  type: 'CUSTOM_CUBIC_BEZIER',
  easingFunctionCubicBezier: Object.freeze({ x1: 0.5, y1: 0, x2: 0.5, y2: 1 }),
})

/** Control points of the named Bézier curves: x1, y1, x2, y2. */
export const BEZIER_PRESETS: Readonly<
  Partial<Record<EasingName, readonly [number, number, number, number]>>
> = {
  LINEAR: [0, 0, 1, 1],
  EASE_IN: [0.42, 0, 1, 1],
  EASE_OUT: [0, 0, 0.58, 1],
  EASE_IN_AND_OUT: [0.42, 0, 0.58, 1],
  EASE_IN_BACK: [0.3, -0.05, 0.7, -0.5],
  EASE_OUT_BACK: [0.45, 1.45, 0.8, 1],
  EASE_IN_AND_OUT_BACK: [0.7, -0.4, 0.4, 1.4],
}

/** Returns the control points of an easing. Returns null for springs and `HOLD`, which aren't Bézier curves. */
export function bezierControlPointsOf({
  type,
  easingFunctionCubicBezier: custom,
}: Easing): readonly [number, number, number, number] | null {
  if (type !== 'CUSTOM_CUBIC_BEZIER') return BEZIER_PRESETS[type] ?? null
  const { x1, y1, x2, y2 } = custom ?? DEFAULT_KEYFRAME_EASING.easingFunctionCubicBezier!
  return [x1, y1, x2, y2]
}

/**
 * Must list the types for which `springOf` finds a spring; a new spring preset belongs in both
 * places.
 */
export const SPRING_TYPES: readonly EasingName[] = ['GENTLE', 'QUICK', 'BOUNCY', 'SLOW', 'CUSTOM_SPRING']
export const isSpringEasing = (type: EasingName): boolean => SPRING_TYPES.includes(type)

/**
 * Checks only that `type` is a known name, not the numbers of a custom easing. Null and plain
 * strings have no such `type` and give false.
 */
export function isEasing(value: unknown): value is Easing {
  return MOTION_EASING_TYPES.includes((value as Easing | null)?.type as EasingName)
}

/** Returns the bounce of a spring, from 0 for none to 1. Throws if one of the numbers isn't positive. */
export function springToBounce(spring: { mass: number; stiffness: number; damping: number }): number {
  const { mass, stiffness, damping } = spring
  if (![mass, stiffness, damping].every((each) => Number.isFinite(each) && each > 0))
    throw new Error('physicalSpringToNormalized: mass, stiffness and damping must be positive numbers')
  // The quotient is the damping ratio: mass 1, stiffness 100 and damping 15 give 1 - 15 / 20 =
  // 0.25. Ratios above 1 count as no bounce.
  return Math.min(1, Math.max(0, 1 - damping / (2 * Math.sqrt(stiffness * mass))))
}

/**
 * Reverses `springToBounce` for a fixed mass and stiffness, where damping 20 means no bounce; a
 * bounce of 0.25 gives damping 15.
 */
export function bounceToSpring(bounce: number) {
  // The lower limit keeps the damping positive even at bounce 1, as `springToBounce` throws for 0.
  // The resulting 0.9999 is rounded back to 1 when a document is read.
  const ratio = Math.min(1, Math.max(0.0001, 1 - bounce))
  return { mass: 1, stiffness: 100, damping: 20 * ratio }
}

export function easingToData(easing: Easing): EasingData {
  // A row is sure to exist for a typed easing, because `EasingName` comes from this table.
  const easingType = EASING_TYPES.find(([type]) => type === easing.type)![2]
  if (easing.type === 'CUSTOM_CUBIC_BEZIER') {
    const { x1, y1, x2, y2 } =
      easing.easingFunctionCubicBezier ?? DEFAULT_KEYFRAME_EASING.easingFunctionCubicBezier!
    return { easingType, easingValue: { bezierEasing: { p1x: x1, p1y: y1, p2x: x2, p2y: y2 } } }
  }
  if (easing.type !== 'CUSTOM_SPRING') return { easingType }
  const spring = bounceToSpring(easing.easingFunctionSpring?.bounce ?? DEFAULT_BOUNCE)
  return { easingType, easingValue: { springEasing: { ...spring, springType: 'NORMALIZED' } } }
}

export function easingFromData(data: EasingData | undefined): Easing {
  const named = data?.easingType
  // This document name has no row in the table, so it's read as `GENTLE` and would be written back
  // as `GENTLE_SPRING`.
  if (named === 'SPRING') return { type: 'GENTLE' }
  const type = EASING_TYPES.find(([, , document]) => document === named)?.[0]
  // Covers both missing data and document names that the table doesn't know.
  if (!type) return DEFAULT_KEYFRAME_EASING
  if (type === 'CUSTOM_CUBIC_BEZIER') {
    // Each missing coordinate is filled in by itself, with the same numbers as the default
    // keyframe curve.
    const { p1x = 0.5, p1y = 0, p2x = 0.5, p2y = 1 } = data?.easingValue?.bezierEasing ?? {}
    return { type, easingFunctionCubicBezier: { x1: p1x, y1: p1y, x2: p2x, y2: p2y } }
  }
  if (type !== 'CUSTOM_SPRING') return { type }
  const { mass = 1, stiffness = 100, damping = 15 } = data?.easingValue?.springEasing ?? {}
  let bounce = 0.5
  try {
    bounce = springToBounce({ mass, stiffness, damping })
  } catch {
    // an invalid spring keeps the default bounce
  }
  // Three decimals hide the small errors of the conversion through damping.
  return { type, easingFunctionSpring: { bounce: Math.round(bounce * 1000) / 1000 } }
}

/** Formats the numbers of a custom easing. Returns null for named easings. */
export function formatCustomEasing(easing: Easing): string | null {
  // Two decimals are for display only: 0.456 becomes "0.46".
  const round = (value: number) => String(Math.round(value * 100) / 100)
  const bezier = easing.easingFunctionCubicBezier
  // A custom easing without its own numbers also gives null, rather than the defaults that apply
  // to it.
  if (easing.type === 'CUSTOM_CUBIC_BEZIER' && bezier)
    return [bezier.x1, bezier.y1, bezier.x2, bezier.y2].map(round).join(', ')
  const spring = easing.easingFunctionSpring
  return easing.type === 'CUSTOM_SPRING' && spring ? round(spring.bounce) : null
}
