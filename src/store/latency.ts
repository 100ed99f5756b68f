const MOST_MS = 10_000

type Fetch = typeof fetch

/**
 * Wraps `fetch` so that every request starts `ms` later, at most 10 seconds. For trying out how the application feels
 * on a slow connection.
 */
export function withFakeLatency(request: Fetch, ms: unknown): Fetch {
  const given = ms === undefined || ms === null || ms === '' ? Number.NaN : Number(ms)
  const delay = Number.isFinite(given) ? Math.min(Math.trunc(given), MOST_MS) : 0
  if (delay <= 0) return request
  return async (...args) => {
    await new Promise((resolve) => setTimeout(resolve, delay))
    return request(...args)
  }
}
