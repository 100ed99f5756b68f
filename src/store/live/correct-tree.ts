// Two users' changes can each be valid, but break the layer tree together. For example, one user moves frame A into
// frame B while the other moves B into A. Two changes can also give a layer a wrong position together: one user moves
// the layer while the other puts it into another frame. The service orders one user's changes after the other's. The
// client whose changes come later computes the corrections here.
import { ChangedMap } from '../../shared/changed-map.ts'
import {
  applyMessageToTree,
  choosePageForLostLayers,
  collectPlacedAndRemoved,
  createFirstPage,
  findCycleFrom,
  findOrphans,
  findTreeRepairs,
  KEEPS_PAGE_POSITIONS,
  type LayerTree,
} from '../../shared/document/index.ts'
import {
  comparePositionKeys,
  DOCUMENT_GUID,
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type NodeChange,
  type ParentIndex,
  parseGuid,
} from '../../shared/schema/index.ts'
import { correctPositions, type SimultaneousChanges } from './correct-positions.ts'

/**
 * Returns the corrections that must follow both sides' changes, as messages. Also returns the parents that must be sent
 * again (`reasserts`) and the resulting tree.
 */
export function correctSimultaneousChanges(simultaneousChanges: SimultaneousChanges) {
  const { treeAtService, otherChanges, ownChanges: mine } = simultaneousChanges
  const ordered = new ChangedMap(treeAtService.tree)
  for (const each of otherChanges) applyMessageToTree(ordered, each)
  const tree = new ChangedMap(ordered)
  for (const each of mine) applyMessageToTree(tree, each)
  const touched = collectPlacedAndRemoved(mine)
  let ancestry: LayerTree | undefined
  const repair = findTreeRepairs({
    local: tree,
    room: ordered,
    /**
     * Former and current parents of all layers. Only read for layers whose parent is gone, which is rare: copying both
     * maps takes long in a large document.
     */
    get ancestry() {
      return (ancestry ??= new Map([...treeAtService.gone, ...treeAtService.tree]))
    },
    ...touched,
  })
  // Leave out corrections that would put layers directly into the document, outside of all pages, where users wouldn't
  // see them. These layers are moved to a page below.
  const found = repair.corrections.filter(({ parentIndex }) => !isDocumentRoot(parentIndex))
  applyMessageToTree(tree, { nodeChanges: found })
  const loose = findLostLayers(tree, touched)
  // If the two sides have each deleted one of the last two pages, no page is left. Create a new one.
  const made = loose.length > 0 && pagesIn(tree).length === 0 ? [createFirstPage()] : []
  applyMessageToTree(tree, { nodeChanges: made })
  for (const each of createMovesToFirstPage(tree, loose)) found.push(each)
  const corrections = correctPositions(found, tree, simultaneousChanges)
  const messages = [...new Set(corrections.values())].map((ackID) => ({
    ackID,
    nodeChanges: [...corrections.keys()].filter((change) => corrections.get(change) === ackID),
  }))
  if (made.length > 0) messages.unshift({ ackID: KEEPS_PAGE_POSITIONS, nodeChanges: made })
  for (const each of messages) applyMessageToTree(tree, each)
  // `repair.reasserts` contains parents from before these corrections. Leave out the layers that were corrected.
  const put = new Set([...corrections.keys()].map(({ guid }) => guidKey(guid!)))
  const reasserts = repair.reasserts.filter(({ guid }) => !put.has(guidKey(guid!)))
  return { messages, reasserts, tree }
}

const DOCUMENT = guidKey(DOCUMENT_GUID)
const isDocumentRoot = (place: NodeChange['parentIndex'] | null) =>
  !!place && guidKey(place.guid) === DOCUMENT
const HIDDEN_PAGE = guidKey(INTERNAL_CANVAS_GUID)

/** A layer without a usable parent, and the parent that its record names. */
type LostLayer = [GuidText, ParentIndex]

/**
 * Returns the layers that this client's changes leave in a deleted parent or inside themselves, if the service has no
 * valid parent for them either.
 */
function findLostLayers(
  tree: LayerTree,
  ownChanges: ReturnType<typeof collectPlacedAndRemoved>,
): LostLayer[] {
  const open = new ChangedMap(tree)
  const inThemselves = new Set<GuidText>()
  for (const key of ownChanges.placed) {
    if (!findCycleFrom(open, key)?.includes(key)) continue
    open.set(key, null)
    inThemselves.add(key)
  }
  const loose = new Map(findOrphans(tree, ownChanges))
  if (inThemselves.size === 0) return [...loose]
  return [...tree].filter((each): each is LostLayer => inThemselves.has(each[0]) || loose.has(each[0]))
}

/** Returns the pages that users see, in their order. */
const pagesIn = (tree: LayerTree): GuidText[] =>
  [...tree]
    .filter(([key, place]) => isDocumentRoot(place) && key !== HIDDEN_PAGE)
    .sort(([, a], [, b]) => comparePositionKeys(a!.position ?? '', b!.position ?? ''))
    .map(([key]) => key)

/** Moves layers to the first page. Needed if it isn't known any more what contained their deleted parent. */
function createMovesToFirstPage(tree: LayerTree, lostLayers: readonly LostLayer[]): NodeChange[] {
  const page = lostLayers.length > 0 && choosePageForLostLayers(pagesIn(tree))
  if (!page) return []
  return lostLayers.map(([key, { position }]) => ({
    guid: parseGuid(key),
    parentIndex: { guid: parseGuid(page), position },
  }))
}
