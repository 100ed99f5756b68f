/**
 * Functions that select items with the mouse and the keyboard. They only need the ids of all items, in the order of the
 * list.
 */

export interface HomeSelection {
  /** Ids of the selected items, in the order of the list. */
  ids: readonly string[]
  /** The item from which a click with Shift extends the selection. */
  anchor: string | null
}
export const EMPTY_SELECTION: HomeSelection = { ids: [], anchor: null }

export const sortInListOrder = (order: readonly string[], ids: Iterable<string>): string[] => {
  const wanted = new Set(ids)
  return wanted.size === 0 ? [] : order.filter((id) => wanted.has(id))
}

export function selectionAfterClick(
  selection: HomeSelection,
  orderedIds: readonly string[],
  clickedId: string,
  { shift = false, meta = false }: { shift?: boolean; meta?: boolean } = {},
): HomeSelection {
  const clicked = orderedIds.indexOf(clickedId)
  if (clicked < 0) return selection
  if (shift) {
    const kept = selection.anchor === null ? -1 : orderedIds.indexOf(selection.anchor)
    const from = kept < 0 ? clicked : kept
    const range = orderedIds.slice(Math.min(from, clicked), Math.max(from, clicked) + 1)
    return {
      ids: meta ? sortInListOrder(orderedIds, [...selection.ids, ...range]) : range,
      anchor: orderedIds[from] ?? clickedId,
    }
  }
  if (meta) {
    const others = selection.ids.filter((each) => each !== clickedId)
    const ids = others.length < selection.ids.length ? others : [...others, clickedId]
    return { ids: sortInListOrder(orderedIds, ids), anchor: clickedId }
  }
  return { ids: [clickedId], anchor: clickedId }
}

/**
 * Returns the selection that a context menu applies to: the current one if it contains the clicked item, otherwise only
 * that item.
 */
export const selectionForContextMenu = (
  selection: HomeSelection,
  orderedIds: readonly string[],
  clickedId: string,
): HomeSelection =>
  selection.ids.includes(clickedId) ? selection : selectionAfterClick(selection, orderedIds, clickedId)

const MOVE_KEYS = ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End'] as const
export type MoveKey = (typeof MOVE_KEYS)[number]
export const isMoveKey = (key: string): key is MoveKey => (MOVE_KEYS as readonly string[]).includes(key)

/**
 * Returns the id of the item that gets the focus after an arrow key, Home or End. Returns null if the list is empty.
 */
export function itemIdAfterMoveKey(
  orderedIds: readonly string[],
  currentId: string | null,
  key: MoveKey,
  columns: number,
): string | null {
  const last = orderedIds.length - 1
  if (last < 0) return null
  const at = currentId === null ? -1 : orderedIds.indexOf(currentId)
  if (at < 0) return orderedIds[key === 'End' || key === 'ArrowUp' || key === 'ArrowLeft' ? last : 0] ?? null
  const row = Math.max(1, columns)
  const step = {
    ArrowLeft: -1,
    ArrowRight: 1,
    ArrowUp: -row,
    ArrowDown: row,
    Home: -orderedIds.length,
    End: orderedIds.length,
  }[key]
  return orderedIds[Math.min(last, Math.max(0, at + step))] ?? null
}

/**
 * Returns the id of the item from which an arrow key moves on. With Shift, the selection's anchor stays where it is, so
 * this is the item at the other end.
 */
export function keyboardMoveStartId({ ids, anchor }: HomeSelection, isShiftPressed: boolean): string | null {
  if (ids.length === 0) return null
  const last = ids.at(-1) ?? null
  if (isShiftPressed && anchor !== null && ids.includes(anchor))
    return anchor === last ? (ids[0] ?? null) : last
  return anchor ?? ids[0] ?? null
}
