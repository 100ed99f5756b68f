import { bytesToDataUrl, createPortTransport, StoreClient, type StoreRole } from '../../shared/store/index.ts'
import type { Clock } from '../clock.ts'
import type { Interchange } from '../interchange.ts'
import { StoreServer } from '../server.ts'
import { seedDemoWorkspace } from './demo-workspace.ts'
import { runExclusively } from './locks.ts'
import { type KeyValueStorage, memoryStorage, openLocalStorage, PAGE_CLOSE_EVENTS } from './storage.ts'
import { StoreInPage } from './store.ts'

export interface InPageStoreOptions {
  /** An existing client, whose calls wait until this store is open. */
  client?: StoreClient
  storage?: 'memory' | 'browser' | KeyValueStorage
  /** Opens the storage to use instead of `storage`. */
  openStorage?: () => Promise<KeyValueStorage>
  teamName?: string
  clock?: Clock
  interchange?: Interchange
  /** False leaves out the sample files. */
  seed?: boolean
  role?: Exclude<StoreRole, 'main'>
  /** Called before the store handles the first request. */
  opened?: (store: StoreInPage) => void
}

export interface InPageStore {
  client: StoreClient
  ready: Promise<StoreInPage>
  storage: Promise<KeyValueStorage>
  /** Returns a URL for the file's thumbnail, or null if it has none. */
  thumbnailUrl(fileKey: string): string | null
  blobUrl(sha1: string): string
  close(): void
}

export function createObjectUrl(bytes: Uint8Array, mime: string): string {
  if (typeof Blob === 'undefined' || !URL.createObjectURL) return bytesToDataUrl(bytes, mime)
  return URL.createObjectURL(new Blob([bytes.slice()], { type: mime }))
}

/**
 * Opens a store inside the page, and returns a client for it. Pages use this client exactly like one for the store
 * process.
 */
export function createDevStore(options: InPageStoreOptions = {}): InPageStore {
  let opened: StoreInPage | null = null
  let server: StoreServer | null = null
  const thumbnails = new Map<string, { version: number; url: string }>()
  const images = new Map<string, string>()

  const forgetThumbnail = (fileKey: string) => {
    const old = thumbnails.get(fileKey)
    if (old) URL.revokeObjectURL?.(old.url)
    thumbnails.delete(fileKey)
  }

  const blobUrl = (sha1: string): string => {
    let url = images.get(sha1)
    const blob = url ? null : opened?.blobs.getFromMemory(sha1)
    if (blob) images.set(sha1, (url = createObjectUrl(blob.bytes, blob.mime)))
    else if (!url) void loadImage(sha1)
    return url ?? ''
  }

  /** Loads an image from disk, and then notifies the page so that it can show the image. */
  const loadImage = async (sha1: string) => {
    const blob = await opened?.blobs.read(sha1)
    if (!blob || images.has(sha1)) return
    images.set(sha1, createObjectUrl(blob.bytes, blob.mime))
    opened?.serviceEvents.emit({ topic: 'blobs', d: { arrived: [sha1] } })
  }

  const client =
    options.client ?? new StoreClient({ blobUrl, onError: (error) => console.warn('[dev store]', error) })
  let tellStorage = (_: KeyValueStorage | Promise<never>) => {}
  const storage = new Promise<KeyValueStorage>((resolve) => {
    tellStorage = resolve
  })
  storage.catch(() => {})
  const openStore = async () => {
    const chosen = chooseStorage(options)
    chosen.then(tellStorage, (error) => tellStorage(Promise.reject(error)))
    return StoreInPage.open({
      storage: await chosen,
      teamName: options.teamName,
      clock: options.clock,
      interchange: options.interchange,
      seed: options.seed === false ? undefined : seedDemoWorkspace,
    })
  }
  let leave = () => {}
  const open = async () => {
    // if two pages find an empty storage at the same time, only one of them may add the sample files
    const store = await runExclusively('open', openStore)
    opened = store
    options.opened?.(store)
    store.thumbnails.on(forgetThumbnail)
    server = new StoreServer(store, { generation: 1 })
    const line = createInPageConnection()
    leave = line.deliverNow
    for (const leaving of PAGE_CLOSE_EVENTS) globalThis.addEventListener?.(leaving, leave)
    server.connect(line.server, options.role ?? 'home')
    client.attach(line.client)
    return store
  }
  const ready = open()
  ready.catch((error) => console.error("[dev store] couldn't open", error))

  return {
    client,
    ready,
    storage,
    blobUrl,
    thumbnailUrl(fileKey) {
      const version = opened?.ws.files.get(fileKey)?.thumbnail?.version
      if (!opened || !version) return null
      const cached = thumbnails.get(fileKey)
      if (cached?.version === version) return cached.url
      const picture = opened.thumbnail(fileKey)
      if (!picture) return null
      forgetThumbnail(fileKey)
      const url = createObjectUrl(picture.bytes, picture.mime)
      thumbnails.set(fileKey, { version, url })
      return url
    },
    close() {
      for (const leaving of PAGE_CLOSE_EVENTS) globalThis.removeEventListener?.(leaving, leave)
      client.close()
      server?.close()
      opened?.dispose()
      for (const fileKey of [...thumbnails.keys()]) forgetThumbnail(fileKey)
      for (const url of images.values()) URL.revokeObjectURL?.(url)
      images.clear()
    },
  }
}

/**
 * Connects client and store within the page. Messages usually arrive with a short delay. `deliverNow` delivers them
 * immediately, since a closing page has no time left.
 */
function createInPageConnection() {
  const { port1, port2 } = new MessageChannel()
  const [client, server] = [createPortTransport(port2), createPortTransport(port1)]
  const underWay: unknown[] = []
  /** Number of messages that were delivered early. They arrive a second time and are then ignored. */
  let delivered = 0
  let take = (_: unknown) => {}
  return {
    client: {
      ...client,
      send(message: unknown) {
        client.send(message)
        underWay.push(message)
      },
    },
    server: {
      ...server,
      listen(onMessage: (message: unknown) => void, onClose: () => void) {
        take = onMessage
        server.listen((message) => {
          if (delivered > 0) return void delivered--
          underWay.shift()
          onMessage(message)
        }, onClose)
      },
    },
    deliverNow() {
      const late = underWay.splice(0)
      delivered += late.length
      for (const message of late) take(structuredClone(message))
    },
  }
}

async function chooseStorage({
  openStorage,
  storage = 'browser',
}: InPageStoreOptions): Promise<KeyValueStorage> {
  if (openStorage) return openStorage()
  if (typeof storage !== 'string') return storage
  return (storage === 'browser' && openLocalStorage()) || memoryStorage()
}
