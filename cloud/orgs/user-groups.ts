import type { OrgGroup, OrgPerson } from '../../src/shared/cloud/orgs/records.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { notFound } from '../refusal.ts'
import { readStatePart, storeStatePart } from './org-state.ts'
import type { Role } from './teams.ts'

/**
 * User groups are stored as JSON in their organisation's state. In addition, `group_people` contains their members, and
 * `group_places` the teams and folders to which they have access.
 */

/**
 * Returns the groups with the current names, roles and IDs of their members. People who have left the organisation are
 * left out.
 */
export function withCurrentMembers(groups: readonly OrgGroup[], people: readonly OrgPerson[]): OrgGroup[] {
  const byEmail = new Map(people.map((person) => [person.email, person]))
  return groups.map((group) => {
    const members = group.members.flatMap(({ email }) => {
      const person = byEmail.get(email.toLowerCase())
      if (!person) return []
      const { id, name, picture, role } = person
      return [{ id, email: person.email, name, picture, role }]
    })
    return { ...group, members, memberCount: members.length }
  })
}

/** Updates the table `group_people` to contain the members of this group. */
export async function storeGroupMembers(t: Db, orgId: string, { id, members }: OrgGroup): Promise<void> {
  const known = await t.all<{ email: string }>('SELECT email FROM group_people WHERE group_id = $1', [id])
  const before = new Set(known.map(({ email }) => email))
  const now = new Set(members.map(({ email }) => email.toLowerCase()))
  for (const email of now)
    if (!before.has(email))
      await t.all('INSERT INTO group_people (group_id, org_id, email) VALUES ($1, $2, $3)', [
        id,
        orgId,
        email,
      ])
  for (const email of before)
    if (!now.has(email))
      await t.all('DELETE FROM group_people WHERE group_id = $1 AND email = $2', [id, email])
}

/** Removes a person who leaves the organisation from all its user groups. If they join again, they are in no group. */
export async function removeFromGroups(t: Db, orgId: string, email: string): Promise<void> {
  const groups = await readStatePart(t, orgId, 'groups')
  const isTheirs = (member: { email: string }) => member.email.toLowerCase() === email
  const theirs = groups.filter(({ members }) => members.some(isTheirs))
  for (const group of theirs) {
    group.members = group.members.filter((member) => !isTheirs(member))
    group.memberCount = group.members.length
  }
  if (theirs.length > 0) await storeStatePart(t, orgId, 'groups', groups)
}

export async function deleteGroupAccess(t: Db, id: string): Promise<void> {
  await t.all('DELETE FROM group_people WHERE group_id = $1', [id])
  await t.all('DELETE FROM group_places WHERE group_id = $1', [id])
}

interface GroupAccess {
  group: OrgGroup
  role: Role
  admin: boolean
}

/** Returns the user groups that have access to a team or folder. */
export async function groupsWithAccess(
  db: Db,
  orgId: string,
  teamOrFolderId: string,
): Promise<GroupAccess[]> {
  const rows = await db.all<{ group_id: string; role: Role; admin: number }>(
    'SELECT group_id, role, admin FROM group_places WHERE place_id = $1',
    [teamOrFolderId],
  )
  if (rows.length === 0) return []
  const groups = new Map((await readStatePart(db, orgId, 'groups')).map((group) => [group.id, group]))
  const members = rows.flatMap(({ group_id: id, role, admin }) => {
    const group = groups.get(id)
    return group ? [{ group, role, admin: admin === 1 }] : []
  })
  return members.sort((a, b) => a.group.name.localeCompare(b.group.name))
}

/** Gives a user group access to a team or folder, or changes its role there. */
export async function setGroupAccess(
  t: Db,
  orgId: string,
  teamOrFolderId: string,
  groupId: string,
  { role, admin = false }: { role: Role; admin?: boolean },
): Promise<OrgGroup> {
  const group = (await readStatePart(t, orgId, 'groups')).find(({ id }) => id === groupId)
  if (!group) throw notFound()
  // Groups that are older than the table `group_people` may be missing there, so store this group's members first.
  await storeGroupMembers(t, orgId, group)
  await t.all(
    `INSERT INTO group_places (place_id, group_id, role, admin) VALUES ($1, $2, $3, $4)
     ON CONFLICT (place_id, group_id) DO UPDATE SET role = excluded.role, admin = excluded.admin`,
    [teamOrFolderId, groupId, role, admin],
  )
  return group
}

export const findGroupAccess = (db: Db, teamOrFolderId: string, groupId: string) =>
  firstRow(
    db.all<{ role: Role; admin: number }>(
      'SELECT role, admin FROM group_places WHERE place_id = $1 AND group_id = $2',
      [teamOrFolderId, groupId],
    ),
  )

export const removeGroupAccess = (t: Db, teamOrFolderId: string, groupId: string) =>
  t.all('DELETE FROM group_places WHERE place_id = $1 AND group_id = $2', [teamOrFolderId, groupId])
