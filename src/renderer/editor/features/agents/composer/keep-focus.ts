import { type RefObject, useEffect } from 'react'

/**
 * Keeps the keyboard focus in the message field or on the canvas when the user clicks in the chat. Many buttons there
 * disappear after a click, and the focus would be lost with them.
 */
export function useKeepFocusOnClick(messageField: RefObject<HTMLTextAreaElement | null>): void {
  useEffect(() => {
    const chat = messageField.current?.closest<HTMLElement>('.agent-chat')
    if (!chat) return undefined
    let writes = false
    /** Whether an element contains the chat. Clicking on text in the chat moves the focus to such an element. */
    const isAround = (element: Element | null) => element?.contains(chat) === true
    const onPress = (event: MouseEvent) => {
      const { activeElement } = document
      const target = event.target as Element
      writes = activeElement === messageField.current || (writes && isAround(activeElement))
      if (target.closest('.agent-composer')) return
      const draws = activeElement?.matches('canvas, [data-canvas-text]')
      if (target.closest('button, summary, a') && (writes || draws)) event.preventDefault()
    }
    // wait until the mouse button is released, because pressing it on text may start a text selection
    const onClick = () => {
      const isReading = getSelection()?.isCollapsed === false
      if (writes && !isReading && isAround(document.activeElement))
        messageField.current?.focus({ preventScroll: true })
    }
    chat.addEventListener('mousedown', onPress)
    chat.addEventListener('click', onClick)
    return () => {
      chat.removeEventListener('mousedown', onPress)
      chat.removeEventListener('click', onClick)
    }
  }, [messageField])
}
