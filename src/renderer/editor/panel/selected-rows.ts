import type { PointerEvent } from 'react'
import { useEditor, useUi } from '../controller/hooks.ts'

/** The lists in the Design tab whose rows can be selected. */
export type SelectableList = 'fill' | 'stroke' | 'effect'

export interface SelectedRows {
  section: SelectableList
  /**
   * The indices of the selected items in the layer's list, in ascending order. The panel shows this list from its end.
   */
  rows: readonly number[]
  /** The row at which a range selected with Shift begins. Counted from the top. */
  anchor: number
}

declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    propertyRows?: SelectedRows | null
  }
}

/**
 * Returns the new selection after a click on a row. With Shift, it contains all rows from the anchor to this one,
 * otherwise only this row.
 */
export function selectedRowsAfterClick(
  current: SelectedRows | null | undefined,
  section: SelectableList,
  clickedRow: number,
  rowCount: number,
  isShiftHeld: boolean,
): SelectedRows {
  if (!isShiftHeld || current?.section !== section)
    return { section, rows: [rowCount - 1 - clickedRow], anchor: clickedRow }
  const { anchor } = current
  const start = Math.min(Math.max(anchor, 0), rowCount - 1)
  const [top, bottom] = [Math.min(start, clickedRow), Math.max(start, clickedRow)]
  const rows = Array.from({ length: bottom - top + 1 }, (_, i) => rowCount - 1 - bottom + i)
  return { section, rows, anchor }
}

/**
 * Returns a function with the attributes that make a section's rows selectable. They are empty if `section` is
 * undefined.
 */
export function useRowSelectionProps(section: SelectableList | undefined, rowCount: number) {
  const ed = useEditor()
  const selected = useUi((ui) => (section && ui.propertyRows?.section === section ? ui.propertyRows : null))
  return (row: number) => {
    if (!section) return {}
    const isSelected = selected?.rows.includes(rowCount - 1 - row) ?? false
    return {
      tabIndex: -1,
      'aria-current': isSelected || undefined,
      'data-selected': isSelected ? '' : undefined,
      onPointerDown(event: PointerEvent<HTMLElement>) {
        const { button, target, currentTarget, shiftKey } = event
        const control = (target as Element).closest('button, input, a, [role=combobox]')
        if (button !== 0 || (control && currentTarget.contains(control))) return
        ed.ui.set({
          propertyRows: selectedRowsAfterClick(ed.ui.get().propertyRows, section, row, rowCount, shiftKey),
        })
        currentTarget.focus({ preventScroll: true })
        // Otherwise, pressing a row would select the panel's text.
        event.preventDefault()
      },
    }
  }
}
