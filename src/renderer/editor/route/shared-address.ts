import { useEffect } from 'react'
import type { Together } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { isWebVisitor } from '../../account/web-session.ts'
import { isWebApp } from '../../boot/web.ts'

/** What this entry of the tab's history says beside its address. */
interface Entry {
  /** The key that the file has in this browser. */
  fileKey?: string
  /** The layer or comment that its address names was shown. */
  followed?: true
}
const entry = (): Entry => history.state ?? {}

/** The file that this entry of the tab's history showed before its address said the shared key. */
export const shownBefore = (): string | null => entry().fileKey ?? null

/** Whether this entry leads to what its address names: once, since a tab that is loaded again stays where it was. */
export const followsAddress = (): boolean => !entry().followed

/** The tab shows what its address names. Nothing keeps where visitors are: theirs leads there each time. */
export function noteFollowed(): void {
  if (!isWebVisitor()) history.replaceState({ ...entry(), followed: true }, '')
}

/** An address with the key of another file, and otherwise letter for letter the same. */
const withFile = (search: string, fileKey: string): string =>
  search.replace(/([?&]file=)[^&]*/, (_, name) => name + encodeURIComponent(fileKey))

/**
 * People send each other what their browser's address bar says: it names a shared file by the key that opens it for all
 * of them. The key that it has in this browser alone stays with the tab, so that a reload finds it as before.
 */
export function useSharedAddress(fileKey: string | null): void {
  useEffect(() => {
    if (fileKey === null || !isWebApp()) return
    const show = ({ key }: Together) => {
      const search = key ? withFile(location.search, key) : location.search
      if (search === location.search) return
      history.replaceState({ ...entry(), fileKey }, '', `${location.pathname}${search}${location.hash}`)
    }
    const { multiplayer } = getStoreClient()
    multiplayer.fileState(fileKey).then(show, () => {})
    return multiplayer.watch((event) => event.fileKey === fileKey && show(event.state))
  }, [fileKey])
}
