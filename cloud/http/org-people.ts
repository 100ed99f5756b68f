/*
 * Answers requests about seats, policies, user groups and icons by checking the caller's role
 * first and changing data second. Seats, policies and groups go through `runRules`, which calls
 * the organisation's rules inside one database transaction. Group routes add a check of access
 * conditions before it, and routes that know only a group's ID must first find its organisation.
 * Icons don't use the rules: `setIcon` writes them with SQL. Changes are announced only after
 * their transaction has ended, so a refused change isn't announced.
 */
import { createHash } from 'node:crypto'
import type { OrganisationRules } from '../../src/shared/cloud/orgs/index.ts'
import type { OrgGroup, SeatRequest } from '../../src/shared/cloud/orgs/records.ts'
import { detectImageType } from '../../src/shared/media/detect-file-type.ts'
import { firstRow } from '../engines/db.ts'
import { requireAccessConditions } from '../orgs/access-conditions.ts'
import { addLogEvent } from '../orgs/activity-log.ts'
import { type LoggedInActor, notifyOrgAndRecheckRights, readOrgInfo, requireOrg } from '../orgs/orgs.ts'
import { logAiPrompt, logApiRequests } from '../orgs/program-and-ai-logs.ts'
import { runOrgRulesAndStore } from '../orgs/run-org-rules.ts'
import { requireTeam, toOrgTeam } from '../orgs/teams.ts'
import { notFound, Refusal } from '../refusal.ts'
import { notifyAdminsOfSeatRequest } from './admin-requests.ts'
import type { RouteGroup } from './checked-routes.ts'

