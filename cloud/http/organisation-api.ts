/*
 * Answers requests about an organisation's log, AI credits, library statistics, webhooks, projects
 * and files. Handlers that receive `program` limit their queries to `program.orgId`, while those
 * that receive `caller` depend on that user's memberships or rights. AI credits come in from users
 * through one route and go out to programs through another, by way of the table ai_days. Webhooks
 * are only stored and changed here; the calls themselves are made by deliverWebhooks.
 */
import { type Db, firstRow } from '../engines/db.ts'
import { OutgoingRequestError } from '../engines/outgoing-requests.ts'
import type { WebhookRow } from '../jobs/webhooks.ts'
import { findLibrary } from '../libraries/library-access.ts'
import { loadLibraryOverview } from '../libraries/usage-statistics.ts'
import { readLatestLogEvents } from '../orgs/activity-log.ts'
import { readTeamFolders, requireFolder, visibleSubfolders } from '../orgs/folders.ts'
import { filesInFolder } from '../orgs/org-files.ts'
import { readOrgAsAdmin } from '../orgs/orgs.ts'
import { runOrgRulesAndStore } from '../orgs/run-org-rules.ts'
import { requireTeam } from '../orgs/teams.ts'
import { notFound, Refusal } from '../refusal.ts'
import { randomCharacters } from '../secrets.ts'
import type { RouteGroup } from './checked-routes.ts'

/**
 * Maximum number of webhooks of an organisation. It is limited because the service searches for new events every few
 * seconds, separately for each webhook.
 */
const MAX_WEBHOOKS = 50
/** Placeholder for the acting user, for requests that an external program sends on behalf of an organisation. */
const NO_USER = { id: '', email: '', name: '', picture: '' }

/**
 * Registers the routes for external programs of an organisation. They read its logs and usage figures, and manage its
 * webhooks.
 */
