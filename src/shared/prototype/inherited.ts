import { sameValue } from '../document/index.ts'
import {
  type EnginePrototypeInteraction,
  type GUID,
  type GuidText,
  guidKey,
  type PrototypeInteraction,
} from '../schema/index.ts'
import { triggerType } from './triggers.ts'

/** What an instance's layer has of its component's interactions: they stay the component's until the instance says otherwise. */

type List = readonly PrototypeInteraction[] | undefined
/** As documents hold it, or as the engine hands it out. */
type Interaction = PrototypeInteraction | EnginePrototypeInteraction

const idOf = ({ id }: { id?: GUID | GuidText }) => (typeof id === 'object' ? guidKey(id) : id)

/** Both would answer to the same thing that people do. */
const sameTrigger = ({ event: a }: Interaction, { event: b }: Interaction) =>
  triggerType(a) === triggerType(b) &&
  sameValue(a?.keyTrigger?.keyCodes, b?.keyTrigger?.keyCodes) &&
  a?.mediaHitTime === b?.mediaHitTime

export const sameInteractionAs = (a: Interaction, b: Interaction): boolean =>
  idOf(a) === idOf(b) &&
  !a.isDeleted === !b.isDeleted &&
  sameValue(a.event, b.event) &&
  sameValue(a.actions, b.actions)

/** The component's interactions with an instance's own laid over them: by their ids, and by what sets them off. */
export function withInherited(theirs: List, own: List): PrototypeInteraction[] {
  // older documents say so that an instance does without any
  if (own?.length === 0) return []
  const known = new Map((own ?? []).map((each) => [idOf(each), each]))
  const answered = (each: PrototypeInteraction) =>
    own?.some((mine) => !mine.isDeleted && sameTrigger(mine, each))
  const list: PrototypeInteraction[] = []
  for (const each of theirs ?? []) {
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

/** Whether one of an instance's own leaves another of its component's without effect: they have one trigger. */
export const replacesInherited = (theirs: readonly Interaction[], mine: Interaction): boolean =>
  !theirs.some((each) => sameInteractionAs(each, mine)) &&
  theirs.some((each) => !each.isDeleted && idOf(each) !== idOf(mine) && sameTrigger(each, mine))

/**
 * What an instance keeps of a list that somebody made of the `shown` one: what it changed and added, and marks for what
 * it lost. Nothing when all is as in the component.
 */
export function ownOf(shown: List, own: List, next: List): PrototypeInteraction[] | undefined {
  const mine = new Set((own ?? []).map(idOf))
  const inherited = (shown ?? []).filter((each) => !mine.has(idOf(each)))
  const left = new Set((next ?? []).map(idOf))
  const changed = (next ?? []).filter((each) => !inherited.some((theirs) => sameInteractionAs(theirs, each)))
  const lost = (shown ?? []).filter((each) => !left.has(idOf(each)))
  const list = [...changed, ...lost.map((each) => ({ ...each, isDeleted: true }))]
  return list.length ? list : undefined
}
