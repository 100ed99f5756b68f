/*
 * Serves the HTTP routes with which people list, create, change, delete, join and share an
 * organisation's teams. A handler usually reads the team through `requireTeam` with the right it
 * needs, writes in one transaction together with a log event, and only then notifies the
 * organisation and reads the answer afresh from the database. Notifying after the transaction
 * matters, because whoever reloads on the notice must find the committed state. Members come in
 * two kinds, people identified by email and user groups identified by id, and the member routes
 * branch on this early.
 */
import { type Db, firstRow } from '../engines/db.ts'
import { addLogEvent } from '../orgs/activity-log.ts'
import { readTeamFolders, visibleSubfolders } from '../orgs/folders.ts'
import {
  canSeeWorkspace,
  type LoggedInActor,
  notifyOrgAndRecheckRights,
  orgSettingsOf,
  requireOrg,
} from '../orgs/orgs.ts'
import {
  groupIdOf,
  inviteOrRequestApproval,
  requirePrincipalEmail,
  setTeamMember,
  teamMembers,
} from '../orgs/team-members.ts'
import { findTeams, isTeamManager, requireTeam, roleInTeam, type Team, toOrgTeam } from '../orgs/teams.ts'
import { findGroupAccess, groupsWithAccess, removeGroupAccess, setGroupAccess } from '../orgs/user-groups.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import { randomCharacters } from '../secrets.ts'
import { answerTeamJoinRequest, notifyTeamJoinRequest } from './admin-requests.ts'
import type { CheckedRequest, RouteGroup } from './checked-routes.ts'
import { markInviteesNotEmailed } from './emails.ts'
import { notifyAfterInvitation } from './guest-invitations.ts'

