// Corrects the parents, positions and sizes of layers that this client and another one changed at the same time. A
// value that a user chose wins over a value that was only computed, such as a size from layout. This applies no matter
// whose change the service ordered last.
import {
  ackIdForRepeat,
  addPositionsFromMessage,
  deepEqual,
  hasMovedOnPage,
  isNearlySameTransform,
  isRepeatedChange,
  KEEPS_PAGE_POSITIONS,
  type LayerPosition,
  type LayerPositions,
  type LayerTree,
  originalChangeNumber,
  PositionView,
  transformKeepingPosition,
  withoutGroupOriginShifts,
} from '../../shared/document/index.ts'
import { isAnimationNode, isAutoLayoutMode, isDesign, isGroup } from '../../shared/document/layer-kinds.ts'
import {
  boundsOfLayer,
  boxesOverlap,
  IDENTITY_MATRIX,
  invert,
  translateMatrix as movedBy,
  multiply,
  translation,
} from '../../shared/geometry/matrix.ts'
import { isInFlow, type SizingNode } from '../../shared/geometry/sizing.ts'
import {
  type GuidText,
  guidKey,
  type Matrix,
  type Message,
  type NodeChange,
  parseGuid,
  type Vector,
} from '../../shared/schema/index.ts'
import {
  findMovedLayers,
  isMovedByUser,
  isMovedInParent,
  moveIfValid,
  positionsAfter,
  type TreeAtService,
} from './room-tree.ts'
import type { OwnPositions } from './unacknowledged-changes.ts'

/** Two sides' simultaneous changes to a document. */
export interface SimultaneousChanges {
  /** The document at the service, as it was before both sides' changes. */
  treeAtService: TreeAtService
  /** The changes of other clients. */
  otherChanges: readonly Message[]
  /** The number of the last change by other clients. The service numbers all changes to a file. */
  lastServiceSeq: number
  /** This client's unacknowledged changes. The service orders them after the changes of other clients. */
  ownChanges: readonly Message[]
  /** The positions in `mine`. */
  ownPositions: OwnPositions
}

/**
 * Returns the layers for which both sides' changes can't simply be combined. For example, one side moved a layer while
 * the other gave it another parent, or a user resized a layer on one side while layout resized it on the other.
 */
export function findConflictingLayers(
  ownPositions: OwnPositions,
  otherPositions: LayerPositions,
): GuidText[] {
  const { all, meant } = ownPositions
  const isMet = (key: GuidText) => {
    const [mine, other] = [ownPositionOf(key, ownPositions), otherPositions.get(key)]
    if (!mine || !other) return false
    // If one side created or deleted the layer, there is only a conflict if the layer is a group whose origin was
    // moved. Moving the origin changes the positions of all layers in the group.
    if (mine.phase || other.phase) return !!(mine.phase === 'REMOVED' ? other : mine).fit
    const { parentIndex, transform } = meant.get(key) ?? {}
    const isNewer = (other.transform && !transform) || (other.parentIndex && !parentIndex)
    const [here, there] = [mine, other].map((each) => !!each.transform || each.isPut !== undefined)
    if (isNewer || (!!(mine.parentIndex ?? other.parentIndex) && (here || there))) return true
    if ((mine.parentIndex && other.isSizeLaid) || (other.parentIndex && mine.isSizeLaid)) return true
    if (mine.size && other.size && !!mine.isSizeLaid !== !!other.isSizeLaid) return true
    return here && there && (isMovedByUser(mine) !== isMovedByUser(other) || !!mine.fit || !!other.fit)
  }
  /** Whether a layer was put into a group whose origin the other side moved. */
  const isIn = (groups: LayerPositions, { parentIndex }: LayerPosition) =>
    !!parentIndex && !!groups.get(guidKey(parentIndex.guid))?.fit
  const found = [...(all.size < otherPositions.size ? all : otherPositions).keys()].filter(isMet)
  for (const [side, other] of [
    [all, otherPositions],
    [otherPositions, all],
  ] as const)
    for (const [key, placing] of side) if (isIn(other, placing)) found.push(key)
  return found
}

type ParentIndex = NodeChange['parentIndex']

/**
 * Returns the position and size that this client's changes give to a layer. Ignores a size that this client only
 * repeated from an earlier change, because other clients may have chosen another size since.
 */
