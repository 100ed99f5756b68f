import { useCallback, useMemo, useState } from 'react'
import { isToggleModifier, type Modifiers } from '../../../shared/design/interaction.ts'

export interface SelectionState {
  /** Ids of the selected items. */
  selected: readonly string[]
  /** Id of the item from which Shift extends the selection. */
  anchor: string | null
}
interface SelectionModifiers {
  shift: boolean
  toggle: boolean
}

export const selectionModifiersOf = (event?: Pick<Modifiers, 'shiftKey' | 'ctrlKey' | 'metaKey'>) => ({
  shift: event?.shiftKey ?? false,
  toggle: event ? isToggleModifier(event) : false,
})

/** Returns those of the `ids` that are in the list, in list order and without duplicates. */
export function idsInListOrder(listIds: readonly string[], ids: Iterable<string>): string[] {
  const wanted = new Set(ids)
  return wanted.size === 0 ? [] : listIds.filter((id) => wanted.has(id))
}

function idsBetween(listIds: readonly string[], from: string, to: string): string[] {
  const [a, b] = [listIds.indexOf(from), listIds.indexOf(to)]
  return listIds.slice(Math.min(a, b), Math.max(a, b) + 1)
}

export function selectionAfterClick(
  listIds: readonly string[],
  state: SelectionState,
  clickedId: string,
  { shift, toggle }: SelectionModifiers,
): SelectionState {
  if (shift && state.anchor !== null && listIds.includes(state.anchor)) {
    const stretch = idsBetween(listIds, state.anchor, clickedId)
    return {
      selected: toggle ? idsInListOrder(listIds, [...state.selected, ...stretch]) : stretch,
      anchor: state.anchor,
    }
  }
  if (toggle) {
    const selected = state.selected.includes(clickedId)
      ? state.selected.filter((other) => other !== clickedId)
      : [...state.selected, clickedId]
    return { selected: idsInListOrder(listIds, selected), anchor: clickedId }
  }
  return { selected: [clickedId], anchor: clickedId }
}

/**
 * Returns the selection after an arrow key has moved to the item `targetId`. With `extend`, all items from the anchor
 * to that item are selected, and otherwise only that item.
 */
export const selectionAfterArrowKey = (
  listIds: readonly string[],
  state: SelectionState,
  targetId: string,
  extend: boolean,
): SelectionState => selectionAfterClick(listIds, state, targetId, { shift: extend, toggle: false })

/**
 * Manages the selection of a list. `listIds` contains the ids of all its items. Items that are removed from the list
 * are no longer selected.
 */
export function useListSelection(listIds: readonly string[], initialIds: readonly string[] = []) {
  const [state, setState] = useState<SelectionState>({
    selected: initialIds,
    anchor: initialIds.at(-1) ?? null,
  })
  const selected = useMemo(() => idsInListOrder(listIds, state.selected), [listIds, state.selected])
  const members = useMemo(() => new Set(selected), [selected])
  return {
    selected,
    anchor: state.anchor,
    isSelected: useCallback((id: string) => members.has(id), [members]),
    select: useCallback(
      (id: string, event?: Pick<Modifiers, 'shiftKey' | 'ctrlKey' | 'metaKey'>) =>
        setState((now) => selectionAfterClick(listIds, now, id, selectionModifiersOf(event))),
      [listIds],
    ),
    extendTo: useCallback(
      (id: string, extend: boolean) => setState((now) => selectionAfterArrowKey(listIds, now, id, extend)),
      [listIds],
    ),
    selectAll: useCallback(
      () => setState((now) => ({ selected: listIds, anchor: now.anchor ?? listIds[0] ?? null })),
      [listIds],
    ),
    clear: useCallback(() => setState({ selected: [], anchor: null }), []),
    set: useCallback(
      (ids: readonly string[], anchor?: string | null) =>
        setState((now) => ({ selected: ids, anchor: anchor === undefined ? now.anchor : anchor })),
      [],
    ),
  }
}
