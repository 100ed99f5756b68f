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
  readonly move: TransitionStyle
  /** Whether the transition reverts an earlier one, by playing it backwards. */
  readonly back: boolean
  /** An image of the old scene if the whole scene changes. Null if only overlays open or close. */
  readonly old: SceneImage | null
  readonly coming: string | null
  /** The overlay that is closing, at its old position. */
  readonly leaving: VisibleScreen | null
  /** The id of the overlay that was in front of the closing one. */
  readonly above?: string
  /** Layers that move on their own in front of both screens, and are therefore in neither image. */
  readonly apart?: SharedLayers
  /** Time of the first drawn frame, or null before that. */
  started: number | null
  /** The progress from 0 to 1 while the user controls the transition by dragging. Undefined otherwise. */
  held?: number
}

/** An image of the prototype's area. Only the code that draws can read its pixels. */
export interface SceneImage {
  release(): void
}

export function transitionProgressAt({ move, started, held }: Transition, time: number): number {
  if (held !== undefined) return held
  return started === null ? 0 : Math.min(1, Math.max(0, time - started) / move.ms)
}

// ---------------------------------------------------------------- positions during a transition

export interface ScreenPosition extends Vector {
  opacity: number
}
export interface ScreenPositions {
  /** Position and opacity of the new screen. `x` and `y` are multiples of the area's width and height. */
  fresh: ScreenPosition
  old: ScreenPosition
  oldInFront: boolean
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
  if (type.startsWith('MOVE_FROM')) return { fresh: put(left), old: put(0), oldInFront: false }
  if (type.startsWith('PUSH')) return { fresh: put(left), old: put(-progress), oldInFront: false }
  if (type.startsWith('SLIDE_FROM'))
    return { fresh: put(left), old: put(-BEHIND * progress), oldInFront: false }
  if (type.startsWith('MOVE_OUT')) return { fresh: put(0), old: put(progress), oldInFront: true }
  if (type.startsWith('SLIDE_OUT'))
    return { fresh: put(-BEHIND * left), old: put(progress), oldInFront: true }
  return { fresh: put(0, Math.min(1, Math.max(0, progress))), old: put(0), oldInFront: false }
}

/** Whether the transition moves the old screen out of view. If not, the new one has to cover it. */
export function movesOldScreenOut(type: TransitionType): boolean {
  const { x, y } = screenPositionsAt(type, 1).old
  return Math.abs(x) + Math.abs(y) >= 1
}

/** Returns the position of a closing overlay, which moves out in the transition's direction or fades out. */
export function closingOverlayPositionAt(type: TransitionType, progress: number): ScreenPosition {
  if (type.includes('_OUT_')) return screenPositionsAt(type, progress).old
  const [x, y] = transitionSideOf(type)
  if (!x && !y) return { x: 0, y: 0, opacity: Math.min(1, Math.max(0, 1 - progress)) }
  return { x: -x * progress, y: -y * progress, opacity: 1 }
}