/** Registers the routes for an organisation's teams, their members, and requests to join them. */
export const registerTeams: RouteGroup = (serve, service) => {
  const { db } = service

  // Many routes end with this, so their answer shows the team as stored after the change and as
  // the caller now sees it. It checks the right to see the team again.
  const readTeam = async (call: LoggedInActor, id: string) => ({
    team: toOrgTeam(await requireTeam(db, call.caller, id, 'see'), call.caller.user.id),
  })
  const notifyTeamChanged = (team: Team) =>
    notifyOrgAndRecheckRights(service, team.org_id, { what: 'team', teamId: team.id })
  // Callers pass their transaction as `t`, so the event is written along with the change it
  // describes. The event carries the name from the `team` argument, which is why a rename passes
  // the changed copy instead of the row it read first.
  const logTeamEvent = async (t: Db, call: LoggedInActor, team: Team, type: string, details = {}) => {
    const org = await requireOrg(t, call.caller, team.org_id)
    await addLogEvent(
      service,
      t,
      org,
      call,
      type,
      { type: 'team', id: team.id, name: team.name },
      details,
      team.id,
    )
  }
  // Lists the oldest request first, and the user id settles ties so that the order stays the same
  // between calls. It takes a plain team id, so a route can call it without having loaded the
  // team.
  const joinRequestsOf = async (t: Db, teamId: string) => {
    const rows = await t.all<{ id: string; name: string; email: string; picture: string }>(
      `SELECT u.id, u.name, u.email, u.picture FROM team_requests r JOIN users u ON u.id = r.user_id
       WHERE r.team_id = $1 ORDER BY r.at, u.id`,
      [teamId],
    )
    return rows.map(({ id, ...person }) => ({ userId: id, person }))
  }

  serve('GET /orgs/:org/teams', async ({ caller, params, query }) => {
    const org = await requireOrg(db, caller, params.org)
    // The condition starts at `$2` although `org.id` is the first value in the list, because
    // `findTeams` uses `$1` itself. Deleted teams are left out here.
    const teams = await findTeams(db, caller.user.id, 't.org_id = $2 AND t.deleted_at IS NULL', [org.id])
    const all = query.filter === 'browse'
    // Browsing shows teams in which the caller has a role, plus all visible ones. Without that
    // filter, only teams the caller is a member of or invited to remain. A visible team the caller
    // has nothing to do with therefore appears only with `filter=browse`.
    const shown = teams.filter((team) =>
      all ? roleInTeam(team) || team.visibility === 'visible' : team.member_role || team.invited,
    )
    // Guests get the narrow list even when they browse, so the filter can't show them teams they
    // neither belong to nor were invited to.
    const open = org.role === 'guest' ? shown.filter((team) => team.member_role || team.invited) : shown
    return { teams: open.map((team) => toOrgTeam(team, caller.user.id)) }
  })

  serve('POST /orgs/:org/teams', async (call) => {
    const { caller, params, body } = call
    const org = await requireOrg(db, caller, params.org, 'member')
    if (orgSettingsOf(org).teamCreation === 'admins' && org.role !== 'admin')
      throw new Refusal('admins_only', 'Only admins of the organization can create teams')
    // A workspace can have less strict sharing rules than its organisation. So only people who can see the workspace
    // may create teams in it.
    if (body.workspaceId && !(await canSeeWorkspace(db, org, caller.user.id, body.workspaceId)))
      throw notFound()
    const id = randomCharacters(20)
    await db.tx(async (t) => {
      // With nothing but the name " Design " in the body, the team is stored as "Design", visible,
      // outside any workspace and with `org_access` "none". Others in the organisation then find
      // it by browsing, but have to ask before they can join.
      const { name, workspaceId = null, orgAccess = 'none', visibility = 'visible' } = body
      await t.all(
        `INSERT INTO teams (id, org_id, name, visibility, org_access, owner_id, created_at, workspace_id)
         VALUES ($1, $2, $3, $4, $5, $6, $7, $8)`,
        [id, org.id, name.trim(), visibility, orgAccess, caller.user.id, service.now(), workspaceId],
      )
      // The creator becomes an admin member as well as the owner. Transfer relies on the same
      // rule: an owner also has a row in `team_members`.
      await setTeamMember(t, id, org.email, { role: 'editor', admin: true })
      // The team has to be read through `t`, since its row isn't committed yet and a read through
      // `db` could miss it.
      await logTeamEvent(t, call, await requireTeam(t, caller, id, 'see'), 'team_create')
    })
    await notifyOrgAndRecheckRights(service, org.id, { what: 'teams' })
    return readTeam(call, id)
  })

  serve('GET /teams/:team', (call) => readTeam(call, call.params.team))

  serve('GET /teams/:team/page', async ({ caller, params }) => {
    const team = await requireTeam(db, caller, params.team, 'read')
    // The right to read is enough for the page, but not for everything on it. Somebody without a
    // role in the team gets an empty member list, and only managers see who asked to join. The
    // lists are empty instead of the request being refused, so the page still opens.
    return {
      team: toOrgTeam(team, caller.user.id),
      folders: visibleSubfolders(await readTeamFolders(db, team), null),
      members: roleInTeam(team) ? await teamMembers(db, team) : [],
      requests: isTeamManager(team) ? await joinRequestsOf(db, team.id) : [],
    }
  })

  serve('PATCH /teams/:team', async (call) => {
    const { caller, params, body } = call
    const team = await requireTeam(db, caller, params.team, 'manage')
    await db.tx(async (t) => {
      const { name, description, orgAccess, visibility } = body
      // Fields missing from the body keep their stored value. Because `??` only replaces null and
      // undefined, an empty description is a real value and clears the old text.
      const next = {
        ...team,
        name: name?.trim() ?? team.name,
        description: description ?? team.description,
        org_access: orgAccess ?? team.org_access,
        visibility: visibility ?? team.visibility,
      }
      await t.all(
        'UPDATE teams SET name = $2, description = $3, org_access = $4, visibility = $5 WHERE id = $1',
        [team.id, next.name, next.description, next.org_access, next.visibility],
      )
      // The comparison uses the trimmed name, so sending "Design " for a team called "Design" logs
      // no rename. A change of the description alone logs nothing, while one request that changes
      // both name and visibility logs two events.
      if (next.name !== team.name)
        await logTeamEvent(t, call, next, 'team_rename', { from: team.name, to: next.name })
      if (next.visibility !== team.visibility || next.org_access !== team.org_access)
        await logTeamEvent(t, call, next, 'team_sharing_audience_control_change', {
          to: next.visibility,
          org_access: next.org_access,
        })
    })
    await notifyTeamChanged(team)
    return readTeam(call, team.id)
  })

  // A time in `at` deletes the team and null restores it. Only `deleted_at` changes, so the
  // members, groups and owner are still there after a restore. The last argument of `requireTeam`
  // is true only for a restore, when the team to be found is normally a deleted one.
  const setTeamDeleted = async (call: LoggedInActor & { params: { team: string } }, at: number | null) => {
    const team = await requireTeam(db, call.caller, call.params.team, 'manage', at === null)
    await db.tx(async (t) => {
      await t.all('UPDATE teams SET deleted_at = $2 WHERE id = $1', [team.id, at])
      await logTeamEvent(t, call, team, at === null ? 'team_restore' : 'team_delete')
    })
    await notifyTeamChanged(team)
  }
  serve('DELETE /teams/:team', async (call) => {
    await setTeamDeleted(call, service.now())
    return {}
  })
  serve('POST /teams/:team/restore', async (call) => {
    await setTeamDeleted(call, null)
    return readTeam(call, call.params.team)
  })

  serve('POST /teams/:team/transfer', async (call) => {
    const team = await requireTeam(db, call.caller, call.params.team, 'manage')
    await db.tx(async (t) => {
      const email = await requirePrincipalEmail(t, team.org_id, `u:${call.body.userId}`)
      // This update also serves as the membership test: no returned row means the person isn't in
      // the team, and the refusal comes before `owner_id` is touched. The new owner is made an
      // editor and admin whatever their role was. The previous owner's own row stays as it is.
      const member = await t.all(
        `UPDATE team_members SET role = 'editor', admin = 1 WHERE team_id = $1 AND email = $2 RETURNING email`,
        [team.id, email],
      )
      if (member.length === 0)
        throw new Refusal('invalid', 'Only somebody in the team can own it', { field: 'userId' })
      await t.all('UPDATE teams SET owner_id = $2 WHERE id = $1', [team.id, call.body.userId])
      await logTeamEvent(t, call, team, 'team_transfer', { to: call.body.userId })
    })
    await notifyTeamChanged(team)
    return readTeam(call, team.id)
  })

  serve('POST /teams/:team/join', async (call) => {
    const { user } = call.caller
    const joined = { status: 'joined' } as const
    const team = await requireTeam(db, call.caller, call.params.team, 'see')
    if (team.org_role === 'guest') throw forbidden()
    if (team.member_role) return joined
    // A manager who isn't a member yet joins as an editor, and others get what the team grants the
    // organisation. With `org_access` "viewer" the caller becomes a viewer at once, while with
    // "none" only a request is stored.
    const open = isTeamManager(team) ? 'editor' : team.org_access
    if (open === 'none') {
      // Asking again while a request is waiting inserts nothing and returns no row, so the
      // managers are notified once. The caller is still told "requested".
      const added = await db.all(
        `INSERT INTO team_requests (team_id, user_id, at) VALUES ($1, $2, $3)
         ON CONFLICT (team_id, user_id) DO NOTHING RETURNING user_id`,
        [team.id, user.id, service.now()],
      )
      if (added.length > 0) await notifyTeamJoinRequest(service, call, team)
    } else
      await db.tx(async (t) => {
        await setTeamMember(t, team.id, team.email, { role: open, admin: false })
        await logTeamEvent(t, call, team, 'team_member_add', { user_id: user.id })
      })
    await notifyTeamChanged(team)
    return open === 'none' ? ({ status: 'requested' } as const) : joined
  })

  serve('GET /teams/:team/members', async ({ caller, params }) => {
    const team = await requireTeam(db, caller, params.team, 'read')
    if (!roleInTeam(team)) throw forbidden()
    return { members: await teamMembers(db, team) }
  })

  async function addGroupToTeam(call: CheckedRequest<'PUT /teams/:team/members'>, groupId: string) {
    const { role, admin } = call.body
    const team = await db.tx(async (t) => {
      const team = await requireTeam(t, call.caller, call.params.team, 'edit')
      const known = await findGroupAccess(t, team.id, groupId)
      // If the body doesn't mention `admin`, the group keeps the standing it has. For a group that
      // is already admin, sending only a role of "viewer" leaves `isAdmin` true.
      const isAdmin = admin ?? known?.admin === 1
      // Testing `known.admin` as well as the new value stops an editor who isn't a manager from
      // taking admin rights away from a group, not just from granting them.
      if (team.org_role === 'guest' || ((isAdmin || known?.admin === 1) && !isTeamManager(team)))
        throw forbidden()
      const group = await setGroupAccess(t, team.org_id, team.id, groupId, { role, admin: isAdmin })
      await logTeamEvent(t, call, team, 'team_member_add', { user_group: group.name, role })
      return team
    })
    await notifyTeamChanged(team)
    return { members: await teamMembers(db, team) }
  }

  serve('PUT /teams/:team/members', async (call) => {
    const { caller, body } = call
    if (body.email === undefined) return addGroupToTeam(call, body.groupId ?? '')
    // Members are looked up and stored by email, so one spelling has to be used from here on, or
    // the same person could end up with two rows.
    const email = body.email.toLowerCase()
    const { team, org, entry, isNew } = await db.tx(async (t) => {
      const team = await requireTeam(t, caller, call.params.team, 'edit')
      if (body.admin && !isTeamManager(team)) throw forbidden()
      const known = await findTeamMember(t, team, email)
      if (known) requireRightToChangeMember(team, known)
      const org = await requireOrg(t, caller, team.org_id)
      const resource = { type: 'team' as const, id: team.id, name: team.name }
      const entry = await inviteOrRequestApproval(service, t, org, call, email, { role: body.role, resource })
      const isNew = !known
      // An object means that the invitation now waits for approval. The person isn't put in the
      // team and no member event is logged, but the values are still returned because the
      // notification below needs them. The answer then carries `asked: true`.
      if (typeof entry === 'object') return { team, org, entry, isNew }
      await setTeamMember(t, team.id, email, {
        role: body.role,
        admin: body.admin ?? known?.admin === 1,
      })
      await logTeamEvent(t, call, team, 'team_member_add', { email, role: body.role })
      return { team, org, entry, isNew }
    })
    const place = { type: 'team' as const, id: team.id, name: team.name, role: body.role }
    // This runs after the transaction, so nobody is told about an invitation that was rolled back.
    // The place is passed only for somebody new; changing the role of an existing member doesn't
    // announce the team to them again.
    const isTold = await notifyAfterInvitation(service, call, org, email, entry, isNew ? place : undefined)
    await notifyTeamChanged(team)
    const members = markInviteesNotEmailed(await teamMembers(db, team), isTold ? [] : [email])
    return { members, ...(typeof entry === 'object' && { asked: true }) }
  })

  serve('PATCH /teams/:team/members/:principal', async (call) => {
    const team = await requireTeam(db, call.caller, call.params.team, 'manage')
    const groupId = groupIdOf(call.params.principal)
    await db.tx(async (t) => {
      if (groupId !== null) {
        const known = await findGroupAccess(t, team.id, groupId)
        if (!known) throw notFound()
        // Whatever the body leaves out comes from the stored access. A viewer group with admin 1
        // that is sent only the role "editor" becomes an editor and stays admin.
        const { role = known.role, admin = known.admin === 1 } = call.body
        const { name } = await setGroupAccess(t, team.org_id, team.id, groupId, { role, admin })
        return logTeamEvent(t, call, team, 'team_member_change', { user_group: name, role, admin })
      }
      const email = await requirePrincipalEmail(t, team.org_id, call.params.principal)
      const known = await findTeamMember(t, team, email)
      if (!known) throw notFound()
      requireRightToChangeMember(team, known)
      const role = call.body.role ?? known.role
      const admin = call.body.admin ?? known.admin === 1
      await setTeamMember(t, team.id, email, { role, admin })
      await logTeamEvent(t, call, team, 'team_member_change', { email, role, admin })
    })
    await notifyTeamChanged(team)
    return { members: await teamMembers(db, team) }
  })

  serve('DELETE /teams/:team/members/:principal', async (call) => {
    const { caller, params } = call
    // Reading is the only right asked for here, because members without further rights must be
    // able to leave. Removing anybody else needs a manager, which is checked just below.
    const team = await requireTeam(db, caller, params.team, 'read')
    const leaves = params.principal === `u:${caller.user.id}`
    if (!leaves && !isTeamManager(team)) throw forbidden()
    const groupId = groupIdOf(params.principal)
    await db.tx(async (t) => {
      if (groupId !== null) {
        // The group is looked up before its access is removed, because the log event needs its
        // name.
        const known = (await groupsWithAccess(t, team.org_id, team.id)).find(
          ({ group }) => group.id === groupId,
        )
        if (!known) throw notFound()
        await removeGroupAccess(t, team.id, groupId)
        return logTeamEvent(t, call, team, 'team_member_remove', { user_group: known.group.name })
      }
      const email = await requirePrincipalEmail(t, team.org_id, params.principal)
      const known = await findTeamMember(t, team, email)
      // Somebody who is in the team only through a group has no row of their own to delete. They
      // get an explanation instead of a plain "not found".
      if (!known && leaves && team.group_role)
        throw new Refusal(
          'invalid',
          'You are in this team through a user group. An admin can take you out of it.',
        )
      if (!known) throw notFound()
      requireRightToChangeMember(team, known, leaves)
      await t.all('DELETE FROM team_members WHERE team_id = $1 AND email = $2', [team.id, email])
      await logTeamEvent(t, call, team, 'team_member_remove', { email })
    })
    await notifyTeamChanged(team)
    // After leaving a team, the user may no longer see its members.
    return { members: leaves ? [] : await teamMembers(db, team) }
  })

  serve('GET /teams/:team/requests', async ({ caller, params }) => {
    const team = await requireTeam(db, caller, params.team, 'manage')
    return { requests: await joinRequestsOf(db, team.id) }
  })

  serve('POST /teams/:team/requests/:user', async (call) => {
    const { team, user } = call.params
    await answerTeamJoinRequest(service, call, team, user, call.body.approve)
    return { requests: await joinRequestsOf(db, team) }
  })
}

