import { ChangedMap } from '../../shared/changed-map.ts'
import {
  addPositionsFromMessage,
  applyMessageToTree,
  computedFieldsByLayer,
  findCycleFrom,
  hasMovedOnPage,
  isRepeatedChange,
  KEEPS_PAGE_POSITIONS,
  type LayerPosition,
  type LayerPositions,
  type LayerTree,
  MOVES_NOTHING_ON_PAGE,
  originalChangeNumber,
  PositionView,
} from '../../shared/document/index.ts'
import { multiply } from '../../shared/geometry/matrix.ts'
import {
  type GuidText,
  guidKey,
  type Matrix,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import {
  applyIntendedPositions,
  findIntendedPositions,
  type Housing,
  type Moves,
} from './intended-positions.ts'

/** The layer tree and all positions of a document, as the service has them. */
export interface TreeAtService extends Housing {
  tree: LayerTree
  /** Deleted layers, with their last parents. */
  gone: LayerTree
  /** For each layer, the last change that moved it. */
  moves: Moves
}

/**
 * How many of the latest messages are checked for wrong positions. The check is slow, and older messages don't need it:
 * clients usually know them by now, and have corrected any wrong positions.
 */
const MAX_EXAMINED_MESSAGES = 100

/**
 * Applies a message to the tree and the positions. `seq` is the message's number at the service, or 0 if it isn't
 * known.
 */
export function applyMessage(serviceTree: TreeAtService, message: Message, seq = 0): TreeAtService {
  const moved =
    seq > 0 ? findMovedLayers(serviceTree, [message], seq) : estimateMoveNumbers(serviceTree, message)
  const meant = findIntendedPositions(serviceTree, message)
  applyToTree(serviceTree, message)
  applyIntendedPositions(serviceTree, message, meant)
  storeMoves(serviceTree, moved, seq === 0 && !isRepeatedChange(message))
  return serviceTree
}

/**
 * Sets the numbers of moves for which none is known yet. They get the number of the last received change
 * (`lastReceivedSeq`), since they can't be newer.
 */
export function numberMoves({ moves }: TreeAtService, lastReceivedSeq: number) {
  for (const [key, { frame, place, isUnnumbered }] of moves)
    if (isUnnumbered) moves.set(key, { frame: Math.max(frame, lastReceivedSeq), place })
}

/**
 * Returns the layers that a message positions, for a message whose number isn't known. Each layer gets the number of
 * its last known move instead.
 */
function estimateMoveNumbers({ moves }: TreeAtService, message: Message): Map<GuidText, number> {
  const placed = new Map<GuidText, number>()
  if (message.ackID === MOVES_NOTHING_ON_PAGE) return placed
  const laid = computedFieldsByLayer(message)
  for (const { guid, phase, transform } of message.nodeChanges ?? []) {
    const key = guid && !phase && transform && guidKey(guid)
    if (!key || laid.get(key)?.fields.includes('transform')) continue
    const last = moves.get(key)?.frame ?? 0
    const source = originalChangeNumber(message, last)
    if (source >= last) placed.set(key, source)
  }
  return placed
}

/** Records each layer's latest move: the number of the change, and the layer's position on its page after it. */
function storeMoves(
  { places, moves }: TreeAtService,
  moved: ReadonlyMap<GuidText, number>,
  isUnnumbered: boolean,
) {
  const now = new PositionView(places)
  // Cached by parent, because one parent may contain thousands of layers.
  const spaces = new Map<GuidText, Matrix | undefined>()
  for (const [key, frame] of moved) {
    const { transform, parentIndex } = places.get(key) ?? {}
    const parent = parentIndex && guidKey(parentIndex.guid)
    if (parent && !spaces.has(parent))
      spaces.set(parent, now.combineTransforms([parent, ...now.ancestorsOf(parent)]))
    const space = parent && spaces.get(parent)
    moves.set(key, {
      frame,
      place: transform && space ? multiply(space, transform) : transform,
      isUnnumbered,
    })
  }
}

/** Applies a message to the tree. Deleted layers are remembered in `gone`. */
function applyToTree(serviceTree: TreeAtService, message: Message) {
  for (const { guid, phase } of message.nodeChanges ?? []) {
    const key = guid && guidKey(guid)
    if (phase === 'REMOVED' && key && serviceTree.tree.has(key))
      serviceTree.gone.set(key, serviceTree.tree.get(key)!)
  }
  applyMessageToTree(serviceTree.tree, message)
}

/** Builds the tree and the positions from all messages of a document. */
export function buildTree(messages: Iterable<Message>): TreeAtService {
  const room: TreeAtService = {
    tree: new Map(),
    gone: new Map(),
    places: new Map(),
    misplaced: new Map(),
    moves: new Map(),
  }
  const last: Message[] = []
  for (const message of messages) {
    last.push(message)
    if (last.length <= MAX_EXAMINED_MESSAGES) continue
    const known = last.shift()!
    applyToTree(room, known)
    addPositionsFromMessage(room.places, known)
  }
  for (const message of last) applyMessage(room, message)
  return room
}

/** The positions that several messages give to layers. */
interface PositionsOfMessages extends Housing {
  /**
   * Layers whose new positions are wrong. The change was only meant to keep them in place, but was computed from wrong
   * stored positions.
   */
  misread: Set<GuidText>
}

/** Returns the positions that consecutive messages give to layers, starting from the document in `serviceTree`. */
export function positionsAfter(
  serviceTree: TreeAtService,
  messages: readonly Message[],
): PositionsOfMessages {
  const housed: PositionsOfMessages = { places: new Map(), misplaced: new Map(), misread: new Set() }
  let before = serviceTree
  for (const [i, message] of messages.entries()) {
    const meant = findIntendedPositions(before, message)
    applyIntendedPositions(housed, message, meant)
    for (const [key, { isMisread }] of meant) if (isMisread) housed.misread.add(key)
    if (i === messages.length - 1) break
    if (before === serviceTree) before = copyTree(serviceTree)
    applyMessage(before, message)
  }
  return housed
}

const copyTree = ({ tree, gone, places, misplaced, moves }: TreeAtService): TreeAtService => ({
  tree: new ChangedMap(tree),
  gone: new ChangedMap(gone),
  places: new ChangedMap(places),
  misplaced: new ChangedMap(misplaced),
  moves: new ChangedMap(moves),
})

/**
 * Returns the layers that messages moved on their page, each with the number of the change that moved it. A repeated
 * change counts with the number of the original change. Leaves out layers for which a later move is known already.
 * `lastSeq` is the number of the last message.
 */
export function findMovedLayers(
  serviceTree: TreeAtService,
  messages: readonly Message[],
  lastSeq: number,
): Map<GuidText, number> {
  const moved = new Map<GuidText, number>()
  if (lastSeq === 0) return moved
  const before = new PositionView(serviceTree.places, serviceTree.misplaced)
  const after = new PositionView(
    serviceTree.places,
    serviceTree.misplaced,
    messages.reduce(addPositionsFromMessage, new Map()),
  )
  for (const message of messages) {
    if (message.ackID === MOVES_NOTHING_ON_PAGE) continue
    const given = addPositionsFromMessage(new Map(), message)
    for (const [key, placing] of given) {
      const source = originalChangeNumber(message, lastSeq)
      if (placing.phase || !isMovedByUser(placing)) continue
      if (source < (moved.get(key) ?? serviceTree.moves.get(key)?.frame ?? 0)) continue
      // A correction (`KEEPS_PAGE_POSITIONS`) always counts as a move, because the position before it was wrong.
      const isMoved =
        message.ackID === KEEPS_PAGE_POSITIONS ||
        isMovedInParent(given, after, key) ||
        hasMovedOnPage(before, after, key)
      if (isMoved) moved.set(key, source)
    }
  }
  return moved
}

/**
 * Whether a change moves a layer within its parent, without moving any of the layer's ancestors. This counts as a move
 * even if the layer is at that position on the page already, because it may not be there for clients that received
 * other changes first.
 */
export function isMovedInParent(
  changedPositions: LayerPositions,
  after: PositionView,
  key: GuidText,
): boolean {
  const { transform, isLaid, parentIndex } = changedPositions.get(key) ?? {}
  if (!transform || isLaid || parentIndex || after.isInFlow(key)) return false
  return !after
    .ancestorsOf(key)
    .some((each) => changedPositions.get(each)?.transform || changedPositions.get(each)?.parentIndex)
}

/** Whether a user may have moved a layer. False if only layout moved it. */
export const isMovedByUser = ({ transform, isLaid, isPut }: LayerPosition): boolean =>
  !!isPut || (!!transform && !isLaid)

/**
 * Moves a layer to another parent in the tree, and returns true. Returns false if the parent doesn't exist or is inside
 * the layer.
 */
export function moveIfValid(tree: LayerTree, { guid, parentIndex }: NodeChange): boolean {
  const key = guidKey(guid!)
  const before = tree.get(key)
  if (before === undefined || !tree.has(guidKey(parentIndex!.guid))) return false
  tree.set(key, parentIndex!)
  if (!findCycleFrom(tree, key)) return true
  tree.set(key, before)
  return false
}
