// Two sides may each do something sound to a document's tree and break it together, or one moves a layer that the other
// puts into another frame. The room orders one side behind the other: that side's copy works out here what has to follow.
import {
  applyStructure,
  cycleFrom,
  hasMoved,
  isNear,
  isRepeat,
  KEPT,
  notePlacings,
  Places,
  type Placings,
  pageForLost,
  placeAsSeen,
  repairStructure,
  repeatOf,
  STILL,
  type Structure,
  sameValue,
  sourceOf,
  structureTouched,
} from '../../shared/document/index.ts'
import { isMotion } from '../../shared/document/kinds.ts'
import {
  compareKeys,
  DOCUMENT_GUID,
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type Message,
  type NodeChange,
  parseGuid,
} from '../../shared/schema/index.ts'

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
function movedIn(room: RoomTree, messages: readonly Message[], frame: number): Map<GuidText, number> {
  const moved = new Map<GuidText, number>()
  if (frame === 0) return moved
  const before = new Places(room.places)
  const after = new Places(room.places, messages.reduce(notePlacings, new Map()))
  for (const message of messages)
    for (const { guid, phase, transform } of (message.ackID !== STILL && message.nodeChanges) || []) {
      const key = guid && transform && !phase && guidKey(guid)
      const source = sourceOf(message, frame)
      if (!key || source < (moved.get(key) ?? room.moves.get(key) ?? 0)) continue
      // where somebody put it was told wrongly before
      if (message.ackID === KEPT || hasMoved(before, after, key)) moved.set(key, source)
    }
  return moved
}

/** Where this copy's changes say that nodes lie. */
export interface Mine {
  all: Placings
  /** Without what only follows from others' changes. */
  meant: Placings
}

export interface Crossing {
  /** Without either side's changes. */
  room: RoomTree
  theirs: readonly Message[]
  /** The last number of theirs in the room. */
  frame: number
  /** The room orders these behind the others. */
  mine: readonly Message[]
  places: Mine
}

/** The layers that one side may have moved while the other put them into another parent. */
export function crossingKeys({ all, meant }: Mine, theirs: Placings): GuidText[] {
  const isMet = (key: GuidText) => {
    const [mine, other] = [all.get(key), theirs.get(key)]
    if (!mine || !other || mine.phase || other.phase) return false
    const { parentIndex, transform } = meant.get(key) ?? {}
    const isNewer = (other.transform && !transform) || (other.parentIndex && !parentIndex)
    return !!isNewer || (!!(mine.parentIndex ?? other.parentIndex) && !!(mine.transform ?? other.transform))
  }
  return [...(all.size < theirs.size ? all : theirs).keys()].filter(isMet)
}

/** What has to follow both sides' changes, as messages, what has to be told again of the tree, and the tree then. */
export function settleCrossing(crossing: Crossing) {
  const { room, theirs, mine } = crossing
  const ordered: Structure = new Map(room.tree)
  for (const each of theirs) applyStructure(ordered, each)
  const tree: Structure = new Map(ordered)
  for (const each of mine) applyStructure(tree, each)
  const touched = structureTouched(mine)
  const ancestry = new Map([...room.gone, ...room.tree])
  const repair = repairStructure({ local: tree, room: ordered, ancestry, ...touched })
  // nobody sees what lies beside the pages
  const found = repair.corrections.filter(({ parentIndex }) => !isDocument(parentIndex))
  applyStructure(tree, { nodeChanges: found })
  for (const each of ontoPage(tree, touched)) found.push(each)
  const corrections = inSight(found, tree, crossing)
  const messages = [...new Set(corrections.values())].map((ackID) => ({
    ackID,
    nodeChanges: [...corrections.keys()].filter((change) => corrections.get(change) === ackID),
  }))
  for (const each of messages) applyStructure(tree, each)
  return { messages, reasserts: repair.reasserts, tree }
}

/**
 * The corrections with places, and the `ackID` that each goes out with: whoever moved a layer last sees it where they left
 * it. Keyframes go with their layer.
 */
