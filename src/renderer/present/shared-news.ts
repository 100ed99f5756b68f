import { useEffect } from 'react'
import { getStoreClient } from '../../store/page/index.ts'
import { showToast } from '../design/index.ts'
import { signalToast } from '../editor/presence/signals.ts'

/** Tells whoever plays a shared file when nothing new comes any more, as when its link was closed. */
export function useSharedNews(fileKey: string | null): void {
  useEffect(() => {
    if (!fileKey) return
    let wasOthers = false
    /** What was said last of a file that can't be joined: that is tried again and again. */
    let told = ''
    return getStoreClient().multiplayer.watch(({ fileKey: key, message, state }) => {
      if (key !== fileKey) return
      // another page of a browser may have been the one to hear it
      const isOut = wasOthers && !state.shared
      wasOthers = state.shared && state.role !== 'owner'
      const name = message?.t === 'mp-signal' ? message.name : isOut ? 'invalid-permissions' : null
      const toast = name && signalToast(name, false)
      if (!toast?.error || toast.message === told) return
      told = toast.message
      showToast({ kind: 'error', message: toast.message, ...(toast.sticky && { duration: 0 }) })
    })
  }, [fileKey])
}
