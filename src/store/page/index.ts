import { StoreClient } from '../../shared/store/index.ts'
import { connectStore } from './connect.ts'
import type { DevStore } from './dev-store.ts'
import type { KeyValueStorage } from './storage.ts'

export { connectStore } from './connect.ts'
export type { DevStore } from './dev-store.ts'
export { inflateRaw } from './inflate.ts'
export { whenFree } from './locks.ts'

/** What a page's people have of its store. */
export interface PeopledStore {
  setSession(session: unknown): Promise<unknown>
  /** What opens files whose links have a password, by room key. */
  passes(): Record<string, string>
  /** The same person gave these passwords in another page. */
  takePasses(passes: Record<string, string>): void
  /** Hears of each password that somebody gives here. */
  onPass(listener: () => void): void
  goOnFromGuest(guest: { token: string; passes: Record<string, string> }): void
}

/** The people of a page that signs them in by itself. */
export interface PagePeople {
  /** Who is signed in, once a sign-in that came back to this page is through; null for nobody. */
  person(): Promise<string | null>
  /** Hands the store its session, now and after each change. `fileKey`: the file that the page shows. */
  connect(store: PeopledStore, fileKey?: string): void
}

const cacheOf = (person: string) => `mirelo.cache.${person}`

/** Deletes what this browser keeps of somebody. Their pages, which still show it, load anew. */
export const forgetFilesOf = (person: string): void => void indexedDB.deleteDatabase(cacheOf(person))

let people: PagePeople | null = null
/** From now on each person's files are kept apart in this browser, and in the cloud. Before anybody asks for the store. */
export function keepFilesOf(given: PagePeople): void {
  people = given
}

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
  const query = new URLSearchParams(location.search)
  const role = query.has('editor') ? 'editor' : 'home'
  if (!people) {
    opened = createDevStore({ client: into, role, openStorage: () => openStorage('mirelo.local') })
    await opened.ready
    return opened
  }
  const person = await people.person()
  const { connectPageCloud } = await import('./cloud.ts')
  const isFile = query.has('editor') || query.has('present')
  let cloud: ReturnType<typeof connectPageCloud> | undefined
  opened = createDevStore({
    client: into,
    role,
    seed: false,
    // what a guest sees leaves nothing behind
    openStorage: () => openStorage(person && cacheOf(person)),
    opened: (store) => {
      cloud = connectPageCloud(store, isFile ? 'editor' : 'home')
    },
  })
  await opened.ready
  people.connect(cloud!, (isFile && query.get('file')) || undefined)
  return opened
}

async function openStorage(name: string | null): Promise<KeyValueStorage> {
  const { openIdbStorage } = await import('./idb.ts')
  const { browserStorage, memoryStorage } = await import('./storage.ts')
  if (name === null) return memoryStorage()
  try {
    const storage = await openIdbStorage({ name })
    storage.onClosedElsewhere = () => location.reload()
    return storage
  } catch (error) {
    const fallback = people ? null : browserStorage()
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
