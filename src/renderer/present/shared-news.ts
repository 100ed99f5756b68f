import { useEffect } from 'react'
import { getStoreClient } from '../../store/page/index.ts'
import { showToast } from '../design/index.ts'
import { signalToast } from '../editor/presence/signals.ts'

/** Tells whoever plays a shared file when nothing new comes any more, as when its link was closed. */
export function useSharedNews(fileKey: string | null): void {
  useEffect(() => {
    if (!fileKey) return
    return getStoreClient().multiplayer.watch(({ fileKey: key, message }) => {
      if (key !== fileKey) return
      const toast = message?.t === 'mp-signal' ? signalToast(message.name, false) : null
      if (toast?.error)
        showToast({ kind: 'error', message: toast.message, ...(toast.sticky && { duration: 0 }) })
    })
  }, [fileKey])
}
