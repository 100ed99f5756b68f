import { easingAt } from '../../src/shared/motion/curves.ts'
import { isEasing } from '../../src/shared/motion/easing.ts'
import { transitionProgress } from '../../src/shared/prototype/springs.ts'
import type { PrototypeAction, TransitionType, VariableData } from '../../src/shared/schema/index.ts'
import { evaluate } from '../../src/shared/variables/expressions.ts'
import { valuesAt } from '../components/instances.ts'
import type { Layer, Vector } from '../layer.ts'
import type { Apart } from './motions.ts'
import type { Shown } from './shown.ts'

/** How one picture gives way to another. */
export interface Move {
  type: TransitionType
  ms: number
  /** Layers that both pictures have leave them, and move on their own. */
  matches?: boolean
  /** Passes 1 on the way with some easings. */
  ease(progress: number): number
}

const DEFAULT_SECONDS = 0.3

/** The movement of an action; null when it is instant. */
export function moveOf(action: PrototypeAction, source: Layer): Move | null {
  const { transitionType: type = 'INSTANT_TRANSITION', transitionDuration, transitionDurationVar } = action
  if (type === 'INSTANT_TRANSITION') return null
  const place = valuesAt(source)
  const bound = action.easingVar && evaluate(action.easingVar, place)
  const seconds = secondsOf(transitionDurationVar, source) ?? (transitionDuration || DEFAULT_SECONDS)
  return {
    type: type === 'MAGIC_MOVE' ? 'SMART_ANIMATE' : type === 'FADE' ? 'DISSOLVE' : type,
    ms: Math.max(1, seconds * 1000),
    matches: !!action.transitionShouldSmartAnimate && /_(FROM|OUT_TO)_/.test(type),
    ease: isEasing(bound)
      ? (progress) => easingAt(bound, progress)
      : (progress) => transitionProgress(action, progress),
  }
}

/** What a time that a variable gives is worth; null where it gives none. */
export function secondsOf(data: VariableData | undefined, source: Layer): number | null {
  const value = data && evaluate(data, valuesAt(source))
  if (typeof value !== 'number' || !(value >= 0)) return null
  return data!.resolvedDataType === 'TIMING' ? value / 1000 : value
}

/** A change of scene on its way. */
export interface Transition {
  readonly move: Move
  /** It takes back what another one brought, by the same picture from its end to its beginning. */
  readonly back: boolean
  /** The whole scene changes, and this is the old one; null: only overlays come or go. */
  readonly old: Picture | null
  readonly coming: string | null
  /** An overlay that goes, where it was. */
  readonly leaving: Shown | null
  /** The id of the one that lay over it. */
  readonly above?: string
  /** Layers that are in neither picture, since they move in front of both. */
  readonly apart?: Apart
  /** Null until its first frame has been drawn. */
  started: number | null
  /** A hand moves it. */
  held?: number
}

/** Pixels of the area, kept by whoever draws. */
export interface Picture {
  release(): void
}

export function progressOf({ move, started, held }: Transition, time: number): number {
  if (held !== undefined) return held
  return started === null ? 0 : Math.min(1, Math.max(0, time - started) / move.ms)
}

// ---------------------------------------------------------------- where the two pictures are

export interface Placing extends Vector {
  opacity: number
}
export interface Placed {
  /** x and y count in extents of the area. */
  fresh: Placing
  old: Placing
  oldInFront: boolean
}

const SIDES = { LEFT: [-1, 0], RIGHT: [1, 0], TOP: [0, -1], BOTTOM: [0, 1] } as const
export const sideOf = (type: TransitionType): readonly [number, number] =>
  SIDES[type.slice(type.lastIndexOf('_') + 1) as 'LEFT'] ?? [0, 0]

/** The picture behind goes so much of the way. */
const BEHIND = 0.3

export function placedAt(type: TransitionType, at: number): Placed {
  const [x, y] = sideOf(type)
  const put = (share: number, opacity = 1): Placing => ({ x: x * share, y: y * share, opacity })
  const left = 1 - at
  if (type.startsWith('MOVE_FROM')) return { fresh: put(left), old: put(0), oldInFront: false }
  if (type.startsWith('PUSH')) return { fresh: put(left), old: put(-at), oldInFront: false }
  if (type.startsWith('SLIDE_FROM')) return { fresh: put(left), old: put(-BEHIND * at), oldInFront: false }
  if (type.startsWith('MOVE_OUT')) return { fresh: put(0), old: put(at), oldInFront: true }
  if (type.startsWith('SLIDE_OUT')) return { fresh: put(-BEHIND * left), old: put(at), oldInFront: true }
  return { fresh: put(0, Math.min(1, Math.max(0, at))), old: put(0), oldInFront: false }
}

/** Whether what was there moves out of sight, or else has to be covered. */
export function goesOut(type: TransitionType): boolean {
  const { x, y } = placedAt(type, 1).old
  return Math.abs(x) + Math.abs(y) >= 1
}

/** An overlay that closes goes on the way on which such ones come. */
export function leavingAt(type: TransitionType, at: number): Placing {
  if (type.includes('_OUT_')) return placedAt(type, at).old
  const [x, y] = sideOf(type)
  if (!x && !y) return { x: 0, y: 0, opacity: Math.min(1, Math.max(0, 1 - at)) }
  return { x: -x * at, y: -y * at, opacity: 1 }
}
