import type { EnginePrototypeEvent, EnginePrototypeInteraction, InteractionType } from '../schema/index.ts'
import { flattenActions, type MenuChoice } from './actions.ts'

/** The triggers of interactions: their names and menus, and which of them a layer can have at the same time. */

/** Delay of the "After delay" trigger in seconds, if the interaction doesn't specify one. */
export const DEFAULT_DELAY_SECONDS = 0.8

const TRIGGERS: Readonly<Record<InteractionType, readonly [label: string, icon: string]>> = {
  NONE: ['None', '24.minus.small'],
  ON_CLICK: ['On click', '24.move'],
  ON_DOUBLE_CLICK: ['On double click', '24.target.small'],
  DRAG: ['On drag', '24.drag'],
  ON_HOVER: ['While hovering', '24.hand'],
  ON_PRESS: ['While pressing', '24.pin'],
  ON_KEY_DOWN: ['On key press', '24.keyboard'],
  MOUSE_ENTER: ['Mouse enter', '24.arrow.right'],
  MOUSE_LEAVE: ['Mouse leave', '24.arrow.left'],
  MOUSE_DOWN: ['Mouse down', '24.arrow.down'],
  MOUSE_UP: ['Mouse up', '24.arrow.up'],
  MOUSE_IN: ['Mouse enter', '24.arrow.right'],
  MOUSE_OUT: ['Mouse leave', '24.arrow.left'],
  AFTER_TIMEOUT: ['After delay', '24.timer'],
  ON_MEDIA_HIT: ['When video hits', '24.video'],
  ON_MEDIA_END: ['When video ends', '24.stop'],
}

export const triggerLabel = (type: InteractionType): string => TRIGGERS[type]?.[0] ?? type
const triggerIcon = (type: InteractionType): string => (TRIGGERS[type] ?? TRIGGERS.NONE)[1]

const POINTER = ['ON_CLICK', 'ON_DOUBLE_CLICK', 'DRAG', 'ON_HOVER', 'ON_PRESS', 'ON_KEY_DOWN'] as const
const MOUSE = ['MOUSE_ENTER', 'MOUSE_LEAVE', 'MOUSE_DOWN', 'MOUSE_UP'] as const
const MEDIA = ['ON_MEDIA_HIT', 'ON_MEDIA_END'] as const

export function triggerMenuEntries(
  hasVideo: boolean,
  disabledTypes: ReadonlySet<InteractionType> = new Set(),
): MenuChoice<InteractionType>[] {
  const entry = (value: InteractionType): MenuChoice<InteractionType> => ({
    value,
    label: triggerLabel(value),
    icon: triggerIcon(value),
    ...(disabledTypes.has(value) && { disabled: true }),
  })
  return [
    ...[{ value: 'NONE', label: triggerLabel('NONE'), icon: triggerIcon('NONE') } as const, '-' as const],
    ...[...POINTER.map(entry), '-' as const],
    ...[...MOUSE.map(entry), '-' as const, entry('AFTER_TIMEOUT')],
    ...(hasVideo ? ['-' as const, ...MEDIA.map(entry)] : []),
  ]
}

/**
 * Returns the trigger's type. Types from older documents are converted to their current equivalent, and a missing type
 * means a click.
 */
export function normalizeTriggerType(
  event: { interactionType?: InteractionType } | undefined,
): InteractionType {
  const type = event?.interactionType ?? 'ON_CLICK'
  if (type === 'MOUSE_IN') return 'MOUSE_ENTER'
  return type === 'MOUSE_OUT' ? 'MOUSE_LEAVE' : type
}

export const isMouseTrigger = (type: InteractionType): boolean =>
  (MOUSE as readonly string[]).includes(normalizeTriggerType({ interactionType: type }))

/** Returns the delay in seconds between the mouse event and the interaction. */
export const mouseDelayOf = (event: { interactionDuration?: number } | undefined): number =>
  Math.max(0, event?.interactionDuration ?? 0)

/**
 * Returns a copy of the trigger with another delay after the mouse event. For 0 seconds, the fields for the delay are
 * removed.
 */
