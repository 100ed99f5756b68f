import { createRoot } from 'react-dom/client'
import { t } from '../../shared/i18n/index.ts'
import { accountBridge, isDesktopAccount } from './api.ts'
import { ServerDialog } from './ServerDialog.tsx'

/** Has somebody log in where a link leads. False when they didn't. */
export async function logInFor(server: string | null): Promise<boolean> {
  const account = accountBridge()
  const state = await account?.get()
  // then the store says what is missing
  if (!state || !isDesktopAccount(account)) return true
  if (!state.user) return askServer(server ?? state.server ?? state.lastServer ?? null)
  if (server === null || server === state.server) return true
  throw new Error(
    t('The link leads to {server}, and you’re logged in to {other}.', { server, other: state.server ?? '' }),
  )
}

/** In a root of its own: whoever asks may show nothing yet. */
function askServer(server: string | null): Promise<boolean> {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  return new Promise<boolean>((answer) =>
    root.render(<ServerDialog server={server} onClose={(isLoggedIn) => answer(isLoggedIn === true)} />),
  ).finally(() => {
    root.unmount()
    host.remove()
  })
}
