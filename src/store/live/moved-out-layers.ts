// One user moves a layer out of a frame while another deletes the frame with everything in it. The layer must survive,
// with its contents, where the first user put it. The functions here restore it.
import {
  addPositionsFromMessage,
  type ChangedFieldsByLayer,
  type collectPlacedAndRemoved,
  KEEPS_PAGE_POSITIONS,
  type LayerPosition,
  type LayerPositions,
  MOVES_NOTHING_ON_PAGE,
  mapBlobIndices,
  NodeTable,
  toCreation,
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

/**
 * Whether a change deletes a layer. A component that is still in use is hidden instead of removed, which counts as
 * deleting too.
 */
const isDeletion = ({ phase, isSoftDeleted }: NodeChange) => phase === 'REMOVED' || !!isSoftDeleted
/** The hidden page to which deleted components that are still in use are moved. */
const HIDDEN_PAGE = guidKey(INTERNAL_CANVAS_GUID)
const isHidden = ({ parentIndex }: LayerPosition) =>
  !!parentIndex && guidKey(parentIndex.guid) === HIDDEN_PAGE

/** Returns the layers that a message deletes. */
const removedIn = ({ nodeChanges = [] }: Message): Set<GuidText> =>
  new Set(nodeChanges.flatMap((change) => (change.guid && isDeletion(change) ? guidKey(change.guid) : [])))

/**
 * Returns the layers that users moved to another parent, including by cutting and pasting. Leaves out moves that
 * clients only made as corrections.
 */
function layersMovedByUsers(messages: readonly Message[]): LayerPositions {
  const places: LayerPositions = new Map()
  for (const each of messages)
    if (!each.ackID || each.ackID === MOVES_NOTHING_ON_PAGE) addPositionsFromMessage(places, each)
  for (const [key, place] of places)
    if (place.phase === 'REMOVED' || !place.parentIndex || isHidden(place)) places.delete(key)
  return places
}

/**
 * Whether one side may have moved a layer to another parent while the other side deleted it. `placed`, `removed` and
 * `changedFields` describe one side's changes, `otherMessages` are the other side's.
 */
export function mayHaveMovedOutOfDeleted(
  { placed, removed }: ReturnType<typeof collectPlacedAndRemoved>,
  changedFields: ChangedFieldsByLayer,
  otherMessages: readonly Message[],
): boolean {
  const isMet = (change: NodeChange, isAlone: boolean) => {
    const key = change.guid && guidKey(change.guid)
    if (!key) return false
    // A layer that was deleted by itself wasn't deleted as part of its parent, so it isn't restored. Checking this here
    // avoids reading the whole document.
    if (isDeletion(change)) return !isAlone && placed.has(key)
    const isGone = () => removed.has(key) || !!changedFields.get(key)?.has('isSoftDeleted')
    return !!change.parentIndex && isGone()
  }
  return otherMessages.some((message) => {
    const isAlone = removedIn(message).size === 1
    return message.nodeChanges?.some((change) => isMet(change, isAlone))
  })
}

/**
 * Returns the layers that were deleted together with their parent, although the other side had moved them out of it.
 * `before` is the document without either side's changes.
 */
function findMovedOutOfDeleted(
  before: NodeTable,
  movingMessages: readonly Message[],
  deletingMessages: readonly Message[],
): GuidText[] {
  const last = deletingMessages.reduce(addPositionsFromMessage, new Map() as LayerPositions)
  const isGone = (key: GuidText) => last.get(key)?.phase === 'REMOVED' || isHidden(last.get(key) ?? {})
  const deletions = deletingMessages.map(removedIn)
  return [...layersMovedByUsers(movingMessages)].flatMap(([key, { parentIndex }]) => {
    // The side that deleted the layer may have moved it to another parent first, so check both parents.
    const homes = [before.get(key), last.get(key)].flatMap((each) =>
      each?.parentIndex ? guidKey(each.parentIndex.guid) : [],
    )
    const isAlong = deletions.some((removed) => removed.has(key) && homes.some((home) => removed.has(home)))
    return isAlong && isGone(key) && !isGone(guidKey(parentIndex!.guid)) ? key : []
  })
}

/**
 * Returns a message that restores layers which one side moved out of a parent that the other side deleted. It must be
 * applied after both sides' changes. The first parameter is the document before these changes. Null if there is nothing
 * to restore.
 */
export function createRestoringMessage(
  [start, ...changes]: readonly Message[],
  theirs: readonly Message[],
  mine: readonly Message[],
): Message | null {
  if (!start) return null
  const table = NodeTable.fromMessage(start)
  for (const each of changes) table.apply(each)
  const byMine = new Set(findMovedOutOfDeleted(table, mine, theirs))
  const byTheirs = new Set(findMovedOutOfDeleted(table, theirs, mine))
  const taken = new Set([...byMine, ...byTheirs])
  if (taken.size === 0) return null
  const gone = new Set<GuidText>()
  // Ignore parents that the deleting side gave these layers earlier, because those parents are deleted too.
  const kept = [
    ...theirs.map((each) => withoutMoves(each, byMine)),
    ...mine.map((each) => withoutMoves(each, byTheirs)),
  ]
  for (const message of kept) {
    const removed = removedIn(message)
    const isMeant = ![...removed].some((key) => taken.has(key))
    if (!isMeant) for (const key of removed) gone.add(key)
    table.apply(isMeant ? message : withoutDeletions(message, removed))
  }
  const inside = new Map<GuidText, GuidText[]>()
  for (const [key, { parentIndex }] of table.nodes) {
    const parent = parentIndex && guidKey(parentIndex.guid)
    if (!parent) continue
    if (inside.has(parent)) inside.get(parent)!.push(key)
    else inside.set(parent, [key])
  }
  for (const key of taken) for (const child of inside.get(key) ?? []) taken.add(child)
  const dense = table.createMessageBlobs()
  const nodeChanges = [...taken].flatMap((key): NodeChange | [] => {
    const record = gone.has(key) && table.get(key)
    return record ? toCreation(mapBlobIndices(MODEL, withoutDerived(record), dense.index)) : []
  })
  return { type: 'NODE_CHANGES', sessionID: 0, ackID: KEEPS_PAGE_POSITIONS, nodeChanges, blobs: dense.blobs }
}

/** Returns a copy of a message that no longer moves certain layers. */
function withoutMoves(message: Message, layers: ReadonlySet<GuidText>): Message {
  const nodeChanges = message.nodeChanges?.map((change) => {
    if (change.phase || !change.guid || !layers.has(guidKey(change.guid))) return change
    const { parentIndex, transform, ...others } = change
    return others
  })
  return { ...message, nodeChanges }
}

/** Returns a copy of a message that no longer deletes the layers in `keptLayers`. */
export const withoutDeletions = (message: Message, keptLayers: ReadonlySet<GuidText>): Message => ({
  ...message,
  nodeChanges: message.nodeChanges?.filter(
    (change) => !isDeletion(change) || !change.guid || !keptLayers.has(guidKey(change.guid)),
  ),
})
