import { useEffect } from 'react'
import type { SharedFileState } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { isWebVisitor } from '../../account/web-session.ts'
import { isWebApp } from '../../boot/web-version.ts'

/** What the editor stores in the current entry of the tab's history. */
interface HistoryState {
  /** Key of the file in this browser's storage. */
  fileKey?: string
  /** Whether the tab has already shown the layer or comment that the URL names. */
  followed?: true
}
const historyState = (): HistoryState => history.state ?? {}

/** Returns the local key of the shared file that this tab showed before it was reloaded, or null. */
export const fileKeyInHistory = (): string | null => historyState().fileKey ?? null

/**
 * Whether to show the layer or comment that the URL names. This happens only once, because a reloaded tab stays where
 * the user was.
 */
export const shouldFollowUrl = (): boolean => !historyState().followed

/**
 * Records that the layer or comment in the URL has been shown, so that a reload doesn't show it again. This isn't
 * recorded for visitors without an account: their position in the file isn't stored, so every reload has to follow the
 * URL.
 */
export function noteUrlFollowed(): void {
  if (!isWebVisitor()) history.replaceState({ ...historyState(), followed: true }, '')
}

/** Replaces the file's key in the query of a URL, and leaves everything else unchanged. */
const replaceFileKey = (search: string, fileKey: string): string =>
  search.replace(/([?&]file=)[^&]*/, (_, name) => name + encodeURIComponent(fileKey))

/**
 * Shows the file's shared key in the address bar, so that the URL also works for other users who receive it. The file's
 * local key is kept in the tab's history, so that a reload finds the same local copy.
 */
export function useSyncSharedKeyToUrl(fileKey: string | null): void {
  useEffect(() => {
    if (fileKey === null || !isWebApp()) return
    const show = ({ key }: SharedFileState) => {
      const search = key ? replaceFileKey(location.search, key) : location.search
      if (search === location.search) return
      history.replaceState(
        { ...historyState(), fileKey },
        '',
        `${location.pathname}${search}${location.hash}`,
      )
    }
    const { multiplayer } = getStoreClient()
    multiplayer.fileState(fileKey).then(show, () => {})
    return multiplayer.watch((event) => event.fileKey === fileKey && show(event.state))
  }, [fileKey])
}
