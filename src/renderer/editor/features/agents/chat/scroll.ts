import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'

/** px from the end that count as the end. */
const NEAR_END = 24
/** px from the top at which earlier messages are drawn. */
const NEAR_TOP = 400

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
    const sizes = new ResizeObserver(settle)
    sizes.observe(inside)
    sizes.observe(view)
    view.addEventListener('scroll', look, { passive: true })
    return () => {
      sizes.disconnect()
      view.removeEventListener('scroll', look)
    }
  }, [more])

  const known = useRef(first)
  useLayoutEffect(() => {
    const view = content.current?.parentElement
    if (!view || known.current === first) return
    known.current = first
    if (!isAtEnd.current) view.scrollTop = view.scrollHeight - fromEnd.current
  }, [first])

  useEffect(() => {
    isAtEnd.current = true
    const view = content.current?.parentElement
    if (view) view.scrollTop = view.scrollHeight
  }, [ownMessage])
  return content
}
