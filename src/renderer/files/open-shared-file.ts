import { type OpenIntent, parseOpenIntent, serverOriginFromLink } from '../../shared/shared-link.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { ensureLoggedIn } from '../account/log-in.tsx'
import { retryAfterSatisfyingRule } from '../account/retry-after-rule.ts'
import { bridgeFor, getBridge } from './desktop.ts'
import { withLinkPassword } from './link-password.tsx'

/**
 * Calls `callback` for every link to a shared file that the user opens. The link is either in the URL of this page, or
 * the operating system passes it to the application. Returns a function that stops listening for links.
 */
export function onSharedFileLink(
  callback: (key: string, intent: OpenIntent, server: string | null) => void,
): () => void {
  const address = new URL(location.href)
  const key = address.searchParams.get('shared')
  if (key) {
    const intent = parseOpenIntent(address.href)
    // remove the link from the URL, so that a reload doesn't open the file again
    for (const name of ['shared', 'node-id', 'm']) address.searchParams.delete(name)
    history.replaceState(history.state, '', address)
    queueMicrotask(() => callback(key, intent, null))
  }
  return (
    bridgeFor.home()?.home.onOpenShared((message) => {
      const { link = '' } = message
      callback(String(message.key), parseOpenIntent(link), serverOriginFromLink(link))
    }) ?? (() => {})
  )
}

export interface OpenedShared {
  fileKey: string
}

/**
 * Opens a shared file and creates its local copy. If necessary, the user first logs in, meets the organisation's access
 * rules and enters the link's password. Returns null if the user cancels.
 */
export async function openSharedFile(
  key: string,
  intent?: OpenIntent,
  { server = null, ...options }: { fresh?: boolean; server?: string | null } = {},
): Promise<OpenedShared | null> {
  if (!(await ensureLoggedIn(server))) return null
  const { multiplayer } = getStoreClient()
  return retryAfterSatisfyingRule(() =>
    withLinkPassword((password) => multiplayer.openShared(key, password, intent, options)),
  )
}

/**
 * Returns the key with which another tab can open a shared file. In the desktop application, this starts downloading a
 * local copy, and the new tab shows the progress. In a plain browser, the new tab has to download the file itself,
 * because this page may be closed by then.
 */
export async function prepareSharedFileForTab(key: string): Promise<string> {
  if (!getBridge()) return key
  const { multiplayer } = getStoreClient()
  return (await multiplayer.openShared(key, undefined, undefined, { early: true })).fileKey
}
