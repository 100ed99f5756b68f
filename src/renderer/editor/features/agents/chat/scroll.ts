import { type RefObject, useLayoutEffect, useRef } from 'react'
import { CARD_CLOSED, CARD_SHOWN } from '../cards/shown.ts'

/** px from the end that count as the end. */
const NEAR_END = 24
/** px from the top at which earlier messages are drawn. */
const NEAR_TOP = 400
/** px of what was said over a card that stay in sight. */
const ABOVE_CARD = 32

/**
 * For the content of what scrolls: keeps whoever is at the end there while an answer grows, and whoever reads further up
 * where they are. One's own new message leads to the end. `first` is the first message drawn; `more` draws earlier ones.
 */
export function useScroll(
  first: number,
  more: () => void,
  ownMessage: string | undefined,
): RefObject<HTMLDivElement | null> {
  const content = useRef<HTMLDivElement>(null)
  const isAtEnd = useRef(true)
  /** From the end, so that messages that come above move nothing. */
  const fromEnd = useRef(0)

  useLayoutEffect(() => {
    const inside = content.current
    const view = inside?.parentElement
    if (!view) return
    // the answer may have grown again before its scrolling is told of: only who went up from there has left the end
    let end = 0
    const settle = () => {
      if (isAtEnd.current) {
        view.scrollTop = view.scrollHeight
        end = view.scrollTop
      }
      if (view.scrollTop < NEAR_TOP) more()
    }
    const look = () => {
      fromEnd.current = view.scrollHeight - view.scrollTop
      isAtEnd.current =
        fromEnd.current - view.clientHeight < NEAR_END || (isAtEnd.current && view.scrollTop >= end)
      if (view.scrollTop < NEAR_TOP) more()
    }
    // of a card taller than the chat its beginning is shown, not its last button
    let begun: Element | null = null
    const showCard = ({ target }: Event) => {
      const card = (target as Element).closest<HTMLElement>('.agent-card')
      // whoever reads further up stays there
      if (!card || !isAtEnd.current || card.offsetHeight + ABOVE_CARD <= view.clientHeight) return
      isAtEnd.current = false
      begun = card
      view.scrollTop += card.getBoundingClientRect().top - view.getBoundingClientRect().top - ABOVE_CARD
    }
    // an answered card is shorter: before anything follows it, the end is where it is now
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
    view.addEventListener(CARD_SHOWN, showCard)
    view.addEventListener(CARD_CLOSED, goOn)
    return () => {
      sizes.disconnect()
      view.removeEventListener('scroll', look)
      view.removeEventListener(CARD_SHOWN, showCard)
      view.removeEventListener(CARD_CLOSED, goOn)
    }
  }, [more])

  const known = useRef(first)
  useLayoutEffect(() => {
    const view = content.current?.parentElement
    if (!view || known.current === first) return
    known.current = first
    if (!isAtEnd.current) view.scrollTop = view.scrollHeight - fromEnd.current
  }, [first])

  useLayoutEffect(() => {
    isAtEnd.current = true
    const view = content.current?.parentElement
    if (view) view.scrollTop = view.scrollHeight
  }, [ownMessage])
  return content
}
