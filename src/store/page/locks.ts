export interface FileLock {
  release(): void
}

const lockName = (fileKey: string) => `mirelo:file:${fileKey}`

/** A page that reloads may meet the lock of its former self for a moment. */
const PATIENCE_MS = 600

/**
 * Holds a file for this page, over all pages of the browser; null when another one has it. The browser frees
 * the lock when the page goes away, however it goes.
 */
export async function lockFile(fileKey: string): Promise<FileLock | null> {
  // only secure pages have locks
  if (typeof navigator === 'undefined' || !navigator.locks) return { release() {} }
  return new Promise((resolve, reject) => {
    navigator.locks
      .request(
        lockName(fileKey),
        { signal: AbortSignal.timeout(PATIENCE_MS) },
        () => new Promise<void>((release) => resolve({ release })),
      )
      .catch((error) =>
        error?.name === 'AbortError' || error?.name === 'TimeoutError' ? resolve(null) : reject(error),
      )
  })
}

/** Resolves once no page edits the file any more; another one may be quicker then. */
export async function whenFree(fileKey: string, signal: AbortSignal): Promise<void> {
  await navigator.locks.request(lockName(fileKey), { signal }, () => {})
}

/** Runs the task while no other page of the browser runs one of that name. */
export async function oneAtATime<T>(name: string, task: () => Promise<T>): Promise<T> {
  if (typeof navigator === 'undefined' || !navigator.locks) return task()
  return navigator.locks.request(`mirelo:${name}`, task)
}
