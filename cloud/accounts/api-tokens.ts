/*
 * Turns an API token into the same `Caller` shape that sessions use. The token is hashed to find
 * its row, joined with its user, and then has to pass expiry, suspension, network and scope checks
 * in that order. Last use is recorded only after all of them, so a refused request leaves no trace
 * there.
 */
import type { TOKEN_SCOPES } from '../../src/shared/cloud/limits.ts'
import { firstRow } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import { hashSecret } from '../secrets.ts'
import type { Service } from '../service.ts'
import { type Caller, suspendedError } from './sessions.ts'
import type { UserRow } from './users.ts'

/** Minimum time between two updates of a token's `last_used_at`, in ms. */
const LAST_USE_INTERVAL_MS = 60_000

type Row = Pick<UserRow, 'email' | 'name' | 'picture' | 'suspended_at'> & {
  hash: string
  /**
   * The token's own ID, from `t.*`; the user's is `user_id`.
   */
  id: string
  user_id: string
  scopes: string
  created_at: number
  expires_at: number
  last_used_at: number | null
}

/** Returns the user of an API token. Throws if the token is invalid or wasn't created for this scope. */
export async function authenticateToken(
  service: Service,
  token: string,
  scope: (typeof TOKEN_SCOPES)[number],
  ip: string,
): Promise<Caller> {
  const { db } = service
  const now = service.now()
  const row = await firstRow(
    db.all<Row>(
      `SELECT t.*, u.email, u.name, u.picture, u.suspended_at
       FROM api_tokens t JOIN users u ON u.id = t.user_id WHERE t.hash = $1`,
      [hashSecret(token)],
    ),
  )
  // Unknown and expired tokens get the same answer. A token is already refused at the exact
  // millisecond of `expires_at`.
  if (!row || row.expires_at <= now)
    throw new Refusal('session_ended', 'This token doesn’t work. Make a new one in your account’s settings.')
  if (row.suspended_at !== null) throw suspendedError()
  await service.networks.check(row.user_id, ip)
  if (!JSON.parse(row.scopes).includes(scope))
    throw new Refusal('forbidden', `This token lacks the scope ${scope}`)
  // Saves a write per request: 30 s after the last recorded use nothing is stored, after 61 s it
  // is. Null counts as 0, so the first use is stored.
  if ((row.last_used_at ?? 0) < now - LAST_USE_INTERVAL_MS)
    await db.all('UPDATE api_tokens SET last_used_at = $2 WHERE hash = $1', [row.hash, now])
  const { email, name, picture } = row
  // `operator` is false even if the user is one.
  return {
    user: { id: row.user_id, email, name, picture },
    guest: false,
    operator: false,
    session: {
      id: row.id,
      hash: row.hash,
      installation: null,
      activeAt: row.last_used_at ?? row.created_at,
      expiresAt: row.expires_at,
      idleLimitMs: null,
    },
  }
}
