/*
 * Converts transitions and easings in both directions between the loose form that callers give and
 * the fields of a stored prototype action. On the way in, the type is resolved first, then the
 * duration, then the easing, because fitting a preset spring needs both of the latter. Problems
 * are pushed onto the shared `errors` list while a usable fallback is still returned, so callers
 * have to look at that list and not at the result. On the way out, the same tables are read
 * backwards and stored types without a name of their own are reduced to a near one.
 */
import { easingFromData, easingToData, isEasing, MOTION_EASING_TYPES } from '../../motion/easing.ts'
import {
  type EasingType,
  type EnginePrototypeAction,
  MODEL,
  type TransitionType,
} from '../../schema/index.ts'
import { springParametersOf, springSettleTime } from '../transition-easing.ts'
import {
  animationAndDirectionOf,
  type TransitionAnimation,
  type TransitionDirection,
  transitionTypeOf,
} from '../transitions.ts'
import {
  type InputRecord,
  isInputRecord,
  isProvided,
  parseOptionalBoolean,
  reportUnknownKeys,
  roundToFourDecimals,
  toJsonText,
  toUpperCaseText,
} from './read-values.ts'

/**
 * These names are only half of a stored type: `transitionTypeOf` joins them with a direction.
 * Typed as plain strings so that `includes` accepts unchecked input.
 */
const ANIMATIONS_WITH_DIRECTION: readonly string[] = ['MOVE_IN', 'MOVE_OUT', 'PUSH', 'SLIDE_IN', 'SLIDE_OUT']
export const TRANSITION_TYPES = ['DISSOLVE', 'SMART_ANIMATE', ...ANIMATIONS_WITH_DIRECTION]
const INSTANT = ['INSTANT', 'NONE', 'INSTANT_TRANSITION']
/**
 * The names that documents use for transitions. Callers may use them as well. The names in `TRANSITION_TYPES` and
 * `INSTANT` are left out, because they are handled separately.
 */
const DOC_TRANSITIONS = [...MODEL.definition('TransitionType').byName.keys()].filter(
  (name) => !TRANSITION_TYPES.includes(name) && !INSTANT.includes(name),
)
/** Maps the direction that callers name, which is an edge of the screen, to the direction that documents store. */
export const DIRECTIONS: Readonly<Record<string, TransitionDirection>> = {
  LEFT: 'LEFT',
  RIGHT: 'RIGHT',
  TOP: 'UP',
  BOTTOM: 'DOWN',
}

/**
 * Stored when there is no transition, and the source of each default below. It is spread into a
 * new object each time, because `transitionToDocument` changes its result.
 */
const BASE = {
  transitionType: 'INSTANT_TRANSITION',
  transitionDuration: 0.3,
  easingType: 'OUT_CUBIC',
} as const satisfies EnginePrototypeAction

/**
 * Accepts a bare name as well as an object: "DISSOLVE" is read as {type: "DISSOLVE"}. The result
 * has a type, a duration and an easing even if parts of the input were rejected.
 */
export function transitionToDocument(
  transition: unknown,
  path: string,
  errors: string[],
): EnginePrototypeAction {
  if (!isProvided(transition)) return { ...BASE }
  const given: InputRecord = isInputRecord(transition) ? transition : { type: transition }
  reportUnknownKeys(
    given,
    ['type', 'direction', 'matchLayers', 'duration', 'durationMs', 'easing'],
    'a transition',
    path,
    errors,
  )
  // Null means that the name is no transition. Duration and easing are then not read, so their
  // errors aren't reported until the type is right.
  const transitionType = parseTransitionType(given, path, errors)
  if (!transitionType) return { ...BASE }
  // The easing has to be spread last to replace the default `OUT_CUBIC`. A rejected easing gives
  // an empty object, which leaves that default in place.
  const result: EnginePrototypeAction = {
    ...BASE,
    transitionType,
    transitionDuration: parseDurationInSeconds(given, path, errors),
    ...(isProvided(given.easing) && easingToDocument(given.easing, `${path}.easing`, errors)),
  }
  // Custom curves and springs already carry numbers and keep them. Only an easing stored by name
  // can be fitted, and its name stays beside the fitted numbers.
  const fitted = !result.easingFunction && fitSpringToDuration(result.easingType!, result.transitionDuration!)
  if (fitted) result.easingFunction = fitted
  if (parseOptionalBoolean(given.matchLayers, `${path}.matchLayers`, errors))
    result.transitionShouldSmartAnimate = true
  return result
}

/**
 * Returns null only for an unknown name. For example, "push" with direction "top" becomes `PUSH`
 * and `UP`, which `transitionTypeOf` joins into the stored type.
 */
