import { type RefObject, useLayoutEffect, useRef } from 'react'
import { CARD_CLOSED_EVENT, CARD_SHOWN_EVENT } from '../cards/card-events.ts'

/** The distance from the end of the chat at which the user still counts as being at the end, in px. */
const NEAR_END_PX = 24
/** The distance from the top at which earlier messages are rendered, in px. */
const NEAR_TOP_PX = 400
/** How much of the text above a card stays visible when the chat scrolls to the card, in px. */
const SPACE_ABOVE_CARD_PX = 32

/**
 * Controls the scroll position of a chat. A user at the end stays there while an answer gets longer, and a user who
 * reads further up stays at the same text. A new message of the user scrolls to the end.
 * `firstRendered` is the index of the first rendered message, and `renderEarlier` renders earlier ones. Returns a ref
 * for the element that contains the messages.
 */
export function useChatScroll(
  firstRendered: number,
  renderEarlier: () => void,
  lastUserMessageId: string | undefined,
): RefObject<HTMLDivElement | null> {
  const content = useRef<HTMLDivElement>(null)
  const isAtEnd = useRef(true)
  /**
   * The distance from the end of the content to the top of the visible part. It stays the same when earlier messages
   * are added above.
   */
  const fromEnd = useRef(0)

  useLayoutEffect(() => {
    const inside = content.current
    const view = inside?.parentElement
    if (!view) return
    // the scroll position after the last automatic scroll to the end; the content may get longer before the scroll
    // event arrives, so the user has only left the end if the position is now above this one
    let end = 0
    const settle = () => {
      if (isAtEnd.current) {
        view.scrollTop = view.scrollHeight
        end = view.scrollTop
      }
      if (view.scrollTop < NEAR_TOP_PX) renderEarlier()
    }
    const look = () => {
      fromEnd.current = view.scrollHeight - view.scrollTop
      isAtEnd.current =
        fromEnd.current - view.clientHeight < NEAR_END_PX || (isAtEnd.current && view.scrollTop >= end)
      if (view.scrollTop < NEAR_TOP_PX) renderEarlier()
    }
    // a card to whose start the chat was scrolled, because it is taller than the chat and only its last buttons would
    // be visible at the end
    let begun: Element | null = null
    const showCard = ({ target }: Event) => {
      const card = (target as Element).closest<HTMLElement>('.agent-card')
      // don't scroll if the user is reading further up, or if the whole card is visible anyway
      if (!card || !isAtEnd.current || card.offsetHeight + SPACE_ABOVE_CARD_PX <= view.clientHeight) return
      isAtEnd.current = false
      begun = card
      view.scrollTop +=
        card.getBoundingClientRect().top - view.getBoundingClientRect().top - SPACE_ABOVE_CARD_PX
    }
    // an answered card gets shorter, so scroll to the new end
    const goOn = ({ target }: Event) => {
      if (!isAtEnd.current && target !== begun) return
      begun = null
      isAtEnd.current = true
      settle()
    }
    const sizes = new ResizeObserver(settle)
    sizes.observe(inside)
    sizes.observe(view)
    view.addEventListener('scroll', look, { passive: true })
    view.addEventListener(CARD_SHOWN_EVENT, showCard)
    view.addEventListener(CARD_CLOSED_EVENT, goOn)
    return () => {
      sizes.disconnect()
      view.removeEventListener('scroll', look)
      view.removeEventListener(CARD_SHOWN_EVENT, showCard)
      view.removeEventListener(CARD_CLOSED_EVENT, goOn)
    }
  }, [renderEarlier])

  const known = useRef(firstRendered)
  useLayoutEffect(() => {
    const view = content.current?.parentElement
    if (!view || known.current === firstRendered) return
    known.current = firstRendered
    if (!isAtEnd.current) view.scrollTop = view.scrollHeight - fromEnd.current
  }, [firstRendered])

  useLayoutEffect(() => {
    isAtEnd.current = true
    const view = content.current?.parentElement
    if (view) view.scrollTop = view.scrollHeight
  }, [lastUserMessageId])
  return content
}
