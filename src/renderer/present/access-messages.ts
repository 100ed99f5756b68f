import { useEffect } from 'react'
import { getStoreClient } from '../../store/page/index.ts'
import { showToast } from '../design/index.ts'
import { connectionProblemMessage } from '../editor/presence/connection-messages.ts'

/** Shows a message when a shared file no longer receives changes, for example because its link was closed. */
export function useAccessErrorToasts(fileKey: string | null): void {
  useEffect(() => {
    if (!fileKey) return
    let wasOthers = false
    /**
     * The last message that was shown. The store keeps trying to connect, and each failed attempt would otherwise show
     * the same message again.
     */
    let told = ''
    return getStoreClient().multiplayer.watch(({ fileKey: key, message, state }) => {
      if (key !== fileKey) return
      // The server's signal may have reached only another tab of the browser. The changed state is then the only sign
      // that the user has lost access.
      const isOut = wasOthers && !state.shared
      wasOthers = state.shared && state.role !== 'owner'
      const name = message?.t === 'mp-signal' ? message.name : isOut ? 'invalid-permissions' : null
      const toast = name && connectionProblemMessage(name, false)
      if (!toast?.error || toast.message === told) return
      told = toast.message
      showToast({ kind: 'error', message: toast.message, ...(toast.sticky && { duration: 0 }) })
    })
  }, [fileKey])
}
