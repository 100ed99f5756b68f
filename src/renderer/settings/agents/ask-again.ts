import { useEffect, useRef } from 'react'

/** While `on`, asks again and again: each time so many ms after the last answer, which may take long. */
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