function ownPositionOf(
  key: GuidText,
  { all, own }: OwnPositions,
  before?: LayerPosition,
): LayerPosition | undefined {
  const placing = all.get(key)
  if (!placing?.size) return placing
  const { size = before?.size ?? placing.size, isSizeLaid = true } = own.get(key) ?? {}
  return { ...placing, size, isSizeLaid }
}

/** The positions that one side's changes give to layers. */
interface Side {
  placings: LayerPositions
  /**
   * Like `placings`, but as if these changes hadn't moved the origin of any group. The positions of layers in a group
   * are relative to its origin.
   */
  unfitted: LayerPositions
  /** All positions in the document, with only this side's changes. */
  places: PositionView
}

/** Returns the positions that messages give to layers. */
const collectPlacings = (messages: readonly Message[]): LayerPositions =>
  messages.reduce(addPositionsFromMessage, new Map() as LayerPositions)
const parentKeyOf = (parentIndex: ParentIndex): GuidText | undefined =>
  parentIndex && guidKey(parentIndex.guid)

/** Simultaneous changes to positions by this client and others, as the steps of `correctPositions` compare them. */
interface Comparison {
  crossing: SimultaneousChanges
  /** The document's tree after both sides' changes. `chooseParents` moves layers in it. */
  tree: LayerTree
  /** The layers whose parent, position or size may need a correction. */
  keys: ReadonlySet<GuidText>
  /** New parents for layers whose parent is deleted or that are inside themselves. */
  treeCorrections: Map<GuidText, NodeChange>
  /** This client's unacknowledged changes. */
  here: Side
  /** The other clients' changes. The service has ordered them before this client's. */
  there: Side
  /** The document without either side's changes. */
  before: Side
  /** The positions that all clients store after both sides' changes and the corrections. */
  ordered: PositionView
  /** The corrections that `ordered` includes. */
  corrected: LayerPositions
  /** The positions that users should see in the end. */
  now: PositionView
  /** The parents and positions that the steps have chosen so far. `now` includes them. */
  chosen: LayerPositions
  /** Groups whose origin one side moved, and the layers in them. */
  inside: ReadonlySet<GuidText>
  /** The layers that this client moved last. */
  movedHere: ReturnType<typeof findOwnMoves>
  /** The layers that other clients moved last, each with the number of that change. */
  movedThere: ReadonlyMap<GuidText, number>
  /** Layers whose stored positions are wrong after the other clients' changes, until a client corrects them. */
  misplacedThere: LayerPositions
  answer: ReturnType<typeof createAnswerSourceFinder>
}

/**
 * Returns the corrections that must follow simultaneous changes by this client and others, each with the `ackID` with
 * which it is sent. `structureCorrections` are layers that need another parent because their parent is deleted or
 * inside them.
 *
 * An example, with x positions. The frame Card contains Photo, which is 180 wide and stretches with Card, and Badge.
 * Ben puts Badge into the new frame Corner, at 15 in Card, and makes Card 40 wider, so layout makes Photo 220 wide. Ada
 * hasn't received that yet: she drags Badge to 30 in Card, and makes Photo 150 wide. The service orders her changes
 * after Ben's. Without corrections, Badge would be at 30 in Corner, which is 45 in Card.
 *
 * 1. `chooseParents`: Badge stays in Corner, because Ada only moved it.
 * 2. `choosePositions`: Ada moved Badge last and saw it at 30 in Card. In Corner that is 30 - 15 = 15.
 * 3. `chooseSizes`: Ada chose a width for Photo, while Ben's was only computed by layout. Photo still stretches with
 *    Card, so it becomes 150 + (220 - 180) = 190 wide.
 */
export function correctPositions(
  structureCorrections: readonly NodeChange[],
  tree: LayerTree,
  simultaneousChanges: SimultaneousChanges,
): Map<NodeChange, number> {
  const both = compareSides(structureCorrections, tree, simultaneousChanges)
  if (!both) return new Map()
  const parents = chooseParents(both)
  const positions = choosePositions(both, parents)
  const sizes = chooseSizes(both, parents)
  const corrections = new Map(both.treeCorrections)
  const ackIDs = new Map<GuidText, number>()
  for (const key of parents.keys()) {
    const [position, size] = [positions.get(key), sizes.get(key)]
    if (!position && !size) continue
    corrections.set(key, { ...(position ?? { guid: parseGuid(key) }), ...(size && { size }) })
    const repeated = both.answer(key)
    if (repeated) ackIDs.set(key, ackIdForRepeat(repeated))
    else if (!position) ackIDs.set(key, ackIdForRepeat(simultaneousChanges.lastServiceSeq))
    else if (!wasLastMovedHere(both, key)) ackIDs.set(key, ackIdForRepeat(lastMoveThere(both, key)))
  }
  return new Map([...corrections].map(([key, change]) => [change, ackIDs.get(key) ?? KEEPS_PAGE_POSITIONS]))
}

