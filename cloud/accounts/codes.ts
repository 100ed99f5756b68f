import { type Db, one } from '../engines/db.ts'
import { fingerprint, random } from '../secrets.ts'
import type { Service } from '../service.ts'

export type CodeKind = 'sign-in' | 'second' | 'confirm' | 'reset' | 'provider'

/** A code that counts once, for a letter, a page or the way back to the application. */
export async function makeCode(
  service: Service,
  db: Db,
  kind: CodeKind,
  { userId = null, data = {}, life }: { userId?: string | null; data?: object; life: number },
): Promise<string> {
  const code = random(32)
  await db.all('INSERT INTO codes (hash, kind, user_id, data, expires_at) VALUES ($1, $2, $3, $4, $5)', [
    fingerprint(code),
    kind,
    userId,
    JSON.stringify(data),
    service.now() + life,
  ])
  return code
}

/** What a code stands for; it is used up by asking. Null for unknown, used, old codes and those of another kind. */
export async function takeCode<T>(
  service: Service,
  kind: CodeKind,
  code: string,
): Promise<{ userId: string | null; data: T } | null> {
  const row = await one(
    service.db.all<{ user_id: string | null; data: string; expires_at: number }>(
      'DELETE FROM codes WHERE hash = $1 AND kind = $2 RETURNING user_id, data, expires_at',
      [fingerprint(code), kind],
    ),
  )
  if (!row || row.expires_at <= service.now()) return null
  return { userId: row.user_id, data: JSON.parse(row.data) }
}
