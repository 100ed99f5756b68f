import { cycleFrom, mainOf, type NodeTable, pastOf, type Structure } from '../../shared/document/index.ts'
import { isShownPage } from '../../shared/document/kinds.ts'
import {
  compareKeys,
  DOCUMENT_GUID,
  type GUID,
  type GuidText,
  guidKey,
  IDENTITY,
  type Message,
  type NodeChange,
  type NodeType,
  type ParentIndex,
  parseGuid,
} from '../../shared/schema/index.ts'

/** Between what is found again and what is on its page already. */
const ROOM = 100

/**
 * A document of whose changes some in the middle are lost. The later ones are applied as far as they make sense
 * without them: a text or a frame that only they speak of gets a stand-in, so that its words and its layers are not
 * lost with it.
 */
export function acrossGap(start: Message, sound: readonly Message[], later: readonly Message[]): NodeTable {
  const { before: table, removed } = pastOf(start, [...sound, {}])
  const page = pageOf(table, later)
  if (!page) {
    for (const message of later) table.apply(message)
    return table
  }
  const known = new Set(table.nodes.keys())
  const standIns = new Set<GuidText>()
  const { top, right } = edges(childrenOf(table, guidKey(page)))
  let x = right + ROOM

  const need = (guid: GUID, type: NodeType) => {
    const key = guidKey(guid)
    if (known.has(key)) return
    const lost = removed.get(key)
    if (lost) {
      // an undo brought it back, and with it all that had been deleted at once
      for (const [id, { record, by }] of removed) {
        if (by !== lost.by || known.has(id)) continue
        known.add(id)
        table.nodes.set(id, record)
      }
      return
    }
    known.add(key)
    standIns.add(key)
    const transform = { ...IDENTITY, m02: x, m12: top }
    x += ROOM
    table.nodes.set(key, { guid, type, name: type === 'TEXT' ? 'Text' : 'Frame', transform, ...onTop(page) })
  }
  for (const { nodeChanges = [] } of later) {
    for (const { guid, phase } of nodeChanges) if (guid && phase) known.add(guidKey(guid))
    for (const change of nodeChanges) {
      const { guid, phase, parentIndex, textData } = change
      const main = mainOf(change)
      if (parentIndex) need(parentIndex.guid, 'FRAME')
      if (main) need(parseGuid(main), 'SYMBOL')
      if (guid && !phase && (textData || removed.has(guidKey(guid)))) need(guid, 'TEXT')
    }
  }

  for (const message of later) table.apply(message)
  for (const key of standIns) finish(table, key)
  for (const [key, instance] of [...table.nodes]) {
    const main = mainOf(instance)
    const shown = main && table.nodes.get(main)
    // a frame that somebody placed as a component had become one
    if (shown && shown.type === 'FRAME') table.nodes.set(main, { ...shown, type: 'SYMBOL' })
    // a component goes only after its last instance
    else if (main && !shown && known.has(main)) table.nodes.delete(key)
  }
  // a page can be deleted, too
  const home = table.get(page) ? page : pageOf(table, [])
  if (home) makeWhole(table, known, home)
  return table
}

const onTop = (guid: GUID): { parentIndex: ParentIndex } => ({ parentIndex: { guid, position: '~' } })

/** The page that the changes are about, else the first. */
function pageOf(table: NodeTable, changes: readonly Message[]): GUID | undefined {
  for (const { nodeChanges = [] } of changes) {
    for (const { guid, parentIndex } of nodeChanges) {
      const seen = new Set<NodeChange>()
      let at = table.get((parentIndex?.guid ?? guid)!)
      for (; at && !seen.has(at); at = at.parentIndex && table.get(at.parentIndex.guid)) {
        if (isShownPage(at)) return at.guid
        seen.add(at)
      }
    }
  }
  const position = (node: NodeChange) => node.parentIndex?.position ?? ''
  return [...table.nodes.values()]
    .filter(isShownPage)
    .sort((a, b) => compareKeys(position(a), position(b)))[0]?.guid
}

const childrenOf = (table: NodeTable, parent: GuidText) =>
  [...table.nodes.values()].filter(({ parentIndex }) => parentIndex && guidKey(parentIndex.guid) === parent)

/** The least top and the farthest right and bottom of layers that lie beside each other. */
function edges(layers: readonly NodeChange[]): { top: number; right: number; bottom: number } {
  let [top, right, bottom] = [layers.length > 0 ? Number.POSITIVE_INFINITY : 0, 0, 0]
  for (const { transform, size } of layers) {
    const { m02: x = 0, m12: y = 0 } = transform ?? {}
    top = Math.min(top, y)
    right = Math.max(right, x + (size?.x ?? 0))
    bottom = Math.max(bottom, y + (size?.y ?? 0))
  }
  return { top, right, bottom }
}

/** A frame is as large as what is in it, unless a later change told its size; an empty one is of no use. */
function finish(table: NodeTable, key: GuidText) {
  const node = table.nodes.get(key)
  if (node?.type !== 'FRAME') return
  const layers = childrenOf(table, key)
  if (layers.length === 0) table.nodes.delete(key)
  else if (!node.size) {
    const { right, bottom } = edges(layers)
    table.nodes.set(key, { ...node, size: { x: right, y: bottom }, frameMaskDisabled: true })
  }
}

/** Layers whose frame is gone, since their way out of it is lost, or that lie in each other, go to the page. */
function makeWhole(table: NodeTable, known: ReadonlySet<GuidText>, page: GUID) {
  const structure: Structure = new Map()
  for (const [key, { parentIndex }] of table.nodes) structure.set(key, (parentIndex as ParentIndex) ?? null)
  for (const [key, place] of structure) {
    if (!place || key === guidKey(DOCUMENT_GUID)) continue
    const parent = guidKey(place.guid)
    const isLoose = !structure.has(parent) && known.has(parent)
    if (!isLoose && !cycleFrom(structure, key)?.includes(key)) continue
    const { parentIndex } = onTop(page)
    structure.set(key, parentIndex)
    table.nodes.set(key, { ...table.nodes.get(key)!, parentIndex })
  }
}
