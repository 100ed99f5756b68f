import type { Db } from '../engines/db.ts'
import type { Service } from '../service.ts'

export type RightsScope = `file:${string}` | `user:${string}`

/**
 * Says that rights changed, in the transaction that changes them. Rooms read the counters before they store
 * anything, so nothing of a removed person is written after the answer; `tellRights` then makes them look at once.
 */
export const raiseRights = (t: Db, scope: RightsScope) =>
  t.all('INSERT INTO revs (scope, n) VALUES ($1, 1) ON CONFLICT (scope) DO UPDATE SET n = revs.n + 1', [
    scope,
  ])

/** The same for all files of an account: the scopes to tell. */
export async function raiseOwned(t: Db, userId: string): Promise<RightsScope[]> {
  const rows = await t.all<{ scope: RightsScope }>(
    `INSERT INTO revs (scope, n) SELECT 'file:' || key, 1 FROM files WHERE owner_id = $1 AND deleted_at IS NULL
     ON CONFLICT (scope) DO UPDATE SET n = revs.n + 1 RETURNING scope`,
    [userId],
  )
  return rows.map(({ scope }) => scope)
}

/** The same for the files of an organisation, or of one of its teams. */
export async function raiseOrg(t: Db, orgId: string, teamId?: string): Promise<RightsScope[]> {
  const ofTeam = teamId ? 'AND folder_id IN (SELECT id FROM folders WHERE team_id = $2)' : ''
  const rows = await t.all<{ scope: RightsScope }>(
    `INSERT INTO revs (scope, n) SELECT 'file:' || key, 1 FROM files
     WHERE org_id = $1 AND deleted_at IS NULL ${ofTeam}
     ON CONFLICT (scope) DO UPDATE SET n = revs.n + 1 RETURNING scope`,
    teamId ? [orgId, teamId] : [orgId],
  )
  return rows.map(({ scope }) => scope)
}

/** The same for everybody in an organisation, wherever they work. */
export async function raisePeople(t: Db, orgId: string): Promise<RightsScope[]> {
  const rows = await t.all<{ scope: RightsScope }>(
    `INSERT INTO revs (scope, n) SELECT 'user:' || user_id, 1 FROM org_people
     WHERE org_id = $1 AND user_id IS NOT NULL ON CONFLICT (scope) DO UPDATE SET n = revs.n + 1 RETURNING scope`,
    [orgId],
  )
  return rows.map(({ scope }) => scope)
}

/** After the commit: sockets that listen are judged anew. */
export const tellRights = (service: Service, scope: RightsScope) => service.bus.tell('rights', scope)
