/** Runs at the page's next idle moment, at the latest after `deadlineMs`. Returns what cancels it. */
export function whenIdle(run: () => void, deadlineMs: number): () => void {
  if (typeof requestIdleCallback === 'undefined') {
    const timer = setTimeout(run, 250)
    return () => clearTimeout(timer)
  }
  const request = requestIdleCallback(run, { timeout: deadlineMs })
  return () => cancelIdleCallback(request)
}
