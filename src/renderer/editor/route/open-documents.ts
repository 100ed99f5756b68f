import { cacheDocumentIndex } from '../../../../engine/index.ts'
import { isStoreError } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { isWebApp } from '../../boot/web-version.ts'
import type { DocumentSource } from '../source/document-source.ts'
import { createImageStore } from '../source/image-store.ts'
import { openStoreDocument, type StoreSource } from '../source/store-source.ts'

interface OpenDocument {
  source: Promise<StoreSource>
  users: number
  closing: ReturnType<typeof setTimeout> | undefined
}

/**
 * How long a file stays open after its last `releaseDocument`, in ms. If a component is unmounted and immediately
 * mounted again, the file then doesn't have to be reopened.
 */
const CLOSE_DELAY_MS = 100

/**
 * Number of attempts to open a file that is in use, and the time between them, in ms. The file may be open in a hidden
 * editor, which reads it for another program. This editor closes the file soon after a tab has tried to open it.
 */
const RETRIES_WHILE_IN_USE = { tries: 40, ms: 200 }

const openDocuments = new Map<string, OpenDocument>()

/**
 * Returns the page's document source of a file, and opens it if necessary. Every call needs a `releaseDocument` when
 * the file is no longer used.
 */
export function acquireDocument(fileKey: string, tabId: string | null): Promise<DocumentSource> {
  const document = getOrOpenDocument(fileKey, tabId)
  clearTimeout(document.closing)
  document.users++
  return document.source
}

/**
 * Starts to open a file before `acquireDocument` is called for it. Returns null if that fails; `acquireDocument` then
 * reports the error.
 */
export function openDocumentAhead(fileKey: string, tabId: string | null): Promise<DocumentSource | null> {
  return getOrOpenDocument(fileKey, tabId).source.catch(() => null)
}

function getOrOpenDocument(fileKey: string, tabId: string | null): OpenDocument {
  let opened = openDocuments.get(fileKey)
  if (!opened) {
    const store = getStoreClient()
    const openOnce = () =>
      openStoreDocument(store, fileKey, {
        tabId,
        // don't record a view if the tab is in the background, because the application also loads such tabs when it
        // starts
        recordViewed: document.visibilityState === 'visible',
        onIndexed: cacheDocumentIndex,
        onError: (error) => console.warn('document source:', error),
      })
    const source = retryWhileInUse(openOnce).then((document) => {
      document.images = createImageStore(store)
      return document
    })
    opened = { source, users: 0, closing: undefined }
    openDocuments.set(fileKey, opened)
  }
  return opened
}

/** Opens a file, and tries again while another editor still has it open. */
async function retryWhileInUse(openOnce: () => Promise<StoreSource>): Promise<StoreSource> {
  for (let tries = isWebApp() ? 1 : RETRIES_WHILE_IN_USE.tries; ; tries--)
    try {
      return await openOnce()
    } catch (error) {
      if (tries <= 1 || !isStoreError(error) || error.code !== 'already-open') throw error
      await new Promise((done) => setTimeout(done, RETRIES_WHILE_IN_USE.ms))
    }
}

export function releaseDocument(fileKey: string): void {
  const document = openDocuments.get(fileKey)
  if (!document || --document.users > 0) return
  document.closing = setTimeout(() => {
    openDocuments.delete(fileKey)
    document.source.then((source) => source.close()).catch(() => {})
  }, CLOSE_DELAY_MS)
}