export const registerOrganisationApi: RouteGroup = (serve, service) => {
  const { db, outside, vault } = service

  serve('GET /v1/activity_logs', async ({ program, query, client, ip }) => {
    // The events are read before the transaction starts. The last callback below then puts them
    // into the state that the organisation's rules work on.
    const activity = await readLatestLogEvents(db, program.orgId)
    // Keeps a missing parameter undefined, because `Number(undefined)` would be NaN.
    const number = (text: string | undefined) => (text === undefined ? undefined : Number(text))
    const wanted = {
      ...(query.events && { events: query.events.split(',') }),
      email: query.email,
      order: query.order,
      cursor: query.cursor,
      startTime: number(query.start_time),
      endTime: number(query.end_time),
      limit: number(query.limit),
    }
    return db.tx(async (t) => {
      const org = await readOrgAsAdmin(t, program.orgId)
      if (!org) throw notFound()
      const by = { caller: { user: NO_USER }, client, ip }
      return runOrgRulesAndStore(
        service,
        t,
        org,
        by,
        ({ admin }) => admin.activity(org.id, wanted),
        (orgContext) => {
          orgContext.org.activity = activity
        },
      )
    })
  })

  serve('GET /v1/ai_usage', async ({ program, query }) => {
    // Days are compared as text and both ends are included. The default end '9' sorts after a day
    // such as 2026-12-28. The LEFT JOIN keeps the credits of users who have no row in `users`,
    // with null as email.
    const rows = await db.all<{
      user_id: string
      email: string | null
      day: string
      editor_type: string
      credits: number
    }>(
      `SELECT a.user_id, u.email, a.day, a.editor_type, a.credits
       FROM ai_days a LEFT JOIN users u ON u.id = a.user_id
       WHERE a.org_id = $1 AND a.day >= $2 AND a.day <= $3 ORDER BY a.day, a.user_id, a.editor_type`,
      [program.orgId, query.start_day ?? '', query.end_day ?? '9'],
    )
    // The table holds hundredths of a credit: 425 is returned as 4.25.
    return { rows: rows.map((row) => ({ ...row, credits: row.credits / 100 })) }
  })

  serve('GET /v1/library_analytics/:key', async ({ program, params }) => {
    // A file of another organisation, a deleted file and a file without a library all give the
    // same "not found".
    const own = await db.all('SELECT key FROM files WHERE key = $1 AND org_id = $2 AND deleted_at IS NULL', [
      params.key,
      program.orgId,
    ])
    const library = own.length > 0 && (await findLibrary(db, params.key))
    if (!library) throw notFound()
    return loadLibraryOverview(service, library)
  })

  serve('POST /me/ai-usage', async ({ caller, body }) => {
    const own = await db.all<{ org_id: string }>('SELECT org_id FROM org_people WHERE user_id = $1', [
      caller.user.id,
    ])
    // Rows for organisations that the caller doesn't belong to are skipped silently, so one such
    // row doesn't make the whole report fail.
    const mine = new Set(own.map(({ org_id }) => org_id))
    // Each row holds the total of a day, which replaces the stored one, so sending a report twice
    // changes nothing. Rounding is needed because 4.35 * 100 gives slightly less than 435 in
    // floating point.
    await db.tx(async (t) => {
      for (const { orgId, day, editorType, credits } of body.rows)
        if (mine.has(orgId))
          await t.all(
            `INSERT INTO ai_days (user_id, org_id, day, editor_type, credits) VALUES ($1, $2, $3, $4, $5)
             ON CONFLICT (user_id, org_id, day, editor_type) DO UPDATE SET credits = excluded.credits`,
            [caller.user.id, orgId, day, editorType, Math.round(credits * 100)],
          )
    })
    return {}
  })

  // The queries select all columns, including the encrypted secret. Listing the fields here keeps
  // the secret out of responses, so don't replace this with a spread.
  const toWebhook = ({ id, event, url, created_at, failed_at, error }: WebhookRow) => ({
    id,
    event,
    url,
    created_at,
    failed_at,
    error,
  })
  // Searching by both id and organisation makes another organisation's webhook look the same as a
  // missing one.
  const requireWebhook = async (t: Db, orgId: string, id: string) => {
    const row = await firstRow(
      t.all<WebhookRow>('SELECT * FROM webhooks WHERE id = $1 AND org_id = $2', [id, orgId]),
    )
    if (!row) throw notFound()
    return row
  }
  const requireAllowedWebhookUrl = (url: string) =>
    outside.check(url).catch((error) => {
      // Only a refused address becomes an error on the `url` field. Other errors are passed on
      // unchanged.
      if (!(error instanceof OutgoingRequestError)) throw error
      throw new Refusal('invalid', error.message, { field: 'url' })
    })

  serve('GET /v1/webhooks', async ({ program }) => {
    const rows = await db.all<WebhookRow>(
      'SELECT * FROM webhooks WHERE org_id = $1 ORDER BY created_at, id',
      [program.orgId],
    )
    return { webhooks: rows.map(toWebhook) }
  })

  serve('POST /v1/webhooks', async ({ program, body }) => {
    // The URL is checked before the transaction, so that no transaction stays open during the
    // check.
    await requireAllowedWebhookUrl(body.url)
    const secret = randomCharacters(40)
    const id = randomCharacters(20)
    const row = await db.tx(async (t) => {
      const known = await t.all('SELECT id FROM webhooks WHERE org_id = $1', [program.orgId])
      // With 49 webhooks one more can be added; with 50 the request is refused.
      if (known.length >= MAX_WEBHOOKS)
        throw new Refusal('quota_exceeded', `An organization has at most ${MAX_WEBHOOKS} webhooks`)
      // The secret is stored encrypted. `seen_at` starts at the same time as `created_at`.
      await t.all(
        `INSERT INTO webhooks (id, org_id, event, url, secret, created_at, seen_at)
         VALUES ($1, $2, $3, $4, $5, $6, $6)`,
        [id, program.orgId, body.event, body.url, vault.encrypt(secret), service.now()],
      )
      return requireWebhook(t, program.orgId, id)
    })
    // This is the only response here with the readable secret. The program must keep it in order
    // to check signatures.
    return { webhook: toWebhook(row), secret }
  })

  serve('PATCH /v1/webhooks/:id', async ({ program, params, body }) => {
    if (body.url) await requireAllowedWebhookUrl(body.url)
    const row = await db.tx(async (t) => {
      const before = await requireWebhook(t, program.orgId, params.id)
      // Fields missing from the request keep their values. The recorded failure is cleared by each
      // change, even if only the event is different.
      await t.all('UPDATE webhooks SET event = $2, url = $3, failed_at = NULL, error = NULL WHERE id = $1', [
        before.id,
        body.event ?? before.event,
        body.url ?? before.url,
      ])
      return requireWebhook(t, program.orgId, before.id)
    })
    return { webhook: toWebhook(row) }
  })

  serve('DELETE /v1/webhooks/:id', async ({ program, params }) => {
    await db.tx(async (t) => {
      const { id } = await requireWebhook(t, program.orgId, params.id)
      // Removes the waiting deliveries in the same transaction, so that none are left for a
      // webhook that no longer exists.
      await t.all('DELETE FROM deliveries WHERE webhook_id = $1', [id])
      await t.all('DELETE FROM webhooks WHERE id = $1', [id])
    })
    return {}
  })

  serve('GET /v1/teams/:team/projects', async ({ caller, params }) => {
    const team = await requireTeam(db, caller, params.team, 'read')
    return { projects: visibleSubfolders(await readTeamFolders(db, team), null) }
  })
  serve('GET /v1/projects/:project/files', async ({ caller, params }) => {
    // The right to read is checked on the folder, which also gives the team that filesInFolder
    // needs.
    const { team, folder } = await requireFolder(db, caller, params.project, 'read')
    return { files: await filesInFolder(service, caller, team, folder) }
  })
}
