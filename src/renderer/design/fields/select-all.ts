import type { FocusEvent, PointerEvent } from 'react'

type Field = HTMLInputElement | HTMLTextAreaElement

/**
 * Event handlers that select the whole text of a field when it gets the focus. After a click, the browser alone would
 * place the caret at the pointer instead. The user can still select a part of the text by dragging.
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
