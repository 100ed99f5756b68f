import { useEffect } from 'react'
import { t } from '../../../shared/i18n/index.ts'
import type { showMessage } from '../messages.ts'

export interface SessionAccess {
  watchSession?: (listener: (event: unknown) => void) => () => void
}

/**
 * Shows a message when the cloud service has ended the user's session, and says why. The user is logged out by the
 * application's main process or, in a browser, by `web-users.ts`.
 */
function notifyOnSessionEnd({ watchSession }: SessionAccess, showNotice: typeof showMessage): () => void {
  const stop = watchSession?.((event) => {
    const idle = (event as { reason?: unknown } | null)?.reason === 'idle_timeout'
    showNotice({
      message: idle
        ? t('You were logged out because you were inactive.')
        : t('Your session ended. Log in again to go on.'),
    })
  })
  return stop ?? (() => {})
}

export const useSessionNotices = (access: SessionAccess, toast: typeof showMessage): void =>
  useEffect(() => notifyOnSessionEnd(access, toast), [access, toast])
