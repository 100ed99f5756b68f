import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'

/** They bubble from a card that waits for an answer: once it stands there in full, and as soon as it has one. */
export const CARD_SHOWN = 'mirelo:card-shown'
export const CARD_CLOSED = 'mirelo:card-closed'

/** Tells the chat of a card that waits. What comes later into the card may tell again. */
export function useWaitingCard(open: boolean): RefObject<HTMLElement | null> {
  const card = useRef<HTMLElement>(null)
  const waited = useRef(false)
  useLayoutEffect(() => {
    if (waited.current && !open) card.current?.dispatchEvent(new Event(CARD_CLOSED, { bubbles: true }))
    waited.current = open
  }, [open])
  useEffect(() => {
    if (open) card.current?.dispatchEvent(new Event(CARD_SHOWN, { bubbles: true }))
  }, [open])
  return card
}
