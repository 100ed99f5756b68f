import { useEffect, useRef } from 'react'

/**
 * Polls while `on` is true. The next request starts `everyMs` after the previous response, however long that
 * took.
 */
export function useAskAgain(on: boolean, everyMs: number, ask: () => Promise<unknown>): void {
  const latest = useRef(ask)
  latest.current = ask
  useEffect(() => {
    if (!on) return undefined
    let timer: ReturnType<typeof setTimeout>
    let isOver = false
    const wait = () => {
      if (!isOver) timer = setTimeout(() => latest.current().then(wait, wait), everyMs)
    }
    wait()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [on, everyMs])
}
