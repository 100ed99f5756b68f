import { useEffect, useState } from 'react'
import type { Block, Together } from '../../shared/store/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { showToast } from '../design/index.ts'
import { signalToast } from '../editor/presence/signals.ts'
import { askNewPassword } from '../files/new-password.ts'

/**
 * Tells whoever plays a shared file when nothing new comes any more: its link was closed, or has another password.
 * Answers what keeps the file closed to them.
 */
export function useSharedNews(fileKey: string | null): Block | null {
  const [blocked, setBlocked] = useState<Block | null>(null)
  useEffect(() => {
    if (!fileKey) return
    let wasLocked = false
    const take = ({ locked, blocked }: Pick<Together, 'locked' | 'blocked'>) => {
      setBlocked(blocked)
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
  return blocked
}
