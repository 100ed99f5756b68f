const MAX_DELAY_MS = 10_000

type Fetch = typeof fetch

/**
 * Wraps `fetch` so that every request starts `delayMs` later, at most 10 seconds. For trying out how the application
 * feels on a slow connection.
 */
export function withFakeLatency(baseFetch: Fetch, delayMs: unknown): Fetch {
  const given = delayMs === undefined || delayMs === null || delayMs === '' ? Number.NaN : Number(delayMs)
  const delay = Number.isFinite(given) ? Math.min(Math.trunc(given), MAX_DELAY_MS) : 0
  if (delay <= 0) return baseFetch
  return async (...args) => {
    await new Promise((resolve) => setTimeout(resolve, delay))
    return baseFetch(...args)
  }
}
