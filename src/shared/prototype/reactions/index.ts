import { writtenBack } from '../../document/written-back.ts'
import type { EnginePrototypeInteraction, GuidText } from '../../schema/index.ts'
import { liveInteractions } from '../interactions.ts'
import { actionFromDoc, actionsToDoc, actionToDoc } from './actions.ts'
import {
  type FoundLayer,
  type Given,
  isGiven,
  isThere,
  type Lookup,
  type OverlayWrite,
  strict,
} from './given.ts'
import { LONGEST_STORED_TIMEOUT, triggerFromDoc, triggerToDoc } from './triggers.ts'

/**
 * Converts interactions between the document's format and "reactions", the format for agents and plugins. Nothing is
 * written here. If no problems were reported, callers write the interactions first and then the settings of overlays.
 */

export {
  actionFromDoc,
  actionsToDoc,
  destination,
  MEDIA_ACTIONS,
  NAVIGATIONS,
  OVERLAY_POSITIONS,
  overlaySettings,
} from './actions.ts'
export type { Context, FoundLayer, Lookup, OverlayWrite } from './given.ts'
export { SETTING_KEYS, settingsFromDoc, settingsToDoc } from './settings.ts'
export {
  DIRECTIONS,
  EASING_TYPES,
  easingFromDoc,
  easingToDoc,
  TRANSITION_TYPES,
  transitionFromDoc,
  transitionToDoc,
} from './transitions.ts'
export { DEVICES, keyCodesOf, TRIGGER_TYPES, triggerFromDoc, triggerToDoc } from './triggers.ts'
export { EXPRESSION_FUNCTIONS, variableDataFromDoc, variableDataToDoc } from './values.ts'

export function reactionToDoc(
  reaction: unknown,
  lookup: Lookup,
  source: FoundLayer,
  path: string,
  errors: string[],
  overlays: OverlayWrite[],
  existingId?: GuidText,
): EnginePrototypeInteraction | undefined {
  if (!isGiven(reaction)) {
    errors.push(`${path}: a reaction {trigger, actions}`)
    return
  }
  strict(reaction, ['trigger', 'actions', 'action', 'id', 'index'], 'a reaction', path, errors)
  if (reaction.trigger === undefined) errors.push(`${path}.trigger: needed ({type: "ON_CLICK"} …)`)
  const wasRead = existingId !== undefined || isThere(reaction.id)
  const { trigger = 'ON_CLICK', actions, action } = reaction
  const event = triggerToDoc(trigger, `${path}.trigger`, errors, wasRead ? LONGEST_STORED_TIMEOUT : undefined)
  const context = { lookup, source, overlays }
  let converted: EnginePrototypeInteraction['actions'] = []
  if (Array.isArray(actions)) converted = actionsToDoc(context, actions, `${path}.actions`, errors)
  else if (isThere(actions) || !isThere(action)) errors.push(`${path}.actions: needed (a list of actions)`)
  else converted = [actionToDoc(context, action, `${path}.action`, errors)]
  return { id: existingId ?? lookup.newId(), stateManagementVersion: 1, event, actions: converted }
}

export interface ReadReaction {
  id: GuidText
  /** Index in the layer's list of interactions, without deleted ones. */
  index: number
  trigger: Given | null
  actions: Given[]
}

export const reactionsFromDoc = (
  list: readonly EnginePrototypeInteraction[] | null | undefined,
): ReadReaction[] =>
  liveInteractions(list).map(({ id = '', event, actions = [] }, index) => ({
    id,
    index,
    trigger: triggerFromDoc(event),
    actions: actions.map(actionFromDoc),
  }))

/**
 * Converts an interaction to a reaction and back. Comparing the result with a reaction that a caller sends shows what
 * the caller changed, as reactions don't contain all fields.
 */
export const rereadInteraction = (
  interaction: EnginePrototypeInteraction,
  lookup: Lookup,
  source: FoundLayer,
): EnginePrototypeInteraction | undefined =>
  reactionToDoc(reactionsFromDoc([interaction])[0], lookup, source, '', [], [], interaction.id)

/**
 * Converts a list of reactions to a layer's new interactions. Existing interactions keep their ids and the fields that
 * reactions don't contain, such as variables that control their times.
 */
export function reactionsToDoc(
  reactions: readonly unknown[],
  existing: readonly EnginePrototypeInteraction[],
  lookup: Lookup,
  source: FoundLayer,
  path: string,
  errors: string[],
  overlays: OverlayWrite[],
): EnginePrototypeInteraction[] {
  const withoutId = (interaction: EnginePrototypeInteraction | undefined) => ({
    ...interaction,
    id: undefined,
  })
  const given = reactions.map((each, i) =>
    withoutId(reactionToDoc(each, lookup, source, `${path}[${i}]`, errors, overlays)),
  )
  const live = liveInteractions(existing)
  const untouched = live.map((each) => withoutId(rereadInteraction(each, lookup, source)))
  return writtenBack<EnginePrototypeInteraction[]>('PrototypeInteraction', live, untouched, given).map(
    (each) => ({ ...each, id: each.id ?? lookup.newId() }),
  )
}

/** Whether a list contains interactions in the document's format instead of reactions. */
export const isDocShape = (list: readonly unknown[]): boolean =>
  list.length > 0 && list.every((each) => isGiven(each) && 'event' in each && !('trigger' in each))

/** Checks interactions in the document's format. Those without an id get a new one. */
export const docInteractions = (
  list: readonly unknown[],
  lookup: Lookup,
  path: string,
  errors: string[],
): EnginePrototypeInteraction[] =>
  list.flatMap((each, i) => {
    const read = lookup.record('PrototypeInteraction', each, `${path}[${i}]`, errors)
    return read ? [{ id: lookup.newId(), ...(read as EnginePrototypeInteraction) }] : []
  })