function parseTransitionType(input: InputRecord, path: string, errors: string[]): TransitionType | null {
  const type = toUpperCaseText(input.type)
  if (INSTANT.includes(type)) return 'INSTANT_TRANSITION'
  // Names that documents use pass through unchanged, and `direction` isn't looked at for them.
  if (DOC_TRANSITIONS.includes(type)) return type as TransitionType
  if (!TRANSITION_TYPES.includes(type)) {
    const list = TRANSITION_TYPES.join(', ')
    errors.push(`${path}.type: ${toJsonText(input.type)} is not a transition (${list}, or null for instant)`)
    return null
  }
  if (!ANIMATIONS_WITH_DIRECTION.includes(type)) {
    if (isProvided(input.direction))
      errors.push(`${path}.direction: only MOVE_IN, MOVE_OUT, PUSH, SLIDE_IN and SLIDE_OUT take a direction`)
    return type as TransitionType
  }
  // A missing direction means `LEFT`.
  const name = toUpperCaseText(input.direction ?? 'LEFT')
  const direction = Object.hasOwn(DIRECTIONS, name) ? DIRECTIONS[name] : undefined
  if (!direction)
    errors.push(
      `${path}.direction: ${toJsonText(input.direction)} is not one of ${Object.keys(DIRECTIONS).join(', ')}`,
    )
  return transitionTypeOf(type as TransitionAnimation, direction)
}

/**
 * Returns seconds. `durationMs` wins over `duration`: if it is given but invalid, the error is
 * reported and `duration` isn't tried.
 */
function parseDurationInSeconds(
  { duration, durationMs }: InputRecord,
  path: string,
  errors: string[],
): number {
  if (isProvided(durationMs)) {
    // 450 gives 0.45. The upper limit of 10,000 ms equals the 10 s allowed for `duration`.
    if (typeof durationMs === 'number' && durationMs >= 0 && durationMs <= 10_000) return durationMs / 1000
    errors.push(`${path}.durationMs: 0–10000`)
  } else if (isProvided(duration)) {
    // The negated comparison also catches NaN, for which `duration < 0` would be false.
    if (typeof duration !== 'number' || !(duration >= 0))
      errors.push(`${path}.duration: seconds, a number ≥ 0`)
    else if (duration <= 10) return duration
    else
      errors.push(
        `${path}.duration: seconds (0–10; Vuzir's longest is 10 s) — got ${duration}; for milliseconds pass durationMs`,
      )
  }
  // Reached when neither field is given and also after an error, so the result is a number in
  // either case.
  return BASE.transitionDuration
}

/**
 * The springs whose length may be adapted. Other named easings have no settling time to fit and
 * are stored by name.
 */
const PRESETS: readonly EasingType[] = [
  ...(['GENTLE_SPRING', 'SPRING_PRESET_ONE', 'SPRING_PRESET_TWO', 'SPRING_PRESET_THREE'] as const),
]

/**
 * Returns the values with which a preset spring comes to rest in the given time. Null if the preset already takes that
 * long, or isn't a spring.
 */
function fitSpringToDuration(type: EasingType, seconds: number): number[] | null {
  // Zero seconds would make the division below infinite.
  if (!PRESETS.includes(type) || seconds <= 0) return null
  const spring = springParametersOf(type)
  // How many times faster the spring has to run. A spring that settles in 0.8 s and should take
  // 0.4 s gives 2.
  const faster = springSettleTime(spring) / seconds
  // A difference of up to 0.1 % counts as equal, so rounding doesn't add numbers to a preset that
  // already fits.
  if (Math.abs(faster - 1) <= 0.001) return null
  const [mass, stiffness, damping] = spring
  // Stiffness grows with the square of the speed and damping in proportion, which keeps the
  // damping ratio and so the shape of the swing. At twice the speed, stiffness is multiplied by 4
  // and damping by 2.
  return [mass, stiffness * faster ** 2, damping * faster, 0]
}

/**
 * The reverse of `transitionToDocument`. Null stands for an instant transition, which that
 * function accepts as well.
 */
export function transitionFromDocument(action: EnginePrototypeAction): InputRecord | null {
  const { transitionType: type, transitionDuration } = action
  if (!type || type === 'INSTANT_TRANSITION') return null
  const rest = {
    duration: roundToFourDecimals(transitionDuration || BASE.transitionDuration),
    easing: easingFromDocument(action),
  }
  const { animation, direction } = animationAndDirectionOf(type)
  if (ANIMATIONS_WITH_DIRECTION.includes(animation)) {
    // Looks up the edge by its stored direction, so `UP` gives "TOP". The assertion relies on
    // `DIRECTIONS` containing each direction that these animations can have; destructuring would
    // throw otherwise.
    const [edge] = Object.entries(DIRECTIONS).find(([, each]) => each === direction)!
    return {
      type: animation,
      direction: edge,
      matchLayers: action.transitionShouldSmartAnimate === true,
      ...rest,
    }
  }
  if (type === 'SCROLL_ANIMATE') return { type, ...rest }
  // Everything else is reported as `DISSOLVE`, so writing such a value back doesn't restore the
  // stored type.
  return { type: animation === 'SMART_ANIMATE' ? animation : 'DISSOLVE', ...rest }
}

// ---------------------------------------------------------------- easings

/** Easings for transitions. "HOLD" is excluded, because it doesn't animate. */
export const EASING_TYPES = MOTION_EASING_TYPES.filter((type) => type !== 'HOLD')
const clamp = (low: number, value: number, high: number) => Math.min(high, Math.max(low, value))

