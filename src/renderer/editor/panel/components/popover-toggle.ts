import { useCallback, useRef, useState } from 'react'

/**
 * How long the button ignores clicks after the popover has closed, in ms. Pressing the button already closes the
 * popover, and the click that follows would open it again.
 */
const REOPEN_GUARD_MS = 300

/**
 * State of a popover that one button opens and closes. `anchor` is the element that the popover is attached to, or null
 * while it is closed.
 */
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
    else if (performance.now() - closed.current >= REOPEN_GUARD_MS) setAnchor(next)
  }
  return [anchor, toggle, close]
}
