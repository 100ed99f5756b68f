import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'

/**
 * Event that a card raises after it has been rendered with a question to the user. It bubbles up to the chat, which
 * then scrolls to the card.
 */
export const CARD_SHOWN_EVENT = 'mirelo:card-shown'
/** Event that a card raises after its question has been answered. */
export const CARD_CLOSED_EVENT = 'mirelo:card-closed'

/**
 * Notifies the chat when a card starts and stops waiting for an answer. Returns a ref for the card's element. A card
 * whose content is loaded later can raise `CARD_SHOWN_EVENT` again.
 */
export function useDispatchCardEvents(isWaiting: boolean): RefObject<HTMLElement | null> {
  const card = useRef<HTMLElement>(null)
  const waited = useRef(false)
  useLayoutEffect(() => {
    if (waited.current && !isWaiting)
      card.current?.dispatchEvent(new Event(CARD_CLOSED_EVENT, { bubbles: true }))
    waited.current = isWaiting
  }, [isWaiting])
  useEffect(() => {
    if (isWaiting) card.current?.dispatchEvent(new Event(CARD_SHOWN_EVENT, { bubbles: true }))
  }, [isWaiting])
  return card
}
