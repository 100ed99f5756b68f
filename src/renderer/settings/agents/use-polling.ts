import { useEffect, useRef } from 'react'

/**
 * Repeats a request while `isActive` is true. Waits `delayMs` after each response, so that slow requests never overlap.
 */
export function usePolling(isActive: boolean, delayMs: number, sendRequest: () => Promise<unknown>): void {
  const latest = useRef(sendRequest)
  latest.current = sendRequest
  useEffect(() => {
    if (!isActive) return undefined
    let timer: ReturnType<typeof setTimeout>
    let isOver = false
    const wait = () => {
      if (!isOver) timer = setTimeout(() => latest.current().then(wait, wait), delayMs)
    }
    wait()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [isActive, delayMs])
}
