import type { FileInfo, FileMember, TeamPerson } from '../../src/shared/cloud/records.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { findFolderRole } from '../orgs/folders.ts'
import type { Access, FileRow } from './access.ts'
import { membersOf } from './members.ts'

type OrgAccess = 'none' | 'viewer' | 'editor'

/** Returns the organisation, team and folder to which a file belongs. */
export async function orgLocationOf(db: Db, { org_id, folder_id }: FileRow): Promise<FileInfo['org']> {
  if (!org_id) return undefined
  const place = await firstRow(
    db.all<{
      id: string
      name: string
      team_id: string | null
      team: string | null
      access: OrgAccess | null
    }>(
      `WITH RECURSIVE around (parent_id, access) AS (
         SELECT parent_id, access FROM folders WHERE id = $2
         UNION ALL SELECT f.parent_id, f.access FROM folders f JOIN around a ON f.id = a.parent_id)
       SELECT o.id, o.name, t.id AS team_id, t.name AS team,
         CASE WHEN EXISTS (SELECT 1 FROM around WHERE access = 'limited') THEN 'none' ELSE t.org_access END AS access
       FROM orgs o LEFT JOIN folders f ON f.id = $2 LEFT JOIN teams t ON t.id = f.team_id WHERE o.id = $1`,
      [org_id, folder_id],
    ),
  )
  if (!place) return undefined
  const { id, name, team_id: teamId, team: teamName, access } = place
  return { id, name, teamId, teamName, projectId: folder_id, access: access ?? 'none' }
}

/**
 * Returns everyone who has access to a file: its members first, then the users who have access through its team. Users
 * who only have the file's link aren't included.
 */
export async function peopleWithAccess(db: Db, file: FileRow): Promise<(FileMember & { byTeam?: true })[]> {
  const key = file.main_key ?? file.key
  const members = await membersOf(db, key)
  const known = new Set(members.map(({ userId }) => userId))
  const team = (await peopleWithTeamAccess(db, { ...file, key })).filter(
    ({ userId, excluded }) => !excluded && !known.has(userId),
  )
  return [
    ...members,
    ...team.map(({ userId, email, name, picture, role }) => ({
      userId,
      email,
      name,
      picture,
      role,
      pending: false,
      byTeam: true as const,
    })),
  ]
}

/**
 * Maximum number of colleagues that are suggested for mentions, if the file's team is open to the whole organisation.
 */
const MAX_COLLEAGUES = 2000

/**
 * Returns everyone who can be mentioned in a file and notified of replies. This includes members of the organisation
 * who could join the file's team but haven't. `readerId` is the user who receives the list. Guests and users outside
 * the organisation only get the people who already have access to the file.
 */
export async function mentionablePeople(
  db: Db,
  file: FileRow,
  readerId: string | null = null,
): Promise<(FileMember & { byTeam?: true })[]> {
  const people = await peopleWithAccess(db, file)
  const place = file.folder_id ? await orgLocationOf(db, file) : undefined
  if (!place?.access || place.access === 'none') return people
  const { id: orgId, access: role } = place
  const rows = await db.all<{ id: string; email: string; name: string; picture: string }>(
    `SELECT u.id, u.email, u.name, u.picture FROM org_people p JOIN users u ON u.id = p.user_id
     WHERE p.org_id = $1 AND p.role <> 'guest'
       AND NOT EXISTS (SELECT 1 FROM exclusions e WHERE e.file_key = $2 AND e.user_id = u.id)
       AND ($3 = '' OR EXISTS (
         SELECT 1 FROM org_people r WHERE r.org_id = $1 AND r.user_id = $3 AND r.role <> 'guest'))
     ORDER BY lower(u.name), u.id LIMIT ${MAX_COLLEAGUES}`,
    [orgId, file.main_key ?? file.key, readerId ?? ''],
  )
  const known = new Set(people.map(({ userId }) => userId))
  const others = rows.filter(({ id }) => !known.has(id))
  return [
    ...people,
    ...others.map(({ id: userId, ...person }) => ({
      userId,
      ...person,
      role,
      pending: false,
      byTeam: true as const,
    })),
  ]
}

/**
 * Whether a user may see the email addresses of others. Users who only have the file's link may not, unless they can
 * edit.
 */
export const canSeeEmails = ({ rights }: Pick<Access, 'rights'>): boolean =>
  rights.canEdit || (!rights.via.includes('link') && !rights.prototypeOnly)

/** Returns a list of people without email addresses and open invitations, unless the user may see them. */
export function redactMembers<P extends FileMember>(access: Access, people: P[]): P[] {
  return canSeeEmails(access)
    ? people
    : people.filter(({ pending }) => !pending).map((person) => ({ ...person, email: '' }))
}

/**
 * Returns all users who get access to a file through its team or folder. Users who were excluded from this file are
 * also returned, and marked as `excluded`.
 */
export async function peopleWithTeamAccess(
  db: Db,
  { key, owner_id, folder_id }: FileRow,
): Promise<TeamPerson[]> {
  if (!folder_id) return []
  const rows = await db.all<{
    id: string
    email: string
    name: string
    picture: string
    leads: number
    excluded: number
  }>(
    `SELECT u.id, u.email, u.name, u.picture, CASE WHEN t.owner_id = u.id THEN 1 ELSE 0 END AS leads,
       (SELECT COUNT(*) FROM exclusions e WHERE e.file_key = $2 AND e.user_id = u.id) AS excluded
     FROM folders f JOIN teams t ON t.id = f.team_id
     JOIN org_people p ON p.org_id = t.org_id JOIN users u ON u.id = p.user_id
     WHERE f.id = $1 AND p.email IN (
       SELECT email FROM team_members WHERE team_id = t.id
       UNION SELECT email FROM folder_members WHERE folder_id = f.id
       UNION SELECT x.email FROM group_places g JOIN group_people x ON x.group_id = g.group_id
       WHERE g.place_id IN (t.id, f.id))
     ORDER BY lower(u.name), u.id`,
    [folder_id, key],
  )
  const people: TeamPerson[] = []
  for (const { id, leads, excluded, ...person } of rows) {
    const place = await findFolderRole(db, id, folder_id)
    if (!place) continue
    const owner = id === owner_id || leads === 1
    people.push({ ...person, userId: id, role: place.role, owner, excluded: excluded > 0 })
  }
  return people
}
