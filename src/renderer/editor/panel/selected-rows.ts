import type { PointerEvent } from 'react'
import { useEditor, useUi } from '../controller/hooks.ts'

/** The lists of the Design tab whose rows are selected like list items. */
export type RowsOf = 'fill' | 'stroke' | 'effect'

export interface SelectedRows {
  section: RowsOf
  /** Places in the layer's list, rising; the list is shown from its end. */
  rows: readonly number[]
  /** The row from the top at which a range starts. */
  anchor: number
}

declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    propertyRows?: SelectedRows | null
  }
}

/** What a click on a row selects: it alone, or with Shift all rows from the anchor on. */
export function clickRow(
  current: SelectedRows | null | undefined,
  section: RowsOf,
  row: number,
  count: number,
  shift: boolean,
): SelectedRows {
  if (!shift || current?.section !== section) return { section, rows: [count - 1 - row], anchor: row }
  const { anchor } = current
  const start = Math.min(Math.max(anchor, 0), count - 1)
  const [top, bottom] = [Math.min(start, row), Math.max(start, row)]
  const rows = Array.from({ length: bottom - top + 1 }, (_, i) => count - 1 - bottom + i)
  return { section, rows, anchor }
}

/** The attributes of a section's rows; none for lists whose rows can't be selected. */
export function useRowSelection(section: RowsOf | undefined, count: number) {
  const ed = useEditor()
  const selected = useUi((ui) => (section && ui.propertyRows?.section === section ? ui.propertyRows : null))
  return (row: number) => {
    if (!section) return {}
    const isSelected = selected?.rows.includes(count - 1 - row) ?? false
    return {
      tabIndex: -1,
      'aria-current': isSelected || undefined,
      'data-selected': isSelected ? '' : undefined,
      onPointerDown(event: PointerEvent<HTMLElement>) {
        const { button, target, currentTarget, shiftKey } = event
        const control = (target as Element).closest('button, input, a, [role=combobox]')
        if (button !== 0 || (control && currentTarget.contains(control))) return
        ed.ui.set({ propertyRows: clickRow(ed.ui.get().propertyRows, section, row, count, shiftKey) })
        currentTarget.focus({ preventScroll: true })
        // else the press would select words of the panel
        event.preventDefault()
      },
    }
  }
}
