import { StoreClient } from '../../shared/store/index.ts'
import { connectStore } from './connect.ts'
import type { InPageStore } from './dev-store.ts'
import type { KeyValueStorage } from './storage.ts'

export { connectStore } from './connect.ts'
export type { InPageStore } from './dev-store.ts'
export { inflateRaw } from './inflate.ts'
export { whenNotEdited } from './locks.ts'

/**
 * The functions of a page's store that concern the signed-in user. Only pages in a browser use them, because they
 * handle the login themselves.
 */
export interface UserStore {
  setSession(session: unknown): Promise<unknown>
  /**
   * Returns the user's passes, by the files' keys at the service. The user gets a pass by entering the password of a
   * file's link, and can then open the file.
   */
  passes(): Record<string, string>
  /** Adds passes that the same user has received in another page of this browser. */
  takePasses(passes: Record<string, string>): void
  /** Calls `listener` whenever the user has entered the password of a link. */
  onPass(listener: () => void): void
  goOnFromGuest(guest: { token: string; passes: Record<string, string> }): void
}

/** Handles the login of a page in a browser. */
export interface PageLogin {
  /**
   * Returns the id of the signed-in user, or null. If the browser is just returning from the login page, the login is
   * completed first.
   */
  person(): Promise<string | null>
  /** Gives the store the login session, now and after each change. `fileKey` is the file that the page shows. */
  connect(store: UserStore, fileKey?: string): void
}

const databaseNameOf = (person: string) => `mirelo.cache.${person}`

/** Deletes everything that this browser stores for a user. Open pages that show the user's files reload. */
export const deleteStoredFilesOf = (userId: string): void =>
  void indexedDB.deleteDatabase(databaseNameOf(userId))

let people: PageLogin | null = null
/**
 * Sets how users log in on this page. The store then keeps each user's files separately in this browser, and connects
 * with the cloud service. Must be called before the store is first used.
 */
export function keepFilesOf(pageLogin: PageLogin): void {
  people = pageLogin
}

let client: StoreClient | null = null
let inPage: Promise<InPageStore> | null = null
let opened: InPageStore | null = null

/**
 * Returns "desktop" if the page uses the store process, or "dev" if the store runs in the page itself, in a browser.
 */
export function detectStoreMode(): 'desktop' | 'dev' {
  return typeof window !== 'undefined' && window.quorix ? 'desktop' : 'dev'
}

/** Returns the page's client for the store. Calls wait until the store is open. */
export function getStoreClient(): StoreClient {
  if (client) return client
  if (detectStoreMode() === 'desktop') {
    client = connectStore({ onError: (error) => console.warn('[store]', error) })
    return client
  }
  client = new StoreClient({
    blobUrl: (sha1) => opened?.blobUrl(sha1) ?? '',
    onError: (error) => console.warn('[store]', error),
  })
  inPage = openStoreInPage(client)
  inPage.catch((error) => console.error("[store] the page's own store couldn't open", error))
  return client
}

async function openStoreInPage(storeClient: StoreClient): Promise<InPageStore> {
  // loaded only when needed, because pages of the desktop application never use it
  const { createDevStore } = await import('./dev-store.ts')
  const query = new URLSearchParams(location.search)
  const role = query.has('editor') ? 'editor' : 'home'
  if (!people) {
    opened = createDevStore({
      client: storeClient,
      role,
      openStorage: () => openStorageOrFallback('mirelo.local'),
    })
    await opened.ready
    return opened
  }
  const person = await people.person()
  const { connectPageCloud } = await import('./cloud.ts')
  const isFile = query.has('editor') || query.has('present')
  let cloud: ReturnType<typeof connectPageCloud> | undefined
  opened = createDevStore({
    client: storeClient,
    role,
    seed: false,
    // without a signed-in user, nothing is stored in the browser
    openStorage: () => openStorageOrFallback(person && databaseNameOf(person)),
    opened: (store) => {
      cloud = connectPageCloud(store, isFile ? 'editor' : 'home')
    },
  })
  await opened.ready
  people.connect(cloud!, (isFile && query.get('file')) || undefined)
  return opened
}

async function openStorageOrFallback(databaseName: string | null): Promise<KeyValueStorage> {
  const { openIdbStorage } = await import('./indexed-db-storage.ts')
  const { openLocalStorage, memoryStorage } = await import('./storage.ts')
  if (databaseName === null) return memoryStorage()
  try {
    const storage = await openIdbStorage({ name: databaseName })
    storage.onClosedElsewhere = () => location.reload()
    return storage
  } catch (error) {
    const fallback = people ? null : openLocalStorage()
    const kept = fallback ? 'documents have little room' : 'nothing is kept between page loads'
    console.warn(`[cache] IndexedDB is unavailable; ${kept}`, error)
    return fallback ?? memoryStorage()
  }
}

/** Returns the URL of a file's thumbnail, or null if it has none. */
export function thumbnailUrl(file: {
  fileKey: string
  thumbnail?: { version: number } | null
}): string | null {
  if (!file.thumbnail) return null
  if (detectStoreMode() === 'desktop') return `/_thumb/${file.fileKey}.png?v=${file.thumbnail.version}`
  return opened?.thumbnailUrl(file.fileKey) ?? null
}

/** Waits until the page's own store has saved everything. Does nothing in the desktop application. */
export async function flushInPageStore(): Promise<void> {
  const store = await inPage
  await (await store?.storage)?.flush?.()
}
