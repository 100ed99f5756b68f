const SLICE_MS = 10

/**
 * Lets other calls in between long work: people's strokes wait for this thread. What it answers is nothing until a
 * slice is used up, so that most steps wait for nothing.
 */
export function slices(now = () => performance.now()): () => Promise<void> | null {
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
