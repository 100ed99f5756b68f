import { holdsLayers } from '../../../shared/document/kinds.ts'
import type { LayerRow, LayerTree } from './layer-tree.ts'

/** Rules of the lists that show a page's layers: pure functions over its tree. */

export interface VisibleRow {
  id: string
  depth: number
  expandable: boolean
  expanded: boolean
}

/** Whether layers can be dropped into a row. */
const isContainer = (row: LayerRow): boolean => row.slotHost === true || holdsLayers(row.type)

/**
 * The rows of the list from top to bottom: a row's or column's layers in reading order, of all others the front
 * first. With a `root` that layer is the first, and open.
 */
export function visibleRows(tree: LayerTree, expanded: ReadonlySet<string>, root?: string): VisibleRow[] {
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
  const top = root === undefined ? undefined : tree.nodes.get(root)
  const page = tree.nodes.get(tree.page)
  if (top) {
    const open = top.children.length > 0
    rows.push({ id: top.id, depth: 0, expandable: open, expanded: open })
    list(top, 1)
  } else if (page) list(page, 0)
  return rows
}

/** More rows than this open or close at once: listing all anew is as quick. */
const MOST_TOGGLED = 8

/** The same after a few rows opened or closed, without going through all the others; null when they were many. */
export function toggledRows(
  tree: LayerTree,
  rows: readonly VisibleRow[],
  before: ReadonlySet<string>,
  expanded: ReadonlySet<string>,
): readonly VisibleRow[] | null {
  const toggled = [...before].filter((id) => !expanded.has(id))
  if (before.size - toggled.length < expanded.size)
    toggled.push(...[...expanded].filter((id) => !before.has(id)).slice(0, MOST_TOGGLED + 1))
  if (toggled.length > MOST_TOGGLED) return null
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
  for (let at = rowAbove(tree, id); at && !seen.has(at); at = rowAbove(tree, at)) {
    seen.add(at)
    ancestors.push(at)
  }
  return ancestors
}

