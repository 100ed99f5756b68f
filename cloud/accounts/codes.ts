import { type Db, one } from '../engines/db.ts'
import { fingerprint, random } from '../secrets.ts'
import type { Service } from '../service.ts'

export type CodeKind = 'sign-in' | 'second' | 'confirm' | 'reset' | 'provider' | 'saml' | 'render'

interface CodeRow {
  user_id: string | null
  data: string
  expires_at: number
}
interface Meaning<T> {
  userId: string | null
  data: T
}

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
): Promise<Meaning<T> | null> {
  const sql = 'DELETE FROM codes WHERE hash = $1 AND kind = $2 RETURNING user_id, data, expires_at'
  return meaning(service, await one(service.db.all<CodeRow>(sql, [fingerprint(code), kind])))
}

/** The same without using it up: whoever checks a letter's links for its reader opens them too. */
export async function readCode<T>(
  service: Service,
  kind: CodeKind,
  code: string,
): Promise<Meaning<T> | null> {
  const sql = 'SELECT user_id, data, expires_at FROM codes WHERE hash = $1 AND kind = $2'
  return meaning(service, await one(service.db.all<CodeRow>(sql, [fingerprint(code), kind])))
}

const meaning = <T>(service: Service, row: CodeRow | undefined): Meaning<T> | null =>
  row && row.expires_at > service.now() ? { userId: row.user_id, data: JSON.parse(row.data) } : null
