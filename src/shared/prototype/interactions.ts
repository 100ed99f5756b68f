import { parseVariantName } from '../components/variants.ts'
import { t } from '../i18n/index.ts'
import { type EnginePrototypeInteraction, type GUID, type GuidText, guidKey } from '../schema/index.ts'
import {
  type ActionKind,
  actionKind,
  actionLabel,
  createActionOfKind,
  isVideoAction,
  takesDestination,
  videoActionLabel,
} from './actions.ts'
import { keyTriggerLabel } from './key-triggers.ts'
import { triggerLabel } from './triggers.ts'
import { formatMediaTime } from './video-time.ts'

/** Reads and edits a layer's list of interactions, and describes each interaction in one line. */

type Maybe<T> = readonly T[] | null | undefined

/**
 * Returns the interactions that aren't deleted. Deleted ones stay at the end of a layer's list, but are never shown or
 * counted.
 */
export const liveInteractions = <I extends { isDeleted?: boolean }>(list: Maybe<I>): I[] =>
  (list ?? []).filter(({ isDeleted }) => !isDeleted)

/**
 * Returns the list to store after a layer's live interactions changed: the live ones, then those marked as deleted.
 * Null if the list is empty.
 */
export function replaceLiveInteractions<I extends { isDeleted?: boolean }>(
  stored: Maybe<I>,
  newLiveInteractions: readonly I[],
): I[] | null {
  const list = [...newLiveInteractions, ...(stored ?? []).filter(({ isDeleted }) => isDeleted)]
  return list.length > 0 ? list : null
}

/**
 * Returns the current index of an interaction in the list of live ones, or -1 if it was removed. Interactions are found
 * by their id, because the index changes when others are removed. Only an interaction without an id is assumed to have
 * kept its `index`.
 */
export const indexOfInteraction = (
  live: readonly { id?: GUID | GuidText }[],
  { id, index }: { id?: GuidText; index: number },
): number =>
  id ? live.findIndex((each) => (typeof each.id === 'object' ? guidKey(each.id) : each.id) === id) : index

export const createDefaultInteraction = (id: GuidText): EnginePrototypeInteraction => ({
  id,
  stateManagementVersion: 1,
  event: { interactionType: 'ON_CLICK' },
  actions: [createActionOfKind('NAVIGATE')],
})

/**
 * Returns a short name of the interaction's trigger. Names that contain a key or a time are already translated; all
 * others are English texts to translate with `t`.
 */
export function triggerShortLabel({ event }: EnginePrototypeInteraction): string {
  const type = event?.interactionType ?? 'ON_CLICK'
  switch (type) {
    case 'ON_CLICK':
      return 'Click'
    case 'ON_DOUBLE_CLICK':
      return 'Double click'
    case 'DRAG':
      return 'Drag'
    case 'ON_HOVER':
      return 'Hover'
    case 'ON_PRESS':
      return 'Press'
    case 'AFTER_TIMEOUT':
      return 'Delay'
    case 'ON_MEDIA_END':
      return 'Video ends'
    case 'ON_MEDIA_HIT':
      return t('Video hits {time}', { time: formatMediaTime(event?.mediaHitTime ?? 0) })
    case 'ON_KEY_DOWN': {
      const key = keyTriggerLabel(event?.keyTrigger?.keyCodes)
      return key ? t('Key ({key})', { key }) : 'Key'
    }
    default:
      return triggerLabel(type)
  }
}

/** Returns the values in a variant's name: "Large, Hover" for "Size=Large, State=Hover". */
export const variantValuesLabel = (variantName: string): string =>
  parseVariantName(variantName)
    ?.map(([, value]) => value)
    .join(', ') ?? variantName

export interface InteractionSummary {
  trigger: string
  /**
   * What the interaction does. Labels such as "None" are English texts to translate with `t`; names of layers and URLs
   * are shown unchanged.
   */
  action: string
  kind: ActionKind
}

/** Describes an interaction in one line of a list, by its trigger and its first action. */
export function summarizeInteraction(
  interaction: EnginePrototypeInteraction,
  nameOf: (id: GuidText) => string | null,
): InteractionSummary {
  const [first] = interaction.actions ?? []
  const kind = actionKind(first)
  return { trigger: triggerShortLabel(interaction), action: actionText(), kind }

  function actionText(): string {
    if (first && takesDestination(kind)) {
      const name = first.transitionNodeID ? nameOf(first.transitionNodeID) : null
      if (name === null) return 'None'
      return kind === 'CHANGE_TO' ? variantValuesLabel(name) : name
    }
    if (kind === 'URL') return first?.connectionURL?.replace(/^[a-z][a-z\d+.-]*:\/\//i, '') || 'None'
    return first && isVideoAction(kind) ? videoActionLabel(first) : actionLabel(kind)
  }
}

/** Returns the first unused name in the series "Flow 1", "Flow 2" and so on. */
export function nextFlowName(usedNames: Iterable<string>): string {
  const names = new Set(usedNames)
  let number = 1
  while (names.has(`Flow ${number}`)) number++
  return `Flow ${number}`
}
