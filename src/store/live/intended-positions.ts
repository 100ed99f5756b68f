// A client may send a change before it has received others' changes that the service has ordered earlier. For a moment,
// the records then give some layers positions that no user intended, until a client that knows both sides corrects
// them. The functions here find the intended positions, so that nothing else is computed from the wrong ones.
import {
  addPositionsFromMessage,
  hasMovedOnPage,
  isNearlySameTransform,
  isRepeatedChange,
  type LayerPositions,
  MOVES_NOTHING_ON_PAGE,
  originalChangeNumber,
  PositionView,
  transformKeepingPosition,
} from '../../shared/document/index.ts'
import {
  type GuidText,
  guidKey,
  type Matrix,
  type Message,
  type ParentIndex,
} from '../../shared/schema/index.ts'

/** The positions of layers, both as users intended them and as they are stored. */
export interface Housing {
  /** The positions that users intended. */
  places: LayerPositions
  /** The stored positions of layers for which these are wrong, until a client corrects them. */
  misplaced: LayerPositions
}

/**
 * For each layer, the last change that moved it on its page. A client that repeats an older move doesn't know about
 * this one yet.
 */
export type Moves = Map<GuidText, Move>

/** The last change that moved a layer on its page. */
interface Move {
  /** The change's number at the service. */
  frame: number
  /** The layer's position on its page after the change. */
  place: Matrix | undefined
  /** Set if the change's number isn't known yet. `frame` is then the number of an earlier change. */
  isUnnumbered?: boolean
}

/** A layer's position as the sender of a change intended it, and as it is stored instead. */
interface IntendedPosition {
  /** The intended position in the layer's parent. */
  place: Matrix | undefined
  /** The position in the layer's record. */
  stored: Matrix | undefined
  /**
   * Set for a move that would put the layer into itself. `kept` is the parent that the layer keeps, and `stored` is the
   * parent in the layer's record.
   */
  parents?: { kept: ParentIndex; stored: ParentIndex }
  /**
   * Whether the change was meant to keep the layer's position on the page, but was computed from the wrong position of
   * a parent.
   */
  isMisread: boolean
}
type IntendedByLayer = Map<GuidText, IntendedPosition>

/**
 * Returns the layers whose positions in a message differ from the positions that its sender intended. The sender hadn't
 * received all earlier changes, so the message contains an outdated position, or a position relative to another parent.
 */
export function findIntendedPositions(
  serviceTree: Housing & { moves: Moves },
  message: Message,
): IntendedByLayer {
  const meant: IntendedByLayer = new Map()
  if (!message.nodeChanges?.some(({ phase, parentIndex }) => !phase && parentIndex)) return meant
  const given = addPositionsFromMessage(new Map(), message)
  const [before, after] = [new PositionView(serviceTree.places), new PositionView(serviceTree.places, given)]
  const isMisread = createMisreadTest(serviceTree, message, given)
  const isUnaware = (key: GuidText) => {
    const move = serviceTree.moves.get(key)
    if (!move) return false
    if (isRepeatedChange(message)) return originalChangeNumber(message, 0) < move.frame
    return (
      message.ackID === MOVES_NOTHING_ON_PAGE &&
      wasMovedSince(move, after.pageTransformOf(key), before.pageTransformOf(key))
    )
  }
  for (const [key, { phase, parentIndex, transform }] of given) {
    const { parentIndex: home, phase: last } = serviceTree.places.get(key) ?? {}
    // Deleted layers are skipped. `places` still contains their last position.
    if (phase || !parentIndex || !home || last === 'REMOVED') continue
    if (guidKey(home.guid) !== guidKey(parentIndex.guid) && after.isOwnAncestor(key)) {
      // an earlier move has put the new parent into this layer; the sender hasn't received that yet, and will take this
      // move back when it does
      const [place, record] = [
        before.positionOf(key)?.transform,
        new PositionView(serviceTree.places, serviceTree.misplaced).positionOf(key),
      ]
      const parents = { kept: home, stored: parentIndex }
      meant.set(key, { place, stored: transform ?? record?.transform, parents, isMisread: false })
      given.set(key, { ...given.get(key), parentIndex: home, transform: place })
      continue
    }
    const isShown = !!transform && isMisread(key)
    // A new parent without a position: the sender only reordered the layer among its siblings, and didn't know that
    // another client had moved it to a different parent.
    const isUntold = !transform && guidKey(home.guid) !== guidKey(parentIndex.guid)
    const isLeft = isShown || isUntold || (!!transform && isUnaware(key))
    const place = isLeft && !after.isInFlow(key) && transformKeepingPosition(before, after, key)
    if (!place) continue
    const stored =
      transform ?? new PositionView(serviceTree.places, serviceTree.misplaced).positionOf(key)?.transform
    meant.set(key, { place, stored, isMisread: isShown })
    given.set(key, { ...given.get(key), transform: place })
  }
  return meant
}

/**
 * Returns a function which tells whether the message was meant to keep a layer's position on the page, but was computed
 * from records that were wrong at that time.
 */
function createMisreadTest(
  { places, misplaced }: Housing,
  message: Message,
  changedPositions: LayerPositions,
): (key: GuidText) => boolean {
  if (misplaced.size === 0 || message.ackID !== MOVES_NOTHING_ON_PAGE) return () => false
  const said = new Map(changedPositions)
  const [shown, left] = [new PositionView(places, misplaced), new PositionView(places, misplaced, said)]
  const [before, after] = [new PositionView(places), new PositionView(places, said)]
  return (key) => !hasMovedOnPage(shown, left, key) && hasMovedOnPage(before, after, key)
}

/**
 * Whether a position was computed before the layer was last moved. If only one of its ancestors was moved since then,
 * the position is still valid.
 */
const wasMovedSince = ({ place: put }: Move, said?: Matrix, now?: Matrix): boolean =>
  !!put && !!said && !!now && !isNearlySameTransform(said, now) && !isNearlySameTransform(said, put)

/**
 * Adds the positions in a message to `places`. If the message contains a wrong position, `places` gets the one in
 * `intendedPositions`, and `misplaced` the wrong one.
 */
export function applyIntendedPositions(
  { places, misplaced }: Housing,
  message: Message,
  intendedPositions: IntendedByLayer,
) {
  for (const { guid, phase, transform, parentIndex } of message.nodeChanges ?? []) {
    const key = guid && guidKey(guid)
    const last = key && misplaced.get(key)
    if (!last) continue
    if (phase || transform) misplaced.delete(key)
    else if (parentIndex) misplaced.set(key, { transform: last.transform })
  }
  addPositionsFromMessage(places, message)
  for (const [key, { place, stored, parents }] of intendedPositions) {
    misplaced.set(key, { transform: stored, ...(parents && { parentIndex: parents.stored }) })
    places.set(key, {
      ...places.get(key),
      transform: place,
      ...(parents && { parentIndex: parents.kept }),
    })
  }
}
