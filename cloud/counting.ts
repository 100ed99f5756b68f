import type { Db } from './engines/db.ts'
import { Refusal } from './refusal.ts'
import type { Service } from './service.ts'

/**
 * Counts one more try and refuses it above `most` in a window of ms. Kept in the database: a restart gives nobody
 * new tries, and all processes count together. For limits by the minute see http/rates.ts.
 */
export async function countTry(service: Service, scope: string, kind: string, most: number, window: number) {
  if (!service.faults.limits) return
  const now = service.now()
  const span = Math.floor(now / window)
  const [{ n }] = await addOne(service.db, scope, kind, span)
  if (n > most)
    throw new Refusal('rate_limited', 'Too many tries. Wait a while.', {
      retryAfter: Math.ceil(((span + 1) * window - now) / 1000),
    })
}

export const forgetTries = (service: Service, scope: string, kind: string) =>
  service.db.all('DELETE FROM counters WHERE scope = $1 AND kind = $2', [scope, kind])

export const addOne = (db: Db, scope: string, kind: string, span: number) =>
  db.all<{ n: number }>(
    `INSERT INTO counters (scope, kind, span, n) VALUES ($1, $2, $3, 1)
     ON CONFLICT (scope, kind, span) DO UPDATE SET n = counters.n + 1 RETURNING n`,
    [scope, kind, span],
  )
