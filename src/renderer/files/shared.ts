import { intentFromLink, type OpenIntent } from '../../shared/shared-link.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { desktopAs } from './desktop.ts'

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
export type PasswordPrompt = (
  attempt: (password?: string) => Promise<OpenedShared>,
) => Promise<OpenedShared | null>

export function openSharedFile(
  key: string,
  intent: OpenIntent,
  withPassword: PasswordPrompt = (attempt) => attempt(),
): Promise<OpenedShared | null> {
  const { multiplayer } = getStoreClient()
  return withPassword(
    (password) => multiplayer.openShared(key, password, intent, {}) as Promise<OpenedShared>,
  )
}