export function setMouseDelay(event: EnginePrototypeEvent, seconds: number): EnginePrototypeEvent {
  const { interactionMaintained: _, interactionDuration: __, ...rest } = event
  return seconds > 0 ? { ...rest, interactionMaintained: true, interactionDuration: seconds } : rest
}

export const delaySeconds = (event: { transitionTimeout?: number } | undefined): number =>
  event?.transitionTimeout || DEFAULT_DELAY_SECONDS

/**
 * Returns a text that identifies when a trigger fires. Triggers with the same text fire at the same time, so a layer
 * can't have both.
 */
export function triggerConflictKey(event: EnginePrototypeEvent | undefined): string {
  const type = normalizeTriggerType(event)
  if (isMouseTrigger(type)) return `${type}:${mouseDelayOf(event) > 0}`
  if (type === 'AFTER_TIMEOUT') return `${type}:${delaySeconds(event)}`
  if (type !== 'ON_KEY_DOWN') return type
  const { triggerDevice = 'KEYBOARD', keyCodes = [] } = event?.keyTrigger ?? {}
  return `${type}:${triggerDevice}:${[...keyCodes].sort((a, b) => a - b).join(',')}`
}

const CANDIDATES: readonly InteractionType[] = [...POINTER, ...MOUSE, ...MEDIA]
/** Triggers that a layer can have more than once, for example with different keys, directions or times. */
const REPEATABLE: ReadonlySet<InteractionType> = new Set(['ON_KEY_DOWN', 'DRAG', 'ON_MEDIA_HIT'])
/** Triggers that can open a link. Browsers only allow new pages in response to a click. */
const OPENS_PAGES: ReadonlySet<InteractionType> = new Set(['ON_CLICK', 'MOUSE_UP', 'ON_DOUBLE_CLICK'])

/**
 * Returns the triggers that an interaction can't change to, because of its actions or the layer's other interactions.
 */
export function unavailableTriggers(
  interaction: EnginePrototypeInteraction,
  liveInteractions: readonly EnginePrototypeInteraction[],
): Set<InteractionType> {
  const { id, event } = interaction
  const others = liveInteractions.filter((other) => other !== interaction && (!id || other.id !== id))
  const taken = new Set(others.map((other) => triggerConflictKey(other.event)))
  const actions = interaction.actions ?? []
  const kinds = new Set(flattenActions(actions).map(({ connectionType }) => connectionType))
  const disabled = new Set(
    CANDIDATES.filter(
      (type) =>
        (!REPEATABLE.has(type) && taken.has(triggerConflictKey({ ...event, interactionType: type }))) ||
        (kinds.has('URL') && !OPENS_PAGES.has(type)),
    ),
  )
  // Interactions with these triggers are reverted when the pointer leaves or is released. Changes to a video can't be
  // reverted, and neither can going back.
  if (kinds.has('UPDATE_MEDIA_RUNTIME'))
    for (const type of ['ON_HOVER', 'ON_PRESS', 'DRAG'] as const) disabled.add(type)
  if (actions.length === 1 && kinds.has('BACK')) disabled.add('ON_HOVER').add('ON_PRESS')
  disabled.delete(event?.interactionType ?? 'ON_CLICK')
  return disabled
}

/** Changes the trigger of an interaction. Settings that only the old trigger uses are removed. */
export function changeTriggerType(
  interaction: EnginePrototypeInteraction,
  type: InteractionType,
): EnginePrototypeInteraction {
  const old = interaction.event ?? {}
  const { transitionTimeout: _, transitionTimeoutVar, keyTrigger, mediaHitTime, ...rest } = old
  const delay = isMouseTrigger(type) && isMouseTrigger(normalizeTriggerType(old)) ? mouseDelayOf(old) : 0
  const event = setMouseDelay({ ...rest, interactionType: type }, delay)
  if (type === 'AFTER_TIMEOUT') {
    event.transitionTimeout = delaySeconds(old)
    if (transitionTimeoutVar) event.transitionTimeoutVar = transitionTimeoutVar
  }
  if (type === 'ON_KEY_DOWN' && keyTrigger) event.keyTrigger = keyTrigger
  if (type === 'ON_MEDIA_HIT') event.mediaHitTime = mediaHitTime ?? 0
  return { ...interaction, event }
}
