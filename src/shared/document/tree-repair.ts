// Two people's moves can each be valid and still break the tree together: one moves A into B while the other moves B
// into A, or one moves a layer into a frame that the other deletes. The functions here find such damage and return
// corrections.
import { ChangedMap } from '../changed-map.ts'
import {
  type GuidText,
  guidKey,
  type Message,
  type NodeChange,
  type ParentIndex,
  parseGuid,
  THUMBNAIL_PAGE_GUID,
} from '../schema/index.ts'
import { destroysDocumentRoot } from './layer-kinds.ts'

const THUMBNAIL_PAGE = guidKey(THUMBNAIL_PAGE_GUID)

type Placement = ParentIndex | null

/** The parent of each node and its position there, or null for a node without a parent. */
export type LayerTree = Map<GuidText, Placement>

const MOST_ROUNDS = 8
const MOST_STEPS = 10_000

const placementOf = ({ parentIndex }: NodeChange): ParentIndex | null =>
  parentIndex ? { guid: parentIndex.guid, position: parentIndex.position ?? '' } : null

/** Applies the moves, creations and deletions of a message to `tree`, and returns it. */
export function applyMessageToTree(tree: LayerTree, message: Message): LayerTree {
  for (const change of message.nodeChanges ?? []) {
    if (!change.guid || destroysDocumentRoot(change)) continue
    const key = guidKey(change.guid)
    if (change.phase === 'REMOVED') tree.delete(key)
    else if (change.phase === 'CREATED') tree.set(key, placementOf(change))
    else if (change.parentIndex && tree.has(key)) tree.set(key, placementOf(change))
  }
  return tree
}

/**
 * Collects the nodes that messages created or moved (`placed`), and the nodes that they removed (`removed`). If several
 * messages concern the same node, the last one counts.
 */
export function collectPlacedAndRemoved(messages: Iterable<Message>): {
  placed: Set<GuidText>
  removed: Set<GuidText>
} {
  const placed = new Set<GuidText>()
  const removed = new Set<GuidText>()
  for (const { nodeChanges = [] } of messages) {
    for (const change of nodeChanges) {
      if (!change.guid) continue
      const key = guidKey(change.guid)
      if (change.phase === 'REMOVED') {
        removed.add(key)
        placed.delete(key)
      } else if (change.phase === 'CREATED' || change.parentIndex) {
        placed.add(key)
        removed.delete(key)
      }
    }
  }
  return { placed, removed }
}

/**
 * Checks whether a node's chain of parents leads into a cycle. Returns the nodes on the cycle, or null if there is
 * none.
 */
export function findCycleFrom(tree: LayerTree, start: GuidText): GuidText[] | null {
  const path = new Map<GuidText, number>()
  for (let key = start; ; ) {
    const first = path.get(key)
    if (first !== undefined) return [...path.keys()].slice(first)
    const placement = tree.get(key)
    if (!placement) return null
    path.set(key, path.size)
    key = guidKey(placement.guid)
  }
}

export interface RepairInput {
  /** The tree on this client, with both sides' changes: first those of other users, then this client's own. */
  local: LayerTree
  /** The tree at the service. It contains the other users' changes, but not this client's unacknowledged ones. */
  room: LayerTree
  /** The tree before both sides' changes. Nodes that were deleted earlier are still in it. */
  ancestry: LayerTree
  /** The nodes that the unacknowledged changes created or moved. */
  placed: ReadonlySet<GuidText>
  /** The nodes that the unacknowledged changes removed. */
  removed: ReadonlySet<GuidText>
}

export interface TreeRepairs {
  /** The nodes that have to be moved, with their new parents. */
  corrections: NodeChange[]
  /**
   * The other nodes of repaired cycles. They keep their parents, which are sent again so that all clients agree on
   * them.
   */
  reasserts: NodeChange[]
}

/**
 * Finds damage that simultaneous changes of two users caused, and returns how to repair it. The damage is either a
 * cycle or a node whose parent doesn't exist.
 */
