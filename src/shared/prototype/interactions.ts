import { parseVariantName } from '../components/variants.ts'
import { t } from '../i18n/index.ts'
import { type EnginePrototypeInteraction, type GUID, type GuidText, guidKey } from '../schema/index.ts'
import {
  type ActionKind,
  actionKind,
  actionLabel,
  actionOfKind,
  isVideoAction,
  mediaChoiceLabel,
  takesDestination,
} from './actions.ts'
import { keyTriggerLabel } from './key-triggers.ts'
import { formatMediaTime } from './media-time.ts'
import { triggerLabel } from './triggers.ts'

/** A layer's list of interactions, and how each reads in a line. */

type Maybe<T> = readonly T[] | null | undefined

/** Removed interactions stay in the list, behind the others; nobody sees or counts them. */
export const liveInteractions = <I extends { isDeleted?: boolean }>(list: Maybe<I>): I[] =>
  (list ?? []).filter(({ isDeleted }) => !isDeleted)

/** The list to write for a layer whose live interactions change; null when nothing remains. */
export function withLiveInteractions<I extends { isDeleted?: boolean }>(
  stored: Maybe<I>,
  live: readonly I[],
): I[] | null {
  const list = [...live, ...(stored ?? []).filter(({ isDeleted }) => isDeleted)]
  return list.length > 0 ? list : null
}

/** Where an interaction is among the live ones now: found by its id where it has one, as those before it may be gone. */
export const placeOf = (
  live: readonly { id?: GUID | GuidText }[],
  { id, index }: { id?: GuidText; index: number },
): number =>
  id ? live.findIndex((each) => (typeof each.id === 'object' ? guidKey(each.id) : each.id) === id) : index

export const newInteraction = (id: GuidText): EnginePrototypeInteraction => ({
  id,
  stateManagementVersion: 1,
  event: { interactionType: 'ON_CLICK' },
  actions: [actionOfKind('NAVIGATE')],
})

/** The trigger in a word or two. English for `t`, except where it holds a key or a time: then it is translated. */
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

/** "Large, Hover" of "Size=Large, State=Hover". */
export const variantValueText = (name: string): string =>
  parseVariantName(name)
    ?.map(([, value]) => value)
    .join(', ') ?? name

export interface InteractionSummary {
  trigger: string
  /** A kind's label or "None" is English for `t`; anything else is shown as it stands. */
  action: string
  kind: ActionKind
}

/** The line of an interaction in a list: it tells of its first action. */
export function interactionSummary(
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
      return kind === 'CHANGE_TO' ? variantValueText(name) : name
    }
    if (kind === 'URL') return first?.connectionURL?.replace(/^[a-z][a-z\d+.-]*:\/\//i, '') || 'None'
    return first && isVideoAction(kind) ? mediaChoiceLabel(first) : actionLabel(kind)
  }
}

/** A name that no flow of the page has. */
export function nextFlowName(taken: Iterable<string>): string {
  const names = new Set(taken)
  let number = 1
  while (names.has(`Flow ${number}`)) number++
  return `Flow ${number}`
}
