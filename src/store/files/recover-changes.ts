import {
  collectRemovedNodes,
  findCycleFrom,
  type LayerTree,
  mainComponentOf,
  type NodeTable,
} from '../../shared/document/index.ts'
import { isVisiblePage } from '../../shared/document/layer-kinds.ts'
import {
  comparePositionKeys,
  DOCUMENT_GUID,
  type GUID,
  type GuidText,
  guidKey,
  IDENTITY_MATRIX,
  type Message,
  type NodeChange,
  type NodeType,
  type ParentIndex,
  parseGuid,
} from '../../shared/schema/index.ts'

/** Distance between recovered layers, and between them and the other layers on the page. In page units. */
const SPACING = 100

/**
 * Applies the changes before and after a gap in which changes were lost. If a change after the gap refers to a text or
 * a frame that was created in the gap, a placeholder is created for it. Otherwise the text, or the layers in the frame,
 * would be lost too.
 */
export function applyChangesAcrossGap(
  startDocument: Message,
  changesBeforeGap: readonly Message[],
  changesAfterGap: readonly Message[],
): NodeTable {
  const { before: table, removed } = collectRemovedNodes(startDocument, [...changesBeforeGap, {}])
  const page = findChangedPage(table, changesAfterGap)
  if (!page) {
    for (const message of changesAfterGap) table.apply(message)
    return table
  }
  const known = new Set(table.nodes.keys())
  const standIns = new Set<GuidText>()
  const { top, right } = extentOfLayers(childrenOf(table, guidKey(page)))
  let x = right + SPACING

  /**
   * Makes sure that a layer exists, because changes after the gap refer to it. Restores the layer if it was deleted
   * before the gap, and otherwise creates a placeholder.
   */
  const need = (guid: GUID, type: NodeType) => {
    const key = guidKey(guid)
    if (known.has(key)) return
    const lost = removed.get(key)
    if (lost) {
      // The layer was deleted before the gap, so a lost undo step must have restored it. Restore everything that was
      // deleted together with it.
      for (const [id, { record, by }] of removed) {
        if (by !== lost.by || known.has(id)) continue
        known.add(id)
        table.nodes.set(id, record)
      }
      return
    }
    known.add(key)
    standIns.add(key)
    const transform = { ...IDENTITY_MATRIX, m02: x, m12: top }
    x += SPACING
    table.nodes.set(key, {
      guid,
      type,
      name: type === 'TEXT' ? 'Text' : 'Frame',
      transform,
      ...topmostIn(page),
    })
  }
  for (const { nodeChanges = [] } of changesAfterGap) {
    for (const { guid, phase } of nodeChanges) if (guid && phase) known.add(guidKey(guid))
    for (const change of nodeChanges) {
      const { guid, phase, parentIndex, textData } = change
      const main = mainComponentOf(change)
      if (parentIndex) need(parentIndex.guid, 'FRAME')
      if (main) need(parseGuid(main), 'SYMBOL')
      if (guid && !phase && (textData || removed.has(guidKey(guid)))) need(guid, 'TEXT')
    }
  }

  for (const message of changesAfterGap) table.apply(message)
  for (const key of standIns) sizeOrRemovePlaceholder(table, key)
  for (const [key, instance] of [...table.nodes]) {
    const main = mainComponentOf(instance)
    const shown = main && table.nodes.get(main)
    // This frame has an instance, so a lost change must have turned the frame into a component.
    if (shown && shown.type === 'FRAME') table.nodes.set(main, { ...shown, type: 'SYMBOL' })
    // The instance's component was deleted. A component can only be deleted after its last instance, so a lost change
    // must have deleted this instance.
    else if (main && !shown && known.has(main)) table.nodes.delete(key)
  }
  // A later change may have deleted the page itself.
  const home = table.get(page) ? page : findChangedPage(table, [])
  if (home) moveLostLayersToPage(table, known, home)
  return table
}

/** Returns the parent and position for a layer in front of all others in that parent. */
const topmostIn = (guid: GUID): { parentIndex: ParentIndex } => ({ parentIndex: { guid, position: '~' } })

/** Returns the page that the changes concern, or else the first page. */
function findChangedPage(table: NodeTable, changes: readonly Message[]): GUID | undefined {
  for (const { nodeChanges = [] } of changes) {
    for (const { guid, parentIndex } of nodeChanges) {
      const seen = new Set<NodeChange>()
      let at = table.get((parentIndex?.guid ?? guid)!)
      for (; at && !seen.has(at); at = at.parentIndex && table.get(at.parentIndex.guid)) {
        if (isVisiblePage(at)) return at.guid
        seen.add(at)
      }
    }
  }
  const position = (node: NodeChange) => node.parentIndex?.position ?? ''
  return [...table.nodes.values()]
    .filter(isVisiblePage)
    .sort((a, b) => comparePositionKeys(position(a), position(b)))[0]?.guid
}

const childrenOf = (table: NodeTable, parent: GuidText) =>
  [...table.nodes.values()].filter(({ parentIndex }) => parentIndex && guidKey(parentIndex.guid) === parent)

/** Returns the top, right and bottom edges of the area that some layers cover. */
function extentOfLayers(layers: readonly NodeChange[]): { top: number; right: number; bottom: number } {
  let [top, right, bottom] = [layers.length > 0 ? Number.POSITIVE_INFINITY : 0, 0, 0]
  for (const { transform, size } of layers) {
    const { m02: x = 0, m12: y = 0 } = transform ?? {}
    top = Math.min(top, y)
    right = Math.max(right, x + (size?.x ?? 0))
    bottom = Math.max(bottom, y + (size?.y ?? 0))
  }
  return { top, right, bottom }
}

/**
 * Completes the placeholder for a lost frame. If it is empty, it is deleted. Otherwise it becomes as large as its
 * contents, unless a later change has set its size.
 */
function sizeOrRemovePlaceholder(table: NodeTable, placeholderKey: GuidText) {
  const node = table.nodes.get(placeholderKey)
  if (node?.type !== 'FRAME') return
  const layers = childrenOf(table, placeholderKey)
  if (layers.length === 0) table.nodes.delete(placeholderKey)
  else if (!node.size) {
    const { right, bottom } = extentOfLayers(layers)
    table.nodes.set(placeholderKey, { ...node, size: { x: right, y: bottom }, frameMaskDisabled: true })
  }
}

/**
 * Moves layers to the page if their parent is missing, or if they are inside each other. Both can happen when changes
 * are lost.
 */
function moveLostLayersToPage(table: NodeTable, knownKeys: ReadonlySet<GuidText>, page: GUID) {
  const structure: LayerTree = new Map()
  for (const [key, { parentIndex }] of table.nodes) structure.set(key, (parentIndex as ParentIndex) ?? null)
  for (const [key, place] of structure) {
    if (!place || key === guidKey(DOCUMENT_GUID)) continue
    const parent = guidKey(place.guid)
    const isLoose = !structure.has(parent) && knownKeys.has(parent)
    if (!isLoose && !findCycleFrom(structure, key)?.includes(key)) continue
    const { parentIndex } = topmostIn(page)
    structure.set(key, parentIndex)
    table.nodes.set(key, { ...table.nodes.get(key)!, parentIndex })
  }
}
