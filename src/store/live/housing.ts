// Whoever sends a change may not have heard of others' changes that the room has ordered before it. So for a moment records
// say of some layers where nobody sees them, until those who know both sides mend that. Nothing may be worked out from there.
import {
  hasMoved,
  isNear,
  isRepeat,
  notePlacings,
  Places,
  type Placings,
  placeAsSeen,
  STILL,
  sourceOf,
} from '../../shared/document/index.ts'
import {
  type GuidText,
  guidKey,
  type Matrix,
  type Message,
  type ParentIndex,
} from '../../shared/schema/index.ts'

/** Where changes put layers. */
export interface Housing {
  /** As people mean it. */
  places: Placings
  /** What the records say instead, until somebody mends that. */
  misplaced: Placings
}

/** By layer, the last frame that gave it another place on its page: whoever repeats an older one doesn't know of that. */
export type Moves = Map<GuidText, Move>

interface Move {
  frame: number
  /** Where on its page the layer was put. */
  place: Matrix | undefined
  /** Nobody knows its number yet: `frame` is an earlier one. */
  isUnnumbered?: boolean
}

interface Meaning {
  place: Matrix | undefined
  stored: Matrix | undefined
  /** Set for a move that would put the layer into itself: the parent that the layer keeps, and the one that its record names. */
  parents?: { kept: ParentIndex; stored: ParentIndex }
  /** It was left where it showed, in or beside something misplaced. */
  isMisread: boolean
}
type Meant = Map<GuidText, Meaning>

/**
 * The places that a message leaves as they were on the page though it says others, or says them of something else: whoever
 * sent it hadn't heard of all that came before.
 */
export function meantIn(room: Housing & { moves: Moves }, message: Message): Meant {
  const meant: Meant = new Map()
  if (!message.nodeChanges?.some(({ phase, parentIndex }) => !phase && parentIndex)) return meant
  const given = notePlacings(new Map(), message)
  const [before, after] = [new Places(room.places), new Places(room.places, given)]
  const isMisread = misreadIn(room, message, given)
  const isUnaware = (key: GuidText) => {
    const move = room.moves.get(key)
    if (!move) return false
    if (isRepeat(message)) return sourceOf(message, 0) < move.frame
    return message.ackID === STILL && isOutdated(move, after.onPage(key), before.onPage(key))
  }
  for (const [key, { phase, parentIndex, transform }] of given) {
    const { parentIndex: home, phase: last } = room.places.get(key) ?? {}
    // of what is gone it stays known where it lay last
    if (phase || !parentIndex || !home || last === 'REMOVED') continue
    if (guidKey(home.guid) !== guidKey(parentIndex.guid) && after.isInItself(key)) {
      // an earlier move put the new parent into this layer, so the sender will take this move back
      const [place, record] = [before.at(key)?.transform, new Places(room.places, room.misplaced).at(key)]
      const parents = { kept: home, stored: parentIndex }
      meant.set(key, { place, stored: transform ?? record?.transform, parents, isMisread: false })
      given.set(key, { ...given.get(key), parentIndex: home, transform: place })
      continue
    }
    const isShown = !!transform && isMisread(key)
    const isUntold = !transform && guidKey(home.guid) !== guidKey(parentIndex.guid)
    const isLeft = isShown || isUntold || (!!transform && isUnaware(key))
    const place = isLeft && !after.isInFlow(key) && placeAsSeen(before, after, key)
    if (!place) continue
    const stored = transform ?? new Places(room.places, room.misplaced).at(key)?.transform
    meant.set(key, { place, stored, isMisread: isShown })
    given.set(key, { ...given.get(key), transform: place })
  }
  return meant
}

/** Whether a message leaves a layer where it showed, in or beside something that lies elsewhere than it showed. */
function misreadIn(
  { places, misplaced }: Housing,
  message: Message,
  given: Placings,
): (key: GuidText) => boolean {
  if (misplaced.size === 0 || message.ackID !== STILL) return () => false
  const said = new Map(given)
  const [shown, left] = [new Places(places, misplaced), new Places(places, misplaced, said)]
  const [before, after] = [new Places(places), new Places(places, said)]
  return (key) => !hasMoved(shown, left, key) && hasMoved(before, after, key)
}

/** Whether a place was read before the layer was moved. Where only something around it was moved since, it counts. */
const isOutdated = ({ place: put }: Move, said?: Matrix, now?: Matrix): boolean =>
  !!put && !!said && !!now && !isNear(said, now) && !isNear(said, put)

export function noteMeant({ places, misplaced }: Housing, message: Message, meant: Meant) {
  for (const { guid, phase, transform, parentIndex } of message.nodeChanges ?? []) {
    const key = guid && guidKey(guid)
    const last = key && misplaced.get(key)
    if (!last) continue
    if (phase || transform) misplaced.delete(key)
    else if (parentIndex) misplaced.set(key, { transform: last.transform })
  }
  notePlacings(places, message)
  for (const [key, { place, stored, parents }] of meant) {
    misplaced.set(key, { transform: stored, ...(parents && { parentIndex: parents.stored }) })
    places.set(key, {
      ...places.get(key),
      transform: place,
      ...(parents && { parentIndex: parents.kept }),
    })
  }
}