/**
 * Named easings give only a type, custom ones a type and numbers. On an error the result is empty,
 * so that spreading it changes nothing.
 */
export function easingToDocument(
  easing: unknown,
  path: string,
  errors: string[],
): Pick<EnginePrototypeAction, 'easingType' | 'easingFunction'> {
  const given: InputRecord = isInputRecord(easing) ? easing : { type: easing }
  const { easingFunctionCubicBezier: bezier, easingFunctionSpring: spring } = given
  reportUnknownKeys(
    given,
    ['type', 'easingFunctionCubicBezier', 'easingFunctionSpring'],
    'an easing',
    path,
    errors,
  )
  const type = toUpperCaseText(given.type)
  // Callers' names are tried first, then the names that documents store, so both vocabularies are
  // accepted.
  const named = type !== 'HOLD' && isEasing({ type }) ? easingToData({ type } as never).easingType : undefined
  const easingType = named ?? (MODEL.definition('EasingType').byName.has(type) ? (type as EasingType) : null)
  if (!easingType) {
    errors.push(`${path}: ${toJsonText(given.type)} is not an easing (${EASING_TYPES.join(', ')})`)
    return {}
  }
  // Numbers beside another type are rejected instead of being dropped silently. Each row pairs the
  // type that callers name with the stored one, because the two differ for curves.
  for (const [key, value, owner, stored] of [
    ['easingFunctionCubicBezier', bezier, 'CUSTOM_CUBIC_BEZIER', 'CUSTOM_CUBIC'],
    ['easingFunctionSpring', spring, 'CUSTOM_SPRING', 'CUSTOM_SPRING'],
  ] as const)
    if (isProvided(value) && easingType !== stored) {
      errors.push(`${path}.${key}: only with type ${owner} (got ${toJsonText(given.type)})`)
      return {}
    }
  if (easingType === 'CUSTOM_CUBIC') {
    // Without numbers, a custom curve starts as a plain ease-out. A partly filled object gets no
    // defaults and is reported.
    const { x1, y1, x2, y2 } = isProvided(bezier)
      ? (bezier as InputRecord)
      : { x1: 0, y1: 0, x2: 0.58, y2: 1 }
    // `Number(null)` would be 0, so values that aren't provided are turned into NaN to fail the
    // check below.
    const numbers = [x1, y1, x2, y2].map((value) => (isProvided(value) ? Number(value) : Number.NaN))
    if (numbers.every(Number.isFinite)) {
      const [a, b, c, d] = numbers as [number, number, number, number]
      // x is the time axis and has to stay within 0 to 1, while y may overshoot: x1 = -0.2 is
      // stored as 0, but y2 = 1.4 stays.
      return { easingType, easingFunction: [clamp(0, a, 1), b, clamp(0, c, 1), d] }
    }
    errors.push(`${path}.easingFunctionCubicBezier: {x1, y1, x2, y2} numbers`)
    return {}
  }
  if (easingType !== 'CUSTOM_SPRING') return { easingType }
  const { mass, stiffness, damping } = (spring ?? {}) as InputRecord
  const numbers = [Number(mass ?? 1), Number(stiffness ?? 100), Number(damping ?? 15)] as const
  if (numbers.every(Number.isFinite)) {
    const [m, s, d] = numbers
    // Values outside the limits are moved to the nearest limit without an error: a mass of 5000 is
    // stored as 1000.
    return { easingType, easingFunction: [clamp(0, m, 1000), clamp(0, s, 10_000), clamp(0, d, 1000), 0] }
  }
  errors.push(`${path}.easingFunctionSpring: {mass, stiffness, damping} numbers`)
  return {}
}

/**
 * Numbers are returned only for the two custom types. A fitted preset spring comes back without
 * them; `transitionToDocument` calculates them again from the duration.
 */
export function easingFromDocument({
  easingType = 'OUT_CUBIC',
  easingFunction = [],
}: EnginePrototypeAction): InputRecord {
  if (easingType === 'CUSTOM_CUBIC') {
    const type = 'CUSTOM_CUBIC_BEZIER'
    if (easingFunction.length !== 4) return { type }
    const [x1, y1, x2, y2] = easingFunction.map(roundToFourDecimals)
    return { type, easingFunctionCubicBezier: { x1, y1, x2, y2 } }
  }
  if (easingType === 'CUSTOM_SPRING') {
    // The first three numbers are enough, since a fourth isn't read and the initial velocity is
    // always given as 0.
    if (easingFunction.length < 3) return { type: easingType }
    const [mass, stiffness, damping] = easingFunction.map(roundToFourDecimals)
    return { type: easingType, easingFunctionSpring: { mass, stiffness, damping, initialVelocity: 0 } }
  }
  // `IN_CUBIC` is an older name for "EASE_IN".
  if (easingType === 'IN_CUBIC') return { type: 'EASE_IN' }
  // A result that would need numbers or doesn't animate is replaced by `EASE_OUT`.
  const { type } = easingFromData({ easingType })
  return { type: type === 'HOLD' || type === 'CUSTOM_CUBIC_BEZIER' ? 'EASE_OUT' : type }
}
