import { canContainLayers } from '../../../shared/document/layer-kinds.ts'
import type { LayerRow, LayerTree } from './layer-tree.ts'

/**
 * Computes what the layers list shows, selects and accepts as drop targets. All functions are pure and work on a page's
 * tree of layers.
 */

export interface VisibleRow {
  id: string
  depth: number
  expandable: boolean
  expanded: boolean
}

/** Whether layers can be dropped into a row. */
const acceptsLayers = (row: LayerRow): boolean => row.slotHost === true || canContainLayers(row.type)

/**
 * Returns the rows of the layers list from top to bottom. Rows and columns of auto layout list their layers in reading
 * order, all other containers list the front layer first. If a `rootId` is given, only that layer and its contents are
 * listed.
 */
export function visibleRows(tree: LayerTree, expanded: ReadonlySet<string>, rootId?: string): VisibleRow[] {
  const rows: VisibleRow[] = []
  const { nodes } = tree
  const list = ({ children, flow }: LayerRow, depth: number) => {
    nodes.prefetch(children)
    const last = children.length - 1
    for (let i = 0; i <= last; i++) {
      const id = children[flow ? i : last - i] as string
      const row = nodes.get(id)
      if (!row) continue
      const expandable = row.children.length > 0
      const open = expandable && expanded.has(id)
      rows.push({ id, depth, expandable, expanded: open })
      if (open) list(row, depth + 1)
    }
  }
  const top = rootId === undefined ? undefined : tree.nodes.get(rootId)
  const page = tree.nodes.get(tree.page)
  if (top) {
    const open = top.children.length > 0
    rows.push({ id: top.id, depth: 0, expandable: open, expanded: open })
    list(top, 1)
  } else if (page) list(page, 0)
  return rows
}

/** If more rows than this are opened or closed at once, building the whole list again is just as fast. */
const MAX_TOGGLED_ROWS = 8

/**
 * Updates the list of rows after a few of them were opened or closed, which is faster than building the list again.
 * Returns null if too many rows have changed.
 */
export function updateToggledRows(
  tree: LayerTree,
  rows: readonly VisibleRow[],
  previouslyExpanded: ReadonlySet<string>,
  expanded: ReadonlySet<string>,
): readonly VisibleRow[] | null {
  const toggled = [...previouslyExpanded].filter((id) => !expanded.has(id))
  if (previouslyExpanded.size - toggled.length < expanded.size)
    toggled.push(...[...expanded].filter((id) => !previouslyExpanded.has(id)).slice(0, MAX_TOGGLED_ROWS + 1))
  if (toggled.length > MAX_TOGGLED_ROWS) return null
  let next = rows
  for (const id of toggled) {
    const at = next.findIndex((row) => row.id === id)
    const row = next[at]
    if (!row?.expandable) continue
    let end = at + 1
    while ((next[end]?.depth ?? 0) > row.depth) end++
    const block = expanded.has(id)
      ? visibleRows(tree, expanded, id).map((each) => ({ ...each, depth: each.depth + row.depth }))
      : [{ ...row, expanded: false }]
    next = next.slice(0, at).concat(block, next.slice(end))
  }
  return next
}

export function ancestorsOf(tree: LayerTree, id: string): string[] {
  const ancestors: string[] = []
  const seen = new Set([id])
  for (let at = parentRowIdOf(tree, id); at && !seen.has(at); at = parentRowIdOf(tree, at)) {
    seen.add(at)
    ancestors.push(at)
  }
  return ancestors
}

/**
 * Returns the id of the row under which a layer is listed. This is usually the layer's parent. The content of a slot is
 * an exception: its parent is the instance, but it is listed at the slot's position.
 */
function parentRowIdOf({ nodes }: LayerTree, id: string): string | null {
  const row = nodes.get(id)
  if (!row?.parent || !row.slotHost || row.derived) return row?.parent ?? null
  const hosts = [row.parent]
  for (const host of hosts) {
    const children = nodes.get(host)?.children ?? []
    if (children.includes(id)) return host
    for (const child of children) if (nodes.get(child)?.derived) hosts.push(child)
  }
  return row.parent
}

