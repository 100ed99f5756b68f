import { useEffect, useState } from 'react'
import type { DraftsStatus, StoreClient } from '../../shared/store/index.ts'

/** ms between two looks at the cloud's list of drafts. */
const REFRESH_EVERY_MS = 30_000

let refreshedAt = Number.NEGATIVE_INFINITY

/** How the drafts stand with the cloud; looked up again when the person comes back to the window. */
export function useCloud(cloud: StoreClient['cloud']): DraftsStatus | null {
  const [status, setStatus] = useState<DraftsStatus | null>(null)
  useEffect(() => {
    let isShown = true
    const take = (next: DraftsStatus) => isShown && setStatus(next)
    const refresh = () => {
      if (performance.now() - refreshedAt < REFRESH_EVERY_MS) return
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