/** Registers an organisation's routes for seat requests, policies, user groups and icons. */
export const registerOrgPeople: RouteGroup = (serve, service) => {
  const { db } = service

  // The role is checked with the transaction `t` that also stores the result, not with `db`. If
  // the role check or `run` throws, the promise rejects, and the code after the call, such as
  // notifications, is skipped.
  const runRules = async <T>(
    call: LoggedInActor,
    orgId: string,
    need: 'person' | 'member' | 'admin',
    run: (rules: OrganisationRules) => T,
  ): Promise<T> =>
    db.tx(async (t) =>
      runOrgRulesAndStore(service, t, await requireOrg(t, call.caller, orgId, need), call, run),
    )

  serve('POST /orgs/:org/developer-logs/mcp', async (call) => {
    // Renames `tool` to `event` and keeps the other fields, because `logApiRequests` gets its
    // entries in that form.
    const calls = call.body.calls.map(({ tool, ...rest }) => ({ event: tool, ...rest }))
    await logApiRequests(
      service,
      await requireOrg(db, call.caller, call.params.org),
      call,
      calls,
      'mcp_server',
    )
    return {}
  })
  serve('POST /orgs/:org/discovery/ai-prompt', async ({ caller, params, body }) => {
    await logAiPrompt(service, await requireOrg(db, caller, params.org), caller, body)
    return {}
  })

  serve('POST /orgs/:org/seat-requests', async (call) => {
    const { caller, params, body } = call
    // 'person' also lets guests ask for a seat, while 'member' would refuse them. The transaction
    // is finished before the admins are notified below.
    const request = await runRules(
      call,
      params.org,
      'person',
      ({ orgs }): SeatRequest => orgs.requestSeat(params.org, body.seat, body.note),
    )
    // `userId` comes after the spread, so the caller's ID is used whatever the rules returned. The
    // answer below is built in the same way.
    await notifyAdminsOfSeatRequest(service, call, params.org, { ...request, userId: caller.user.id })
    // The rules can approve a request at once. In that case 'orgs' is announced instead of 'org'.
    await notifyOrgAndRecheckRights(service, params.org, {
      what: request.state === 'approved' ? 'orgs' : 'org',
    })
    return { request: { ...request, userId: caller.user.id } }
  })

  serve('GET /orgs/:org/policies/pending', async (call) => ({
    policies: await runRules(call, call.params.org, 'person', ({ governance }) =>
      governance.pendingPolicies(call.params.org),
    ),
  }))
  serve('POST /orgs/:org/policies/:policy/acknowledge', async (call) => {
    const { org, policy } = call.params
    await runRules(call, org, 'person', ({ governance }) => governance.acknowledgePolicy(org, policy))
    return {}
  })

  /**
   * Runs an operation on an organisation's user groups. Members must first meet the organisation's access conditions,
   * such as accepting its policies. Admins needn't, so that they can always use the admin console to change the
   * conditions.
   */
  async function runGroupRules<T>(
    call: LoggedInActor,
    orgId: string,
    need: 'member' | 'admin',
    run: (rules: OrganisationRules) => T,
  ): Promise<T> {
    // This check comes first, so that people outside the organisation are refused before its
    // access conditions are looked at. `runRules` repeats the role check in its transaction, which
    // also covers a role that was lost in the meantime.
    const { role } = await requireOrg(db, call.caller, orgId, need)
    if (role !== 'admin')
      await requireAccessConditions(service, db, orgId, { id: call.caller.user.id, ip: call.ip })
    return runRules(call, orgId, need, run)
  }
  serve('GET /orgs/:org/groups', async (call) => {
    const { id, role } = await requireOrg(db, call.caller, call.params.org, 'member')
    const groups = await runGroupRules(call, id, 'member', ({ orgs }) => orgs.groups(id))
    // `canManage` follows the same rule as `changeGroup`: admins can change each group, other
    // members only those that they created. Change both together, or clients would offer actions
    // that are then refused.
    return {
      groups: groups.map((group) => ({
        ...group,
        canManage: role === 'admin' || group.createdBy === call.caller.user.id,
      })),
    }
  })
  serve('POST /orgs/:org/groups', async (call) => {
    const { org } = call.params
    const group = await runGroupRules(call, org, 'member', ({ orgs }) => orgs.createGroup(org, call.body))
    await notifyOrgAndRecheckRights(service, org, { what: 'org' })
    return { group }
  })

  /**
   * Finds a user group by its ID in all organisations of the user, because the routes for groups don't contain the
   * organisation's ID.
   */
  async function findGroup(userId: string, id: string): Promise<{ org: string; group: OrgGroup }> {
    // All groups of an organisation are stored as one JSON array, so the group's ID is compared
    // after parsing and not in SQL. The subquery limits the search to the user's own
    // organisations. A group of another organisation therefore gives the same 404 as an ID that
    // doesn't exist.
    const rows = await db.all<{ org_id: string; value: string }>(
      `SELECT org_id, value FROM org_parts WHERE part = 'groups'
         AND org_id IN (SELECT org_id FROM org_people WHERE user_id = $1)`,
      [userId],
    )
    for (const { org_id: org, value } of rows) {
      const group = (JSON.parse(value) as OrgGroup[]).find((group) => group.id === id)
      if (group) return { org, group }
    }
    throw notFound()
  }
  // Shared by the routes that change, fill or delete a group. The creator needs only the role
  // 'member', anyone else needs 'admin'. For example, an editor who didn't create the group gets
  // 403, but someone outside the organisation already gets 404 from `findGroup`.
  const changeGroup = async <T>(
    call: LoggedInActor & { params: { group: string } },
    run: (rules: OrganisationRules) => T,
  ) => {
    const { org, group } = await findGroup(call.caller.user.id, call.params.group)
    const isOwn = group.createdBy === call.caller.user.id
    const answer = await runGroupRules(call, org, isOwn ? 'member' : 'admin', run)
    await notifyOrgAndRecheckRights(service, org, { what: 'org' })
    // User groups give access to teams. So the people who were added or removed may now see other teams.
    await notifyOrgAndRecheckRights(service, org, { what: 'teams' })
    return answer
  }
  serve('PATCH /groups/:group', async (call) => ({
    group: await changeGroup(call, ({ orgs }) => orgs.updateGroup(call.params.group, call.body)),
  }))
  serve('POST /groups/:group/members', async (call) => ({
    group: await changeGroup(call, ({ orgs }) => orgs.setGroupMembers(call.params.group, call.body)),
  }))
  serve('DELETE /groups/:group', async (call) => {
    await changeGroup(call, ({ orgs }) => orgs.deleteGroup(call.params.group))
    return {}
  })

  /** Replaces the icon of an organisation or team. If `image` is null, deletes the icon. */
  async function setIcon(table: 'orgs' | 'teams', owner: string, image: Buffer | null) {
    // Runs before anything is written, so a refused image leaves the old icon in place. The type
    // is read from the bytes themselves. Only null skips the check, because an empty buffer is
    // still truthy.
    if (image && !detectImageType(image))
      throw new Refusal('invalid', 'Only PNG, JPEG, WebP and GIF images can be used as an icon')
    // Stays null if there is no image, and the update below then clears the `icon` column.
    const sha1 = image && createHash('sha1').update(image).digest('hex')
    // The row in `icons` and the `icon` column must change together, or the column could name a
    // hash that has no image. Deleting first also means that an owner doesn't keep older icons.
    await db.tx(async (t) => {
      await t.all('DELETE FROM icons WHERE owner = $1', [owner])
      if (image)
        await t.all('INSERT INTO icons (owner, sha1, bytes) VALUES ($1, $2, $3)', [owner, sha1, image])
      // A placeholder can't stand for a table name, so the name is part of the text. The type of
      // `table` limits it to two fixed words.
      await t.all(`UPDATE ${table} SET icon = $2 WHERE id = $1`, [owner, sha1])
    })
  }
  const changeOrgIcon = async (call: LoggedInActor & { params: { org: string } }, image: Buffer | null) => {
    const org = await requireOrg(db, call.caller, call.params.org, 'admin')
    await setIcon('orgs', org.id, image)
    // Comes after `setIcon`, so an image that was refused leaves no entry in the log.
    await db.tx((t) => addLogEvent(service, t, org, call, 'org_icon_change'))
    await notifyOrgAndRecheckRights(service, org.id, { what: 'orgs' })
    await notifyOrgAndRecheckRights(service, org.id, { what: 'org' })
    // Reads the organisation again, because `org` was loaded before the icon changed.
    return { org: await readOrgInfo(db, await requireOrg(db, call.caller, org.id), call.caller.user.id) }
  }
  serve('PUT /orgs/:org/icon', async (call) =>
    changeOrgIcon(call, Buffer.concat(await call.bytes.stream.toArray())),
  )
  serve('DELETE /orgs/:org/icon', (call) => changeOrgIcon(call, null))

  const changeTeamIcon = async (call: LoggedInActor & { params: { team: string } }, image: Buffer | null) => {
    const team = await requireTeam(db, call.caller, call.params.team, 'manage')
    await setIcon('teams', team.id, image)
    await notifyOrgAndRecheckRights(service, team.org_id, { what: 'team', teamId: team.id })
    // Loads the team a second time for the same reason: `team` still has the old icon.
    return { team: toOrgTeam(await requireTeam(db, call.caller, team.id, 'see'), call.caller.user.id) }
  }
  serve('PUT /teams/:team/icon', async (call) =>
    changeTeamIcon(call, Buffer.concat(await call.bytes.stream.toArray())),
  )
  serve('DELETE /teams/:team/icon', (call) => changeTeamIcon(call, null))

  serve('GET /icons/:id/:sha1', async ({ caller, params }) => {
    // An icon's owner is an organisation or a team, so the join accepts people of that
    // organisation or of the one that the team belongs to. Others get no row and thus a 404, just
    // like a request for the hash of an icon that has since been replaced.
    const icon = await firstRow(
      db.all<{ bytes: Uint8Array }>(
        `SELECT i.bytes FROM icons i JOIN org_people p ON p.user_id = $3
           AND (p.org_id = i.owner OR p.org_id = (SELECT org_id FROM teams WHERE id = i.owner))
         WHERE i.owner = $1 AND i.sha1 = $2`,
        [params.id, params.sha1, caller.user.id],
      ),
    )
    if (!icon) throw notFound()
    return { bytes: icon.bytes, size: icon.bytes.length }
  })
}
