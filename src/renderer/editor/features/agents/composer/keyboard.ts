import { type RefObject, useEffect } from 'react'

/**
 * Many buttons of a chat go once they were pressed, and fields of its cards with them. The keyboard stays with whoever
 * writes or draws; where it would get lost the message has it, since what is typed next would else reach the canvas.
 */
export function useKeyboard(message: RefObject<HTMLTextAreaElement | null>): void {
  useEffect(() => {
    const chat = message.current?.closest<HTMLElement>('.agent-chat')
    if (!chat) return undefined
    let writes = false
    const onPress = (event: MouseEvent) => {
      const { activeElement, body } = document
      const target = event.target as Element
      writes = activeElement === message.current || (writes && activeElement === body)
      if (target.closest('.agent-composer')) return
      const draws = activeElement?.matches('canvas, [data-canvas-text]')
      if (target.closest('button, summary, a') && (writes || draws)) event.preventDefault()
    }
    // a press beside the buttons may begin to select words, so its end decides
    const onClick = () => {
      const isReading = getSelection()?.isCollapsed === false
      if (writes && !isReading && document.activeElement === document.body)
        message.current?.focus({ preventScroll: true })
    }
    const onLeave = ({ target, relatedTarget }: FocusEvent) => {
      if (relatedTarget) return
      const left = target as HTMLElement
      // the page is still in the middle of taking it away
      queueMicrotask(() => {
        const isLost = !left.isConnected || left.matches(':disabled')
        if (isLost && document.activeElement === document.body)
          message.current?.focus({ preventScroll: true })
      })
    }
    chat.addEventListener('mousedown', onPress)
    chat.addEventListener('click', onClick)
    chat.addEventListener('focusout', onLeave)
    return () => {
      chat.removeEventListener('mousedown', onPress)
      chat.removeEventListener('click', onClick)
      chat.removeEventListener('focusout', onLeave)
    }
  }, [message])
}
