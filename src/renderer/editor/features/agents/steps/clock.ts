import { useEffect, useState } from 'react'

/** The time in ms, every second while the page is seen and `on`. */
export function useSeconds(on: boolean): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!on) return
    const look = () => document.visibilityState === 'visible' && setNow(Date.now())
    look()
    const timer = setInterval(look, 1000)
    document.addEventListener('visibilitychange', look)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', look)
    }
  }, [on])
  return now
}
