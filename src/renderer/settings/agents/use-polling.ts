import { useEffect, useRef } from 'react'

/**
 * Polls while `isActive` is true. The next request starts `delayMs` after the previous response, however long that
 * took.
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
