import { StoreClient } from '../../shared/store/index.ts'
import { connectStore } from './connect.ts'
import type { DevStore } from './dev-store.ts'
import type { KeyValueStorage } from './storage.ts'

export { connectStore } from './connect.ts'
export type { DevStore } from './dev-store.ts'
export { inflateRaw } from './inflate.ts'

let client: StoreClient | null = null
let inPage: Promise<DevStore> | null = null
let opened: DevStore | null = null

/** "desktop" when the page talks to the store process, "dev" when it runs a store of its own. */
export function storeMode(): 'desktop' | 'dev' {
  return typeof window !== 'undefined' && window.quorix ? 'desktop' : 'dev'
}

/** The page's one way into the store. Calls wait until the store is there. */
export function getStoreClient(): StoreClient {
  if (client) return client
  if (storeMode() === 'desktop') {
    client = connectStore({ onError: (error) => console.warn('[store]', error) })
    return client
  }
  client = new StoreClient({
    blobUrl: (sha1) => opened?.blobUrl(sha1) ?? '',
    onError: (error) => console.warn('[store]', error),
  })
  inPage = openInPage(client)
  inPage.catch((error) => console.error("[store] the page's own store couldn't open", error))
  return client
}

async function openInPage(into: StoreClient): Promise<DevStore> {
  // a page of the desktop application never loads this
  const { createDevStore } = await import('./dev-store.ts')
  const role = new URLSearchParams(location.search).has('editor') ? 'editor' : 'home'
  opened = createDevStore({ client: into, role, openStorage })
  await opened.ready
  return opened
}

async function openStorage(): Promise<KeyValueStorage> {
  const { openIdbStorage } = await import('./idb.ts')
  const { browserStorage, memoryStorage } = await import('./storage.ts')
  try {
    const storage = await openIdbStorage({ name: 'mirelo.local' })
    storage.onClosedElsewhere = () => location.reload()
    return storage
  } catch (error) {
    const fallback = browserStorage()
    const kept = fallback ? 'documents have little room' : 'nothing is kept between page loads'
    console.warn(`[cache] IndexedDB is unavailable; ${kept}`, error)
    return fallback ?? memoryStorage()
  }
}

/** The address of a file's thumbnail: from the application, or made by the page's own store. */
export function thumbnailUrl(file: {
  fileKey: string
  thumbnail?: { version: number } | null
}): string | null {
  if (!file.thumbnail) return null
  if (storeMode() === 'desktop') return `/_thumb/${file.fileKey}.png?v=${file.thumbnail.version}`
  return opened?.thumbnailUrl(file.fileKey) ?? null
}

/** Resolves when everything that the page's own store holds is on disk. */
export async function flushWebStore(): Promise<void> {
  const store = await inPage
  await (await store?.storage)?.flush?.()
}
