import { useEffect, useState } from 'react'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** A text that can change within a minute is looked at every few seconds, an old one once an hour. */
const refreshDelay = (age: number): number => (age < HOUR ? 15 * SECOND : age < DAY ? 5 * MINUTE : HOUR)

/** The current time, taken again when a relative time on show may have changed; `newest` is the latest of them. */
export function useNow(newest?: number | null): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    // in a page behind another nobody reads it
    const look = () => document.visibilityState === 'visible' && setNow(Date.now())
    const timer = setTimeout(look, refreshDelay(newest == null ? 0 : now - newest))
    document.addEventListener('visibilitychange', look)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', look)
    }
  }, [now, newest])
  return now
}
