import { useCallback, useEffect, useRef, useState } from 'react'
import { isStoreError, type OrgEvent } from '../../../shared/store/index.ts'
import type { FilesBackend } from '../../files/backend.ts'
import { afterBursts } from '../data.ts'

export interface Live<T> {
  /** For which `key` it was read; the last answer stays until the next one comes. */
  key: string | null
  data: T | undefined
  error: unknown
  reload: () => void
}

/** So many answers are shown at once when their place is gone back to, until the next one is there. */
const REMEMBERED = 30

/** How often the service is asked again while it can't be reached, in ms. */
const AGAIN_MS = 5000

/** Reads something of the person's organisations, and again whenever the store tells of a change. */
export function useOrgData<T>(
  { org, onReconnect }: Pick<FilesBackend, 'org' | 'onReconnect'>,
  key: string,
  /**
   * `show` shows a beginning of the answer, or asks by itself whether anybody still waits. `known` is the last answer
   * while nobody has heard of a change.
   */
  read: (show: (beginning?: T) => boolean, known: T | undefined) => Promise<T>,
  /** Events that mean nothing here. */
  ignores: (event: OrgEvent) => boolean = () => false,
): Live<T> {
  const [state, setState] = useState<Omit<Live<T>, 'reload'>>({ key: null, data: undefined, error: null })
  const latest = useRef({ key, read, ignores })
  latest.current = { key, read, ignores }
  const started = useRef(0)
  const [remembered] = useState(() => new Map<string, T>())
  const unchanged = useRef(new Set<string>())
  const load = useCallback(() => {
    const turn = ++started.current
    const { current: clean } = unchanged
    const { key, read } = latest.current
    const show = (data?: T) => {
      const isWanted = turn === started.current
      // a whole answer that is shown stays until the next one is whole
      if (isWanted && data && !remembered.has(key)) {
        // whoever leaves before the rest comes finds at least this again
        remembered.set(key, data)
        setState((old) => (old.key === key && old.data ? old : { key, data, error: null }))
      }
      return isWanted
    }
    read(show, clean.has(key) ? remembered.get(key) : undefined).then(
      (data) => {
        if (turn !== started.current) return
        // what changed meanwhile began another set
        clean.add(key)
        remembered.delete(key)
        remembered.set(key, data)
        for (const oldest of [...remembered.keys()].slice(0, -REMEMBERED)) remembered.delete(oldest)
        setState({ key, data, error: null })
      },
      (error) => {
        if (turn !== started.current) return
        remembered.delete(key)
        // a page that is shown stays: the next answer may come
        setState((old) => (old.key === key && old.data ? old : { key, data: undefined, error }))
      },
    )
  }, [remembered])
  const reload = useCallback(() => {
    unchanged.current = new Set()
    load()
  }, [load])
  useEffect(load, [load, key])
  useEffect(() => {
    const events = afterBursts(reload)
    const stops = [
      org.orgs.watch((event) => {
        // they may be somebody else now
        if (event.type === 'orgs.changed') remembered.clear()
        if (event.type === 'cache.stale' || event.type === 'access.blocked') return
        unchanged.current = new Set()
        if (!latest.current.ignores(event)) events.call()
      }),
      onReconnect(events.call),
    ]
    return () => {
      events.cancel()
      for (const stop of stops) stop()
    }
  }, [org, onReconnect, reload, remembered])
  // nobody tells a page that shows nothing that the service is back
  const isOffline = isStoreError(state.error) && state.error.code === 'offline'
  useEffect(() => {
    if (!isOffline) return
    const again = setInterval(load, AGAIN_MS)
    addEventListener('online', load)
    return () => {
      clearInterval(again)
      removeEventListener('online', load)
    }
  }, [isOffline, load])
  const earlier = state.key === key ? undefined : remembered.get(key)
  return { ...(earlier === undefined ? state : { key, data: earlier, error: null }), reload }
}
