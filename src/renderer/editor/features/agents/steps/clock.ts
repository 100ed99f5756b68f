import { useEffect, useState } from 'react'

/** Returns the current time in ms. It updates every second while `enabled` is true and the page is visible. */
export function useTimeEachSecond(enabled: boolean): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!enabled) return
    const look = () => document.visibilityState === 'visible' && setNow(Date.now())
    look()
    const timer = setInterval(look, 1000)
    document.addEventListener('visibilitychange', look)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', look)
    }
  }, [enabled])
  return now
}
