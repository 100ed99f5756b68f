import { useCallback, useEffect, useRef, useState } from 'react'
import { isStoreError, type OrgEvent } from '../../../shared/store/index.ts'
import type { FilesBackend } from '../../files/backend.ts'
import { debounceWithLimit } from '../workspace-data.ts'

export interface OrgData<T> {
  /** The key for which `data` was loaded. The data of the previous key stays until the new data has been loaded. */
  key: string | null
  data: T | undefined
  error: unknown
  reload: () => void
}

/**
 * Number of results to keep. When the user returns to a page, its kept result is shown until a new one has been loaded.
 */
const MAX_KEPT_RESULTS = 30

/** How often to try again while the cloud service can't be reached, in ms. */
const RETRY_MS = 5000

/** Loads data about the user's organisations, and loads it again whenever the store reports a change. */
export function useOrgData<T>(
  { org, onReconnect }: Pick<FilesBackend, 'org' | 'onReconnect'>,
  key: string,
  /**
   * Loads the data. It can call `show` with a first part of the data, which is then shown early. `show` returns false
   * if the data is no longer needed. `known` is the last result, if nothing has changed since then.
   */
  loadData: (show: (beginning?: T) => boolean, known: T | undefined) => Promise<T>,
  /** Returns true for events that don't affect the data. */
  ignoresEvent: (event: OrgEvent) => boolean = () => false,
): OrgData<T> {
  const [state, setState] = useState<Omit<OrgData<T>, 'reload'>>({ key: null, data: undefined, error: null })
  const latest = useRef({ key, read: loadData, ignores: ignoresEvent })
  latest.current = { key, read: loadData, ignores: ignoresEvent }
  const started = useRef(0)
  const [remembered] = useState(() => new Map<string, T>())
  const unchanged = useRef(new Set<string>())
  const load = useCallback(() => {
    const turn = ++started.current
    const { current: clean } = unchanged
    const { key, read } = latest.current
    const show = (data?: T) => {
      const isWanted = turn === started.current
      // a first part never replaces a complete result, which stays visible until the new one is complete, too
      if (isWanted && data && !remembered.has(key)) {
        // keep this first part, so that a user who leaves now and returns later sees it immediately
        remembered.set(key, data)
        setState((old) => (old.key === key && old.data ? old : { key, data, error: null }))
      }
      return isWanted
    }
    read(show, clean.has(key) ? remembered.get(key) : undefined).then(
      (data) => {
        if (turn !== started.current) return
        // Mark the result as up to date. If a change was reported while it was loading, `unchanged` contains a new set
        // by now, and this has no effect.
        clean.add(key)
        remembered.delete(key)
        remembered.set(key, data)
        for (const oldest of [...remembered.keys()].slice(0, -MAX_KEPT_RESULTS)) remembered.delete(oldest)
        setState({ key, data, error: null })
      },
      (error) => {
        if (turn !== started.current) return
        remembered.delete(key)
        // keep data that is already visible, because the next attempt may succeed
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
    const events = debounceWithLimit(reload)
    const stops = [
      org.orgs.watch((event) => {
        // another user may have logged in, so delete the kept results, which that user must not see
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
  // no event says that the service can be reached again, so try regularly while there is nothing to show
  const isOffline = isStoreError(state.error) && state.error.code === 'offline'
  useEffect(() => {
    if (!isOffline) return
    const again = setInterval(load, RETRY_MS)
    addEventListener('online', load)
    return () => {
      clearInterval(again)
      removeEventListener('online', load)
    }
  }, [isOffline, load])
  const earlier = state.key === key ? undefined : remembered.get(key)
  return { ...(earlier === undefined ? state : { key, data: earlier, error: null }), reload }
}