/**
 * Prepares the changes of this client and others for the steps of `correctPositions`. Returns null if no layer needs a
 * correction.
 */
function compareSides(
  structureCorrections: readonly NodeChange[],
  tree: LayerTree,
  simultaneousChanges: SimultaneousChanges,
): Comparison | null {
  const {
    treeAtService,
    otherChanges,
    lastServiceSeq,
    ownChanges,
    ownPositions: places,
  } = simultaneousChanges
  const housed = positionsAfter(treeAtService, otherChanges)
  // If stored positions are wrong at the moment, this client may have computed its changes from them. Find out which
  // positions it intended.
  const housedHere = treeAtService.misplaced.size > 0 ? positionsAfter(treeAtService, ownChanges) : null
  const others = withOriginsAtService(treeAtService, housed.places)
  const all = withMissingPositions(
    treeAtService,
    others,
    withOriginsAtService(treeAtService, housedHere?.places ?? places.all),
  )
  const inside = layersInMovedGroups(treeAtService, tree, [others, all])
  const keys = new Set([
    ...structureCorrections.map(({ guid }) => guidKey(guid!)),
    ...findConflictingLayers(places, others),
  ])
  for (const key of findMisreadLayers(treeAtService, housed.misread, others, all)) keys.add(key)
  if (housedHere)
    for (const key of findMisreadLayers(treeAtService, housedHere.misread, all, others)) keys.add(key)
  if (keys.size === 0) return null
  // Positions in a group are relative to its origin. If one of the layers is in a group whose origin was moved, compare
  // all layers in such groups.
  if ([...keys].some((key) => inside.has(key))) for (const key of inside) keys.add(key)
  const sideOf = (placings: LayerPositions): Side => {
    const own = inside.size > 0 ? withoutGroupOriginShifts(treeAtService.places, placings, inside) : placings
    return { placings, unfitted: own, places: new PositionView(treeAtService.places, own) }
  }
  const [there, here] = [sideOf(others), sideOf(all)]
  const corrected = collectPlacings([{ nodeChanges: [...structureCorrections] }])
  const chosen: LayerPositions = new Map(corrected)
  return {
    crossing: simultaneousChanges,
    tree,
    keys,
    treeCorrections: new Map(structureCorrections.map((change) => [guidKey(change.guid!), change])),
    here,
    there,
    before: { placings: new Map(), unfitted: new Map(), places: new PositionView(treeAtService.places) },
    ordered: new PositionView(
      treeAtService.places,
      treeAtService.misplaced,
      others,
      housed.misplaced,
      places.all,
      corrected,
    ),
    corrected,
    now: new PositionView(treeAtService.places, there.unfitted, here.unfitted, chosen),
    chosen,
    inside,
    movedHere: findOwnMoves(treeAtService, others, ownChanges, keys),
    movedThere: findMovedLayers(treeAtService, otherChanges, lastServiceSeq),
    misplacedThere: housed.misplaced,
    answer: createAnswerSourceFinder(simultaneousChanges),
  }
}

