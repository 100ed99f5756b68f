// Somebody deletes a frame while a colleague takes a layer out of it. For them it wasn't in there any more: it stays where
// they put it, with all that lies in it.
import {
  asCreated,
  KEPT,
  NodeTable,
  notePlacings,
  type Placing,
  type Placings,
  rebaseBlobIndices,
  STILL,
  type structureTouched,
  type Touched,
  withoutDerived,
} from '../../shared/document/index.ts'
import {
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type Message,
  MODEL,
  type NodeChange,
} from '../../shared/schema/index.ts'

/** Components that something still shows are hidden away instead of removed. */
const isDeletion = ({ phase, isSoftDeleted }: NodeChange) => phase === 'REMOVED' || !!isSoftDeleted
const HIDDEN = guidKey(INTERNAL_CANVAS_GUID)
const isHidden = ({ parentIndex }: Placing) => !!parentIndex && guidKey(parentIndex.guid) === HIDDEN

const removedIn = ({ nodeChanges = [] }: Message): Set<GuidText> =>
  new Set(nodeChanges.flatMap((change) => (change.guid && isDeletion(change) ? guidKey(change.guid) : [])))

/** The layers that somebody put into something else, also by cutting and pasting them, and didn't only correct. */
function putElsewhere(movers: readonly Message[]): Placings {
  const places: Placings = new Map()
  for (const each of movers) if (!each.ackID || each.ackID === STILL) notePlacings(places, each)
  for (const [key, place] of places)
    if (place.phase === 'REMOVED' || !place.parentIndex || isHidden(place)) places.delete(key)
  return places
}

/** Whether one side may have put a layer elsewhere that the other removes; of one it is known what it `touched`. */
export function mayTakeOut(
  { placed, removed }: ReturnType<typeof structureTouched>,
  touched: Touched,
  others: readonly Message[],
): boolean {
  const isMet = (change: NodeChange, isAlone: boolean) => {
    const key = change.guid && guidKey(change.guid)
    if (!key) return false
    // one that is deleted alone went with nothing: nobody reads the whole document for that
    if (isDeletion(change)) return !isAlone && placed.has(key)
    const isGone = () => removed.has(key) || !!touched.get(key)?.has('isSoftDeleted')
    return !!change.parentIndex && isGone()
  }
  return others.some((message) => {
    const isAlone = removedIn(message).size === 1
    return message.nodeChanges?.some((change) => isMet(change, isAlone))
  })
}

/** The layers that went with what they lay in, though the movers had put them elsewhere. */
function takenFrom(before: NodeTable, movers: readonly Message[], deleters: readonly Message[]): GuidText[] {
  const last = deleters.reduce(notePlacings, new Map() as Placings)
  const isGone = (key: GuidText) => last.get(key)?.phase === 'REMOVED' || isHidden(last.get(key) ?? {})
  const deletions = deleters.map(removedIn)
  return [...putElsewhere(movers)].flatMap(([key, { parentIndex }]) => {
    // whoever deleted it may have put it into something else before
    const homes = [before.get(key), last.get(key)].flatMap((each) =>
      each?.parentIndex ? guidKey(each.parentIndex.guid) : [],
    )
    const isAlong = deletions.some((removed) => removed.has(key) && homes.some((home) => removed.has(home)))
    return isAlong && isGone(key) && !isGone(guidKey(parentIndex!.guid)) ? key : []
  })
}

/** What brings them back behind both sides' changes, which began with the document `before`; null for nothing. */
export function bringBackTaken(
  [start, ...changes]: readonly Message[],
  theirs: readonly Message[],
  mine: readonly Message[],
): Message | null {
  if (!start) return null
  const table = NodeTable.fromMessage(start)
  for (const each of changes) table.apply(each)
  const byMine = new Set(takenFrom(table, mine, theirs))
  const byTheirs = new Set(takenFrom(table, theirs, mine))
  const taken = new Set([...byMine, ...byTheirs])
  if (taken.size === 0) return null
  const gone = new Set<GuidText>()
  // where those who deleted it had put it before went, too
  const kept = [
    ...theirs.map((each) => unplaced(each, byMine)),
    ...mine.map((each) => unplaced(each, byTheirs)),
  ]
  for (const message of kept) {
    const removed = removedIn(message)
    const isMeant = ![...removed].some((key) => taken.has(key))
    if (!isMeant) for (const key of removed) gone.add(key)
    table.apply(isMeant ? message : without(message, removed))
  }
  const inside = new Map<GuidText, GuidText[]>()
  for (const [key, { parentIndex }] of table.nodes) {
    const parent = parentIndex && guidKey(parentIndex.guid)
    if (!parent) continue
    if (inside.has(parent)) inside.get(parent)!.push(key)
    else inside.set(parent, [key])
  }
  for (const key of taken) for (const child of inside.get(key) ?? []) taken.add(child)
  const dense = table.denseBlobs()
  const nodeChanges = [...taken].flatMap((key): NodeChange | [] => {
    const record = gone.has(key) && table.get(key)
    return record ? asCreated(rebaseBlobIndices(MODEL, withoutDerived(record), dense.index)) : []
  })
  return { type: 'NODE_CHANGES', sessionID: 0, ackID: KEPT, nodeChanges, blobs: dense.blobs }
}

/** A message that puts these layers nowhere. */
function unplaced(message: Message, layers: ReadonlySet<GuidText>): Message {
  const nodeChanges = message.nodeChanges?.map((change) => {
    if (change.phase || !change.guid || !layers.has(guidKey(change.guid))) return change
    const { parentIndex, transform, ...others } = change
    return others
  })
  return { ...message, nodeChanges }
}

/** A message that leaves these layers where they are. */
export const without = (message: Message, spared: ReadonlySet<GuidText>): Message => ({
  ...message,
  nodeChanges: message.nodeChanges?.filter(
    (change) => !isDeletion(change) || !change.guid || !spared.has(guidKey(change.guid)),
  ),
})
