import { useCallback, useEffect, useRef, useState } from 'react'
import type { OrgEvent } from '../../../shared/store/index.ts'
import type { FilesBackend } from '../../files/backend.ts'
import { afterBursts } from '../data.ts'

export interface Live<T> {
  /** For which `key` it was read; the last answer stays until the next one comes. */
  key: string | null
  data: T | undefined
  error: unknown
  reload: () => void
}

/** Reads something of the person's organisations, and again whenever the store tells of a change. */
export function useOrgData<T>(
  { org, onReconnect }: Pick<FilesBackend, 'org' | 'onReconnect'>,
  key: string,
  read: () => Promise<T>,
  /** Events that mean nothing here. */
  ignores: (event: OrgEvent) => boolean = () => false,
): Live<T> {
  const [state, setState] = useState<Omit<Live<T>, 'reload'>>({ key: null, data: undefined, error: null })
  const latest = useRef({ key, read, ignores })
  latest.current = { key, read, ignores }
  const started = useRef(0)
  const reload = useCallback(() => {
    const turn = ++started.current
    const { key, read } = latest.current
    read().then(
      (data) => turn === started.current && setState({ key, data, error: null }),
      (error) =>
        turn === started.current &&
        // a page that is shown stays: the next answer may come
        setState((old) => (old.key === key && old.data ? old : { key, data: undefined, error })),
    )
  }, [])
  useEffect(reload, [reload, key])
  useEffect(() => {
    const events = afterBursts(reload)
    const stops = [
      org.orgs.watch((event) => {
        const means = event.type !== 'cache.stale' && event.type !== 'access.blocked'
        if (means && !latest.current.ignores(event)) events.call()
      }),
      onReconnect(events.call),
    ]
    return () => {
      events.cancel()
      for (const stop of stops) stop()
    }
  }, [org, onReconnect, reload])
  return { ...state, reload }
}
