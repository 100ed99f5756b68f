import { type ReactNode, useEffect, useRef, useState } from 'react'
import { observeVisibility } from './thumbnails.ts'

interface LazyBlockProps {
  /**
   * Whether to render the content at once instead of waiting until the block comes near the view: for the first blocks
   * of a list, and the block with the current search result.
   */
  eager?: boolean
  /** Height of the empty placeholder that is shown before the content, in px. */
  height: number
  children: () => ReactNode
}

/**
 * A part of a long list. Until it comes near the visible area, an empty placeholder keeps its space; then its children
 * are rendered and stay.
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
