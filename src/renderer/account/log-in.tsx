import { createRoot } from 'react-dom/client'
import { t } from '../../shared/i18n/index.ts'
import { accountBridge, isDesktopAccount } from './account-bridge.ts'
import { ServerDialog } from './ServerDialog.tsx'

/**
 * Makes sure that the user is signed in to the server that a link leads to. Returns false if the user cancels the
 * log-in, and throws if they are signed in to a different server.
 */
export async function ensureLoggedIn(server: string | null): Promise<boolean> {
  const account = accountBridge()
  const state = await account?.get()
  // a browser can't log in to another server, so continue: the store reports an error if the file can't be opened
  if (!state || !isDesktopAccount(account)) return true
  if (!state.user) return showServerDialog(server ?? state.server ?? state.lastServer ?? null)
  if (server === null || server === state.server) return true
  throw new Error(
    t('The link leads to {server}, and you’re logged in to {other}.', { server, other: state.server ?? '' }),
  )
}

/** Shows the log-in dialog in a separate React root, because the calling page may not have rendered anything yet. */
function showServerDialog(server: string | null): Promise<boolean> {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  return new Promise<boolean>((answer) =>
    root.render(<ServerDialog server={server} onClose={(isLoggedIn) => answer(isLoggedIn === true)} />),
  ).finally(() => {
    root.unmount()
    host.remove()
  })
}
