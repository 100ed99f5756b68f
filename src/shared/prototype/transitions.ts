import type { InteractionType, TransitionType } from '../schema/index.ts'
import type { ActionKind } from './actions.ts'

/**
 * Converts transitions between the stored type, such as "PUSH_FROM_RIGHT", and what users choose: an animation and its
 * direction.
 */

const ANIMATIONS = [
  { value: 'INSTANT', label: 'Instant' },
  { value: 'DISSOLVE', label: 'Dissolve' },
  { value: 'SMART_ANIMATE', label: 'Smart animate' },
  { value: 'MOVE_IN', label: 'Move in' },
  { value: 'MOVE_OUT', label: 'Move out' },
  { value: 'PUSH', label: 'Push' },
  { value: 'SLIDE_IN', label: 'Slide in' },
  { value: 'SLIDE_OUT', label: 'Slide out' },
] as const

export type TransitionAnimation = (typeof ANIMATIONS)[number]['value']
export type TransitionDirection = 'LEFT' | 'RIGHT' | 'UP' | 'DOWN'

const PLAIN: Readonly<Partial<Record<TransitionAnimation, TransitionType>>> = {
  INSTANT: 'INSTANT_TRANSITION',
  DISSOLVE: 'DISSOLVE',
  SMART_ANIMATE: 'SMART_ANIMATE',
}
const PREFIXES = [
  ['MOVE_IN', 'MOVE_FROM_'],
  ['PUSH', 'PUSH_FROM_'],
  ['SLIDE_IN', 'SLIDE_FROM_'],
  ['MOVE_OUT', 'MOVE_OUT_TO_'],
  ['SLIDE_OUT', 'SLIDE_OUT_TO_'],
] as const satisfies readonly (readonly [TransitionAnimation, string])[]

/**
 * Maps the direction that users choose to the side in the stored type. For example, a screen that moves in to the left
 * comes from the right.
 */
const SIDES = { LEFT: 'RIGHT', RIGHT: 'LEFT', UP: 'BOTTOM', DOWN: 'TOP' } as const satisfies Record<
  TransitionDirection,
  string
>

export function transitionTypeOf(
  animation: TransitionAnimation,
  direction: TransitionDirection = 'LEFT',
): TransitionType {
  const prefix = PREFIXES.find(([each]) => each === animation)?.[1]
  return prefix ? `${prefix}${SIDES[direction]}` : (PLAIN[animation] ?? 'INSTANT_TRANSITION')
}

export function animationAndDirectionOf(type: TransitionType | undefined): {
  animation: TransitionAnimation
  direction: TransitionDirection
} {
  const found = PREFIXES.find(([, prefix]) => type?.startsWith(prefix))
  if (found) {
    const side = type!.slice(found[1].length)
    const direction = (['LEFT', 'RIGHT', 'UP'] as const).find((each) => SIDES[each] === side) ?? 'DOWN'
    return { animation: found[0], direction }
  }
  if (type === 'DISSOLVE' || type === 'FADE' || type === 'SCROLL_ANIMATE')
    return { animation: 'DISSOLVE', direction: 'LEFT' }
  const smart = type === 'SMART_ANIMATE' || type === 'MAGIC_MOVE'
  return { animation: smart ? 'SMART_ANIMATE' : 'INSTANT', direction: 'LEFT' }
}

const ALLOWED: Readonly<Partial<Record<ActionKind, readonly TransitionAnimation[]>>> = {
  OVERLAY: ['INSTANT', 'DISSOLVE', 'MOVE_IN'],
  SWAP: ['INSTANT', 'DISSOLVE', 'SMART_ANIMATE', 'MOVE_IN'],
  CHANGE_TO: ['INSTANT', 'DISSOLVE', 'SMART_ANIMATE'],
}

export interface AnimationChoice {
  value: TransitionAnimation
  label: string
  disabled?: boolean
}

/** Returns all animations. Animations that the action or trigger doesn't support are disabled. */
export const listAnimationChoices = (actionKind: ActionKind, trigger: InteractionType): AnimationChoice[] =>
  ANIMATIONS.map((choice) => {
    const { value } = choice
    // While dragging, the animation has to follow the pointer. "Instant" and "Dissolve" don't move anything, so they
    // are disabled.
    const still = trigger === 'DRAG' && (value === 'INSTANT' || value === 'DISSOLVE')
    return still || ALLOWED[actionKind]?.includes(value) === false ? { ...choice, disabled: true } : choice
  })
