import { deepEqual } from '../document/index.ts'
import {
  type EnginePrototypeInteraction,
  type GUID,
  type GuidText,
  guidKey,
  type PrototypeInteraction,
} from '../schema/index.ts'
import { normalizeTriggerType } from './triggers.ts'

/** Interactions that an instance inherits from its component, combined with the instance's own changes. */

type InteractionList = readonly PrototypeInteraction[] | undefined
/** An interaction as stored in documents, or as returned by the engine. */
type Interaction = PrototypeInteraction | EnginePrototypeInteraction

const idOf = ({ id }: { id?: GUID | GuidText }) => (typeof id === 'object' ? guidKey(id) : id)

/** Whether two interactions have the same trigger, so that one user action would start both. */
const haveSameTrigger = ({ event: a }: Interaction, { event: b }: Interaction) =>
  normalizeTriggerType(a) === normalizeTriggerType(b) &&
  deepEqual(a?.keyTrigger?.keyCodes, b?.keyTrigger?.keyCodes) &&
  a?.mediaHitTime === b?.mediaHitTime

export const areInteractionsEqual = (a: Interaction, b: Interaction): boolean =>
  idOf(a) === idOf(b) &&
  !a.isDeleted === !b.isDeleted &&
  deepEqual(a.event, b.event) &&
  deepEqual(a.actions, b.actions)

/**
 * Returns the component's interactions with the instance's changes applied. An interaction of the instance replaces one
 * with the same id, or one with the same trigger.
 */
export function mergeInheritedInteractions(
  inherited: InteractionList,
  own: InteractionList,
): PrototypeInteraction[] {
  // In older documents, an empty list means that the instance has no interactions at all.
  if (own?.length === 0) return []
  const known = new Map((own ?? []).map((each) => [idOf(each), each]))
  const answered = (each: PrototypeInteraction) =>
    own?.some((mine) => !mine.isDeleted && haveSameTrigger(mine, each))
  const list: PrototypeInteraction[] = []
  for (const each of inherited ?? []) {
    const id = idOf(each)
    const mine = id === undefined ? undefined : known.get(id)
    if (mine) {
      list.push(mine)
      known.delete(id)
    } else if (!answered(each)) list.push(each)
  }
  const rest = new Set(known.values())
  return [...list, ...(own ?? []).filter((each) => rest.has(each))]
}

/**
 * Whether an instance's own interaction replaces one of its component's. This happens if both have the same trigger.
 */
export const replacesInheritedInteraction = (inherited: readonly Interaction[], own: Interaction): boolean =>
  !inherited.some((each) => areInteractionsEqual(each, own)) &&
  inherited.some((each) => !each.isDeleted && idOf(each) !== idOf(own) && haveSameTrigger(each, own))

/**
 * Returns the interactions that an instance has to store after a user changed the list `displayed` to `edited`. These
 * are the changed and added ones, and the removed ones, which are marked as deleted. Returns undefined if the instance
 * doesn't differ from its component.
 */
export function createInteractionOverrides(
  displayed: InteractionList,
  own: InteractionList,
  edited: InteractionList,
): PrototypeInteraction[] | undefined {
  const mine = new Set((own ?? []).map(idOf))
  const inherited = (displayed ?? []).filter((each) => !mine.has(idOf(each)))
  const left = new Set((edited ?? []).map(idOf))
  const changed = (edited ?? []).filter(
    (each) => !inherited.some((theirs) => areInteractionsEqual(theirs, each)),
  )
  const lost = (displayed ?? []).filter((each) => !left.has(idOf(each)))
  const list = [...changed, ...lost.map((each) => ({ ...each, isDeleted: true }))]
  return list.length ? list : undefined
}
