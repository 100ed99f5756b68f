import { indexAhead } from '../../../../engine/index.ts'
import { isStoreError } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { isWebApp } from '../../boot/web.ts'
import type { DocumentSource } from '../source/contract.ts'
import { storeImages } from '../source/image-store.ts'
import { openStoreDocument, type Source } from '../source/store-source.ts'

interface OpenDocument {
  source: Promise<Source>
  users: number
  closing: ReturnType<typeof setTimeout> | undefined
}

/** Files stay open this long after their last user: a quick remount takes them up again. */
const KEPT_MS = 100

/** An editor that nobody saw lets go of a file that is opened in a tab; that takes a moment. */
const LET_GO = { tries: 40, ms: 200 }

const open = new Map<string, OpenDocument>()

/** The page's open source of a file. Each call is one user, who lets go with `release`. */
export function acquire(fileKey: string, tabId: string | null): Promise<DocumentSource> {
  const document = openDocument(fileKey, tabId)
  clearTimeout(document.closing)
  document.users++
  return document.source
}

/** Asks the store for a file that somebody is about to acquire. Null for a failure, which is told to them. */
export function openAhead(fileKey: string, tabId: string | null): Promise<DocumentSource | null> {
  return openDocument(fileKey, tabId).source.catch(() => null)
}

function openDocument(fileKey: string, tabId: string | null): OpenDocument {
  let opened = open.get(fileKey)
  if (!opened) {
    const store = getStoreClient()
    const openOnce = () =>
      openStoreDocument(store, fileKey, {
        tabId,
        // the last tabs load behind the one in front when the application starts
        recordViewed: document.visibilityState === 'visible',
        onIndexed: indexAhead,
        onError: (error) => console.warn('document source:', error),
      })
    const source = whenFree(openOnce).then((document) => {
      document.images = storeImages(store)
      return document
    })
    opened = { source, users: 0, closing: undefined }
    open.set(fileKey, opened)
  }
  return opened
}

async function whenFree(openOnce: () => Promise<Source>): Promise<Source> {
  for (let tries = isWebApp() ? 1 : LET_GO.tries; ; tries--)
    try {
      return await openOnce()
    } catch (error) {
      if (tries <= 1 || !isStoreError(error) || error.code !== 'already-open') throw error
      await new Promise((done) => setTimeout(done, LET_GO.ms))
    }
}

export function release(fileKey: string): void {
  const document = open.get(fileKey)
  if (!document || --document.users > 0) return
  document.closing = setTimeout(() => {
    open.delete(fileKey)
    document.source.then((source) => source.close()).catch(() => {})
  }, KEPT_MS)
}
