import { type ReactNode, useEffect, useRef, useState } from 'react'
import { observeVisibility } from './thumbnails.ts'

interface LazyBlockProps {
  /**
   * Whether to render the content at once instead of waiting until the block comes into view. Used for the first blocks
   * of a list and for the block with the current search result.
   */
  eager?: boolean
  /** Height of the empty placeholder that is shown before the content, in px. */
  height: number
  children: () => ReactNode
}

/**
 * A part of a long list. It is an empty placeholder until it comes near the visible area. Then its children are
 * rendered, and stay rendered.
 */
export function LazyBlock({ eager = false, height, children }: LazyBlockProps) {
  const [shown, setShown] = useState(eager)
  if (eager && !shown) setShown(true)
  const place = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (shown || !place.current) return
    return observeVisibility(place.current, (visible) => visible && setShown(true))
  }, [shown])
  return shown ? children() : <div ref={place} style={{ height }} aria-hidden />
}
