import type { EditRequest, FileMember } from '../../src/shared/cloud/records.ts'
import { mentionsOf } from '../comments/comments.ts'
import { storeOrMergeNotification } from '../comments/notifications.ts'
import type { Db } from '../engines/db.ts'
import { applyInvitations, createInvitationNotifications } from '../orgs/org-membership.ts'
import { markRightsChanged } from './rights-changes.ts'

/** Returns a file's owner, followed by its members and invited people. */
export async function membersOf(db: Db, fileKey: string): Promise<FileMember[]> {
  const [owner] = await db.all<{ email: string; id: string; name: string; picture: string }>(
    'SELECT u.email, u.id, u.name, u.picture FROM files f JOIN users u ON u.id = f.owner_id WHERE f.key = $1',
    [fileKey],
  )
  const members = await db.all<{
    email: string
    user_id: string | null
    role: 'editor' | 'viewer'
    /** The email address as it is written in the account. Clients compare it with their own. */
    account_email: string | null
    name: string | null
    picture: string | null
  }>(
    `SELECT m.email, m.user_id, m.role, u.email AS account_email, u.name, u.picture
     FROM members m LEFT JOIN users u ON u.id = m.user_id WHERE m.file_key = $1 ORDER BY m.created_at, m.email`,
    [fileKey],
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

/**
 * Adds a member to a file, or changes the member's role. If no account has this email address yet, the invitation waits
 * for one.
 */
export async function setMember(
  t: Db,
  fileKey: string,
  member: { email: string; userId: string | null; role: 'editor' | 'viewer'; now: number },
) {
  await t.all(
    `INSERT INTO members (file_key, email, user_id, role, created_at) VALUES ($1, $2, $3, $4, $5)
     ON CONFLICT (file_key, email) DO UPDATE
       SET role = excluded.role, user_id = COALESCE(members.user_id, excluded.user_id)`,
    [fileKey, member.email.toLowerCase(), member.userId, member.role, member.now],
  )
  if (member.role === 'editor' && member.userId)
    await t.all('DELETE FROM edit_requests WHERE file_key = $1 AND user_id = $2', [fileKey, member.userId])
}

interface Invitation {
  file_key: string
  role: string
  created_at: number
}

/**
 * Gives an account all invitations that were sent to its email address. Call this only after the address was confirmed:
 * otherwise, anyone could sign up with another user's address and get their files. If it returns true, call
 * `recheckRights` for the user afterwards.
 */
export async function claimInvitations(t: Db, userId: string, email: string, now: number): Promise<boolean> {
  const joined = await t.all<Invitation>(
    'UPDATE members SET user_id = $1 WHERE email = $2 AND user_id IS NULL RETURNING file_key, role, created_at',
    [userId, email.toLowerCase()],
  )
  const players = await t.all<Invitation>(
    `UPDATE prototype_members SET user_id = $1 WHERE email = $2 AND user_id IS NULL
     RETURNING file_key, 'viewer' AS role, created_at`,
    [userId, email.toLowerCase()],
  )
  const isExpected = await applyInvitations(t, userId, email.toLowerCase(), now)
  for (const news of await createInvitationNotifications(t, { email: email.toLowerCase() }))
    await storeOrMergeNotification(t, news, now)
  // Add the invitations to the user's notifications, because the email with the link may have been read on another
  // device.
  for (const { file_key: fileKey, role, created_at } of [...joined, ...players]) {
    const [file] = await t.all<{ owner_id: string }>(
      'SELECT owner_id FROM files WHERE key = $1 AND deleted_at IS NULL',
      [fileKey],
    )
    if (file)
      await storeOrMergeNotification(
        t,
        { userId, kind: 'invite', actorId: file.owner_id, fileKey, role },
        created_at,
      )
  }
  for (const { file_key: fileKey } of joined)
    for (const { actorId, threadId, at } of await mentionsOf(t, fileKey, email.toLowerCase()))
      await storeOrMergeNotification(t, { userId, kind: 'mention', actorId, fileKey, threadId }, at)
  const any = joined.length + players.length > 0 || isExpected
  if (any) await markRightsChanged(t, `user:${userId}`)
  return any
}

/** Returns the users who have asked for permission to edit a file, the oldest request first. */
export const editRequestsOf = (db: Db, fileKey: string) =>
  db.all<EditRequest>(
    `SELECT u.id AS "userId", u.email, u.name, u.picture FROM edit_requests r JOIN users u ON u.id = r.user_id
     WHERE r.file_key = $1 ORDER BY r.at, u.id`,
    [fileKey],
  )
