import { ChangedMap } from '../../shared/changed-map.ts'
import {
  applyStructure,
  cycleFrom,
  hasMoved,
  isRepeat,
  KEPT,
  laidIn,
  notePlacings,
  Places,
  type Placing,
  type Placings,
  STILL,
  type Structure,
  sourceOf,
} from '../../shared/document/index.ts'
import { multiply } from '../../shared/geometry/matrix.ts'
import {
  type GuidText,
  guidKey,
  type Matrix,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import { type Housing, type Moves, meantIn, noteMeant } from './housing.ts'

/** Where everything lies in a room, and where what is gone lay. */
export interface RoomTree extends Housing {
  tree: Structure
  gone: Structure
  moves: Moves
}

/** Who changes something without having heard of others' changes missed none before the last so many. */
const MOST_MISSED = 100

/** `frame` is the message's number in the room. */
export function followRoom(room: RoomTree, message: Message, frame = 0): RoomTree {
  const moved = frame > 0 ? movedIn(room, [message], frame) : placedIn(room, message)
  const meant = meantIn(room, message)
  followTree(room, message)
  noteMeant(room, message, meant)
  noteMoves(room, moved, frame === 0 && !isRepeat(message))
  return room
}

/** Of moves whose numbers nobody knows: what the room has by the frame that was `heard` last is as new as that. */
export function stampMoves({ moves }: RoomTree, heard: number) {
  for (const [key, { frame, place, isUnnumbered }] of moves)
    if (isUnnumbered) moves.set(key, { frame: Math.max(frame, heard), place })
}

/** The same for a message whose number nobody knows: what it places may have been there already. */
function placedIn({ moves }: RoomTree, message: Message): Map<GuidText, number> {
  const placed = new Map<GuidText, number>()
  if (message.ackID === STILL) return placed
  const laid = laidIn(message)
  for (const { guid, phase, transform } of message.nodeChanges ?? []) {
    const key = guid && !phase && transform && guidKey(guid)
    if (!key || laid.get(key)?.fields.includes('transform')) continue
    const last = moves.get(key)?.frame ?? 0
    const source = sourceOf(message, last)
    if (source >= last) placed.set(key, source)
  }
  return placed
}

function noteMoves({ places, moves }: RoomTree, moved: ReadonlyMap<GuidText, number>, isUnnumbered: boolean) {
  const now = new Places(places)
  // thousands may lie in one layer
  const spaces = new Map<GuidText, Matrix | undefined>()
  for (const [key, frame] of moved) {
    const { transform, parentIndex } = places.get(key) ?? {}
    const parent = parentIndex && guidKey(parentIndex.guid)
    if (parent && !spaces.has(parent)) spaces.set(parent, now.spaceOf([parent, ...now.around(parent)]))
    const space = parent && spaces.get(parent)
    moves.set(key, {
      frame,
      place: transform && space ? multiply(space, transform) : transform,
      isUnnumbered,
    })
  }
}

function followTree(room: RoomTree, message: Message) {
  for (const { guid, phase } of message.nodeChanges ?? []) {
    const key = guid && guidKey(guid)
    if (phase === 'REMOVED' && key && room.tree.has(key)) room.gone.set(key, room.tree.get(key)!)
  }
  applyStructure(room.tree, message)
}

export function roomTreeOf(messages: Iterable<Message>): RoomTree {
  const room: RoomTree = {
    tree: new Map(),
    gone: new Map(),
    places: new Map(),
    misplaced: new Map(),
    moves: new Map(),
  }
  const last: Message[] = []
  for (const message of messages) {
    last.push(message)
    if (last.length <= MOST_MISSED) continue
    const known = last.shift()!
    followTree(room, known)
    notePlacings(room.places, known)
  }
  for (const message of last) followRoom(room, message)
  return room
}

interface Housed extends Housing {
  /** The layers that were left where they showed, in or beside something misplaced. */
  misread: Set<GuidText>
}

/** Where messages behind each other put layers. */
export function housedBy(room: RoomTree, messages: readonly Message[]): Housed {
  const housed: Housed = { places: new Map(), misplaced: new Map(), misread: new Set() }
  let before = room
  for (const [i, message] of messages.entries()) {
    const meant = meantIn(before, message)
    noteMeant(housed, message, meant)
    for (const [key, { isMisread }] of meant) if (isMisread) housed.misread.add(key)
    if (i === messages.length - 1) break
    if (before === room) before = copyOf(room)
    followRoom(before, message)
  }
  return housed
}

const copyOf = ({ tree, gone, places, misplaced, moves }: RoomTree): RoomTree => ({
  tree: new ChangedMap(tree),
  gone: new ChangedMap(gone),
  places: new ChangedMap(places),
  misplaced: new ChangedMap(misplaced),
  moves: new ChangedMap(moves),
})

/** The layers that somebody moved with these messages, and nobody later, with the frame that first did. */
export function movedIn(room: RoomTree, messages: readonly Message[], frame: number): Map<GuidText, number> {
  const moved = new Map<GuidText, number>()
  if (frame === 0) return moved
  const before = new Places(room.places, room.misplaced)
  const after = new Places(room.places, room.misplaced, messages.reduce(notePlacings, new Map()))
  for (const message of messages) {
    if (message.ackID === STILL) continue
    const given = notePlacings(new Map(), message)
    for (const [key, placing] of given) {
      const source = sourceOf(message, frame)
      if (placing.phase || !isPlaced(placing)) continue
      if (source < (moved.get(key) ?? room.moves.get(key)?.frame ?? 0)) continue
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
