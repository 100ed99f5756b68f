import type { Account } from '../../src/shared/cloud/records.ts'
import { raiseOwned, raiseRights, tellRights } from '../access/revs.ts'
import { orgsMadeBy, usageOf } from '../accounts/quotas.ts'
import { endSessions, tellEnded } from '../accounts/sessions.ts'
import { type UserRow, userById } from '../accounts/users.ts'
import { notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import type { Group } from './serve.ts'

/** Accounts of one answer: each is counted up. */
const PAGE = 50

/** What those who run the service do with accounts. */
export const registerOperator: Group = (serve, service) => {
  const { db } = service

  serve('GET /operator/accounts', async ({ query }) => {
    const text = query.text?.trim().toLowerCase() ?? ''
    const users = await db.all<UserRow>(
      `SELECT * FROM users WHERE lower(email) > $1
         AND ($2 = '' OR replace(lower(email), $2, '') <> lower(email) OR replace(lower(name), $2, '') <> lower(name))
       ORDER BY lower(email) LIMIT ${PAGE + 1}`,
      [query.cursor ?? '', text],
    )
    const shown = users.slice(0, PAGE)
    const accounts = await Promise.all(shown.map((user) => accountOf(service, user)))
    return { accounts, cursor: users.length > PAGE ? (shown.at(-1)?.email.toLowerCase() ?? null) : null }
  })

  serve('POST /operator/accounts/:id/quota', async ({ params: { id }, body: { kind, limit } }) => {
    const user = await userById(db, id)
    if (!user) throw notFound()
    if (limit === null) await db.all('DELETE FROM quotas WHERE user_id = $1 AND kind = $2', [id, kind])
    else
      await db.all(
        `INSERT INTO quotas (user_id, kind, most) VALUES ($1, $2, $3)
         ON CONFLICT (user_id, kind) DO UPDATE SET most = excluded.most`,
        [id, kind, limit],
      )
    return { account: await accountOf(service, user) }
  })

  serve('POST /operator/accounts/:id/suspend', async ({ params, body }) => ({
    account: await suspend(service, params.id, service.now(), body.reason?.trim() || null),
  }))
  serve('POST /operator/accounts/:id/unsuspend', async ({ params }) => ({
    account: await suspend(service, params.id, null, null),
  }))
}

/** Logs an account out everywhere and serves its files to nobody; `at` null ends that. */
async function suspend(
  service: Service,
  userId: string,
  at: number | null,
  reason: string | null,
): Promise<Account> {
  const { user, ended, scopes } = await service.db.tx(async (t) => {
    const old = await userById(t, userId)
    if (!old) throw notFound()
    if (old.operator) throw new Refusal('forbidden', 'Operators can’t be suspended')
    const [user] = await t.all<UserRow>(
      'UPDATE users SET suspended_at = $2, suspended_reason = $3 WHERE id = $1 RETURNING *',
      [userId, at, reason],
    )
    await raiseRights(t, `user:${userId}`)
    const scopes = await raiseOwned(t, userId)
    return { user, scopes, ended: at === null ? [] : await endSessions(t, userId) }
  })
  tellEnded(service, ended)
  for (const scope of [...scopes, `user:${userId}` as const]) tellRights(service, scope)
  return accountOf(service, user)
}

async function accountOf({ db }: Service, user: UserRow): Promise<Account> {
  const quotas = await db.all<{ kind: string; most: number }>(
    'SELECT kind, most FROM quotas WHERE user_id = $1',
    [user.id],
  )
  return {
    id: user.id,
    email: user.email,
    name: user.name,
    ...(await usageOf(db, user.id)),
    orgsCreated: await orgsMadeBy(db, user.id),
    overrides: Object.fromEntries(quotas.map(({ kind, most }) => [kind, most])),
    suspendedAt: user.suspended_at,
    suspendedReason: user.suspended_reason,
    operator: user.operator === 1,
  }
}
