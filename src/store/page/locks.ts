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
    // a page that only looks at the file steps back
    const channel = new BroadcastChannel(ASKED)
    channel.postMessage(fileKey)
    channel.close()
  })
}

/** Pages that want to edit a file tell the others its key here. */
const ASKED = 'mirelo:files'

/**
 * Holds a file whenever no page of the browser edits it: `taken` runs with each turn, `left` before another page gets it.
 * Answers what ends that. Of several pages that only look at a file one has it.
 */
export function holdWhileUnedited(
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
    const channel = new BroadcastChannel(ASKED)
    channel.onmessage = ({ data }) => data === fileKey && stepBack()
    signal.addEventListener('abort', stepBack)
    try {
      // whoever waits to edit it comes first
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

/** Whether a page of the browser has the file. */
export async function isHeld(fileKey: string): Promise<boolean> {
  if (typeof navigator === 'undefined' || !navigator.locks) return false
  const { held = [] } = await navigator.locks.query()
  return held.some(({ name }) => name === lockName(fileKey))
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
