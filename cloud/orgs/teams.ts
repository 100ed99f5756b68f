import type { OrgRole, OrgTeam, Seat } from '../../src/shared/cloud/orgs/records.ts'
import type { Caller } from '../accounts/sessions.ts'
import type { Db, Value } from '../engines/db.ts'
import { forbidden, notFound } from '../refusal.ts'
import { orgIconUrl } from './orgs.ts'

export type Role = 'editor' | 'viewer'

/** A team together with the role of one person of its organisation */
export interface Team {
  id: string
  org_id: string
  name: string
  description: string
  visibility: 'visible' | 'hidden'
  org_access: 'none' | Role
  owner_id: string
  owner_name: string | null
  created_at: number
  deleted_at: number | null
  icon: string | null
  workspace_id: string | null
  workspace_access: 'none' | 'viewer'
  /** ID of the person to whom the following fields belong */
  user_id: string
  own_workspace: string | null
  email: string
  org_role: OrgRole
  seat: Seat
  member_role: Role | null
  member_admin: number | null
  /** The person's role in the team through user groups */
  group_role: Role | null
  group_admin: number | null
  asked: number
  /** Number of the team's folders to which the person was invited, whatever their role in the team is */
  invited: number
  members: number
  admins: number
  folders: number
  files: number
  edited_at: number | null
}

const TEAM_QUERY = `SELECT t.*, o.name AS owner_name, p.user_id, p.email, p.role AS org_role, p.seat, p.workspace_id AS own_workspace,
    m.role AS member_role, m.admin AS member_admin,
    (SELECT MIN(g.role) FROM group_places g JOIN group_people x ON x.group_id = g.group_id
     WHERE g.place_id = t.id AND x.email = p.email) AS group_role,
    (SELECT MAX(g.admin) FROM group_places g JOIN group_people x ON x.group_id = g.group_id
     WHERE g.place_id = t.id AND x.email = p.email) AS group_admin,
    (SELECT COUNT(*) FROM team_requests WHERE team_id = t.id AND user_id = p.user_id) AS asked,
    (SELECT COUNT(*) FROM folder_members fm JOIN folders f ON f.id = fm.folder_id
     WHERE fm.email = p.email AND f.team_id = t.id AND f.trashed_at IS NULL)
    + (SELECT COUNT(*) FROM group_people x JOIN group_places g ON g.group_id = x.group_id
       JOIN folders f ON f.id = g.place_id
       WHERE x.email = p.email AND f.team_id = t.id AND f.trashed_at IS NULL) AS invited,
    (SELECT COUNT(*) FROM team_members WHERE team_id = t.id)
    + (SELECT COUNT(DISTINCT x.email) FROM group_places g JOIN group_people x ON x.group_id = g.group_id
       WHERE g.place_id = t.id AND NOT EXISTS (
         SELECT 1 FROM team_members o WHERE o.team_id = t.id AND o.email = x.email)) AS members,
    (SELECT COUNT(*) FROM team_members WHERE team_id = t.id AND admin = 1) AS admins,
    (SELECT COUNT(*) FROM folders WHERE team_id = t.id AND trashed_at IS NULL) AS folders,
    (SELECT COUNT(*) FROM files x JOIN folders f ON f.id = x.folder_id
     WHERE f.team_id = t.id AND x.trashed_at IS NULL AND x.deleted_at IS NULL) AS files,
    (SELECT MAX(x.updated_at) FROM files x JOIN folders f ON f.id = x.folder_id
     WHERE f.team_id = t.id AND x.trashed_at IS NULL AND x.deleted_at IS NULL) AS edited_at
  FROM teams t JOIN org_people p ON p.org_id = t.org_id AND p.user_id = $1
  JOIN orgs g ON g.id = t.org_id AND g.deleted_at IS NULL
  LEFT JOIN team_members m ON m.team_id = t.id AND m.email = p.email
  LEFT JOIN users o ON o.id = t.owner_id`

