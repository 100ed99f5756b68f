import type { FocusEvent, PointerEvent } from 'react'

type Field = HTMLInputElement | HTMLTextAreaElement

/**
 * Handlers that select a field's whole text when it gets the focus. A click would otherwise put the caret
 * at the pointer right afterwards; a drag still selects what it covers.
 */
export const selectAllOnClick = {
  onFocus: (event: FocusEvent<Field>) => event.currentTarget.select(),
  onPointerDown: (event: PointerEvent<Field>) => {
    const field = event.currentTarget
    if (field.ownerDocument.activeElement === field || event.button !== 0) return
    field.addEventListener(
      'pointerup',
      () => {
        if (field.selectionStart === field.selectionEnd) field.select()
      },
      { once: true },
    )
  },
}
