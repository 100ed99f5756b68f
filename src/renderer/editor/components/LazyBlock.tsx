import { type ReactNode, useEffect, useRef, useState } from 'react'
import { watchVisible } from './thumbnails.ts'

interface LazyBlockProps {
  /** Drawn at once: for the first blocks of a list, and one that is gone to. */
  eager?: boolean
  /** Of the empty place until then, in px. */
  height: number
  children: () => ReactNode
}

/** A part of a long list, drawn once it comes near the view, and from then on. */
export function LazyBlock({ eager = false, height, children }: LazyBlockProps) {
  const [shown, setShown] = useState(eager)
  if (eager && !shown) setShown(true)
  const place = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (shown || !place.current) return
    return watchVisible(place.current, (visible) => visible && setShown(true))
  }, [shown])
  return shown ? children() : <div ref={place} style={{ height }} aria-hidden />
}
