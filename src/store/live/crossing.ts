// Two sides may each do something sound to a document's tree and break it together, or one moves a layer that the other
// puts into another frame. The room orders one side behind the other: that side's copy works out here what has to follow.
import { ChangedMap } from '../../shared/changed-map.ts'
import {
  applyStructure,
  cycleFrom,
  firstPage,
  KEPT,
  orphansIn,
  pageForLost,
  repairStructure,
  type Structure,
  structureTouched,
} from '../../shared/document/index.ts'
import {
  compareKeys,
  DOCUMENT_GUID,
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type NodeChange,
  type ParentIndex,
  parseGuid,
} from '../../shared/schema/index.ts'
import { type Crossing, inSight } from './in-sight.ts'

/** What has to follow both sides' changes, as messages, what has to be told again of the tree, and the tree then. */
export function settleCrossing(crossing: Crossing) {
  const { room, theirs, mine } = crossing
  const ordered = new ChangedMap(room.tree)
  for (const each of theirs) applyStructure(ordered, each)
  const tree = new ChangedMap(ordered)
  for (const each of mine) applyStructure(tree, each)
  const touched = structureTouched(mine)
  let ancestry: Structure | undefined
  const repair = repairStructure({
    local: tree,
    room: ordered,
    // Read only for layers whose parent is gone, which is rare. Copying both maps takes long in a large document.
    get ancestry() {
      return (ancestry ??= new Map([...room.gone, ...room.tree]))
    },
    ...touched,
  })
  // nobody sees what lies beside the pages
  const found = repair.corrections.filter(({ parentIndex }) => !isDocument(parentIndex))
  applyStructure(tree, { nodeChanges: found })
  const loose = looseIn(tree, touched)
  // two people may have deleted the last two pages
  const made = loose.length > 0 && pagesIn(tree).length === 0 ? [firstPage()] : []
  applyStructure(tree, { nodeChanges: made })
  for (const each of ontoPage(tree, loose)) found.push(each)
  const corrections = inSight(found, tree, crossing)
  const messages = [...new Set(corrections.values())].map((ackID) => ({
    ackID,
    nodeChanges: [...corrections.keys()].filter((change) => corrections.get(change) === ackID),
  }))
  if (made.length > 0) messages.unshift({ ackID: KEPT, nodeChanges: made })
  for (const each of messages) applyStructure(tree, each)
  // what was just put somewhere isn't told again from before
  const put = new Set([...corrections.keys()].map(({ guid }) => guidKey(guid!)))
  const reasserts = repair.reasserts.filter(({ guid }) => !put.has(guidKey(guid!)))
  return { messages, reasserts, tree }
}

const DOCUMENT = guidKey(DOCUMENT_GUID)
const isDocument = (place: NodeChange['parentIndex'] | null) => !!place && guidKey(place.guid) === DOCUMENT
const INTERNAL = guidKey(INTERNAL_CANVAS_GUID)

type Loose = [GuidText, ParentIndex]

/** What this copy's changes leave in something that is gone, or in itself: there the room had it, too. */
function looseIn(tree: Structure, touched: ReturnType<typeof structureTouched>): Loose[] {
  const open = new ChangedMap(tree)
  const inThemselves = new Set<GuidText>()
  for (const key of touched.placed) {
    if (!cycleFrom(open, key)?.includes(key)) continue
    open.set(key, null)
    inThemselves.add(key)
  }
  const loose = new Map(orphansIn(tree, touched))
  if (inThemselves.size === 0) return [...loose]
  return [...tree].filter((each): each is Loose => inThemselves.has(each[0]) || loose.has(each[0]))
}

const pagesIn = (tree: Structure): GuidText[] =>
  [...tree]
    .filter(([key, place]) => isDocument(place) && key !== INTERNAL)
    .sort(([, a], [, b]) => compareKeys(a!.position ?? '', b!.position ?? ''))
    .map(([key]) => key)

/** Where nobody knows any more what a lost parent lay in, the first page takes what is loose. */
function ontoPage(tree: Structure, loose: readonly Loose[]): NodeChange[] {
  const page = loose.length > 0 && pageForLost(pagesIn(tree))
  if (!page) return []
  return loose.map(([key, { position }]) => ({
    guid: parseGuid(key),
    parentIndex: { guid: parseGuid(page), position },
  }))
}
