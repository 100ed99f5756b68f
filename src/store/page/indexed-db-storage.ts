import { type KeyValueStorage, KV_PREFIX, PAGE_CLOSE_EVENTS } from './storage.ts'

const SMALL_VALUES = 'eager'
const LARGE_VALUES = 'lazy'
const SIZES = 'sizes'

/** Prefixes of large values, such as documents and images. They are read when needed, not when the page loads. */
const LAZY_PREFIXES = ['snapshot.', 'version.', 'blob.', 'libasset.', 'plugin.'].map(
  (name) => KV_PREFIX + name,
)

const SNAPSHOT = `${KV_PREFIX}snapshot.`
/** Returns the file key that a storage key contains, or an empty text. */
const fileKeyIn = (key: string) => key.split('.')[2] ?? ''

/** Maximum total length of large values in memory, in characters. */
const MAX_CACHED_CHARACTERS = 64 * 1024 * 1024

const REOPEN = { tries: 20, ms: 250 }

export interface IdbOptions {
  name: string
  idb?: IDBFactory
  log?: (level: 'warn' | 'error', message: string, detail?: unknown) => void
  /** Notifies other pages of changed values. Null turns this off. */
  channel?: BroadcastChannel | null
}

const requestResult = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

const whenCommitted = (transaction: IDBTransaction) =>
  new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = transaction.onerror = () => reject(transaction.error ?? new Error('aborted'))
  })

export function openDatabase(idb: IDBFactory, name: string): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = idb.open(name, 1)
    request.onupgradeneeded = () => {
      for (const store of [SMALL_VALUES, LARGE_VALUES, SIZES]) {
        if (!request.result.objectStoreNames.contains(store)) request.result.createObjectStore(store)
      }
    }
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
    request.onblocked = () => reject(new Error('The cache is held by another tab of an older version'))
  })
}

const isLargeValue = (key: string) => LAZY_PREFIXES.some((prefix) => key.startsWith(prefix))

export async function openIdbStorage(options: IdbOptions): Promise<KeyValueStorage> {
  const idb = options.idb ?? globalThis.indexedDB
  if (!idb) throw new Error('This browser has no IndexedDB')
  const storage = new IdbStorage(await openDatabase(idb, options.name), idb, options)
  await storage.load()
  return storage
}

/**
 * Stores values in the browser's database. Small values are all kept in memory, large ones are read when needed.
 * Changes made in one turn of the event loop are saved in one transaction, in order.
 */
class IdbStorage implements KeyValueStorage {
  onClosedElsewhere?: () => void
  #values = new Map<string, string>()
  #sizes = new Map<string, number>()
  #cache = new Map<string, string>()
  #cached = 0
  /** Changes that aren't saved yet. Null deletes the value. */
  #pending = new Map<string, string | null>()
  /** Whether the page is closing. Changes are then saved without waiting for earlier transactions. */
  #isLeaving = false
  #committing: Map<string, string | null> | null = null
  #scheduled = false
  #chain: Promise<void> = Promise.resolve()
  #closed = false
  #watchers = new Set<(key: string, value: string | null) => void>()
  /** Files whose documents this page has loaded, to edit or to show them. */
  #opened = new Set<string>()
  #db!: IDBDatabase
  /** Functions that make the running database operations fail. They are called if the database is deleted. */
  #underWay = new Set<(error: Error) => void>()
  #channel: BroadcastChannel | null
  #log: NonNullable<IdbOptions['log']>

