/*
 * Serves what users see and change about their own account, and lets a client ask which of the
 * account IDs it knows were deleted. The handlers take the user and session from the caller that
 * comes with each request, so a user's ID is never read from the path or body to decide whose
 * account is changed. Changes that read before they write run in a transaction, and sockets of
 * ended sessions are closed only after the transaction that ended them.
 */
import { ORDINALS, type QuotaKind, SIZES } from '../../src/shared/cloud/limits.ts'
import type { Profile } from '../../src/shared/cloud/records.ts'
import { deleteUser } from '../accounts/deletion.ts'
import { limitOf, usageOf } from '../accounts/quotas.ts'
import { closeEndedSockets, logOutSessions } from '../accounts/sessions.ts'
import { type UserRow, userById } from '../accounts/users.ts'
import { placeholders } from '../engines/db.ts'
import { notFound, Refusal } from '../refusal.ts'
import type { RouteGroup } from './checked-routes.ts'

/**
 * Registers the routes for the user's own account: profile, devices, sessions and used storage. Two-factor login and
 * access tokens have their routes in account-security.ts.
 */
export const registerOwnAccount: RouteGroup = (serve, service) => {
  const { db } = service

  serve('GET /me', async ({ caller }) => ({
    ...caller.user,
    session: { activeAt: caller.session.activeAt, idleLimitMs: caller.session.idleLimitMs },
  }))

  serve('DELETE /me', async ({ body, caller }) => {
    if (body.confirm.trim().toLowerCase() !== caller.user.email.toLowerCase())
      throw new Refusal('invalid', 'That isn’t this account’s address', { field: 'confirm' })
    await deleteUser(service, caller.user.id)
    return {}
  })

  serve('POST /accounts/deleted', async ({ body: { ids } }) => {
    // Without IDs there is nothing to look up, and an IN list without values isn't valid in every
    // database.
    if (ids.length === 0) return { ids }
    // Files keep their owner's ID after the account was deleted. Only IDs that are found in this way are reported as
    // deleted, and not IDs that this service has never known.
    const rows = await db.all<{ id: string }>(
      `SELECT DISTINCT owner_id AS id FROM files
       WHERE owner_id IN ${placeholders(ids.length)} AND NOT EXISTS (SELECT 1 FROM users u WHERE u.id = owner_id)`,
      ids,
    )
    return { ids: rows.map(({ id }) => id) }
  })

  serve('GET /me/profile', async ({ caller }) => {
    const user = await userById(db, caller.user.id)
    if (!user) throw notFound()
    return toProfile(user)
  })

  serve('PATCH /me/profile', async ({ body, caller }) => {
    // A missing name stays undefined and means "no change", whereas a name of only spaces becomes
    // empty and is refused.
    const name = body.name?.trim()
    if (name === '') throw new Refusal('invalid', 'A name needs letters', { field: 'name' })
    // The preferences are merged here and not in SQL, so the old row is read in the same
    // transaction that writes the new one.
    const user = await db.tx(async (t) => {
      const old = await userById(t, caller.user.id)
      if (!old) throw notFound()
      // The merge is shallow: a given key replaces its whole old value, and a key that isn't given
      // is kept. The size is checked after merging, because many small changes could otherwise
      // grow the stored text without limit.
      const prefs = JSON.stringify({ ...JSON.parse(old.prefs), ...body.prefs })
      if (prefs.length > SIZES.json) throw new Refusal('too_large', 'These settings are too large')
      // Missing fields fall back to the old row through ??, which still lets false and empty
      // strings through. Turning off viewHistory thus stores 0 instead of keeping the old value.
      const [row] = await t.all<UserRow>(
        `UPDATE users SET name = $2, picture = $3, work_role = $4, view_history = $5, prefs = $6
         WHERE id = $1 RETURNING *`,
        [
          old.id,
          name ?? old.name,
          body.picture ?? old.picture,
          body.role ?? old.work_role,
          Number(body.viewHistory ?? old.view_history),
          prefs,
        ],
      )
      return row
    })
    return toProfile(user)
  })

  serve('POST /devices', async ({ body, caller, languages }) => {
    // Both ends of the range count, hence the + 1. With numbers from 2 to 5, the span is 4: the
    // fourth device gets 2 + 3 % 4 = 5, and the fifth gets 2 + 4 % 4 = 2 again.
    const span = ORDINALS.lastDevice - ORDINALS.first + 1
    // A known installation runs into the conflict clause, which updates its user and time but
    // leaves the ordinal alone, so a device keeps its number even when another user logs in on it.
    // SQLite needs the WHERE true to tell ON CONFLICT from a join condition after a SELECT.
    const ordinal = await db.tx(async (t) => {
      // Each new device gets the next number. Rows of devices are never deleted, so a number is reused only after all
      // others were given.
      const [device] = await t.all<{ ordinal: number }>(
        `INSERT INTO devices (installation, ordinal, user_id, seen_at)
         SELECT $1, $4 + COUNT(*) % ${span}, $2, $3 FROM devices WHERE true
         ON CONFLICT (installation) DO UPDATE SET user_id = excluded.user_id, seen_at = excluded.seen_at
         RETURNING ordinal`,
        [body.installationId, caller.user.id, service.now(), ORDINALS.first],
      )
      await t.all('UPDATE users SET language = $2 WHERE id = $1', [caller.user.id, languages.slice(0, 35)])
      await t.all('UPDATE auth_sessions SET installation = $2 WHERE hash = $1', [
        caller.session.hash,
        body.installationId,
      ])
      return device.ordinal
    })
    return { ordinal }
  })

  serve('GET /me/sessions', async ({ caller }) => {
    const rows = await db.all<{ id: string; client: string; ip: string; created: number; active: number }>(
      `SELECT id, client, ip, created_at AS created, active_at AS active FROM auth_sessions
       WHERE user_id = $1 AND expires_at > $2 AND ended_at IS NULL ORDER BY active_at DESC`,
      [caller.user.id, service.now()],
    )
    return {
      sessions: rows.map(({ created, active, ...row }) => ({
        ...row,
        createdAt: created,
        activeAt: active,
        current: row.id === caller.session.id,
      })),
    }
  })

  // Moves the start of the idle time to now. Clients have to report activity here, since reading
  // the account with GET /me returns activeAt without changing it.
  serve('POST /me/sessions/active', async ({ caller }) => {
    const activeAt = service.now()
    await db.all('UPDATE auth_sessions SET active_at = $2 WHERE hash = $1', [caller.session.hash, activeAt])
    return { activeAt, idleLimitMs: caller.session.idleLimitMs }
  })

  serve('DELETE /me/sessions/current', async ({ caller }) => {
    // The transaction is awaited before the sockets are closed, so a client that reconnects at
    // once already finds its session ended.
    closeEndedSockets(
      service,
      await db.tx((t) => logOutSessions(t, caller.user.id, service.now(), caller.session.id)),
    )
    return {}
  })

  serve('DELETE /me/sessions/:id', async ({ params, caller }) => {
    const ended = await db.tx((t) => logOutSessions(t, caller.user.id, service.now(), params.id))
    // Nothing was ended if the ID is unknown or belongs to another user, because the search is
    // limited to the caller's sessions. Both cases give the same 404.
    if (ended.length === 0) throw notFound()
    closeEndedSockets(service, ended)
    return {}
  })

  serve('GET /me/usage', async ({ caller }) => {
    const limit = (kind: QuotaKind) => limitOf(service, db, caller.user.id, kind)
    return {
      operator: caller.operator,
      usage: await usageOf(db, caller.user.id),
      limits: {
        storage_bytes: await limit('storage_bytes'),
        shared_files: await limit('shared_files'),
        previews: await limit('previews'),
      },
    }
  })
}

/**
 * Turns a database row into the profile that both reading and changing it return: the 0 or 1 of
 * view_history becomes a boolean, and the preferences are parsed from their stored JSON text.
 */
const toProfile = (user: UserRow): Profile => ({
  id: user.id,
  provider: user.provider,
  email: user.email,
  name: user.name,
  picture: user.picture,
  role: user.work_role,
  viewHistory: user.view_history === 1,
  prefs: JSON.parse(user.prefs),
})
