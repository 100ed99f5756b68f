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

export const selectionModifiers = (event?: Pick<Modifiers, 'shiftKey' | 'ctrlKey' | 'metaKey'>) => ({
  shift: event?.shiftKey ?? false,
  toggle: event ? isToggleModifier(event) : false,
})

/** Returns the ids that are in the list, in list order and without duplicates. */
export function inOrder(order: readonly string[], ids: Iterable<string>): string[] {
  const wanted = new Set(ids)
  return wanted.size === 0 ? [] : order.filter((id) => wanted.has(id))
}

function range(order: readonly string[], from: string, to: string): string[] {
  const [a, b] = [order.indexOf(from), order.indexOf(to)]
  return order.slice(Math.min(a, b), Math.max(a, b) + 1)
}

export function clickSelection(
  order: readonly string[],
  state: SelectionState,
  id: string,
  { shift, toggle }: SelectionModifiers,
): SelectionState {
  if (shift && state.anchor !== null && order.includes(state.anchor)) {
    const stretch = range(order, state.anchor, id)
    return {
      selected: toggle ? inOrder(order, [...state.selected, ...stretch]) : stretch,
      anchor: state.anchor,
    }
  }
  if (toggle) {
    const selected = state.selected.includes(id)
      ? state.selected.filter((other) => other !== id)
      : [...state.selected, id]
    return { selected: inOrder(order, selected), anchor: id }
  }
  return { selected: [id], anchor: id }
}

/** Selects the item that a key moved to: alone, or with all items from the anchor up to it if `extend` is set. */
export const moveSelection = (
  order: readonly string[],
  state: SelectionState,
  id: string,
  extend: boolean,
): SelectionState => clickSelection(order, state, id, { shift: extend, toggle: false })

/**
 * Keeps the selection of a list. `order` has the ids of all items; selected ids that are no longer among them are left
 * out.
 */
export function useSelection(order: readonly string[], initial: readonly string[] = []) {
  const [state, setState] = useState<SelectionState>({ selected: initial, anchor: initial.at(-1) ?? null })
  const selected = useMemo(() => inOrder(order, state.selected), [order, state.selected])
  const members = useMemo(() => new Set(selected), [selected])
  return {
    selected,
    anchor: state.anchor,
    isSelected: useCallback((id: string) => members.has(id), [members]),
    select: useCallback(
      (id: string, event?: Pick<Modifiers, 'shiftKey' | 'ctrlKey' | 'metaKey'>) =>
        setState((now) => clickSelection(order, now, id, selectionModifiers(event))),
      [order],
    ),
    extendTo: useCallback(
      (id: string, extend: boolean) => setState((now) => moveSelection(order, now, id, extend)),
      [order],
    ),
    selectAll: useCallback(
      () => setState((now) => ({ selected: order, anchor: now.anchor ?? order[0] ?? null })),
      [order],
    ),
    clear: useCallback(() => setState({ selected: [], anchor: null }), []),
    set: useCallback(
      (ids: readonly string[], anchor?: string | null) =>
        setState((now) => ({ selected: ids, anchor: anchor === undefined ? now.anchor : anchor })),
      [],
    ),
  }
}
