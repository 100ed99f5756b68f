import { useEffect, useState } from 'react'
import type { DraftsStatus, StoreClient } from '../../shared/store/index.ts'

/** Minimum time between two requests for the list of drafts in the cloud, in ms. */
const MIN_REFRESH_MS = 30_000

let refreshedAt = Number.NEGATIVE_INFINITY

/**
 * Returns whether the drafts on this device are in sync with the cloud. Checks again when the window gets the focus.
 */
export function useDraftSyncStatus(cloud: StoreClient['cloud']): DraftsStatus | null {
  const [status, setStatus] = useState<DraftsStatus | null>(null)
  useEffect(() => {
    let isShown = true
    const take = (next: DraftsStatus) => isShown && setStatus(next)
    const refresh = () => {
      if (performance.now() - refreshedAt < MIN_REFRESH_MS) return
      refreshedAt = performance.now()
      cloud.refresh().then(take, () => {})
    }
    cloud.status().then(
      (first) => {
        take(first)
        if (isShown && first.uid) refresh()
      },
      () => {},
    )
    const off = cloud.watch((event) => {
      if (event.type === 'status') take(event.status)
    })
    addEventListener('focus', refresh)
    return () => {
      isShown = false
      off()
      removeEventListener('focus', refresh)
    }
  }, [cloud])
  return status
}
