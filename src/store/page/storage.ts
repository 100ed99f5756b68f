/** Every key the page's store writes begins with this. */
export const KV_PREFIX = 'mirelo.'

/** The last turns of a page: it is asked first, and what it starts then is done by the time somebody has answered. */
export const LEAVING = ['beforeunload', 'pagehide'] as const

/** Texts under keys. What one page writes, the others of the same origin hear of. */
export interface KeyValueStorage {
  get(key: string): string | null
  /** False when the storage refuses the value. */
  set(key: string, value: string): boolean
  remove(key: string): void
  keys(prefix: string): string[]
  /** Called when another page changed a key; the value is null when it removed it. */
  watch(listener: (key: string, value: string | null) => void): () => void
  /** Reads values that are kept only on disk, too. */
  getAsync?(key: string): Promise<string | null>
  has?(key: string): boolean
  /** The value's length in characters. */
  sizeOf?(key: string): number
  /** Resolves when everything written so far is on disk; fails, and keeps it for another try, when it can't be. */
  flush?(): Promise<void>
  /** Reads the keys with this prefix from disk again. */
  refresh?(prefix: string): Promise<void>
  close?(): Promise<void>
  destroy?(): Promise<void>
  onClosedElsewhere?: () => void
}

/** Nothing is kept between page loads. */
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

/** The page's local storage, or null where there is none or it is blocked. */
export function browserStorage(): KeyValueStorage | null {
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