/** Returns the parent that each layer should have. Outer layers come first. */
function chooseParents(comparison: Comparison): Map<GuidText, ParentIndex> {
  const { crossing, tree, treeCorrections, here, there, ordered, now } = comparison
  const isNew = !crossing.otherChanges.some(isRepeatedChange)
  const parents = new Map<GuidText, ParentIndex>()
  let isSorted = true
  for (const key of sortByDepth(comparison.keys, now)) {
    const placing = ordered.positionOf(key)
    if (!placing || !ordered.has(key)) continue
    const isCorrected = treeCorrections.has(key)
    if (isCorrected && isAnimationNode(placing.type)) {
      // Keyframes are deleted with the layer that they animate, instead of being moved to another parent.
      for (const each of withDescendants(tree, key)) {
        const removal: NodeChange = { guid: parseGuid(each), phase: 'REMOVED' }
        treeCorrections.set(each, removal)
        addPositionsFromMessage(comparison.corrected, { nodeChanges: [removal] })
      }
      continue
    }
    let { parentIndex } = placing
    const fitsInto = (parent: ParentIndex) => moveIfValid(tree, { guid: parseGuid(key), parentIndex: parent })
    if (!isCorrected && comparison.answer(key) !== null) {
      const theirParent = there.placings.get(key)?.parentIndex
      if (theirParent && isNew) {
        // If both sides moved the layer, use the parent from the later move, because the position from that move is
        // relative to it.
        const wanted =
          wasLastMovedHere(comparison, key) && comparison.movedThere.has(key)
            ? here.places.positionOf(key)!.parentIndex
            : isTheirParentKept(key, crossing, there.placings) && theirParent
        if (wanted && fitsInto(wanted)) parentIndex = wanted
      }
      const mover = findLastMover(comparison, key)
      const dropped = mover && originalParentIfHidden(key, parentIndex, mover, now, crossing.treeAtService)
      if (dropped && fitsInto(dropped))
        parentIndex =
          parentKeyOf(dropped) === parentKeyOf(placing.parentIndex) ? placing.parentIndex : dropped
    }
    parents.set(key, parentIndex)
    if (parentIndex === placing.parentIndex) continue
    addPositionsFromMessage(comparison.chosen, { nodeChanges: [{ guid: parseGuid(key), parentIndex }] })
    isSorted = false
  }
  return isSorted ? parents : new Map(sortByDepth(parents.keys(), now).map((key) => [key, parents.get(key)]))
}

/**
 * Returns a correction for each layer that would otherwise get the wrong parent or position. Positions are relative to
 * the parent's, so `parents` must list outer layers first.
 */
function choosePositions(
  comparison: Comparison,
  parents: ReadonlyMap<GuidText, ParentIndex>,
): Map<GuidText, NodeChange> {
  const { crossing, treeCorrections, here, there, ordered, now, inside } = comparison
  const corrections = new Map<GuidText, NodeChange>()
  const groupOffsets = new Map<GuidText, Matrix>()
  for (const [key, parentIndex] of parents) {
    const placing = ordered.positionOf(key)!
    const change: NodeChange = { guid: parseGuid(key), parentIndex }
    const place = positionInParent(
      key,
      parentIndex,
      now,
      crossing.treeAtService,
      findLastMover(comparison, key),
      [here, there],
    )
    if (place) addPositionsFromMessage(comparison.chosen, { nodeChanges: [{ ...change, transform: place }] })
    const isCorrected = treeCorrections.has(key)
    if (!isCorrected && comparison.answer(key) === null) continue
    // Keep the origin of a group that is directly on a page. Users don't see the origin, but the positions of all
    // layers in the group are relative to it.
    const keepsOrigin =
      inside.has(key) &&
      !isCorrected &&
      isGroupOnPage(placing, ordered) &&
      parentKeyOf(parentIndex) === parentKeyOf(placing.parentIndex) &&
      ![there, here].some(({ placings }) => isMovedByUser(placings.get(key) ?? {}))
    const transform = keepsOrigin
      ? placing.transform
      : place && toStoredPosition(comparison, place, key, parentIndex, groupOffsets)
    const isSame = !transform || (!!placing.transform && isNearlySameTransform(placing.transform, transform))
    const isMisread = comparison.movedHere.misread.has(key) && wasLastMovedHere(comparison, key)
    if (!isCorrected && !isMisread && isSame && deepEqual(parentIndex, placing.parentIndex)) continue
    // Always send the parent together with the position, because the position is relative to it.
    const correction = { ...change, ...(transform && { transform }) }
    addPositionsFromMessage(comparison.corrected, { nodeChanges: [correction] })
    corrections.set(key, correction)
  }
  return corrections
}

/** Returns the correct size of each layer that would otherwise lose the size that a user chose. */
function chooseSizes(
  comparison: Comparison,
  parents: ReadonlyMap<GuidText, ParentIndex>,
): Map<GuidText, Vector> {
  const { crossing, there, ordered } = comparison
  const { treeAtService, ownPositions: places } = crossing
  const sizes = new Map<GuidText, Vector>()
  for (const [key, parentIndex] of parents) {
    if (!comparison.treeCorrections.has(key) && comparison.answer(key) === null) continue
    const sides = [ownPositionOf(key, places, treeAtService.places.get(key)), there.placings.get(key)]
    const size = chosenSizeOf(key, parentIndex, ordered, treeAtService, sides)
    if (size) sizes.set(key, size)
  }
  return sizes
}

