import { intentFromLink, type OpenIntent } from '../../shared/shared-link.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { desktopAs } from './desktop.ts'
import { withLinkPassword } from './link-password.tsx'

/** Follows links to shared files: the one in this page's own address, and those the system hands over. */
export function onOpenShared(callback: (key: string, intent: OpenIntent) => void): () => void {
  const address = new URL(location.href)
  const key = address.searchParams.get('shared')
  if (key) {
    const intent = intentFromLink(address.href)
    // handled once: a reload must not open it again
    for (const name of ['shared', 'node-id', 'm']) address.searchParams.delete(name)
    history.replaceState(history.state, '', address)
    queueMicrotask(() => callback(key, intent))
  }
  return (
    desktopAs.home()?.home.onOpenShared((message) => {
      callback(String(message.key), intentFromLink(message.link ?? ''))
    }) ?? (() => {})
  )
}

export interface OpenedShared {
  fileKey: string
}

/** Asks for the link's password when it needs one; null: the user gave up. */
export function openSharedFile(
  key: string,
  intent?: OpenIntent,
  options: { fresh?: boolean } = {},
): Promise<OpenedShared | null> {
  const { multiplayer } = getStoreClient()
  return withLinkPassword(
    (password) => multiplayer.openShared(key, password, intent, options) as Promise<OpenedShared>,
  )
}
