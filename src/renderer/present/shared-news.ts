import { useEffect } from 'react'
import { getStoreClient } from '../../store/page/index.ts'
import { showToast } from '../design/index.ts'
import { signalToast } from '../editor/presence/signals.ts'
import { askNewPassword } from '../files/new-password.ts'

/** Tells whoever plays a shared file when nothing new comes any more: its link was closed, or has another password. */
export function useSharedNews(fileKey: string | null): void {
  useEffect(() => {
    if (!fileKey) return
    let wasLocked = false
    const take = ({ locked }: { locked: boolean }) => {
      if (locked && !wasLocked) void askNewPassword(fileKey)
      wasLocked = locked
    }
    const { multiplayer } = getStoreClient()
    const stop = multiplayer.watch(({ fileKey: key, state, message }) => {
      if (key !== fileKey) return
      take(state)
      const toast = message?.t === 'mp-signal' ? signalToast(message.name, false) : null
      if (toast?.error)
        showToast({ kind: 'error', message: toast.message, ...(toast.sticky && { duration: 0 }) })
    })
    // nobody shares files where there is no such service
    multiplayer.fileState(fileKey).then(take, () => {})
    return stop
  }, [fileKey])
}