/** Returns the number of the last change by another client that moved a layer, or 0 if none is known. */
const lastMoveThere = ({ movedThere, crossing }: Comparison, key: GuidText): number =>
  movedThere.get(key) ?? crossing.treeAtService.moves.get(key)?.frame ?? 0

/** Whether this client was the last to move a layer. */
function wasLastMovedHere(comparison: Comparison, key: GuidText): boolean {
  const { moved, kept } = comparison.movedHere
  // A correction by this client only counts if no other client has moved the layer since.
  return (
    moved.has(key) ||
    (kept.has(key) &&
      lastMoveThere(comparison, key) <= (comparison.crossing.treeAtService.moves.get(key)?.frame ?? 0))
  )
}

/** Returns the side that was the last to move a layer, or null if neither side moved it. */
function findLastMover(comparison: Comparison, key: GuidText): Side | null {
  const { crossing, before } = comparison
  const { treeAtService, ownPositions: places, ownChanges } = crossing
  if (wasLastMovedHere(comparison, key)) return comparison.here
  if (comparison.movedThere.has(key) || (!before.places.has(key) && !places.all.has(key)))
    return comparison.there
  if (!treeAtService.misplaced.has(key) && !comparison.misplacedThere.has(key)) return null
  // After a restart, the last move may only be known from an unacknowledged change that repeats it.
  return isLaterMoveRepeated(key, treeAtService, ownChanges) ? comparison.here : before
}

/**
 * Converts a layer's position in its parent to the position that must be stored. The two differ if the layer or its
 * parent is a group whose origin one side's changes moved. `groupOffsets` caches the difference for each group.
 */
function toStoredPosition(
  { here, there, inside, now, ordered }: Comparison,
  position: Matrix,
  key: GuidText,
  parentIndex: ParentIndex,
  groupOffsets: Map<GuidText, Matrix>,
): Matrix {
  let result = position
  for (const { placings } of [there, here]) {
    const fit = placings.get(key)?.fit
    if (fit) result = multiply(result, translation(fit.x, fit.y))
  }
  const group = parentKeyOf(parentIndex)
  if (!group || !inside.has(group)) return result
  let offset = groupOffsets.get(group)
  if (!offset) {
    const [wanted, stored] = [now, ordered].map((places) => places.pageTransformOf(group))
    offset = wanted && stored ? multiply(invert(stored), wanted) : IDENTITY_MATRIX
    groupOffsets.set(group, offset)
  }
  return multiply(offset, result)
}

/**
 * Returns this client's positions (`mine`), and adds missing positions. A position is missing if this client only
 * reordered a layer among its siblings, while another client deleted and restored it. Otherwise the layer would keep a
 * position that is relative to another parent.
 */
function withMissingPositions(
  serviceTree: TreeAtService,
  others: LayerPositions,
  mine: LayerPositions,
): LayerPositions {
  let result = mine
  const [there, now] = [
    new PositionView(serviceTree.places, others),
    new PositionView(serviceTree.places, others, mine),
  ]
  for (const [key, { phase }] of others) {
    const placing = phase === 'CREATED' && mine.get(key)
    if (!placing || placing.phase || !placing.parentIndex || placing.transform) continue
    if (result === mine) result = new Map(mine)
    result.set(key, { ...placing, transform: transformKeepingPosition(there, now, key) })
  }
  return result
}

/**
 * Returns the layers in `misread` that have an ancestor to which the `other` side gives a new parent. `misread` lists
 * the layers whose positions one side computed from wrong stored positions.
 */
function findMisreadLayers(
  serviceTree: TreeAtService,
  misread: ReadonlySet<GuidText>,
  side: LayerPositions,
  other: LayerPositions,
) {
  const homes = [new PositionView(serviceTree.places), new PositionView(serviceTree.places, side)]
  const isPut = (key: GuidText) => !!other.get(key)?.parentIndex
  return [...misread].filter((key) => homes.some((places) => places.ancestorsOf(key).some(isPut)))
}

/** Whether messages repeat a move of a layer that is later than the last one known from the service. */
const isLaterMoveRepeated = (
  key: GuidText,
  { moves }: TreeAtService,
  messages: readonly Message[],
): boolean =>
  messages.some(
    (each) =>
      isRepeatedChange(each) &&
      originalChangeNumber(each, 0) > (moves.get(key)?.frame ?? 0) &&
      each.nodeChanges?.some(({ guid, transform }) => transform && guidKey(guid!) === key),
  )

