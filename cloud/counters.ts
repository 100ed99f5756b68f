import { Refusal } from './refusal.ts'
import type { Service } from './service.ts'

/**
 * Counts an attempt, and throws if there were more than `maxAttempts` of them within `windowMs` ms. The counts are
 * stored in the database, so they survive restarts and apply to all processes together. For limits per minute see
 * http/rate-limits.ts.
 */
export async function enforceAttemptLimit(
  service: Service,
  scope: string,
  kind: string,
  maxAttempts: number,
  windowMs: number,
) {
  if (!service.faults.limits) return
  const { n, endsAt } = await incrementCounter(service, scope, kind, windowMs)
  if (n > maxAttempts)
    throw new Refusal('rate_limited', 'Too many tries. Wait a while.', {
      retryAfter: Math.ceil((endsAt - service.now()) / 1000),
    })
}

export const resetAttempts = (service: Service, scope: string, kind: string) =>
  service.db.all('DELETE FROM counters WHERE scope = $1 AND kind = $2', [scope, kind])

/** Adds `amount` to a counter. Returns its value in the current time window, and when that window ends. */
export async function incrementCounter(
  { db, now }: Service,
  scope: string,
  kind: string,
  windowMs: number,
  amount = 1,
) {
  const endsAt = (Math.floor(now() / windowMs) + 1) * windowMs
  const [{ n }] = await db.all<{ n: number }>(
    `INSERT INTO counters (scope, kind, ends_at, n) VALUES ($1, $2, $3, $4)
     ON CONFLICT (scope, kind, ends_at) DO UPDATE SET n = counters.n + $4 RETURNING n`,
    [scope, kind, endsAt, amount],
  )
  return { n, endsAt }
}
