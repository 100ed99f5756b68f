import { IDLE_DEFAULT_HOURS } from '../../src/shared/cloud/governance.ts'
import { LIFETIMES } from '../../src/shared/cloud/limits.ts'
import type { User } from '../../src/shared/cloud/records.ts'
import { markRightsChanged } from '../access/rights-changes.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import { hashSecret, randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'

/** The user who has sent a request, determined by its token. */
export interface Caller {
  user: User
  /** Whether this is a guest without an account, who can read files with an open link */
  guest: boolean
  operator: boolean
  session: {
    id: string
    hash: string
    installation: string | null
    activeAt: number
    expiresAt: number
    /**
     * Time without activity after which the session ends, in ms. The strictest of the user's organisations determines
     * it; null for no limit.
     */
    idleLimitMs: number | null
  }
}

interface Row {
  hash: string
  id: string
  user_id: string
  guest: number
  installation: string | null
  active_at: number
  expires_at: number
  ended_at: number | null
  email: string | null
  name: string | null
  picture: string | null
  operator: number | null
  suspended_at: number | null
  idle_ms: number | null
}

/**
 * Hashes of sessions that were deleted because of inactivity. Pages send several requests at once, and only the first
 * one still finds the session. The others get the same error because of this set.
 */
const idleSessions = new Set<string>()
const MAX_IDLE_SESSIONS = 10_000
const idleError = () => new Refusal('idle_timeout', 'You were logged out because you were inactive.')

/**
 * Returns the user to whom a token belongs. Throws for sessions that have ended, suspended accounts and blocked
 * networks.
 */
export async function authenticate(service: Service, token: string, ip: string): Promise<Caller> {
  const row = await firstRow(
    service.db.all<Row>(
      `SELECT s.hash, s.id, s.user_id, s.guest, s.installation, s.active_at, s.expires_at, s.ended_at,
         u.email, u.name, u.picture, u.operator, u.suspended_at,
         (SELECT MIN(COALESCE(o.idle_ms, $2)) FROM org_people p JOIN orgs o ON o.id = p.org_id
          WHERE p.user_id = s.user_id AND p.role <> 'guest' AND o.deleted_at IS NULL) AS idle_ms
       FROM auth_sessions s LEFT JOIN users u ON u.id = s.user_id WHERE s.hash = $1`,
      [hashSecret(token), IDLE_DEFAULT_HOURS * 3_600_000],
    ),
  )
  if (!row && idleSessions.has(hashSecret(token))) throw idleError()
  if (!row || row.expires_at <= service.now())
    throw new Refusal('session_ended', 'Your session expired. Log in again.')
  if (row.ended_at !== null) throw new Refusal('logged_out', 'Your session expired. Log in again.')
  if (!row.guest && row.email === null) throw new Refusal('account_deleted', 'This account was deleted.')
  if (row.suspended_at !== null) throw suspendedError()
  const idleLimit = service.faults.idle.get(row.user_id) ?? row.idle_ms
  if (idleLimit !== null && row.active_at + idleLimit <= service.now()) {
    // Delete the session. Otherwise it would become valid again if the limit were raised.
    await service.db.all('DELETE FROM auth_sessions WHERE hash = $1 AND active_at = $2', [
      row.hash,
      row.active_at,
    ])
    idleSessions.add(row.hash)
    if (idleSessions.size > MAX_IDLE_SESSIONS) idleSessions.delete(idleSessions.values().next().value!)
    throw idleError()
  }
  await service.networks.check(row.user_id, ip)
  return {
    user: { id: row.user_id, email: row.email ?? '', name: row.name ?? '', picture: row.picture ?? '' },
    guest: row.guest === 1,
    operator: row.operator === 1,
    session: {
      id: row.id,
      hash: row.hash,
      installation: row.installation,
      activeAt: row.active_at,
      expiresAt: row.expires_at,
      idleLimitMs: idleLimit,
    },
  }
}

export const suspendedError = () => new Refusal('account_suspended', 'This account is suspended')

/** Creates a session. The token is returned only here, because the database contains only its hash. */
export async function createSession(
  service: Service,
  db: Db,
  login: {
    userId: string
    guest?: boolean
    client: string
    ip: string
    /** When the session must end at the latest, if the identity provider says so */
    until?: number | null
  },
): Promise<{ token: string; expiresAt: number }> {
  const token = randomCharacters(43)
  const now = service.now()
  const longest = now + (login.guest ? LIFETIMES.guestSession : LIFETIMES.session)
  const expiresAt = Math.min(longest, login.until ?? longest)
  await db.all(
    `INSERT INTO auth_sessions (hash, id, user_id, guest, client, ip, created_at, active_at, expires_at)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $7, $8)`,
    [
      hashSecret(token),
      randomCharacters(16),
      login.userId,
      login.guest ?? false,
      login.client,
      login.ip,
      now,
      expiresAt,
    ],
  )
  return { token, expiresAt }
}

/**
 * Deletes one session of an account, or all of them. Call this in a transaction. Afterwards, changes that come from
 * these sessions are no longer stored. Then call `closeEndedSockets`.
 */
export async function deleteSessions(
  t: Db,
  userId: string,
  sessionId: string | null = null,
): Promise<string[]> {
  await markRightsChanged(t, `user:${userId}`)
  const ended = await t.all<{ id: string }>(
    'DELETE FROM auth_sessions WHERE user_id = $1 AND (CAST($2 AS TEXT) IS NULL OR id = $2) RETURNING id',
    [userId, sessionId],
  )
  return ended.map((session) => session.id)
}

/**
 * Ends sessions because the user logs out, possibly on another device. The rows stay until they expire, so that each
 * device learns why it was logged out.
 */
export async function logOutSessions(
  t: Db,
  userId: string,
  now: number,
  sessionId: string | null = null,
): Promise<string[]> {
  await markRightsChanged(t, `user:${userId}`)
  const ended = await t.all<{ id: string }>(
    `UPDATE auth_sessions SET ended_at = $3
     WHERE user_id = $1 AND (CAST($2 AS TEXT) IS NULL OR id = $2) AND ended_at IS NULL RETURNING id`,
    [userId, sessionId, now],
  )
  return ended.map((session) => session.id)
}

/**
 * Ends the sessions of an account that is being deleted. The rows stay until they expire, so that its devices learn the
 * reason and keep their local files.
 */
export async function anonymizeSessions(t: Db, userId: string): Promise<string[]> {
  await markRightsChanged(t, `user:${userId}`)
  const ended = await t.all<{ id: string }>(
    "UPDATE auth_sessions SET installation = NULL, client = '', ip = '' WHERE user_id = $1 RETURNING id",
    [userId],
  )
  return ended.map((session) => session.id)
}

/** Makes all processes close the WebSockets of ended sessions. */
export function closeEndedSockets(service: Service, sessionIds: string[]) {
  for (const id of sessionIds) service.bus.publish('session-ended', id)
}
