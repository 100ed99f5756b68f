import { useEffect, useState } from 'react'
import type { StoreClient } from '../../shared/store/index.ts'

export interface CloudStatus {
  /** Whose drafts they are; null for files that lie on this computer alone. */
  uid: string | null
  online: boolean
  /** The cloud was asked since the start. */
  checked: boolean
  syncedAt: number | null
}

/** ms between two looks at the cloud's list of drafts. */
const REFRESH_EVERY_MS = 30_000

let refreshedAt = Number.NEGATIVE_INFINITY

/** How the drafts stand with the cloud; looked up again when the person comes back to the window. */
export function useCloud(cloud: StoreClient['cloud']): CloudStatus | null {
  const [status, setStatus] = useState<CloudStatus | null>(null)
  useEffect(() => {
    let isShown = true
    const take = (next: unknown) => isShown && setStatus(next as CloudStatus)
    const refresh = () => {
      if (performance.now() - refreshedAt < REFRESH_EVERY_MS) return
      refreshedAt = performance.now()
      cloud.refresh().then(take, () => {})
    }
    cloud.status().then(
      (first) => {
        take(first)
        if (isShown && (first as CloudStatus).uid) refresh()
      },
      () => {},
    )
    const off = cloud.watch((event) => {
      const { type, status: next } = event as { type?: string; status?: CloudStatus }
      if (type === 'status' && next) take(next)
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
