import { markRightsToOwnFilesChanged, recheckRights } from '../access/rights-changes.ts'
import { notifyCommentsChanged } from '../access/room-notices.ts'
import type { Db } from '../engines/db.ts'
import { deletePreviews } from '../files/previews.ts'
import { removeFromAllOrgs } from '../orgs/run-org-rules.ts'
import type { Service } from '../service.ts'
import { printSetupCodeIfNeeded } from './operators.ts'
import { anonymizeSessions, closeEndedSockets } from './sessions.ts'

const NOTIFICATION_TABLES = ['notifications', 'notification_prefs', 'comment_reads']

/**
 * Deletes a user's comments and reactions, and returns the files that contained them. A comment to which others have
 * replied is only emptied, so that the replies stay.
 */
async function deleteComments(t: Db, userId: string): Promise<Set<string>> {
  const rows = await t.all<{ file_key: string }>(
    'SELECT DISTINCT file_key FROM comments WHERE user_id = $1 UNION SELECT file_key FROM comment_reactions WHERE user_id = $1',
    [userId],
  )
  await t.all('DELETE FROM comment_reactions WHERE user_id = $1', [userId])
  const others = `SELECT 1 FROM comments o WHERE o.file_key = comments.file_key AND o.thread_id = comments.id
    AND o.user_id <> $1`
  await t.all(
    `UPDATE comments SET message = '', meta = NULL, mentions = '[]'
     WHERE user_id = $1 AND id = thread_id AND EXISTS (${others})`,
    [userId],
  )
  await t.all(`DELETE FROM comments WHERE user_id = $1 AND NOT (id = thread_id AND EXISTS (${others}))`, [
    userId,
  ])
  return new Set(rows.map(({ file_key }) => file_key))
}

/**
 * Deletes a user's account, with the files that the user owns and all of the user's comments. Files in organisations
 * and the user's changes to other users' files are kept.
 */
export async function deleteUser(service: Service, userId: string): Promise<void> {
  const { ended, scopes, commented } = await service.db.tx(async (t) => {
    const scopes = await markRightsToOwnFilesChanged(t, userId)
    // Do this first, so that the user's files in organisations aren't deleted.
    await removeFromAllOrgs(service, t, userId)
    await t.all('UPDATE files SET deleted_at = $2 WHERE owner_id = $1 AND deleted_at IS NULL', [
      userId,
      service.now(),
    ])
    await deletePreviews(t, 'user_id', userId)
    const commented = await deleteComments(t, userId)
    const own = [
      'members',
      'edit_requests',
      'opened',
      'api_tokens',
      'quotas',
      'codes',
      ...NOTIFICATION_TABLES,
    ]
    for (const table of own) await t.all(`DELETE FROM ${table} WHERE user_id = $1`, [userId])
    // Keep the device's entry without a user, because other accounts may use the same device.
    await t.all(`UPDATE devices SET user_id = '' WHERE user_id = $1`, [userId])
    const ended = await anonymizeSessions(t, userId)
    await t.all('DELETE FROM users WHERE id = $1', [userId])
    return { ended, scopes, commented }
  })
  closeEndedSockets(service, ended)
  for (const key of commented) notifyCommentsChanged(service, key)
  for (const scope of [...scopes, `user:${userId}` as const]) recheckRights(service, scope)
  await printSetupCodeIfNeeded(service)
}
