import { isEasing } from '../../src/shared/motion/easing.ts'
import { evaluateEasing } from '../../src/shared/motion/easing-curves.ts'
import { easeTransitionProgress } from '../../src/shared/prototype/transition-easing.ts'
import type { PrototypeAction, TransitionType, VariableData } from '../../src/shared/schema/index.ts'
import { evaluateExpression } from '../../src/shared/variables/expressions.ts'
import { valueContextAt } from '../components/visible-values.ts'
import type { Layer, Vector } from '../layer.ts'
import type { SharedLayers } from './layer-animations.ts'
import type { VisibleScreen } from './visible-designs.ts'

/** The type, duration and easing of a transition. */
export interface TransitionStyle {
  type: TransitionType
  ms: number
  /** Whether layers that exist on both screens move on their own instead of with their screen. */
  matches?: boolean
  /** Converts the elapsed share of the duration to the transition's progress, which can briefly exceed 1. */
  ease(progress: number): number
}

const DEFAULT_SECONDS = 0.3

/** Returns the transition of an action, or null if it is instant. */
export function transitionStyleOf(action: PrototypeAction, source: Layer): TransitionStyle | null {
  const { transitionType: type = 'INSTANT_TRANSITION', transitionDuration, transitionDurationVar } = action
  if (type === 'INSTANT_TRANSITION') return null
  const place = valueContextAt(source)
  const bound = action.easingVar && evaluateExpression(action.easingVar, place)
  const seconds =
    durationFromVariable(transitionDurationVar, source) ?? (transitionDuration || DEFAULT_SECONDS)
  return {
    type: type === 'MAGIC_MOVE' ? 'SMART_ANIMATE' : type === 'FADE' ? 'DISSOLVE' : type,
    ms: Math.max(1, seconds * 1000),
    matches: !!action.transitionShouldSmartAnimate && /_(FROM|OUT_TO)_/.test(type),
    ease: isEasing(bound)
      ? (progress) => evaluateEasing(bound, progress)
      : (progress) => easeTransitionProgress(action, progress),
  }
}

/** Returns the value of a duration variable in seconds, or null if it isn't a valid duration. */
export function durationFromVariable(data: VariableData | undefined, source: Layer): number | null {
  const value = data && evaluateExpression(data, valueContextAt(source))
  if (typeof value !== 'number' || !(value >= 0)) return null
  return data!.resolvedDataType === 'TIMING' ? value / 1000 : value
}

/** A running change of screen or overlays. */
export interface Transition {
  readonly style: TransitionStyle
  /** Whether the transition reverts an earlier one, by playing it backwards. */
  readonly isReversed: boolean
  /** An image of the old scene if the whole scene changes. Null if only overlays open or close. */
  readonly oldScene: SceneImage | null
  readonly openingOverlayId: string | null
  /** The overlay that is closing, at its old position. */
  readonly closingOverlay: VisibleScreen | null
  /** The id of the overlay that was in front of the closing one. */
  readonly frontOverlayId?: string
  /** Layers that move on their own in front of both screens, and are therefore in neither image. */
  readonly sharedLayers?: SharedLayers
  /** Time of the first drawn frame, or null before that. */
  started: number | null
  /** The progress from 0 to 1 while the user controls the transition by dragging. Undefined otherwise. */
  dragProgress?: number
}

/** An image of the prototype's area. Only the code that draws can read its pixels. */
export interface SceneImage {
  release(): void
}

export function transitionProgressAt({ style, started, dragProgress }: Transition, time: number): number {
  if (dragProgress !== undefined) return dragProgress
  return started === null ? 0 : Math.min(1, Math.max(0, time - started) / style.ms)
}

// ---------------------------------------------------------------- positions during a transition

export interface ScreenPosition extends Vector {
  opacity: number
}
export interface ScreenPositions {
  /** Position and opacity of the new screen. `x` and `y` are multiples of the area's width and height. */
  newScreen: ScreenPosition
  oldScreen: ScreenPosition
  isOldInFront: boolean
}

const SIDES = { LEFT: [-1, 0], RIGHT: [1, 0], TOP: [0, -1], BOTTOM: [0, 1] } as const
export const transitionSideOf = (type: TransitionType): readonly [number, number] =>
  SIDES[type.slice(type.lastIndexOf('_') + 1) as 'LEFT'] ?? [0, 0]

/** Share of the distance that the screen behind moves in a "slide" transition. */
const BEHIND = 0.3

export function screenPositionsAt(type: TransitionType, progress: number): ScreenPositions {
  const [x, y] = transitionSideOf(type)
  const put = (share: number, opacity = 1): ScreenPosition => ({ x: x * share, y: y * share, opacity })
  const left = 1 - progress
  if (type.startsWith('MOVE_FROM')) return { newScreen: put(left), oldScreen: put(0), isOldInFront: false }
  if (type.startsWith('PUSH')) return { newScreen: put(left), oldScreen: put(-progress), isOldInFront: false }
  if (type.startsWith('SLIDE_FROM'))
    return { newScreen: put(left), oldScreen: put(-BEHIND * progress), isOldInFront: false }
  if (type.startsWith('MOVE_OUT')) return { newScreen: put(0), oldScreen: put(progress), isOldInFront: true }
  if (type.startsWith('SLIDE_OUT'))
    return { newScreen: put(-BEHIND * left), oldScreen: put(progress), isOldInFront: true }
  return { newScreen: put(0, Math.min(1, Math.max(0, progress))), oldScreen: put(0), isOldInFront: false }
}

/** Whether the transition moves the old screen out of view. If not, the new one has to cover it. */
export function movesOldScreenOut(type: TransitionType): boolean {
  const { x, y } = screenPositionsAt(type, 1).oldScreen
  return Math.abs(x) + Math.abs(y) >= 1
}

/** Returns the position of a closing overlay, which moves out in the transition's direction or fades out. */
export function closingOverlayPositionAt(type: TransitionType, progress: number): ScreenPosition {
  if (type.includes('_OUT_')) return screenPositionsAt(type, progress).oldScreen
  const [x, y] = transitionSideOf(type)
  if (!x && !y) return { x: 0, y: 0, opacity: Math.min(1, Math.max(0, 1 - progress)) }
  return { x: -x * progress, y: -y * progress, opacity: 1 }
}