const isCorrection = (message: Message) => isRepeatedChange(message) || message.ackID === KEEPS_PAGE_POSITIONS

/**
 * Prevents clients from correcting each other's corrections forever. If other clients' messages only contain
 * corrections, this client corrects a layer again in two cases:
 * - This client has changed the layer itself.
 * - The other clients' messages repeat a newer change than this client's corrections.
 *
 * The returned function says whether a layer may be corrected again. It returns null if not. Otherwise it returns the
 * number of the change that the correction must name as its source, or 0 if no source is needed.
 */
function createAnswerSourceFinder({
  otherChanges,
  lastServiceSeq,
  ownChanges,
  ownPositions: places,
}: SimultaneousChanges): (key: GuidText) => number | null {
  if (otherChanges.length === 0 || !otherChanges.every(isCorrection)) return () => 0
  const source = Math.max(...otherChanges.map((each) => originalChangeNumber(each, lastServiceSeq)))
  /** For each layer, the number of the latest change that this client's own corrections repeat. */
  const told = new Map<GuidText, number>()
  for (const message of ownChanges) {
    if (!isCorrection(message)) continue
    const from = originalChangeNumber(message, Number.POSITIVE_INFINITY)
    for (const { guid } of message.nodeChanges ?? [])
      told.set(guidKey(guid!), Math.max(told.get(guidKey(guid!)) ?? 0, from))
  }
  return (key) => {
    if (places.own.has(key)) return 0
    return source > (told.get(key) ?? 0) ? source : null
  }
}

/**
 * Whether a layer gets the parent that the other clients gave it, although the service orders this client's changes
 * later. This client's parent wins if the user moved the layer there, or if the others only reordered the layer among
 * its siblings or moved it out of a parent that they deleted.
 */
function isTheirParentKept(
  key: GuidText,
  { treeAtService, ownPositions: places }: SimultaneousChanges,
  others: LayerPositions,
): boolean {
  const [own, other, home] = [
    places.own.get(key),
    others.get(key)!,
    parentKeyOf(treeAtService.tree.get(key) ?? undefined),
  ]
  const isReordered = ({ parentIndex, transform }: LayerPosition) =>
    !transform && parentKeyOf(parentIndex) === home
  if (!own?.parentIndex) return true
  if (isReordered(other) || (home && others.get(home)?.phase === 'REMOVED')) return false
  return !places.meant.get(key)?.parentIndex || isReordered(own)
}

/**
 * Returns the parent in which a user dropped a layer, if another client has put a frame or section around the layer
 * that would hide it at its new position. Null if the layer is visible in its present parent.
 */
function originalParentIfHidden(
  key: GuidText,
  parentIndex: ParentIndex,
  { places }: Side,
  finalPositions: PositionView,
  serviceTree: TreeAtService,
): ParentIndex | null {
  const parent = parentKeyOf(parentIndex)
  const { size, parentIndex: home } = places.positionOf(key) ?? {}
  if (!parent || !home || !size || serviceTree.tree.has(parent) || parentKeyOf(home) === parent) return null
  const around = finalPositions.positionOf(parent)
  const [place, space] = [places.pageTransformOf(key), finalPositions.pageTransformOf(parent)]
  if (!around?.size || !isDesign(around) || isAutoLayoutMode(around.stackMode) || !place || !space)
    return null
  const box = boundsOfLayer(multiply(invert(space), place), size)
  return boxesOverlap(box, { x: 0, y: 0, width: around.size.x, height: around.size.y }) ? null : home
}

/**
 * Returns the position that a layer should have in its parent. `finalPositions` are the positions that users should
 * see. `mover` is the side that moved the layer last, or null if neither did.
 */
