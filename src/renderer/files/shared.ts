import { intentFromLink, type OpenIntent, serverOfLink } from '../../shared/shared-link.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { logInFor } from '../account/log-in.tsx'
import { withGate } from '../account/with-gate.ts'
import { bridge, desktopAs } from './desktop.ts'
import { withLinkPassword } from './link-password.tsx'

/** Follows links to shared files: the one in this page's own address, and those the system hands over. */
export function onOpenShared(
  callback: (key: string, intent: OpenIntent, server: string | null) => void,
): () => void {
  const address = new URL(location.href)
  const key = address.searchParams.get('shared')
  if (key) {
    const intent = intentFromLink(address.href)
    // handled once: a reload must not open it again
    for (const name of ['shared', 'node-id', 'm']) address.searchParams.delete(name)
    history.replaceState(history.state, '', address)
    queueMicrotask(() => callback(key, intent, null))
  }
  return (
    desktopAs.home()?.home.onOpenShared((message) => {
      const { link = '' } = message
      callback(String(message.key), intentFromLink(link), serverOfLink(link))
    }) ?? (() => {})
  )
}

export interface OpenedShared {
  fileKey: string
}

/** Has the person log in, meet the organisation's rules, and give the link's password where it needs one; null: they gave up. */
export async function openSharedFile(
  key: string,
  intent?: OpenIntent,
  { server = null, ...options }: { fresh?: boolean; server?: string | null } = {},
): Promise<OpenedShared | null> {
  if (!(await logInFor(server))) return null
  const { multiplayer } = getStoreClient()
  return withGate(() =>
    withLinkPassword((password) => multiplayer.openShared(key, password, intent, options)),
  )
}

/**
 * The key by which another tab opens a shared file. The application makes a copy here and tells its tab how that comes; a
 * browser's page fetches the file itself, since this one may be gone by then.
 */
export async function keyForTab(key: string): Promise<string> {
  if (!bridge()) return key
  const { multiplayer } = getStoreClient()
  return (await multiplayer.openShared(key, undefined, undefined, { early: true })).fileKey
}
