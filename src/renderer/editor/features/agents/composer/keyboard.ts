import { type RefObject, useEffect } from 'react'

/** Many buttons of a chat go once they were pressed. The keyboard stays with whoever writes or draws. */
export function useKeyboard(message: RefObject<HTMLTextAreaElement | null>): void {
  useEffect(() => {
    const chat = message.current?.closest<HTMLElement>('.agent-chat')
    if (!chat) return undefined
    let writes = false
    /** A press on words gives the keyboard to the page, or to what is around them. */
    const isAround = (element: Element | null) => element?.contains(chat) === true
    const onPress = (event: MouseEvent) => {
      const { activeElement } = document
      const target = event.target as Element
      writes = activeElement === message.current || (writes && isAround(activeElement))
      if (target.closest('.agent-composer')) return
      const draws = activeElement?.matches('canvas, [data-canvas-text]')
      if (target.closest('button, summary, a') && (writes || draws)) event.preventDefault()
    }
    // a press beside the buttons may begin to select words, so its end decides
    const onClick = () => {
      const isReading = getSelection()?.isCollapsed === false
      if (writes && !isReading && isAround(document.activeElement))
        message.current?.focus({ preventScroll: true })
    }
    chat.addEventListener('mousedown', onPress)
    chat.addEventListener('click', onClick)
    return () => {
      chat.removeEventListener('mousedown', onPress)
      chat.removeEventListener('click', onClick)
    }
  }, [message])
}