function positionInParent(
  key: GuidText,
  parentIndex: ParentIndex,
  finalPositions: PositionView,
  serviceTree: TreeAtService,
  mover: Side | null,
  [here, there]: readonly [Side, Side],
): Matrix | undefined {
  if (mover && mover !== here && mover !== there)
    return transformKeepingPosition(mover.places, finalPositions, key)
  const [byMine, byTheirs] = [here, there].map((side) => distanceMovedByLayout(key, side, serviceTree))
  const isThere =
    mover === there ||
    (!mover &&
      !byMine &&
      (!!byTheirs || (!here.placings.get(key)?.transform && !!there.placings.get(key)?.transform)))
  const [first, second] = isThere ? [there, here] : [here, there]
  // Ignore a side's position if auto layout computed it for another parent, or if the layer is inside itself on that
  // side.
  const isSaid = ({ places }: Side) => {
    const placing = places.positionOf(key)
    const isFree = !places.isInFlow(key) || parentKeyOf(placing?.parentIndex) === parentKeyOf(parentIndex)
    return !!placing?.transform && isFree && !places.isOwnAncestor(key)
  }
  const place = transformKeepingPosition(
    (isSaid(first) || !isSaid(second) ? first : second).places,
    finalPositions,
    key,
  )
  // Add the distance by which layout moved the layer on the other side, for example because of its constraints.
  const by = mover && (mover === here ? byTheirs : byMine)
  return place && by ? movedBy(place, by.x, by.y) : place
}

/**
 * Returns how far layout moved a layer on a side that didn't move the layer itself, for example because of its
 * constraints. Null if it didn't.
 */
function distanceMovedByLayout(
  key: GuidText,
  { placings, unfitted, places }: Side,
  serviceTree: TreeAtService,
): Vector | null {
  const own = placings.get(key)
  const isLaid = own?.transform ? own.isLaid : !own?.isPut && !own?.parentIndex
  const [before, after] = [serviceTree.places, unfitted].map((side) => side.get(key)?.transform)
  if (!isLaid || !before || !after) return null
  const by = { x: after.m02 - before.m02, y: after.m12 - before.m12 }
  if (Math.hypot(by.x, by.y) <= 0.01) return null
  // Layers directly on a page have no constraints.
  const around = places.ancestorsOf(key).find((each) => !isGroup(places.positionOf(each) ?? {}))
  return around && isPage(places.positionOf(around)) ? null : by
}

/**
 * Returns the size that a user gave a layer on one side while layout computed another one on the other side. Null if
 * there is no such conflict, or if the layer has the right size already.
 */
function chosenSizeOf(
  key: GuidText,
  parentIndex: ParentIndex,
  ordered: PositionView,
  serviceTree: TreeAtService,
  sides: readonly (LayerPosition | undefined)[],
): Vector | null {
  const laid = sides.find((side) => side?.isSizeLaid)
  const given = sides.find((side) => side && !side.isSizeLaid)
  const before = serviceTree.places.get(key)
  if (!before?.size || !laid || !given) return null
  const [placing, around] = [
    ordered.positionOf(key)!,
    parentIndex && ordered.positionOf(parentKeyOf(parentIndex)!),
  ]
  const isFree = !isInFlow(placing as SizingNode, around as SizingNode)
  let { x, y } = given.size ?? before.size
  if (parentKeyOf(parentIndex) !== parentKeyOf(before.parentIndex)) {
    // Use the size from the side that moved the layer into its parent, unless auto layout determines the size.
    if (!isFree || isGroup(around ?? {}) || parentKeyOf(given.parentIndex) !== parentKeyOf(parentIndex))
      return null
  } else if (!given.size) return null
  else if (isFree && !isAutoLayoutMode(placing.stackMode) && placing.type !== 'TEXT') {
    // The layer stretches with its parent, so add the growth that layout has computed. Auto layout frames and texts
    // don't need this, because their layout is computed again anyway.
    const grown = { x: x + laid.size!.x - before.size.x, y: y + laid.size!.y - before.size.y }
    if (grown.x > 0) x = grown.x
    if (grown.y > 0) y = grown.y
  }
  const now = placing.size!
  return Math.hypot(now.x - x, now.y - y) > 0.01 ? { x, y } : null
}

const isPage = (placing: LayerPosition | undefined): boolean => placing?.type === 'CANVAS'

/** Whether a layer is a group directly on a page. */
export const isGroupOnPage = (placing: LayerPosition | undefined, places: PositionView): boolean =>
  !!placing?.parentIndex && isGroup(placing) && isPage(places.positionOf(guidKey(placing.parentIndex.guid)))

/** Sorts layers so that parents come before the layers in them. */
function sortByDepth(keys: Iterable<GuidText>, places: PositionView): GuidText[] {
  const depths = new Map([...keys].map((key) => [key, places.ancestorsOf(key).length]))
  return [...depths.keys()].sort((a, b) => depths.get(a)! - depths.get(b)!)
}