/** The row that lists a layer. A slot's content is its instance's child, but stands wherever the slot does. */
function rowAbove({ nodes }: LayerTree, id: string): string | null {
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

/** The ids without those that lie inside another of them. */
function normalizeSelection(tree: LayerTree, ids: readonly string[]): string[] {
  const set = new Set(ids)
  return ids.filter((id) => !ancestorsOf(tree, id).some((above) => set.has(above)))
}

/** A shift-click: everything from the anchor to the target. */
export function rangeSelection(
  tree: LayerTree,
  rows: readonly VisibleRow[],
  anchor: string | null,
  target: string,
): string[] {
  const to = rows.findIndex((row) => row.id === target)
  if (to < 0) return []
  const from = rows.findIndex((row) => row.id === anchor)
  if (from < 0) return [target]
  const range = rows.slice(Math.min(from, to), Math.max(from, to) + 1)
  return normalizeSelection(
    tree,
    range.map((row) => row.id),
  )
}

/** Layers as the list has them from top to bottom, whether their rows are open or not. */
export function inPanelOrder(tree: LayerTree, ids: readonly string[]): string[] {
  const rows = visibleRows(tree, new Set(ids.flatMap((id) => ancestorsOf(tree, id))))
  const order = new Map(rows.map((row, i) => [row.id, i]))
  const place = (id: string) => order.get(id) ?? rows.length
  return [...ids].sort((a, b) => place(a) - place(b))
}

export type Run = 'single' | 'start' | 'middle' | 'end'

/** Highlighted rows that touch are drawn as one block. */
export function selectionRuns(
  rows: readonly VisibleRow[],
  highlighted: (id: string) => boolean,
): Map<string, Run> {
  const runs = new Map<string, Run>()
  const marks = rows.map((row) => highlighted(row.id))
  for (const [i, { id }] of rows.entries()) {
    if (!marks[i]) continue
    const [before, after] = [marks[i - 1], marks[i + 1]]
    runs.set(id, before ? (after ? 'middle' : 'end') : after ? 'start' : 'single')
  }
  return runs
}

export interface DropTarget {
  /** The row at which the marker is drawn. */
  row: string
  position: 'before' | 'inside' | 'after'
  parent: string
  /** Place among the parent's other children, back = 0. */
  index: number
}

/** What the pointer means over a row: containers have a middle to drop into. */
const dropZone = (fraction: number, container: boolean): DropTarget['position'] => {
  if (!container) return fraction < 0.5 ? 'before' : 'after'
  return fraction < 0.25 ? 'before' : fraction > 0.75 ? 'after' : 'inside'
}

/** Where layers land that are dropped at a place of the list; nothing where they can't. */
export function dropTarget(
  tree: LayerTree,
  rows: readonly VisibleRow[],
  rowIndex: number,
  /** Of the row's height, 0 at its top. */
  fraction: number,
  moving: readonly string[],
): DropTarget | null {
  const last = rows.at(-1)
  if (!last) return null
  if (rowIndex >= rows.length) return { row: last.id, position: 'after', parent: tree.page, index: 0 }
  const shown = rows[Math.max(0, rowIndex)] as VisibleRow
  const row = tree.nodes.get(shown.id)
  if (!row || (row.derived && !row.slotHost)) return null
  const moved = new Set(moving)
  if ([row.id, ...ancestorsOf(tree, row.id)].some((id) => moved.has(id))) return null

  const position = row.slotHost ? 'inside' : dropZone(fraction, isContainer(row))
  const others = (parent: LayerRow) => parent.children.filter((id) => !moved.has(id))
  // below an open row come its own children, so that after it means before the first of them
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

/** Open top rows stay in view while what they hold scrolls by: the block of rows around an index. */
export function stickyBlocks(
  rows: readonly VisibleRow[],
): (index: number) => { start: number; end: number } | null {
  const tops: number[] = []
  for (let i = 0; i < rows.length; i++) if (rows[i]?.depth === 0) tops.push(i)
  return (index) => {
    if (index < 0 || index >= rows.length) return null
    // the last top row at or above the index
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

/** Rows are drawn from the top, so the first that lacks its details has most of the others below it. */
const [ABOVE, BELOW] = [8, 32]

/** The rows around one whose details are read together. */
export const detailsWindow = (rows: readonly VisibleRow[], index: number): string[] =>
  rows.slice(Math.max(0, index - ABOVE), index + BELOW).map((row) => row.id)

/** A click with the toggle key: the row joins the selection or leaves it. */
export function toggleSelection(tree: LayerTree, selection: readonly string[], id: string): string[] {
  if (selection.includes(id)) return selection.filter((other) => other !== id)
  const above = new Set(ancestorsOf(tree, id))
  // a layer and one inside it are never selected together: the one just clicked stays
  return [...selection.filter((other) => !above.has(other) && !ancestorsOf(tree, other).includes(id)), id]
}

/** What a drag that starts on a row takes along: the selection when the row is in it, in list order. */
export function draggedLayers(
  tree: LayerTree,
  rows: readonly VisibleRow[],
  selection: readonly string[],
  pressed: string,
): string[] {
  if (!selection.includes(pressed)) return [pressed]
  const order = new Map(rows.map((row, i) => [row.id, i]))
  const place = (id: string) => order.get(id) ?? rows.length
  return normalizeSelection(tree, selection)
    .filter((id) => !tree.nodes.get(id)?.derived)
    .sort((a, b) => place(a) - place(b))
}

/** A closed container over whose middle a drag rests opens. */
export const hoverExpandTarget = (row: VisibleRow, fraction: number): string | null =>
  row.expandable && !row.expanded && fraction >= 0.25 && fraction <= 0.75 ? row.id : null

/** A layer that left its parent's row or column to stand where it was put. */
export const isAbsolute = (tree: LayerTree, row: LayerRow): boolean => {
  const parent = row.parent === null ? undefined : tree.nodes.get(row.parent)
  return Boolean(parent && tree.details.of(parent.id).stackMode && tree.details.of(row.id).absolute)
}

/**
 * The open rows when others have to be open for a new selection. What the one before had opened closes; `lent` keeps
 * which those are, and rows that a hand opened are never among them.
 */
export function openedFor(
  around: ReadonlySet<string>,
  expanded: ReadonlySet<string>,
  lent: Set<string>,
): ReadonlySet<string> {
  const next = new Set(expanded)
  for (const id of lent) {
    if (around.has(id) && expanded.has(id)) continue
    lent.delete(id)
    next.delete(id)
  }
  for (const id of around) {
    if (next.has(id)) continue
    lent.add(id)
    next.add(id)
  }
  return next.size === expanded.size && [...next].every((id) => expanded.has(id)) ? expanded : next
}