/** Removes the layers that are inside another layer of the selection. */
function withoutNestedLayers(tree: LayerTree, ids: readonly string[]): string[] {
  const set = new Set(ids)
  return ids.filter((id) => !ancestorsOf(tree, id).some((above) => set.has(above)))
}

/** Returns the layers that a Shift-click selects: all rows from the anchor to the clicked row. */
export function layersInRange(
  tree: LayerTree,
  rows: readonly VisibleRow[],
  anchorId: string | null,
  targetId: string,
): string[] {
  const to = rows.findIndex((row) => row.id === targetId)
  if (to < 0) return []
  const from = rows.findIndex((row) => row.id === anchorId)
  if (from < 0) return [targetId]
  const range = rows.slice(Math.min(from, to), Math.max(from, to) + 1)
  return withoutNestedLayers(
    tree,
    range.map((row) => row.id),
  )
}

/** Sorts layers as the layers list shows them from top to bottom, including those in closed rows. */
export function sortAsInLayersList(tree: LayerTree, ids: readonly string[]): string[] {
  const rows = visibleRows(tree, new Set(ids.flatMap((id) => ancestorsOf(tree, id))))
  const order = new Map(rows.map((row, i) => [row.id, i]))
  const place = (id: string) => order.get(id) ?? rows.length
  return [...ids].sort((a, b) => place(a) - place(b))
}

export type BlockPosition = 'single' | 'start' | 'middle' | 'end'

/**
 * Returns for each highlighted row whether it starts, continues or ends a block, because adjacent highlighted rows are
 * drawn as one block.
 */
export function highlightedBlocks(
  rows: readonly VisibleRow[],
  highlighted: (id: string) => boolean,
): Map<string, BlockPosition> {
  const runs = new Map<string, BlockPosition>()
  const marks = rows.map((row) => highlighted(row.id))
  for (const [i, { id }] of rows.entries()) {
    if (!marks[i]) continue
    const [before, after] = [marks[i - 1], marks[i + 1]]
    runs.set(id, before ? (after ? 'middle' : 'end') : after ? 'start' : 'single')
  }
  return runs
}

export interface DropTarget {
  /** Id of the row at which the drop marker is drawn. */
  row: string
  position: 'before' | 'inside' | 'after'
  parent: string
  /** Index among the parent's children from back to front, without the dragged layers. */
  index: number
}

/**
 * Returns whether a drop at this height of a row goes before, inside or after it. Only containers have a middle part to
 * drop into.
 */
const dropPosition = (fraction: number, container: boolean): DropTarget['position'] => {
  if (!container) return fraction < 0.5 ? 'before' : 'after'
  return fraction < 0.25 ? 'before' : fraction > 0.75 ? 'after' : 'inside'
}

/**
 * Returns where dragged layers would be inserted if they were dropped on a row, or null if they can't be dropped there.
 */
export function findDropTarget(
  tree: LayerTree,
  rows: readonly VisibleRow[],
  rowIndex: number,
  /** The pointer's position within the row, from 0 at its top to 1 at its bottom. */
  heightFraction: number,
  draggedIds: readonly string[],
): DropTarget | null {
  const last = rows.at(-1)
  if (!last) return null
  if (rowIndex >= rows.length) return { row: last.id, position: 'after', parent: tree.page, index: 0 }
  const shown = rows[Math.max(0, rowIndex)] as VisibleRow
  const row = tree.nodes.get(shown.id)
  if (!row || (row.derived && !row.slotHost)) return null
  const moved = new Set(draggedIds)
  if ([row.id, ...ancestorsOf(tree, row.id)].some((id) => moved.has(id))) return null

  const position = row.slotHost ? 'inside' : dropPosition(heightFraction, acceptsLayers(row))
  const others = (parent: LayerRow) => parent.children.filter((id) => !moved.has(id))
  // the children of an open row come directly below it, so a drop below the row goes before the first child
  if (position === 'inside' || (position === 'after' && shown.expanded)) {
    return {
      row: row.id,
      position,
      parent: row.id,
      index: row.flow ? 0 : others(row).length,
    }
  }
  const parent = tree.nodes.get(row.parent ?? tree.page)
  const at = parent ? others(parent).indexOf(row.id) : -1
  if (!parent || at < 0) return null
  const higher = parent.flow ? position === 'after' : position === 'before'
  return { row: row.id, position, parent: parent.id, index: at + (higher ? 1 : 0) }
}

