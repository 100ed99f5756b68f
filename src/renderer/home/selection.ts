/**
 * Selecting items with the mouse and the keyboard. These functions only need the ids of all items, in the order of the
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
  order: readonly string[],
  id: string,
  { shift = false, meta = false }: { shift?: boolean; meta?: boolean } = {},
): HomeSelection {
  const clicked = order.indexOf(id)
  if (clicked < 0) return selection
  if (shift) {
    const kept = selection.anchor === null ? -1 : order.indexOf(selection.anchor)
    const from = kept < 0 ? clicked : kept
    const range = order.slice(Math.min(from, clicked), Math.max(from, clicked) + 1)
    return {
      ids: meta ? sortInListOrder(order, [...selection.ids, ...range]) : range,
      anchor: order[from] ?? id,
    }
  }
  if (meta) {
    const others = selection.ids.filter((each) => each !== id)
    const ids = others.length < selection.ids.length ? others : [...others, id]
    return { ids: sortInListOrder(order, ids), anchor: id }
  }
  return { ids: [id], anchor: id }
}

/**
 * Returns the selection that a context menu applies to: the current one if it contains the clicked item, otherwise only
 * that item.
 */
export const selectionForContextMenu = (
  selection: HomeSelection,
  order: readonly string[],
  id: string,
): HomeSelection => (selection.ids.includes(id) ? selection : selectionAfterClick(selection, order, id))

const MOVE_KEYS = ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End'] as const
export type MoveKey = (typeof MOVE_KEYS)[number]
export const isMoveKey = (key: string): key is MoveKey => (MOVE_KEYS as readonly string[]).includes(key)

/**
 * Returns the id of the item that gets the focus after an arrow key, Home or End. Returns null if the list is empty.
 */
export function itemAfterKey(
  order: readonly string[],
  current: string | null,
  key: MoveKey,
  columns: number,
): string | null {
  const last = order.length - 1
  if (last < 0) return null
  const at = current === null ? -1 : order.indexOf(current)
  if (at < 0) return order[key === 'End' || key === 'ArrowUp' || key === 'ArrowLeft' ? last : 0] ?? null
  const row = Math.max(1, columns)
  const step = {
    ArrowLeft: -1,
    ArrowRight: 1,
    ArrowUp: -row,
    ArrowDown: row,
    Home: -order.length,
    End: order.length,
  }[key]
  return order[Math.min(last, Math.max(0, at + step))] ?? null
}

/** Returns the item from which an arrow key moves on. With Shift, this is the end of the selection that moves. */
export function itemBeforeKey({ ids, anchor }: HomeSelection, shift: boolean): string | null {
  if (ids.length === 0) return null
  const last = ids.at(-1) ?? null
  if (shift && anchor !== null && ids.includes(anchor)) return anchor === last ? (ids[0] ?? null) : last
  return anchor ?? ids[0] ?? null
}
