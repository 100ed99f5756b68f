import { type Dispatch, type SetStateAction, useCallback, useEffect, useState } from 'react'

interface Read<T> {
  /** Null until it is known. */
  data: T | null
  error: string | null
  setData: Dispatch<SetStateAction<T | null>>
  load: () => void
}

/** Something a section shows: read when it appears, and again when the person asks. */
export function useRead<T>(read: () => Promise<T>): Read<T> {
  const [data, setData] = useState<T | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [turn, setTurn] = useState(0)
  const load = useCallback(() => setTurn((last) => last + 1), [])
  useEffect(() => {
    let isShown = true
    read().then(
      (found) => {
        if (!isShown) return
        setData(found)
        setError(null)
      },
      (reason: Error) => isShown && setError(reason.message),
    )
    return () => {
      isShown = false
    }
    // `read` is written where it is used and changes with every render
  }, [turn])
  return { data, error, setData, load }
}
