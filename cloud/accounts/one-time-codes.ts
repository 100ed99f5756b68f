import { type Db, firstRow } from '../engines/db.ts'
import { hashSecret, randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'

export type CodeKind = 'sign-in' | 'second' | 'confirm' | 'reset' | 'provider' | 'saml' | 'render'

interface CodeRow {
  user_id: string | null
  data: string
  expires_at: number
}
interface CodeContent<T> {
  userId: string | null
  data: T
}

/** Creates a code that can be used once, for example for a link in an email or to return to the application. */
export async function createCode(
  service: Service,
  db: Db,
  kind: CodeKind,
  { userId = null, data = {}, life }: { userId?: string | null; data?: object; life: number },
): Promise<string> {
  const code = randomCharacters(32)
  await db.all('INSERT INTO codes (hash, kind, user_id, data, expires_at) VALUES ($1, $2, $3, $4, $5)', [
    hashSecret(code),
    kind,
    userId,
    JSON.stringify(data),
    service.now() + life,
  ])
  return code
}

/** Uses up a code and returns its data. Returns null if the code is unknown, used, expired or of another kind. */
export async function redeemCode<T>(
  service: Service,
  kind: CodeKind,
  code: string,
): Promise<CodeContent<T> | null> {
  const sql = 'DELETE FROM codes WHERE hash = $1 AND kind = $2 RETURNING user_id, data, expires_at'
  return contentOfCode(service, await firstRow(service.db.all<CodeRow>(sql, [hashSecret(code), kind])))
}

/**
 * Returns the data of a code without using it up. This is needed for links in emails: some mail programs open links to
 * check them, and the user must still be able to use the code afterwards.
 */
export async function readCode<T>(
  service: Service,
  kind: CodeKind,
  code: string,
): Promise<CodeContent<T> | null> {
  const sql = 'SELECT user_id, data, expires_at FROM codes WHERE hash = $1 AND kind = $2'
  return contentOfCode(service, await firstRow(service.db.all<CodeRow>(sql, [hashSecret(code), kind])))
}

const contentOfCode = <T>(service: Service, row: CodeRow | undefined): CodeContent<T> | null =>
  row && row.expires_at > service.now() ? { userId: row.user_id, data: JSON.parse(row.data) } : null
