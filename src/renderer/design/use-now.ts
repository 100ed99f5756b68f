import { useEffect, useState } from 'react'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** Returns how often to update a relative time such as "5 minutes ago", in ms. Recent times are updated more often. */
const refreshDelay = (age: number): number => (age < HOUR ? 15 * SECOND : age < DAY ? 5 * MINUTE : HOUR)

/**
 * Returns the current time, for a component that shows relative times such as "5 minutes ago". Renders the component
 * again when they may have changed. `newestTimestamp` is the most recent time that the component shows.
 */
export function useNow(newestTimestamp?: number | null): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    // a hidden page is updated when it becomes visible
    const look = () => document.visibilityState === 'visible' && setNow(Date.now())
    const timer = setTimeout(look, refreshDelay(newestTimestamp == null ? 0 : now - newestTimestamp))
    document.addEventListener('visibilitychange', look)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', look)
    }
  }, [now, newestTimestamp])
  return now
}