/**
 * Returns a function that finds the top-level row around any row. The result is the range of rows from the top-level
 * row to the last one inside it, or null if the top-level row is closed. The layers list uses it to keep the top-level
 * row in view while its contents scroll past.
 */
export function createTopLevelBlockFinder(
  rows: readonly VisibleRow[],
): (index: number) => { start: number; end: number } | null {
  const tops: number[] = []
  for (let i = 0; i < rows.length; i++) if (rows[i]?.depth === 0) tops.push(i)
  return (index) => {
    if (index < 0 || index >= rows.length) return null
    // binary search for the last top-level row at or before the index
    let [low, high] = [0, tops.length - 1]
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if ((tops[middle] as number) <= index) low = middle
      else high = middle - 1
    }
    const start = tops[low]
    if (start === undefined || !rows[start]?.expanded) return null
    return { start, end: tops[low + 1] ?? rows.length }
  }
}

/**
 * How many rows above and below a row have their details read together with it. The list is drawn from top to bottom,
 * so mostly the rows below haven't been read yet.
 */
const [ABOVE, BELOW] = [8, 32]

/** Returns the ids of the rows whose details are read together with those of the row at `index`. */
export const rowsToReadWith = (rows: readonly VisibleRow[], index: number): string[] =>
  rows.slice(Math.max(0, index - ABOVE), index + BELOW).map((row) => row.id)

/** Returns the selection after a click that adds a row to it or removes the row from it. */
export function toggleInSelection(tree: LayerTree, selection: readonly string[], id: string): string[] {
  if (selection.includes(id)) return selection.filter((other) => other !== id)
  const above = new Set(ancestorsOf(tree, id))
  // a layer can't be selected together with one of its ancestors, so deselect the layers inside and around the clicked
  // one
  return [...selection.filter((other) => !above.has(other) && !ancestorsOf(tree, other).includes(id)), id]
}

/**
 * Returns the layers that a drag moves, in the order of the list: all selected layers if the pressed row is one of
 * them, otherwise only that row's layer.
 */
export function draggedLayers(
  tree: LayerTree,
  rows: readonly VisibleRow[],
  selection: readonly string[],
  pressedId: string,
): string[] {
  if (!selection.includes(pressedId)) return [pressedId]
  const order = new Map(rows.map((row, i) => [row.id, i]))
  const place = (id: string) => order.get(id) ?? rows.length
  return withoutNestedLayers(tree, selection)
    .filter((id) => !tree.nodes.get(id)?.derived)
    .sort((a, b) => place(a) - place(b))
}

/** Returns the id of a closed row that should open because a drag has stopped over its middle, otherwise null. */
export const rowToOpenWhileDragging = (row: VisibleRow, fraction: number): string | null =>
  row.expandable && !row.expanded && fraction >= 0.25 && fraction <= 0.75 ? row.id : null

/** Whether a layer is inside an auto layout frame but isn't positioned by auto layout. */
export const ignoresAutoLayout = (tree: LayerTree, row: LayerRow): boolean => {
  const parent = row.parent === null ? undefined : tree.nodes.get(row.parent)
  return Boolean(parent && tree.details.of(parent.id).stackMode && tree.details.of(row.id).absolute)
}

/**
 * Returns the open rows after the selection has changed:
 * - The rows in `rowsToOpen`, which contain the selected layers, are opened.
 * - Rows that were opened only for the previous selection are closed. `openedForSelection` contains their ids.
 * - Rows that the user has opened stay open.
 */
export function syncExpandedWithSelection(
  rowsToOpen: ReadonlySet<string>,
  expanded: ReadonlySet<string>,
  openedForSelection: Set<string>,
): ReadonlySet<string> {
  const next = new Set(expanded)
  for (const id of openedForSelection) {
    if (rowsToOpen.has(id) && expanded.has(id)) continue
    openedForSelection.delete(id)
    next.delete(id)
  }
  for (const id of rowsToOpen) {
    if (next.has(id)) continue
    openedForSelection.add(id)
    next.add(id)
  }
  return next.size === expanded.size && [...next].every((id) => expanded.has(id)) ? expanded : next
}
