import type { OrgInfo, OrgRole, OrgSettings, Seat } from '../../src/shared/cloud/orgs/records.ts'
import { NEW_SETTINGS } from '../../src/shared/cloud/orgs/settings.ts'
import { markRightsToOrgFilesChanged, recheckRights } from '../access/rights-changes.ts'
import type { Caller } from '../accounts/sessions.ts'
import { sendToInbox } from '../comments/inbox-messages.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { forbidden, notFound } from '../refusal.ts'
import type { Service } from '../service.ts'
import type { Actor } from './activity-log.ts'
import { readStatePart } from './org-state.ts'

/** An organisation together with the role of one person in it */
export interface Org {
  id: string
  name: string
  /** The organisation's settings as JSON */
  settings: string
  created_at: number
  icon: string | null
  workspace_id: string | null
  /** The person's email address in lower case. Members of teams and folders are stored by this address. */
  email: string
  role: OrgRole
  seat: Seat
  /** When the person's access as a guest ends; null if it doesn't */
  expires_at: number | null
}

/** The logged-in user who acts, and their client */
export interface LoggedInActor extends Actor {
  caller: Caller
}

/**
 * Returns an organisation if the user belongs to it, otherwise throws `not_found`. With `requiredRole`, also throws if
 * the user is only a guest ("member") or isn't an admin ("admin").
 */
export async function requireOrg(
  db: Db,
  { user }: Pick<Caller, 'user'>,
  id: string,
  requiredRole: 'person' | 'member' | 'admin' = 'person',
): Promise<Org> {
  const org = await firstRow(
    db.all<Org>(
      `SELECT o.id, o.name, o.settings, o.created_at, o.icon, p.email, p.role, p.seat, p.workspace_id,
         p.expires_at
       FROM orgs o JOIN org_people p ON p.org_id = o.id
       WHERE o.id = $1 AND p.user_id = $2 AND o.deleted_at IS NULL`,
      [id, user.id],
    ),
  )
  if (!org) throw notFound()
  if (requiredRole !== 'person' && org.role !== 'admin' && (requiredRole === 'admin' || org.role === 'guest'))
    throw forbidden()
  return org
}

/**
 * Returns an organisation with the rights of an admin, for changes by its identity provider or by the service itself.
 */
export const readOrgAsAdmin = (db: Db, id: string): Promise<Org | undefined> =>
  firstRow(
    db.all<Org>(
      `SELECT id, name, settings, created_at, icon, NULL AS workspace_id, '' AS email, 'admin' AS role,
         'view' AS seat, NULL AS expires_at FROM orgs WHERE id = $1 AND deleted_at IS NULL`,
      [id],
    ),
  )

export const orgSettingsOf = (org: Pick<Org, 'settings'>): OrgSettings => ({
  ...NEW_SETTINGS,
  ...JSON.parse(org.settings),
})

export const orgIconUrl = (owner: string, sha1: string | null): string | null =>
  sha1 && `/icons/${owner}/${sha1}`

export async function readOrgInfo(db: Db, org: Org, userId: string): Promise<OrgInfo> {
  const [counts] = await db.all<{ people: number; guests: number; teams: number }>(
    `SELECT (SELECT COUNT(*) FROM org_people WHERE org_id = $1) AS people,
       (SELECT COUNT(*) FROM org_people WHERE org_id = $1 AND role = 'guest') AS guests,
       (SELECT COUNT(*) FROM teams WHERE org_id = $1 AND deleted_at IS NULL) AS teams`,
    [org.id],
  )
  const { id, name, role, seat, created_at: createdAt } = org
  const administered = async (part: 'workspaces' | 'billingGroups') =>
    (await readStatePart(db, id, part)).flatMap(({ id, admins }) =>
      admins.some((admin) => admin.id === userId) ? id : [],
    )
  return {
    id,
    name,
    iconUrl: orgIconUrl(id, org.icon),
    role,
    seat,
    workspaceId: org.workspace_id,
    createdAt,
    workspaceAdminOf: await administered('workspaces'),
    billingGroupAdminOf: await administered('billingGroups'),
    counts: { members: counts.people - counts.guests, guests: counts.guests, teams: counts.teams },
    settings: orgSettingsOf(org),
    governancePlus: (await readStatePart(db, id, 'governance')).governancePlus,
    guestExpiresAt: org.expires_at,
  }
}

/** Whether a person can see a workspace. Hidden workspaces are visible only to their own people and to admins. */
export async function canSeeWorkspace(
  db: Db,
  org: Org,
  userId: string,
  workspaceId: string,
): Promise<boolean> {
  const workspace = (await readStatePart(db, org.id, 'workspaces')).find((one) => one.id === workspaceId)
  if (!workspace) return false
  const isIn = org.workspace_id === workspaceId || workspace.admins.some((admin) => admin.id === userId)
  return org.role === 'admin' || isIn || !workspace.hidden
}

/** Tells applications which part of an organisation has changed, so that they load it again. */
export interface OrgNotice {
  what: 'orgs' | 'org' | 'teams' | 'team' | 'projects' | 'files'
  orgId?: string
  teamId?: string
  parentId?: string
  projectId?: string
}

/**
 * Notifies all users in an organisation of a change, and checks the rights of users who have the organisation's files
 * open. Call this after the commit.
 */
export async function notifyOrgAndRecheckRights(service: Service, orgId: string, notice: OrgNotice) {
  if (notice.what !== 'files')
    for (const scope of await markRightsToOrgFilesChanged(service.db, orgId, notice.teamId))
      recheckRights(service, scope)
  const people = await service.db.all<{ user_id: string }>(
    'SELECT user_id FROM org_people WHERE org_id = $1 AND user_id IS NOT NULL',
    [orgId],
  )
  notifyPeople(
    service,
    people.map(({ user_id }) => user_id),
    { orgId, ...notice },
  )
}

export function notifyPeople(service: Service, userIds: Iterable<string>, notice: OrgNotice) {
  for (const userId of userIds) sendToInbox(service, { userId, message: { t: 'org', ...notice } })
}
