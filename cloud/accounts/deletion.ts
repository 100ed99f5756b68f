import { raiseOwned, tellRights } from '../access/revs.ts'
import { dropPreviews } from '../files/previews.ts'
import { leaveOrgs } from '../orgs/rules.ts'
import type { Service } from '../service.ts'
import { replaceOperator } from './operators.ts'
import { endSessions, tellEnded } from './sessions.ts'

const BELL = ['notifications', 'notification_prefs', 'comment_reads']

/** Deletes an account with its own files. What it made in organisations and in other people's files stays. */
export async function deleteUser(service: Service, userId: string): Promise<void> {
  const { ended, scopes } = await service.db.tx(async (t) => {
    const scopes = await raiseOwned(t, userId)
    // first: what they made in an organisation stays there
    await leaveOrgs(service, t, userId)
    await t.all('UPDATE files SET deleted_at = $2 WHERE owner_id = $1 AND deleted_at IS NULL', [
      userId,
      service.now(),
    ])
    await dropPreviews(t, 'user_id', userId)
    const own = ['members', 'edit_requests', 'opened', 'api_tokens', 'quotas', 'codes', ...BELL]
    for (const table of own) await t.all(`DELETE FROM ${table} WHERE user_id = $1`, [userId])
    // the computer keeps its number: it may belong to other accounts too
    await t.all(`UPDATE devices SET user_id = '' WHERE user_id = $1`, [userId])
    const ended = await endSessions(t, userId)
    await t.all('DELETE FROM users WHERE id = $1', [userId])
    return { ended, scopes }
  })
  tellEnded(service, ended)
  for (const scope of [...scopes, `user:${userId}` as const]) tellRights(service, scope)
  await replaceOperator(service)
}
