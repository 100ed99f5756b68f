import { applyPartialWrite } from '../../document/partial-writes.ts'
import type { EnginePrototypeInteraction, GuidText } from '../../schema/index.ts'
import { liveInteractions } from '../interactions.ts'
import { reactionActionFromDocument, reactionActionsToDocument, reactionActionToDocument } from './actions.ts'
import {
  type DocumentLookup,
  type FoundLayer,
  type InputRecord,
  isInputRecord,
  isProvided,
  type OverlaySettingsWrite,
  reportUnknownKeys,
} from './read-values.ts'
import { MAX_STORED_TIMEOUT, triggerFromDocument, triggerToDocument } from './triggers.ts'

/**
 * Converts interactions between the document's format and "reactions", the format for agents and plugins. Nothing is
 * written here. If no problems were reported, callers write the interactions first and then the settings of overlays.
 */

export {
  collectOverlaySettings,
  MEDIA_ACTIONS,
  NAVIGATIONS,
  OVERLAY_POSITIONS,
  parseDestination,
  reactionActionFromDocument,
  reactionActionsToDocument,
} from './actions.ts'
export type { ConversionContext, DocumentLookup, FoundLayer, OverlaySettingsWrite } from './read-values.ts'
export { PROTOTYPE_SETTING_KEYS, prototypeSettingsToFields, readPrototypeSettings } from './settings.ts'
export {
  DIRECTIONS,
  EASING_TYPES,
  easingFromDocument,
  easingToDocument,
  TRANSITION_TYPES,
  transitionFromDocument,
  transitionToDocument,
} from './transitions.ts'
export {
  parseKeyNames,
  TRIGGER_DEVICES,
  TRIGGER_TYPES,
  triggerFromDocument,
  triggerToDocument,
} from './triggers.ts'
export { EXPRESSION_FUNCTIONS, variableDataFromDocument, variableDataToDocument } from './values.ts'

export function reactionToInteraction(
  reaction: unknown,
  lookup: DocumentLookup,
  source: FoundLayer,
  path: string,
  errors: string[],
  overlayWrites: OverlaySettingsWrite[],
  existingId?: GuidText,
): EnginePrototypeInteraction | undefined {
  if (!isInputRecord(reaction)) {
    errors.push(`${path}: a reaction {trigger, actions}`)
    return
  }
  reportUnknownKeys(reaction, ['trigger', 'actions', 'action', 'id', 'index'], 'a reaction', path, errors)
  if (reaction.trigger === undefined) errors.push(`${path}.trigger: needed ({type: "ON_CLICK"} …)`)
  const wasRead = existingId !== undefined || isProvided(reaction.id)
  const { trigger = 'ON_CLICK', actions, action } = reaction
  const event = triggerToDocument(
    trigger,
    `${path}.trigger`,
    errors,
    wasRead ? MAX_STORED_TIMEOUT : undefined,
  )
  const context = { lookup, source, overlays: overlayWrites }
  let converted: EnginePrototypeInteraction['actions'] = []
  if (Array.isArray(actions))
    converted = reactionActionsToDocument(context, actions, `${path}.actions`, errors)
  else if (isProvided(actions) || !isProvided(action))
    errors.push(`${path}.actions: needed (a list of actions)`)
  else converted = [reactionActionToDocument(context, action, `${path}.action`, errors)]
  return { id: existingId ?? lookup.newId(), stateManagementVersion: 1, event, actions: converted }
}

export interface StoredReaction {
  id: GuidText
  /** Index of the interaction in the layer's list. Deleted interactions aren't counted. */
  index: number
  trigger: InputRecord | null
  actions: InputRecord[]
}

export const interactionsToReactions = (
  list: readonly EnginePrototypeInteraction[] | null | undefined,
): StoredReaction[] =>
  liveInteractions(list).map(({ id = '', event, actions = [] }, index) => ({
    id,
    index,
    trigger: triggerFromDocument(event),
    actions: actions.map(reactionActionFromDocument),
  }))

/**
 * Converts an interaction to a reaction and back, which loses the fields that reactions don't contain. Comparing the
 * result with a reaction from a caller shows what the caller really changed.
 */
export const roundTripInteraction = (
  interaction: EnginePrototypeInteraction,
  lookup: DocumentLookup,
  source: FoundLayer,
): EnginePrototypeInteraction | undefined =>
  reactionToInteraction(interactionsToReactions([interaction])[0], lookup, source, '', [], [], interaction.id)

/**
 * Converts a list of reactions to a layer's new interactions. Existing interactions keep their ids and the fields that
 * reactions don't contain, such as variables that control their times.
 */
export function reactionsToInteractions(
  reactions: readonly unknown[],
  existing: readonly EnginePrototypeInteraction[],
  lookup: DocumentLookup,
  source: FoundLayer,
  path: string,
  errors: string[],
  overlays: OverlaySettingsWrite[],
): EnginePrototypeInteraction[] {
  const withoutId = (interaction: EnginePrototypeInteraction | undefined) => ({
    ...interaction,
    id: undefined,
  })
  const given = reactions.map((each, i) =>
    withoutId(reactionToInteraction(each, lookup, source, `${path}[${i}]`, errors, overlays)),
  )
  const live = liveInteractions(existing)
  const untouched = live.map((each) => withoutId(roundTripInteraction(each, lookup, source)))
  return applyPartialWrite<EnginePrototypeInteraction[]>('PrototypeInteraction', live, untouched, given).map(
    (each) => ({ ...each, id: each.id ?? lookup.newId() }),
  )
}

/** Whether a list contains interactions in the document's format instead of reactions. */
export const isDocShape = (list: readonly unknown[]): boolean =>
  list.length > 0 && list.every((each) => isInputRecord(each) && 'event' in each && !('trigger' in each))

/** Checks interactions in the document's format. Those without an id get a new one. */
export const parseDocumentInteractions = (
  list: readonly unknown[],
  lookup: DocumentLookup,
  path: string,
  errors: string[],
): EnginePrototypeInteraction[] =>
  list.flatMap((each, i) => {
    const read = lookup.record('PrototypeInteraction', each, `${path}[${i}]`, errors)
    return read ? [{ id: lookup.newId(), ...(read as EnginePrototypeInteraction) }] : []
  })
