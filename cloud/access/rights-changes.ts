import type { Db } from '../engines/db.ts'
import type { Service } from '../service.ts'

export type RightsScope = `file:${string}` | `user:${string}`

/**
 * Records that access rights have changed, by increasing a counter. Call this in the transaction that changes the
 * rights. Before the service stores a change to a file, it compares the counter, so that nothing is stored from a user
 * who has lost access. Then call `recheckRights`, which makes the service check all connected users immediately.
 */
export const markRightsChanged = (t: Db, scope: RightsScope) =>
  t.all('INSERT INTO revs (scope, n) VALUES ($1, 1) ON CONFLICT (scope) DO UPDATE SET n = revs.n + 1', [
    scope,
  ])

/** Records that the rights to all files of an account have changed. Returns the scopes for `recheckRights`. */
export async function markRightsToOwnFilesChanged(t: Db, userId: string): Promise<RightsScope[]> {
  const rows = await t.all<{ scope: RightsScope }>(
    `INSERT INTO revs (scope, n) SELECT 'file:' || key, 1 FROM files WHERE owner_id = $1 AND deleted_at IS NULL
     ON CONFLICT (scope) DO UPDATE SET n = revs.n + 1 RETURNING scope`,
    [userId],
  )
  return rows.map(({ scope }) => scope)
}

/**
 * Records that the rights to all files of an organisation, or of one of its teams, have changed. Returns the scopes for
 * `recheckRights`.
 */
export async function markRightsToOrgFilesChanged(
  t: Db,
  orgId: string,
  teamId?: string,
): Promise<RightsScope[]> {
  const ofTeam = teamId ? 'AND folder_id IN (SELECT id FROM folders WHERE team_id = $2)' : ''
  const rows = await t.all<{ scope: RightsScope }>(
    `INSERT INTO revs (scope, n) SELECT 'file:' || key, 1 FROM files
     WHERE org_id = $1 AND deleted_at IS NULL ${ofTeam}
     ON CONFLICT (scope) DO UPDATE SET n = revs.n + 1 RETURNING scope`,
    teamId ? [orgId, teamId] : [orgId],
  )
  return rows.map(({ scope }) => scope)
}

/**
 * Records that the rights of all members of an organisation have changed, for all files. Returns the scopes for
 * `recheckRights`.
 */
export async function markRightsOfMembersChanged(t: Db, orgId: string): Promise<RightsScope[]> {
  const rows = await t.all<{ scope: RightsScope }>(
    `INSERT INTO revs (scope, n) SELECT 'user:' || user_id, 1 FROM org_people
     WHERE org_id = $1 AND user_id IS NOT NULL ON CONFLICT (scope) DO UPDATE SET n = revs.n + 1 RETURNING scope`,
    [orgId],
  )
  return rows.map(({ scope }) => scope)
}

/** Makes all processes check the rights of connected users again. Call this after the transaction was committed. */
export const recheckRights = (service: Service, scope: RightsScope) => service.bus.publish('rights', scope)
