/** Prefix of all keys that the store writes. */
export const KV_PREFIX = 'mirelo.'

/**
 * Events when a page closes. After `beforeunload` the browser may ask the user for confirmation, which leaves time to
 * save changes.
 */
export const PAGE_CLOSE_EVENTS = ['beforeunload', 'pagehide'] as const

/** Stores texts under keys. All pages of the website share the storage and are notified of each other's changes. */
export interface KeyValueStorage {
  get(key: string): string | null
  /** Stores a value. Returns false if the storage refuses it, usually because it is full. */
  set(key: string, value: string): boolean
  remove(key: string): void
  keys(prefix: string): string[]
  /**
   * Calls `listener` when another page has changed a value, with null if it was deleted. Returns a function that ends
   * this.
   */
  watch(listener: (key: string, value: string | null) => void): () => void
  /** Returns a value, even if it is only on disk. */
  getAsync?(key: string): Promise<string | null>
  has?(key: string): boolean
  /** Returns a value's length in characters. */
  sizeOf?(key: string): number
  /**
   * Resolves when everything written so far is on disk. If that fails, it rejects and keeps the changes for the next
   * try.
   */
  flush?(): Promise<void>
  /** Reads the values with this prefix from disk again. */
  refresh?(prefix: string): Promise<void>
  close?(): Promise<void>
  destroy?(): Promise<void>
  /** Called when another page or the user has deleted the storage, so that this page can reload. */
  onClosedElsewhere?: () => void
}

/** Returns a storage that loses everything when the page closes. */
export function memoryStorage(): KeyValueStorage {
  const values = new Map<string, string>()
  return {
    get: (key) => values.get(key) ?? null,
    set(key, value) {
      values.set(key, value)
      return true
    },
    remove: (key) => void values.delete(key),
    keys: (prefix) => [...values.keys()].filter((key) => key.startsWith(prefix)),
    watch: () => () => {},
    has: (key) => values.has(key),
    sizeOf: (key) => values.get(key)?.length ?? 0,
  }
}

/** Returns the browser's local storage, or null if there is none or it is blocked. */
export function openLocalStorage(): KeyValueStorage | null {
  let storage: Storage
  try {
    storage = globalThis.localStorage
    storage.getItem(KV_PREFIX)
  } catch {
    return null
  }
  return {
    get: (key) => storage.getItem(key),
    set(key, value) {
      try {
        storage.setItem(key, value)
        return true
      } catch {
        return false
      }
    },
    remove: (key) => storage.removeItem(key),
    keys(prefix) {
      const keys: string[] = []
      for (let i = 0; i < storage.length; i++) {
        const key = storage.key(i)
        if (key?.startsWith(prefix)) keys.push(key)
      }
      return keys
    },
    watch(listener) {
      const onStorage = (event: StorageEvent) => {
        if (event.storageArea === storage && event.key?.startsWith(KV_PREFIX))
          listener(event.key, event.newValue)
      }
      addEventListener('storage', onStorage)
      return () => removeEventListener('storage', onStorage)
    },
  }
}
