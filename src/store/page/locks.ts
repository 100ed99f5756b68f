export interface FileLock {
  release(): void
}

const lockName = (fileKey: string) => `mirelo:file:${fileKey}`

/** How long to wait for a lock, in ms. After a page reloads, the browser may need a moment to release its old lock. */
const LOCK_TIMEOUT_MS = 600

/**
 * Locks a file, so that no other page of this browser can edit it. Returns null if another page has locked it. The
 * browser releases the lock when the page closes or crashes.
 */
export async function lockFile(fileKey: string): Promise<FileLock | null> {
  // browsers offer locks only on secure pages; without them, every page may edit
  if (typeof navigator === 'undefined' || !navigator.locks) return { release() {} }
  return new Promise((resolve, reject) => {
    navigator.locks
      .request(
        lockName(fileKey),
        { signal: AbortSignal.timeout(LOCK_TIMEOUT_MS) },
        () => new Promise<void>((release) => resolve({ release })),
      )
      .catch((error) =>
        error?.name === 'AbortError' || error?.name === 'TimeoutError' ? resolve(null) : reject(error),
      )
    // ask pages that only show the file to release their lock
    const channel = new BroadcastChannel(EDIT_REQUEST_CHANNEL)
    channel.postMessage(fileKey)
    channel.close()
  })
}

/** Channel on which a page announces the key of the file that it wants to edit. */
const EDIT_REQUEST_CHANNEL = 'mirelo:files'

/**
 * Locks a file while no page is editing it, so that one of the pages that show it can keep it up to date. `taken` is
 * called each time this page gets the lock, and `left` before another page gets it. Returns a function that ends this.
 */
export function holdLockUnlessEdited(
  fileKey: string,
  { taken, left }: { taken(): Promise<void>; left(): Promise<void> },
): () => void {
  if (typeof navigator === 'undefined' || !navigator.locks) {
    void taken()
    return () => void left()
  }
  const leaving = new AbortController()
  const { signal } = leaving
  const turn = async () => {
    let stepBack = () => {}
    const wanted = new Promise<void>((resolve) => {
      stepBack = resolve
    })
    const channel = new BroadcastChannel(EDIT_REQUEST_CHANNEL)
    channel.onmessage = ({ data }) => data === fileKey && stepBack()
    signal.addEventListener('abort', stepBack)
    try {
      // let a page that is waiting to edit the file go first
      const { pending = [] } = await navigator.locks.query()
      if (signal.aborted || pending.some(({ name }) => name === lockName(fileKey))) return
      await taken()
      await wanted
      await left()
    } finally {
      signal.removeEventListener('abort', stepBack)
      channel.close()
    }
  }
  navigator.locks
    .request(`mirelo:viewed:${fileKey}`, { signal }, async () => {
      while (!signal.aborted) await navigator.locks.request(lockName(fileKey), { signal }, turn)
    })
    .catch((error) => {
      if (!signal.aborted) console.error(`[store] ${fileKey} isn't followed`, error)
    })
  return () => leaving.abort()
}

/** Whether any page of this browser has locked the file. */
export async function isFileLocked(fileKey: string): Promise<boolean> {
  if (typeof navigator === 'undefined' || !navigator.locks) return false
  const { held = [] } = await navigator.locks.query()
  return held.some(({ name }) => name === lockName(fileKey))
}

/** Resolves when no page is editing the file any more. Another page may still lock it first. */
export async function whenNotEdited(fileKey: string, signal: AbortSignal): Promise<void> {
  await navigator.locks.request(lockName(fileKey), { signal }, () => {})
}

/** Runs a task when no other page of this browser is running a task with the same name. */
export async function runExclusively<T>(name: string, task: () => Promise<T>): Promise<T> {
  if (typeof navigator === 'undefined' || !navigator.locks) return task()
  return navigator.locks.request(`mirelo:${name}`, task)
}