/**
 * Corrects `fit` for groups that are directly on a page. `fit` is how far a change moved the group's origin. It must be
 * measured from the origin that the service has, but the sender may not have known all earlier moves.
 */
function withOriginsAtService(serviceTree: TreeAtService, side: LayerPositions): LayerPositions {
  let result = side
  const places = new PositionView(serviceTree.places)
  for (const [key, placing] of side) {
    const before = placing.fit && serviceTree.places.get(key)
    if (!before?.transform || !isGroupOnPage(before, places) || isMovedByUser(placing) || placing.phase)
      continue
    const { transform = before.transform, parentIndex = before.parentIndex } = placing
    if (parentKeyOf(parentIndex) !== parentKeyOf(before.parentIndex)) continue
    const { m02: x, m12: y } = multiply(invert(before.transform), transform)
    if (result === side) result = new Map(side)
    result.set(key, { ...placing, fit: { x, y } })
  }
  return result
}

/** Returns the groups whose origin one side's changes moved, and the layers directly in them. */
function layersInMovedGroups(
  serviceTree: TreeAtService,
  tree: LayerTree,
  sides: readonly LayerPositions[],
): Set<GuidText> {
  const groups = new Set<GuidText>()
  for (const side of sides)
    for (const [key, { fit }] of side)
      if (fit && [tree, serviceTree.tree].some((each) => each.has(key))) groups.add(key)
  const found = new Set(groups)
  if (groups.size > 0)
    for (const each of [tree, serviceTree.tree])
      for (const [key, place] of each) if (place && groups.has(guidKey(place.guid))) found.add(key)
  return found
}

/**
 * Finds out which of the layers `keys` this client's changes moved on their page.
 *
 * - `moved`: a user moved the layer, and didn't only put it into another parent.
 * - `kept`: a correction kept the layer where an earlier change of this client had put it.
 * - `misread`: another client has put the layer into another parent, so the service received a wrong position first. A
 *   later change that moves nothing has the right one, but doesn't count as a move.
 */
export function findOwnMoves(
  serviceTree: TreeAtService,
  others: LayerPositions,
  mine: readonly Message[],
  keys: ReadonlySet<GuidText>,
) {
  const [moved, kept, misread] = [new Set<GuidText>(), new Set<GuidText>(), new Set<GuidText>()]
  const wrong = new Set<GuidText>()
  const made: LayerPositions = new Map()
  const [before, start] = [new PositionView(serviceTree.places, made), new PositionView(serviceTree.places)]
  for (const message of mine) {
    const given = addPositionsFromMessage(new Map(), message)
    const after = new PositionView(serviceTree.places, made, given)
    const read = new PositionView(serviceTree.places, others, made, given)
    const placed = [...given].flatMap(([key, placing]) =>
      (isMovedByUser(placing) || wrong.has(key)) && placing.phase !== 'REMOVED' && keys.has(key)
        ? {
            key,
            // A layer that this change restores doesn't count as moved, but a newly created one does.
            isMoved: before.has(key)
              ? !message.ackID && (isMovedInParent(given, after, key) || hasMovedOnPage(before, after, key))
              : !start.positionOf(key),
            isWrong: !!others.get(key)?.parentIndex && hasMovedOnPage(after, read, key),
          }
        : [],
    )
    addPositionsFromMessage(made, message)
    for (const { key, isMoved, isWrong } of placed) {
      // A repeated change contains the position that another client chose, so this client isn't the last to have moved
      // the layer.
      if (isRepeatedChange(message)) {
        if (originalChangeNumber(message, 0) > 0) for (const each of [moved, kept]) each.delete(key)
      } else if (message.ackID === KEEPS_PAGE_POSITIONS || isMoved) {
        if (message.ackID === KEEPS_PAGE_POSITIONS) kept.add(key)
        else moved.add(key)
        misread.delete(key)
        if (isWrong) wrong.add(key)
        else wrong.delete(key)
      } else if (wrong.has(key)) misread.add(key)
    }
  }
  return { moved, kept, misread }
}

/** Returns a node and all nodes inside it, innermost first. */
function withDescendants(tree: LayerTree, rootKey: GuidText): GuidText[] {
  const found = new Set([rootKey])
  for (let size = 0; size < found.size; ) {
    size = found.size
    for (const [key, place] of tree) if (place && found.has(guidKey(place.guid))) found.add(key)
  }
  return [...found].reverse()
}
