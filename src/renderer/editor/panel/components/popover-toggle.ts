import { useCallback, useRef, useState } from 'react'

/** A press that closed a popover, in ms: the click that ends it doesn't open it again. */
const GUARD_MS = 300

/** A popover that its button opens and closes: what it is anchored to, null while closed. */
export function usePopoverToggle(): [
  anchor: Element | null,
  toggle: (anchor: Element) => void,
  close: () => void,
] {
  const [anchor, setAnchor] = useState<Element | null>(null)
  const closed = useRef(Number.NEGATIVE_INFINITY)
  const close = useCallback(() => {
    closed.current = performance.now()
    setAnchor(null)
  }, [])
  const toggle = (next: Element) => {
    if (anchor) close()
    else if (performance.now() - closed.current >= GUARD_MS) setAnchor(next)
  }
  return [anchor, toggle, close]
}
