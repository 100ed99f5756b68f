import type { StoreClient } from '../../../shared/store/index.ts'
import type { ImageStore } from './document-source.ts'

/** Creates an image store that reads and saves images as blobs in the document store. */
export function createImageStore(store: Pick<StoreClient, 'blobs'>): ImageStore {
  return {
    get: (hash) => store.blobs.get(hash).catch(() => null),
    put: async (bytes, mime) => (await store.blobs.put(bytes, { mime })).sha1,
    watch: (listener) => store.blobs.watch((event) => event.arrived && listener(event.arrived)),
  }
}

/** Creates an image store in memory, for a document that exists only in this page. */
export function createMemoryImageStore(): ImageStore {
  const images = new Map<string, Uint8Array>()
  return {
    get: async (hash) => images.get(hash.toLowerCase()) ?? null,
    async put(bytes) {
      const hash = await sha1(bytes)
      images.set(hash, bytes)
      return hash
    },
  }
}

export async function sha1(bytes: Uint8Array): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-1', bytes as Uint8Array<ArrayBuffer>)
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('')
}
