import { Refusal } from './refusal.ts'
import type { Service } from './service.ts'

/**
 * Counts an attempt, and throws if there were more than `most` of them within `window` ms. The counts are stored in the
 * database, so they survive restarts and apply to all processes together. For limits per minute see http/rates.ts.
 */
export async function countTry(service: Service, scope: string, kind: string, most: number, window: number) {
  if (!service.faults.limits) return
  const { n, endsAt } = await addOne(service, scope, kind, window)
  if (n > most)
    throw new Refusal('rate_limited', 'Too many tries. Wait a while.', {
      retryAfter: Math.ceil((endsAt - service.now()) / 1000),
    })
}

export const forgetTries = (service: Service, scope: string, kind: string) =>
  service.db.all('DELETE FROM counters WHERE scope = $1 AND kind = $2', [scope, kind])

/** Adds `more` to a counter. Returns its value in the current time window, and when that window ends. */
export async function addOne({ db, now }: Service, scope: string, kind: string, window: number, more = 1) {
  const endsAt = (Math.floor(now() / window) + 1) * window
  const [{ n }] = await db.all<{ n: number }>(
    `INSERT INTO counters (scope, kind, ends_at, n) VALUES ($1, $2, $3, $4)
     ON CONFLICT (scope, kind, ends_at) DO UPDATE SET n = counters.n + $4 RETURNING n`,
    [scope, kind, endsAt, more],
  )
  return { n, endsAt }
}