export function findTreeRepairs(input: RepairInput): TreeRepairs {
  const structure: LayerTree = new ChangedMap(input.local)
  const corrected = new Map<GuidText, ParentIndex>()
  const onCycles = new Set<GuidText>()
  const place = (key: GuidText, placement: ParentIndex) => {
    structure.set(key, placement)
    corrected.set(key, placement)
  }
  for (let round = 0, changed = true; changed && round < MOST_ROUNDS; round++) {
    changed = false
    for (const key of input.placed) {
      const cycle = structure.has(key) ? findCycleFrom(structure, key) : null
      const mine = cycle?.filter((member) => input.placed.has(member) && input.room.get(member)) ?? []
      if (mine.length === 0) continue
      for (const member of cycle!) onCycles.add(member)
      for (const member of mine) {
        const there = input.room.get(member)!
        if (isSamePlace(structure.get(member), there)) continue
        place(member, there)
        changed = true
      }
    }
    for (const [key, placement] of findOrphans(structure, input)) {
      const parent = guidKey(placement.guid)
      const ancestor = findNewParent(structure, input, key, parent)
      if (ancestor === null) continue
      const position = positionBehindSiblings(structure, input, parent, ancestor, placement!.position)
      place(key, { guid: parseGuid(ancestor), position })
      changed = true
    }
  }
  const change = (key: GuidText, parentIndex: ParentIndex): NodeChange => ({
    guid: parseGuid(key),
    parentIndex,
  })
  return {
    corrections: [...corrected].map(([key, placement]) => change(key, placement)),
    reasserts: [...onCycles].flatMap((key) => {
      const placement = corrected.has(key) ? null : structure.get(key)
      return placement ? [change(key, placement)] : []
    }),
  }
}

/**
 * Returns the nodes whose parent no longer exists, because one user removed it while another user placed nodes in it.
 * `placed` and `removed` are the changes of the same user. The whole document is searched only if these changes can
 * have caused such damage.
 */
export function* findOrphans(
  structure: LayerTree,
  { placed, removed }: Pick<RepairInput, 'placed' | 'removed'>,
): Generator<[GuidText, ParentIndex]> {
  const isOrphan = (placement: Placement | undefined): placement is ParentIndex =>
    !!placement && !structure.has(guidKey(placement.guid))
  const mayBeAny = removed.size > 0 || [...placed].some((key) => isOrphan(structure.get(key)))
  if (!mayBeAny) return
  for (const [key, placement] of structure)
    if (isOrphan(placement) && (placed.has(key) || removed.has(guidKey(placement.guid))))
      yield [key, placement]
}

const isSamePlace = (a: ParentIndex | null | undefined, b: ParentIndex): boolean =>
  a != null && guidKey(a.guid) === guidKey(b.guid) && a.position === b.position

/**
 * Returns the page for layers whose own page was deleted. This is the first page that isn't the thumbnail page, where
 * users wouldn't look for them. `pages` are in the document's order.
 */
export const choosePageForLostLayers = (pages: readonly GuidText[]): GuidText | undefined =>
  pages.find((page) => page !== THUMBNAIL_PAGE) ?? pages[0]

/**
 * Returns the new parent for a node whose parent was deleted: the deleted parent's nearest ancestor that still exists
 * and isn't inside the node itself.
 */
export function findNewParent(
  tree: LayerTree,
  input: Pick<RepairInput, 'ancestry' | 'room'>,
  orphan: GuidText,
  missingParent: GuidText,
): GuidText | null {
  let at = missingParent
  for (let step = 0; step < MOST_STEPS; step++) {
    const placement = input.ancestry.has(at) ? input.ancestry.get(at) : input.room.get(at)
    if (!placement) return null
    at = guidKey(placement.guid)
    if (tree.has(at) && !isInsideOrSame(tree, at, orphan)) return at
  }
  return null
}

/**
 * Returns a node's position in its new parent, after its old parent was deleted. If siblings that preceded the node now
 * have the same new parent, the node is placed behind them.
 */
function positionBehindSiblings(
  tree: LayerTree,
  { ancestry, room }: Pick<RepairInput, 'ancestry' | 'room'>,
  missingParent: GuidText,
  newParent: GuidText,
  position: string,
): string {
  let [nearest, beside] = ['', '']
  for (const [key, old] of ancestry) {
    if (!old || old.position > position || old.position < nearest || guidKey(old.guid) !== missingParent)
      continue
    for (const now of [tree.get(key), room.get(key)])
      if (now && guidKey(now.guid) === newParent) [nearest, beside] = [old.position, now.position]
  }
  return beside + position
}

/** Whether the node `key` is inside `ancestor`, or is the same node. */
function isInsideOrSame(tree: LayerTree, key: GuidText, ancestor: GuidText): boolean {
  const seen = new Set<GuidText>()
  for (let at: GuidText | null = key; at !== null && !seen.has(at); ) {
    if (at === ancestor) return true
    seen.add(at)
    const placement = tree.get(at)
    at = placement ? guidKey(placement.guid) : null
  }
  return false
}