function inSight(
  found: readonly NodeChange[],
  tree: Structure,
  { room, theirs, frame, mine, places }: Crossing,
): Map<NodeChange, number> {
  const noted = (messages: readonly Message[]) => messages.reduce(notePlacings, new Map() as Placings)
  const [others, given] = [noted(theirs), noted([{ nodeChanges: [...found] }])]
  const moved = movedIn(room, theirs, frame)
  const isNew = !theirs.some(isRepeat)
  const before = new Places(room.places)
  const asMine = new Places(room.places, places.all)
  const asTheirs = new Places(room.places, others)
  const now = new Places(room.places, others, places.all, given)
  const corrections = new Map(found.map((change) => [guidKey(change.guid!), change]))
  const ackIDs = new Map<GuidText, number>()
  const correct = (change: NodeChange) => {
    corrections.set(guidKey(change.guid!), change)
    notePlacings(given, { nodeChanges: [change] })
  }
  const keys = new Set([...corrections.keys(), ...crossingKeys(places, others)])
  const own = movedHere(room, mine, keys)
  // what lies in a layer counts from its new place
  const depths = new Map([...keys].map((key) => [key, now.around(key).length]))
  for (const key of [...keys].sort((a, b) => depths.get(a)! - depths.get(b)!)) {
    const placing = now.at(key)
    if (!placing || !now.has(key)) continue
    const corrected = corrections.get(key)
    if (corrected && isMotion(placing.type)) {
      for (const each of below(tree, key)) correct({ guid: parseGuid(each), phase: 'REMOVED' })
      continue
    }
    const [mine, other] = [places.meant.get(key), others.get(key)]
    const known = room.moves.get(key) ?? 0
    const source = moved.get(key) ?? known
    // others may have moved it after what is only kept here
    const isMine = own.moved.has(key) || (own.kept.has(key) && source <= known)
    const isTheirs = !isMine && (moved.has(key) || (!before.has(key) && !places.all.has(key)))
    let { parentIndex } = placing
    if (!corrected && other?.parentIndex && isNew) {
      // both moved it: the later one's place counts, and what that is in
      const isBoth = isMine && moved.has(key)
      const wanted = isBoth ? asMine.at(key)!.parentIndex : !mine?.parentIndex && other.parentIndex
      if (wanted && fits(tree, { guid: parseGuid(key), parentIndex: wanted })) parentIndex = wanted
    }
    const placed: NodeChange = { guid: parseGuid(key), parentIndex }
    if (parentIndex !== placing.parentIndex) notePlacings(given, { nodeChanges: [placed] })
    const transform = placeAsSeen(isTheirs ? asTheirs : asMine, now, key)
    const isSame = !transform || (!!placing.transform && isNear(placing.transform, transform))
    if (!corrected && isSame && sameValue(parentIndex, placing.parentIndex)) continue
    // a place says nothing without what it is in
    correct({ ...placed, ...(transform && { transform }) })
    ackIDs.set(key, isMine ? KEPT : repeatOf(source))
  }
  return new Map([...corrections].map(([key, change]) => [change, ackIDs.get(key) ?? KEPT]))
}

/**
 * Which of some layers this copy's changes moved on their page, and didn't only put into something else, and which they
 * only kept where the room has them from an earlier change of this copy.
 */
function movedHere(room: RoomTree, mine: readonly Message[], keys: ReadonlySet<GuidText>) {
  const [moved, kept] = [new Set<GuidText>(), new Set<GuidText>()]
  const made: Placings = new Map()
  const before = new Places(room.places, made)
  for (const message of mine) {
    const given = notePlacings(new Map(), message)
    const after = new Places(room.places, made, given)
    const placed = [...given].flatMap(([key, { phase, transform }]) =>
      transform && phase !== 'REMOVED' && keys.has(key)
        ? { key, isNew: !before.has(key), hasMoved: hasMoved(before, after, key) }
        : [],
    )
    notePlacings(made, message)
    for (const { key, isNew, hasMoved } of placed) {
      // from here on it is where somebody else put it, where anybody did
      if (isRepeat(message)) {
        if (sourceOf(message, 0) > 0) for (const each of [moved, kept]) each.delete(key)
      } else if (message.ackID === KEPT) kept.add(key)
      else if (isNew || (!message.ackID && hasMoved)) moved.add(key)
    }
  }
  return { moved, kept }
}

/** A node and all that lies in it, the innermost first. */
function below(tree: Structure, top: GuidText): GuidText[] {
  const found = new Set([top])
  for (let size = 0; size < found.size; ) {
    size = found.size
    for (const [key, place] of tree) if (place && found.has(guidKey(place.guid))) found.add(key)
  }
  return [...found].reverse()
}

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

const DOCUMENT = guidKey(DOCUMENT_GUID)
const isDocument = (place: NodeChange['parentIndex'] | null) => !!place && guidKey(place.guid) === DOCUMENT
const INTERNAL = guidKey(INTERNAL_CANVAS_GUID)

/** Where nobody knows any more what a lost parent lay in, the first page takes what this copy's changes leave loose. */
function ontoPage(tree: Structure, mine: ReturnType<typeof structureTouched>): NodeChange[] {
  const loose = [...tree].filter(([key, place]) => {
    const parent = place && guidKey(place.guid)
    return parent !== null && !tree.has(parent) && (mine.placed.has(key) || mine.removed.has(parent))
  })
  if (loose.length === 0) return []
  const pages = [...tree]
    .filter(([key, place]) => isDocument(place) && key !== INTERNAL)
    .sort(([, a], [, b]) => compareKeys(a!.position ?? '', b!.position ?? ''))
  const page = pageForLost(pages.map(([key]) => key))
  if (!page) return []
  return loose.map(([key, place]) => ({
    guid: parseGuid(key),
    parentIndex: { guid: parseGuid(page), position: place!.position },
  }))
}
