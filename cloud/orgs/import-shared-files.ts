/*
 * Turns a user's personal shared files into organisation files. One new team with a single folder
 * is set up, the people on those files become its members, and the files are moved last, into IDs
 * that exist by then. All statements run on the database handle `t` that the caller passes in.
 */
import type { User } from '../../src/shared/cloud/records.ts'
import type { Db } from '../engines/db.ts'
import { randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'
import { moveFileTo } from './org-files.ts'
import { activateInvitedGuest } from './org-membership.ts'
import type { Org } from './orgs.ts'
import { setTeamMember } from './team-members.ts'

/**
 * Moves all files that a user has shared with others into a team of their new organisation. The people with access to
 * these files become guests of the organisation.
 */
export async function importSharedFiles(service: Service, t: Db, org: Org, user: User): Promise<void> {
  // A file with three members comes back as three rows, so `shared` repeats keys and people.
  const shared = await t.all<{ key: string; email: string; role: 'editor' | 'viewer' }>(
    `SELECT f.key, lower(m.email) AS email, m.role FROM files f JOIN members m ON m.file_key = f.key
     WHERE f.owner_id = $1 AND f.org_id IS NULL AND f.main_key IS NULL
       AND f.deleted_at IS NULL AND f.trashed_at IS NULL`,
    [user.id],
  )
  if (shared.length === 0) return
  const [team, folder, now] = [randomCharacters(20), randomCharacters(20), service.now()]
  await t.all(
    `INSERT INTO teams (id, org_id, name, visibility, org_access, owner_id, created_at)
     VALUES ($1, $2, $3, 'visible', 'none', $4, $5)`,
    [team, org.id, org.name, user.id, now],
  )
  await t.all(
    `INSERT INTO folders (id, team_id, name, access, created_at) VALUES ($1, $2, 'Shared files', 'inherited', $3)`,
    [folder, team, now],
  )
  await setTeamMember(t, team, org.email, { role: 'editor', admin: true })
  // A person gets one role for the whole team, and the higher one wins: viewer on one file and
  // editor on another gives editor.
  const people = new Map<string, 'editor' | 'viewer'>()
  for (const { email, role } of shared)
    if (email !== org.email && people.get(email) !== 'editor') people.set(email, role)
  for (const [email, role] of people) {
    // Someone who already has a row in the organisation keeps their role and seat.
    await t.all(
      `INSERT INTO org_people (org_id, email, role, seat, joined_at) VALUES ($1, $2, 'guest', $3, $4)
       ON CONFLICT (org_id, email) DO NOTHING`,
      [org.id, email, role === 'editor' ? 'full' : 'view', now],
    )
    await activateInvitedGuest(t, org.id, email)
    await setTeamMember(t, team, email, { role, admin: false })
  }
  // The set removes the repeated keys, so a file is moved once.
  for (const key of new Set(shared.map((file) => file.key)))
    await moveFileTo(t, key, { orgId: org.id, teamId: team, projectId: folder }, now)
}
