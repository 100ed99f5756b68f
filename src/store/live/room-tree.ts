import {
  applyStructure,
  cycleFrom,
  hasMoved,
  KEPT,
  notePlacings,
  Places,
  type Placing,
  type Placings,
  STILL,
  type Structure,
  sourceOf,
} from '../../shared/document/index.ts'
import { type GuidText, guidKey, type Message, type NodeChange } from '../../shared/schema/index.ts'

/** Where everything lies in a room, and where what is gone lay. */
export interface RoomTree {
  tree: Structure
  gone: Structure
  places: Placings
  /** By layer, the last frame that gave it another place on its page: whoever repeats an older one doesn't know of that. */
  moves: Map<GuidText, number>
}

/** `frame` is the message's number in the room. */
export function followRoom(room: RoomTree, message: Message, frame = 0): RoomTree {
  for (const [key, source] of movedIn(room, [message], frame)) room.moves.set(key, source)
  for (const { guid, phase } of message.nodeChanges ?? []) {
    const key = guid && guidKey(guid)
    if (phase === 'REMOVED' && key && room.tree.has(key)) room.gone.set(key, room.tree.get(key)!)
  }
  applyStructure(room.tree, message)
  notePlacings(room.places, message)
  return room
}

export function roomTreeOf(messages: Iterable<Message>): RoomTree {
  const room: RoomTree = { tree: new Map(), gone: new Map(), places: new Map(), moves: new Map() }
  for (const message of messages) followRoom(room, message)
  return room
}

/** The layers that somebody moved with these messages, and nobody later, with the frame that first did. */
export function movedIn(room: RoomTree, messages: readonly Message[], frame: number): Map<GuidText, number> {
  const moved = new Map<GuidText, number>()
  if (frame === 0) return moved
  const before = new Places(room.places)
  const after = new Places(room.places, messages.reduce(notePlacings, new Map()))
  for (const message of messages) {
    if (message.ackID === STILL) continue
    const given = notePlacings(new Map(), message)
    for (const [key, placing] of given) {
      const source = sourceOf(message, frame)
      if (placing.phase || !isPlaced(placing)) continue
      if (source < (moved.get(key) ?? room.moves.get(key) ?? 0)) continue
      // where somebody put it was told wrongly before
      const isMoved = message.ackID === KEPT || isPutInside(given, after, key) || hasMoved(before, after, key)
      if (isMoved) moved.set(key, source)
    }
  }
  return moved
}

/**
 * Whether a change moves a layer in what it lies in, and nothing around that: so it does on the page, though it may lie there
 * already for those who heard of others' changes first.
 */
export function isPutInside(given: Placings, after: Places, key: GuidText): boolean {
  const { transform, isLaid, parentIndex } = given.get(key) ?? {}
  if (!transform || isLaid || parentIndex || after.isInFlow(key)) return false
  return !after.around(key).some((each) => given.get(each)?.transform || given.get(each)?.parentIndex)
}

/** Whether somebody may have given it another place: layout alone didn't. */
export const isPlaced = ({ transform, isLaid, isPut }: Placing): boolean =>
  !!isPut || (!!transform && !isLaid)

/** Moves a layer in the tree, unless its new parent is gone or lies in it. */
export function fits(tree: Structure, { guid, parentIndex }: NodeChange): boolean {
  const key = guidKey(guid!)
  const before = tree.get(key)
  if (before === undefined || !tree.has(guidKey(parentIndex!.guid))) return false
  tree.set(key, parentIndex!)
  if (!cycleFrom(tree, key)) return true
  tree.set(key, before)
  return false
}