/**
 * Returns teams with the role of one user. `sqlCondition` is an SQL condition that may use the parameters `$2` and
 * following, with the values in `sqlArgs`.
 */
export async function findTeams(
  db: Db,
  userId: string,
  sqlCondition: string,
  sqlArgs: Value[],
): Promise<Team[]> {
  const teams = await db.all<Team>(`${TEAM_QUERY} WHERE ${sqlCondition} ORDER BY lower(t.name), t.id`, [
    userId,
    ...sqlArgs,
  ])
  return teams.map((team) => ({
    ...team,
    member_role: higherRole(team.member_role, team.group_role),
    member_admin: Math.max(team.member_admin ?? 0, team.group_admin ?? 0),
  }))
}

/** Returns the higher of two roles. A person can have one of their own and another through a user group. */
export const higherRole = (own: Role | null, other: Role | null): Role | null =>
  own === 'editor' || other === 'editor' ? 'editor' : (own ?? other)

export const isTeamManager = (team: Team): boolean => team.org_role === 'admin' || team.member_admin === 1

/**
 * Returns a user's role in a team. The role applies to all folders of the team, except folders that are limited to
 * invited users.
 */
export function roleInTeam(team: Team): Role | null {
  if (isTeamManager(team) || team.member_role === 'editor') return 'editor'
  const isNear = team.workspace_access === 'viewer' && team.workspace_id === team.own_workspace
  const given = team.org_access === 'none' && team.workspace_id && isNear ? 'viewer' : team.org_access
  const open = team.org_role === 'guest' || given === 'none' ? null : given
  return open === 'editor' ? open : (team.member_role ?? open)
}

/** Whether a person has access to the team or at least to one of its folders. */
export const hasAccessInTeam = (team: Team): boolean => roleInTeam(team) !== null || team.invited > 0

/** Whether a person may see that the team exists. */
export const canSeeTeam = (team: Team): boolean =>
  hasAccessInTeam(team) || (team.visibility === 'visible' && team.org_role !== 'guest')

/**
 * Returns a team if the user may see it ("see"), has access to something in it ("read"), may edit all of it ("edit"),
 * or is one of its admins ("manage"). Otherwise throws. With `mustBeDeleted`, only deleted teams are found.
 */
export async function requireTeam(
  db: Db,
  { user }: Caller,
  teamId: string,
  requiredAccess: 'see' | 'read' | 'edit' | 'manage',
  mustBeDeleted = false,
): Promise<Team> {
  const [team] = await findTeams(db, user.id, 't.id = $2', [teamId])
  if (!team || !canSeeTeam(team) || (team.deleted_at !== null) !== mustBeDeleted) throw notFound()
  if (requiredAccess === 'read' && !hasAccessInTeam(team)) throw forbidden()
  if (requiredAccess === 'edit' && roleInTeam(team) !== 'editor') throw forbidden()
  if (requiredAccess === 'manage' && !isTeamManager(team)) throw forbidden()
  return team
}

export function toOrgTeam(team: Team, userId: string): OrgTeam {
  const { member_role: role, member_admin: admin } = team
  return {
    id: team.id,
    orgId: team.org_id,
    name: team.name,
    icon: orgIconUrl(team.id, team.icon),
    workspaceId: team.workspace_id,
    visibility: team.visibility,
    orgAccess: team.org_access,
    workspaceAccess: team.workspace_access,
    me:
      role || team.asked
        ? {
            role: role ?? 'viewer',
            admin: admin === 1,
            owner: team.owner_id === userId,
            requested: role === null,
          }
        : null,
    memberCount: team.members,
    projectCount: team.folders,
    description: team.description,
    ownerId: team.owner_id,
    ownerName: team.owner_name || null,
    createdAt: team.created_at,
    deletedAt: team.deleted_at,
    adminCount: team.admins,
    fileCount: team.files,
    lastEditedAt: team.edited_at,
  }
}