interface TeamMemberRow {
  /**
   * `admin` is stored as a number, so code compares it with 1. `user_id` can be null, and such a
   * member never matches the team's owner.
   */
  role: 'editor' | 'viewer'
  admin: number
  user_id: string | null
}

/**
 * The join needs an entry for the same email in the team's organisation. A membership without one
 * counts as not found.
 */
const findTeamMember = (t: Db, team: Team, email: string) =>
  firstRow(
    t.all<TeamMemberRow>(
      `SELECT m.role, m.admin, p.user_id FROM team_members m
       JOIN org_people p ON p.org_id = $2 AND p.email = m.email WHERE m.team_id = $1 AND m.email = $3`,
      [team.id, team.org_id, email],
    ),
  )

/**
 * Throws if the caller may not change this member. The owner can't be changed, and only a team's admins can change
 * other admins. An admin may leave the team (`isLeaving`).
 */
function requireRightToChangeMember(team: Team, member: TeamMemberRow, isLeaving = false) {
  // This comes first and ignores `isLeaving`, so an owner can't leave either until the team has
  // been transferred.
  if (member.user_id === team.owner_id)
    throw new Refusal('invalid', 'The owner stays. Make somebody else the owner first.')
  if (member.admin === 1 && !isLeaving && !isTeamManager(team)) throw forbidden()
}
