/**
 * Storage key for data that a page keeps while the user is on the server's log-in page. Only the same browser tab can
 * read it afterwards.
 */
const STORAGE_KEY = 'mirelo-over-log-in'

const dataSources = new Map<string, () => unknown>()

/**
 * Registers a function that returns data to keep during a log-in. It is called right before the browser leaves the page
 * for the log-in page. Returns a function that unregisters it.
 */
export function registerDataToKeep(name: string, readData: () => unknown): () => void {
  dataSources.set(name, readData)
  return () => {
    if (dataSources.get(name) === readData) dataSources.delete(name)
  }
}

/** Stores the registered data. Call this right before leaving the page for the log-in. */
export function storeBeforeLogIn(): void {
  const kept = Object.fromEntries([...dataSources].map(([name, give]) => [name, give()]))
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify(kept))
}

/** Returns the data that was kept under a name during the log-in, and removes it from the storage. */
export function takeKeptData<T>(name: string): T | null {
  try {
    const { [name]: found = null, ...rest } = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? '{}')
    if (Object.keys(rest).length) sessionStorage.setItem(STORAGE_KEY, JSON.stringify(rest))
    else sessionStorage.removeItem(STORAGE_KEY)
    return found
  } catch {
    return null
  }
}