  constructor(
    db: IDBDatabase,
    private readonly idb: IDBFactory,
    private readonly options: IdbOptions,
  ) {
    this.#log =
      options.log ?? ((level, message, detail) => console.warn(`[cache] ${level}: ${message}`, detail))
    this.#channel =
      options.channel !== undefined
        ? options.channel
        : typeof BroadcastChannel === 'undefined'
          ? null
          : new BroadcastChannel(`mirelo-cache:${options.name}`)
    if (this.#channel) {
      this.#channel.onmessage = ({ data }) => {
        const keys = (data as { keys?: unknown } | null)?.keys
        if (Array.isArray(keys))
          this.#rereadKeys(keys.filter((key) => typeof key === 'string')).catch(() => {})
      }
    }
    // save immediately when the page closes, since no timer runs after that
    for (const leaving of PAGE_CLOSE_EVENTS) globalThis.addEventListener?.(leaving, this.#saveBeforeLeaving)
    this.#withDatabase(db)
  }

  #withDatabase(db: IDBDatabase) {
    this.#db = db
    db.onversionchange = () => {
      this.#closed = true
      db.close()
      this.#channel?.close()
      this.onClosedElsewhere?.()
    }
    // The browser has closed the database, because the user deleted the website's data. New changes wait until a
    // database is open again.
    db.onclose = () => {
      const anew = () =>
        this.#restoreToNewDatabase().catch((error) =>
          this.#log('error', 'the cache is gone, and no new one opens', error),
        )
      this.#chain = this.#chain.then(anew, anew)
      for (const fail of this.#underWay) fail(new Error('The cache was deleted'))
    }
  }

  /**
   * Waits for a database operation, and throws if the database is deleted in the meantime. The operation itself would
   * then never end.
   */
  async #failIfDeleted<Result>(work: Promise<Result>): Promise<Result> {
    let end = (_: Error) => {}
    const gone = new Promise<never>((_, fail) => {
      end = fail
    })
    this.#underWay.add(end)
    return Promise.race([work, gone]).finally(() => this.#underWay.delete(end))
  }

  /**
   * Opens a new database after the old one was deleted. This fails while the browser is still deleting, so it is tried
   * for five seconds.
   */
  async #reopenDatabase(): Promise<IDBDatabase> {
    for (let tries = 1; ; tries++)
      try {
        return await openDatabase(this.idb, this.options.name)
      } catch (error) {
        if (tries === REOPEN.tries) throw error
        await new Promise((wait) => setTimeout(wait, REOPEN.ms))
      }
  }

  /**
   * Creates a new database after the user has deleted this website's data. Saves the files that this page is using,
   * from memory. All other files are gone from this browser, but the cloud still has them.
   */
  async #restoreToNewDatabase() {
    const db = await this.#reopenDatabase()
    // use the new database from now on; if the browser deletes it too, this starts again
    this.#withDatabase(db)
    if (this.#opened.size === 0) {
      db.close()
      return this.onClosedElsewhere?.()
    }
    const transaction = db.transaction([SMALL_VALUES, SIZES], 'readonly')
    const stores = [SMALL_VALUES, SIZES].map((name) =>
      requestResult(transaction.objectStore(name).getAllKeys()),
    )
    const keys = await this.#failIfDeleted(Promise.all(stores))
    const there = new Set(keys.flat().map(String))
    const lost = [...this.#sizes.keys()].filter((key) => !there.has(key) && !this.#cache.has(key))
    const without = new Set(lost.filter((key) => key.startsWith(SNAPSHOT)).map(fileKeyIn))
    // If a document isn't in memory, saving only its changes would be useless. So nothing is saved, and the page keeps
    // reporting that it can't save.
    if ([...this.#opened].some((fileKey) => without.has(fileKey))) return db.close()
    for (const key of lost) this.#sizes.delete(key)
    for (const [key, value] of [...this.#values, ...this.#cache]) {
      if (there.has(key) || this.#pending.has(key)) continue
      if (without.has(fileKeyIn(key))) this.#values.delete(key)
      else this.#pending.set(key, value)
    }
    await this.#commit()
  }

  readonly #saveBeforeLeaving = () => {
    this.#isLeaving = true
    // reset this, because the user may have decided to stay on the page
    setTimeout(() => {
      this.#isLeaving = false
    })
    this.flush().catch(() => {})
  }

  async load() {
    const transaction = this.#db.transaction([SMALL_VALUES, SIZES], 'readonly')
    const eager = transaction.objectStore(SMALL_VALUES)
    const sizes = transaction.objectStore(SIZES)
    const [keys, values, sizeKeys, lengths] = await Promise.all([
      requestResult(eager.getAllKeys()),
      requestResult(eager.getAll()),
      requestResult(sizes.getAllKeys()),
      requestResult(sizes.getAll()),
    ])
    for (const [i, key] of keys.entries()) {
      if (typeof values[i] === 'string') this.#values.set(String(key), values[i])
    }
    for (const [i, key] of sizeKeys.entries()) this.#sizes.set(String(key), Number(lengths[i]) || 0)
  }

  get(key: string): string | null {
    return (isLargeValue(key) ? this.#cache.get(key) : this.#values.get(key)) ?? null
  }

  async getAsync(key: string): Promise<string | null> {
    if (!isLargeValue(key)) return this.get(key)
    if (key.startsWith(SNAPSHOT)) this.#opened.add(fileKeyIn(key))
    for (const writes of [this.#pending, this.#committing]) {
      if (writes?.has(key)) return writes.get(key) ?? null
    }
    const cached = this.#cache.get(key)
    if (cached !== undefined) return cached
    if (!this.#sizes.has(key) || this.#closed) return null
    const read = requestResult(
      this.#db.transaction(LARGE_VALUES, 'readonly').objectStore(LARGE_VALUES).get(key),
    )
    const value = await this.#failIfDeleted(read)
    if (typeof value !== 'string') return null
    this.#addToCache(key, value)
    return value
  }

  has(key: string): boolean {
    return isLargeValue(key) ? this.#sizes.has(key) : this.#values.has(key)
  }

  sizeOf(key: string): number {
    return (isLargeValue(key) ? this.#sizes.get(key) : this.#values.get(key)?.length) ?? 0
  }

  keys(prefix: string): string[] {
    const matching = (keys: Iterable<string>) => [...keys].filter((key) => key.startsWith(prefix))
    const lazy = LAZY_PREFIXES.some((each) => each.startsWith(prefix) || prefix.startsWith(each))
    return [...matching(this.#values.keys()), ...(lazy ? matching(this.#sizes.keys()) : [])]
  }

  watch(listener: (key: string, value: string | null) => void): () => void {
    this.#watchers.add(listener)
    return () => this.#watchers.delete(listener)
  }

  set(key: string, value: string): boolean {
    if (this.#closed) return false
    if (isLargeValue(key)) {
      this.#sizes.set(key, value.length)
      this.#addToCache(key, value)
    } else {
      this.#values.set(key, value)
    }
    this.#write(key, value)
    return true
  }

  remove(key: string): void {
    this.#values.delete(key)
    this.#sizes.delete(key)
    this.#removeFromCache(key)
    if (!this.#closed) this.#write(key, null)
  }

  async flush(): Promise<void> {
    if (this.#pending.size > 0)
      this.#chain = this.#isLeaving ? this.#commitWithoutWaiting() : this.#commitInOrder()
    await this.#chain
  }

  async close(): Promise<void> {
    await this.flush().catch(() => {})
    this.#closed = true
    for (const leaving of PAGE_CLOSE_EVENTS)
      globalThis.removeEventListener?.(leaving, this.#saveBeforeLeaving)
    this.#db.close()
    this.#channel?.close()
  }

  async destroy(): Promise<void> {
    await this.close()
    await requestResult(this.idb.deleteDatabase(this.options.name))
  }

  async refresh(prefix: string): Promise<void> {
    const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`)
    const transaction = this.#db.transaction([SMALL_VALUES, SIZES], 'readonly')
    const [eager, lazy] = await Promise.all([
      requestResult(transaction.objectStore(SMALL_VALUES).getAllKeys(range)),
      requestResult(transaction.objectStore(SIZES).getAllKeys(range)),
    ])
    await this.#rereadKeys([...new Set([...this.keys(prefix), ...eager.map(String), ...lazy.map(String)])])
  }

  #write(key: string, value: string | null) {
    this.#pending.set(key, value)
    if (this.#scheduled) return
    this.#scheduled = true
    setTimeout(() => {
      this.#scheduled = false
      // callers that need to know about errors call `flush` themselves
      this.flush().catch(() => {})
    })
  }

  #commitInOrder(): Promise<void> {
    const commit = () => this.#commit()
    return this.#chain.then(commit, commit)
  }

  /**
   * Saves without waiting for earlier transactions, whose end a closing page may never see. The database still
   * processes them in order.
   */
  async #commitWithoutWaiting(): Promise<void> {
    await Promise.all([this.#chain, this.#commit()])
  }

  async #commit() {
    if (this.#pending.size === 0) return
    const batch = this.#pending
    this.#pending = new Map()
    this.#committing = batch
    try {
      const transaction = this.#db.transaction([SMALL_VALUES, LARGE_VALUES, SIZES], 'readwrite', {
        durability: 'relaxed',
      })
      const put = (store: string, key: string, value: unknown) => {
        if (value === null) transaction.objectStore(store).delete(key)
        else transaction.objectStore(store).put(value, key)
      }
      for (const [key, value] of batch) {
        put(isLargeValue(key) ? LARGE_VALUES : SMALL_VALUES, key, value)
        if (isLargeValue(key)) put(SIZES, key, value === null ? null : value.length)
      }
      // commit now, so that the changes are saved even if the page closes first
      transaction.commit()
      await this.#failIfDeleted(whenCommitted(transaction))
      this.#channel?.postMessage({ keys: [...batch.keys()] })
    } catch (error) {
      // keep the changes for the next try, except where there is a newer value
      const newer = this.#committing === batch ? null : this.#committing
      for (const [key, value] of batch)
        if (!this.#pending.has(key) && !newer?.has(key)) this.#pending.set(key, value)
      this.#log('error', "the browser couldn't keep changes in its cache", error)
      throw error
    } finally {
      if (this.#committing === batch) this.#committing = null
    }
  }

  /** Reads values that another page has changed. Values with unsaved changes in this page are left alone. */
  async #rereadKeys(keys: string[]) {
    if (this.#closed) return
    const transaction = this.#db.transaction([SMALL_VALUES, SIZES], 'readonly')
    const read = await Promise.all(
      keys.map(async (key) => {
        const store = transaction.objectStore(isLargeValue(key) ? SIZES : SMALL_VALUES)
        return [key, await requestResult(store.get(key))] as const
      }),
    )
    const changed: [string, string | null][] = []
    for (const [key, value] of read) {
      if (this.#pending.has(key) || this.#committing?.has(key)) continue
      if (isLargeValue(key)) {
        this.#removeFromCache(key)
        if (value === undefined) this.#sizes.delete(key)
        else this.#sizes.set(key, Number(value) || 0)
        continue
      }
      const text = typeof value === 'string' ? value : null
      if (text === this.get(key)) continue
      if (text === null) this.#values.delete(key)
      else this.#values.set(key, text)
      changed.push([key, text])
    }
    for (const [key, value] of changed) for (const watcher of [...this.#watchers]) watcher(key, value)
  }

  #addToCache(key: string, value: string) {
    this.#removeFromCache(key)
    if (value.length > MAX_CACHED_CHARACTERS / 4) return
    this.#cache.set(key, value)
    this.#cached += value.length
    for (const oldest of this.#cache.keys()) {
      if (this.#cached <= MAX_CACHED_CHARACTERS) break
      this.#removeFromCache(oldest)
    }
  }

  #removeFromCache(key: string) {
    this.#cached -= this.#cache.get(key)?.length ?? 0
    this.#cache.delete(key)
  }
}
