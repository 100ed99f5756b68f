import type { BridgeStart } from '../../shared/page-messages.ts'
import type { MainConnection } from './main-connection.ts'

/** Maximum size of the storage in characters, the same as in the browser's own. */
const MAX_STORAGE_SIZE = 5_000_000

/**
 * Replaces `localStorage` with a storage that all pages of the application share. The browser would keep a separate
 * storage for each page. After a page has changed an item, it ignores other pages' changes of this item until the main
 * process has confirmed the page's change. All pages therefore end up with the same value.
 */
export function replaceLocalStorage(start: BridgeStart, connection: MainConnection) {
  const items = new Map(Object.entries(start.storage.items))
  const pending = new Map<string, number>()
  let size = 0
  for (const [key, value] of items) size += key.length + value.length
  let writes = 0

  function set(key: string, value: string | null) {
    const old = items.get(key)
    size +=
      (value === null ? 0 : key.length + value.length) - (old === undefined ? 0 : key.length + old.length)
    if (value === null) items.delete(key)
    else items.set(key, value)
  }

  function write(key: string, value: string | null) {
    const old = items.get(key) ?? null
    if (old === value) return
    if (value !== null && size - (old?.length ?? 0) + key.length + value.length > MAX_STORAGE_SIZE) {
      throw new DOMException('The storage is full', 'QuotaExceededError')
    }
    set(key, value)
    pending.set(key, ++writes)
    connection.send({ t: 'store', key, value, number: writes })
  }

  const methods = {
    getItem: (key: string) => items.get(String(key)) ?? null,
    setItem: (key: string, value: string) => write(String(key), String(value)),
    removeItem: (key: string) => write(String(key), null),
    key: (index: number) => [...items.keys()][index] ?? null,
    clear: () => {
      for (const key of [...items.keys()]) write(key, null)
    },
  }
  const isMethod = (key: PropertyKey): key is keyof typeof methods => Object.hasOwn(methods, key)

  // as in the browser's own storage, items can also be accessed as properties
  const storage = new Proxy(Object.create(Storage.prototype) as Storage, {
    get(target, key) {
      if (key === 'length') return items.size
      if (isMethod(key)) return methods[key]
      return typeof key === 'string' && items.has(key) ? items.get(key) : Reflect.get(target, key, target)
    },
    set: (_target, key, value) => (methods.setItem(String(key), value), true),
    has: (target, key) => items.has(String(key)) || Reflect.has(target, key),
    deleteProperty: (_target, key) => (methods.removeItem(String(key)), true),
    ownKeys: () => [...items.keys()],
    getOwnPropertyDescriptor: (_target, key) =>
      items.has(String(key))
        ? { value: items.get(String(key)), enumerable: true, configurable: true, writable: true }
        : undefined,
  })
  Object.defineProperty(window, 'localStorage', { get: () => storage, configurable: true })

  connection.on('stored', ({ key, number }) => {
    if (pending.get(key) === number) pending.delete(key)
  })
  connection.on('item', ({ key, value }) => {
    const old = items.get(key) ?? null
    if (pending.has(key) || old === value) return
    set(key, value)
    const event = new StorageEvent('storage', { key, oldValue: old, newValue: value, url: location.href })
    // set this property separately, because the event's constructor accepts only the browser's own storage
    Object.defineProperty(event, 'storageArea', { value: storage })
    dispatchEvent(event)
  })
}
