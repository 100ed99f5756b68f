import { logEvent, type OrgContext, type OrgState } from '../../src/shared/cloud/orgs/org-context.ts'
import type { ActivityEntity, ActivityEvent, OrgPerson } from '../../src/shared/cloud/orgs/records.ts'
import type { User } from '../../src/shared/cloud/records.ts'
import type { Db } from '../engines/db.ts'
import type { Service } from '../service.ts'

/** The user who does something in an organisation, and their client, as they appear in its activity log */
export interface Actor {
  caller: { user: User }
  client: string
  ip: string
  /** The languages for error messages, as in the header `accept-language` */
  languages?: string
  /** ID of the user who gets the files and teams of removed people. By default, this is the acting user. */
  heir?: string
}

/**
 * Adds an event to the organisation's activity log. Operations that run through `runOrgRulesAndStore` log their own
 * events, so this is only for other changes.
 */
export async function addLogEvent(
  service: Service,
  t: Db,
  org: { id: string; name: string },
  actor: Actor,
  eventType: string,
  entity: ActivityEntity = { type: 'org', id: org.id, name: org.name },
  details: Record<string, unknown> = {},
  teamId: string | null = null,
) {
  const { id, email, name } = actor.caller.user
  const people = [{ id, email, name: name || null } as OrgPerson]
  const state = { id: org.id, people, activity: [], counter: 0 } as Partial<OrgState> as OrgState
  const client = { name: actor.client, ip: actor.ip }
  logEvent({ org: state, me: id, now: service.now, client } as OrgContext, eventType, entity, details, teamId)
  await storeLogEvents(t, state)
}

export async function storeLogEvents(t: Db, org: Pick<OrgState, 'id' | 'activity'>) {
  for (const event of org.activity.toReversed())
    await t.all(
      `INSERT INTO org_log (org_id, id, event)
       SELECT $1, COALESCE(MAX(id), 0) + 1, $2 FROM org_log WHERE org_id = $1`,
      [org.id, JSON.stringify(event)],
    )
}

/** Deletes log entries from before the time `before`, a limited number at once. */
export async function deleteOldLogEvents(db: Db, before: number): Promise<void> {
  const orgs = await db.all<{ org_id: string }>('SELECT DISTINCT org_id FROM org_log')
  for (const { org_id: orgId } of orgs)
    for (;;) {
      const rows = await db.all<{ id: number; event: string }>(
        'SELECT id, event FROM org_log WHERE org_id = $1 ORDER BY id LIMIT $2',
        [orgId, DELETED_AT_ONCE],
      )
      const old = rows.filter(({ event }) => JSON.parse(event).timestamp * 1000 <= before)
      const last = old.at(-1)
      if (last) await db.all('DELETE FROM org_log WHERE org_id = $1 AND id <= $2', [orgId, last.id])
      if (old.length < DELETED_AT_ONCE) break
    }
}
/** Number of log entries to delete at once */
const DELETED_AT_ONCE = 500

/** Maximum number of log entries that are read. Older ones can only be found in the database itself. */
const MAX_READ_EVENTS = 20_000

/** Returns the latest entries of an organisation's activity log, the newest first. */
export async function readLatestLogEvents(db: Db, orgId: string): Promise<ActivityEvent[]> {
  const rows = await db.all<{ event: string }>(
    'SELECT event FROM org_log WHERE org_id = $1 ORDER BY id DESC LIMIT $2',
    [orgId, MAX_READ_EVENTS],
  )
  return rows.map(({ event }) => JSON.parse(event))
}
