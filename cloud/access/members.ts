import type { EditRequest, FileMember } from '../../src/shared/cloud/records.ts'
import { callsFor } from '../comments/comments.ts'
import { notify } from '../comments/notifications.ts'
import type { Db } from '../engines/db.ts'
import { invitationsFor, meetInvitations } from '../orgs/joining.ts'
import { raiseRights } from './revs.ts'

/** Everybody a file was given to, its owner first. */
export async function membersOf(db: Db, key: string): Promise<FileMember[]> {
  const [owner] = await db.all<{ email: string; id: string; name: string; picture: string }>(
    'SELECT u.email, u.id, u.name, u.picture FROM files f JOIN users u ON u.id = f.owner_id WHERE f.key = $1',
    [key],
  )
  const members = await db.all<{
    email: string
    user_id: string | null
    role: 'editor' | 'viewer'
    /** The address as its account writes it: people find themselves by it. */
    account_email: string | null
    name: string | null
    picture: string | null
  }>(
    `SELECT m.email, m.user_id, m.role, u.email AS account_email, u.name, u.picture
     FROM members m LEFT JOIN users u ON u.id = m.user_id WHERE m.file_key = $1 ORDER BY m.created_at, m.email`,
    [key],
  )
  return [
    ...(owner
      ? [
          {
            email: owner.email,
            userId: owner.id,
            name: owner.name,
            picture: owner.picture,
            role: 'owner' as const,
            pending: false,
          },
        ]
      : []),
    ...members.map((member) => ({
      email: member.account_email ?? member.email,
      userId: member.user_id,
      name: member.name ?? '',
      picture: member.picture ?? '',
      role: member.role,
      pending: member.user_id === null,
    })),
  ]
}

/** Gives a file to an address, or another role to who has it. Without an account behind it, it waits. */
export async function setMember(
  t: Db,
  key: string,
  member: { email: string; userId: string | null; role: 'editor' | 'viewer'; now: number },
) {
  await t.all(
    `INSERT INTO members (file_key, email, user_id, role, created_at) VALUES ($1, $2, $3, $4, $5)
     ON CONFLICT (file_key, email) DO UPDATE
       SET role = excluded.role, user_id = COALESCE(members.user_id, excluded.user_id)`,
    [key, member.email.toLowerCase(), member.userId, member.role, member.now],
  )
  if (member.role === 'editor' && member.userId)
    await t.all('DELETE FROM edit_requests WHERE file_key = $1 AND user_id = $2', [key, member.userId])
}

interface Invited {
  file_key: string
  role: string
  created_at: number
}

/**
 * Lets the invitations of an address count for its account. Only once the address is confirmed, or whoever types
 * somebody else's at sign-up gets their files. Where it answers true, `tellRights` of the person follows.
 */
export async function joinInvited(t: Db, userId: string, email: string, now: number): Promise<boolean> {
  const joined = await t.all<Invited>(
    'UPDATE members SET user_id = $1 WHERE email = $2 AND user_id IS NULL RETURNING file_key, role, created_at',
    [userId, email.toLowerCase()],
  )
  const players = await t.all<Invited>(
    `UPDATE prototype_members SET user_id = $1 WHERE email = $2 AND user_id IS NULL
     RETURNING file_key, 'viewer' AS role, created_at`,
    [userId, email.toLowerCase()],
  )
  const isExpected = await meetInvitations(t, userId, email.toLowerCase(), now)
  for (const news of await invitationsFor(t, { email: email.toLowerCase() })) await notify(t, news, now)
  // the bell lists the way there: a letter that was read elsewhere has none
  for (const { file_key: fileKey, role, created_at } of [...joined, ...players]) {
    const [file] = await t.all<{ owner_id: string }>(
      'SELECT owner_id FROM files WHERE key = $1 AND deleted_at IS NULL',
      [fileKey],
    )
    if (file) await notify(t, { userId, kind: 'invite', actorId: file.owner_id, fileKey, role }, created_at)
  }
  for (const { file_key: fileKey } of joined)
    for (const { actorId, threadId, at } of await callsFor(t, fileKey, email.toLowerCase()))
      await notify(t, { userId, kind: 'mention', actorId, fileKey, threadId }, at)
  const any = joined.length + players.length > 0 || isExpected
  if (any) await raiseRights(t, `user:${userId}`)
  return any
}

/** Who asks to edit, the longest waiting first. */
export const requestsOf = (db: Db, key: string) =>
  db.all<EditRequest>(
    `SELECT u.id AS "userId", u.email, u.name, u.picture FROM edit_requests r JOIN users u ON u.id = r.user_id
     WHERE r.file_key = $1 ORDER BY r.at, u.id`,
    [key],
  )
