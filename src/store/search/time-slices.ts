const SLICE_MS = 10

/**
 * Interrupts long work every 10 ms, so that the store can handle other requests, such as saving edits. Call the
 * returned function after each step, and wait if it returns a promise.
 */
export function createTimeSlicer(now = () => performance.now()): () => Promise<void> | null {
  let until = now() + SLICE_MS
  return () => {
    if (now() < until) return null
    return new Promise((done) =>
      setImmediate(() => {
        until = now() + SLICE_MS
        done()
      }),
    )
  }
}
