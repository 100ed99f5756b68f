/*
 * Gives operators control over sign-up, the storage limit and individual accounts. Settings are
 * changed in a transaction through `changeServerSettings`, and the reply is then built from the
 * result or a fresh measurement. Suspending also changes rights and sessions, so it first commits
 * everything and only then closes connections and has rights checked again. Account replies share
 * one overview, which is calculated anew for each account.
 */
import type { Account } from '../../src/shared/cloud/records.ts'
import { normalizeForSearch } from '../../src/shared/store/browse.ts'
import { markRightsChanged, markRightsToOwnFilesChanged, recheckRights } from '../access/rights-changes.ts'
import { countOrgsCreatedBy, usageOf } from '../accounts/quotas.ts'
import {
  changeServerSettings,
  readServerSettings,
  signupModeOf,
  storageUseOf,
} from '../accounts/server-settings.ts'
import { closeEndedSockets, deleteSessions } from '../accounts/sessions.ts'
import { type UserRow, userById } from '../accounts/users.ts'
import { notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import type { RouteGroup } from './checked-routes.ts'

const MAX_ALLOWED_EMAILS = 1000
/**
 * Maximum number of accounts per response. It is limited because calculating each account's used storage takes time.
 */
const ACCOUNTS_PER_PAGE = 50
/** Number of accounts that a search reads from the database at a time */
const ACCOUNTS_PER_SEARCH = 1000

/** Registers the routes with which operators manage the service: its settings, storage limit and accounts. */
export const registerOperator: RouteGroup = (serve, service) => {
  const { db } = service

  const toSignUpSettings = async (settings: Awaited<ReturnType<typeof readServerSettings>>) => {
    const [{ accounts }] = await db.all<{ accounts: number }>('SELECT COUNT(*) AS accounts FROM users')
    return {
      signupMode: signupModeOf(service, settings),
      accounts,
      serverStorageBytes: (await storageUseOf(service)).used,
      allowlist: settings.allowlist,
    }
  }
  serve('GET /operator/settings', async () => toSignUpSettings(await readServerSettings(db)))
  serve('PATCH /operator/settings', async ({ body: { signupMode, allow, disallow } }) => {
    const settings = await db.tx((t) =>
      changeServerSettings(t, ({ allowlist }) => {
        // Removes both addresses first, so allowing one twice can't create a duplicate. With
        // ['a@x', 'b@x'], allowing 'B@x' leaves ['a@x'] here, and the address is then added back
        // in lower case.
        const left = allowlist.filter(
          (email) => ![allow, disallow].some((one) => one?.toLowerCase() === email),
        )
        // Counts the list without the address in question, so an address that is already on a full
        // list of 1000 can be allowed again.
        if (allow && left.length >= MAX_ALLOWED_EMAILS) throw new Refusal('invalid', 'The allowlist is full')
        return {
          ...(signupMode && { signupMode }),
          allowlist: allow ? [...left, allow.toLowerCase()].sort() : left,
        }
      }),
    )
    return toSignUpSettings(settings)
  })

  // Uploads count as stopped only above the limit: 10 bytes used of 10 isn't stopped, 11 is. A
  // null limit never stops them. The cache is skipped after a change and on an explicit check,
  // where an old figure would mislead.
  const readStorageGuard = async (skipCache: boolean) => {
    const { used, limit } = await storageUseOf(service, skipCache)
    return {
      metrics: [{ metric: 'server_storage_bytes', used, limit }],
      stopped: limit !== null && used > limit,
    }
  }
  serve('GET /operator/spend-guard', () => readStorageGuard(false))
  serve('PATCH /operator/spend-guard', async ({ body }) => {
    await db.tx((t) => changeServerSettings(t, () => ({ storageLimit: body.limit })))
    return readStorageGuard(true)
  })
  serve('POST /operator/spend-guard/check', () => readStorageGuard(true))

  serve('GET /operator/accounts', async ({ query }) => {
    // Without a search text this is empty, and every account fits, because each string includes
    // the empty one.
    const wanted = normalizeForSearch(query.text?.trim() ?? '')
    // Compare the texts here and not in the database, which ignores upper and lower case only for English letters.
    const fits = ({ email, name }: UserRow) =>
      normalizeForSearch(email).includes(wanted) || normalizeForSearch(name).includes(wanted)
    // Without a search, one row more than a page is enough to tell whether another page follows. A
    // search reads larger batches, because most rows may not fit.
    const most = wanted ? ACCOUNTS_PER_SEARCH : ACCOUNTS_PER_PAGE + 1
    const users: (UserRow & { place: string })[] = []
    // Each round continues after the last address read, in the same lower-case order that the
    // query sorts by.
    for (let after = query.cursor ?? ''; ; ) {
      const rows = await db.all<UserRow & { place: string }>(
        `SELECT *, lower(email) AS place FROM users WHERE lower(email) > $1 ORDER BY lower(email) LIMIT ${most}`,
        [after],
      )
      users.push(...rows.filter(fits))
      // Continue from the last row read, not the last that fitted. Otherwise a batch without a
      // match would be read again for ever.
      after = rows.at(-1)?.place ?? ''
      // Stops when there is one more match than a page shows, or when a batch came back short,
      // which means that the table has ended. An empty batch is short too, so the '' above is
      // never used to start over.
      if (users.length > ACCOUNTS_PER_PAGE || rows.length < most) break
    }
    const shown = users.slice(0, ACCOUNTS_PER_PAGE)
    const accounts = await Promise.all(shown.map((user) => loadAccountOverview(service, user)))
    // The cursor is the last account shown, not the last one read. If 51 fit, 50 are shown and the
    // next page starts with the 51st.
    return { accounts, cursor: users.length > ACCOUNTS_PER_PAGE ? (shown.at(-1)?.place ?? null) : null }
  })

  serve('POST /operator/accounts/:id/quota', async ({ params: { id }, body: { kind, limit } }) => {
    const user = await userById(db, id)
    if (!user) throw notFound()
    // Null removes the account's own limit instead of storing one, and the row disappears from
    // `overrides`.
    if (limit === null) await db.all('DELETE FROM quotas WHERE user_id = $1 AND kind = $2', [id, kind])
    else
      await db.all(
        `INSERT INTO quotas (user_id, kind, most) VALUES ($1, $2, $3)
         ON CONFLICT (user_id, kind) DO UPDATE SET most = excluded.most`,
        [id, kind, limit],
      )
    return { account: await loadAccountOverview(service, user) }
  })

  // A reason that is missing or only spaces is stored as null.
  serve('POST /operator/accounts/:id/suspend', async ({ params, body }) => ({
    account: await setSuspended(service, params.id, service.now(), body.reason?.trim() || null),
  }))
  serve('POST /operator/accounts/:id/unsuspend', async ({ params }) => ({
    account: await setSuspended(service, params.id, null, null),
  }))
}

/**
 * Suspends an account: ends its sessions and blocks access to its files. If `suspendedAt` is null, restores the
 * account.
 */
async function setSuspended(
  service: Service,
  userId: string,
  suspendedAt: number | null,
  reason: string | null,
): Promise<Account> {
  // The suspension, the changed rights and the deleted sessions are committed together or not at
  // all.
  const { user, ended, scopes } = await service.db.tx(async (t) => {
    const old = await userById(t, userId)
    if (!old) throw notFound()
    if (old.operator) throw new Refusal('forbidden', 'Operators can’t be suspended')
    // RETURNING gives the row after the update, so the overview at the end shows the new state.
    const [user] = await t.all<UserRow>(
      'UPDATE users SET suspended_at = $2, suspended_reason = $3 WHERE id = $1 RETURNING *',
      [userId, suspendedAt, reason],
    )
    await markRightsChanged(t, `user:${userId}`)
    const scopes = await markRightsToOwnFilesChanged(t, userId)
    // Restoring an account ends no sessions, so there are no sockets to close.
    return { user, scopes, ended: suspendedAt === null ? [] : await deleteSessions(t, userId) }
  })
  // Wait for the commit before this. If the transaction failed, connections would be closed for an
  // account that was never suspended.
  closeEndedSockets(service, ended)
  for (const scope of [...scopes, `user:${userId}` as const]) recheckRights(service, scope)
  return loadAccountOverview(service, user)
}

/**
 * Turns the account's quota rows into one object: a row with kind 'k' and most 5 becomes { k: 5 }.
 * An account without rows gets an empty object.
 */
async function loadAccountOverview({ db }: Service, user: UserRow): Promise<Account> {
  const quotas = await db.all<{ kind: string; most: number }>(
    'SELECT kind, most FROM quotas WHERE user_id = $1',
    [user.id],
  )
  return {
    id: user.id,
    email: user.email,
    name: user.name,
    ...(await usageOf(db, user.id)),
    orgsCreated: await countOrgsCreatedBy(db, user.id),
    overrides: Object.fromEntries(quotas.map(({ kind, most }) => [kind, most])),
    suspendedAt: user.suspended_at,
    suspendedReason: user.suspended_reason,
    operator: user.operator === 1,
  }
}
