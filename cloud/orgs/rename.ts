/*
 * Moves a person of an organisation to a new email address wherever the old one is stored. It
 * first checks for conflicts and returns false before anything is written. Then it changes the
 * organisation's tables and its groups, and last the person's account with its rows in other
 * places. Both addresses must come in lower case, since they are compared with `lower(email)`.
 */
import { joinInvited } from '../access/members.ts'
import { raiseRights } from '../access/revs.ts'
import type { Db } from '../engines/db.ts'
import { partOf } from './desk.ts'

/** Where people of an organisation are kept by their address. */
const OF_ORG: [table: string, where: string][] = [
  ['org_people', 'org_id = $1'],
  ['group_people', 'org_id = $1'],
  ['team_members', 'team_id IN (SELECT id FROM teams WHERE org_id = $1)'],
  [
    'folder_members',
    'folder_id IN (SELECT f.id FROM folders f JOIN teams t ON t.id = f.team_id WHERE t.org_id = $1)',
  ],
]
/** Where accounts are, besides. */
const OF_ACCOUNT: [table: string, place: string][] = [
  ['members', 'file_key'],
  ['prototype_members', 'file_key'],
  ['org_people', 'org_id'],
]

/** Somebody of an organisation has another address from now on. Says no where that one is taken. */
export async function renamePerson(t: Db, orgId: string, from: string, to: string): Promise<boolean> {
  const taken = [
    // guests are an admin's to change
    ...(await t.all("SELECT email FROM org_people WHERE org_id = $1 AND email = $2 AND role = 'guest'", [
      orgId,
      from,
    ])),
    ...(await t.all('SELECT email FROM org_people WHERE org_id = $1 AND email = $2', [orgId, to])),
    ...(await t.all('SELECT id FROM users WHERE lower(email) = $1', [to])),
  ]
  if (taken.length > 0) return false
  for (const [table, where] of OF_ORG)
    await t.all(`UPDATE ${table} SET email = $3 WHERE ${where} AND email = $2`, [orgId, from, to])
  const groups = await partOf(t, orgId, 'groups')
  const theirs = groups.flatMap(({ members }) => members.filter(({ email }) => email.toLowerCase() === from))
  // Changes the objects inside `groups` themselves, so the whole list can be written back below.
  for (const member of theirs) member.email = to
  if (theirs.length > 0)
    await t.all("UPDATE org_parts SET value = $2 WHERE org_id = $1 AND part = 'groups'", [
      orgId,
      JSON.stringify(groups),
    ])
  // Works only after the loop above, because it looks for the person under the new address.
  // Someone invited without an account matches no row, and the renaming ends there.
  const [account] = await t.all<{ id: string }>(
    `UPDATE users SET email = $3 WHERE lower(email) = $2
       AND id IN (SELECT user_id FROM org_people WHERE org_id = $1 AND email = $3) RETURNING id`,
    [orgId, from, to],
  )
  if (!account) return true
  for (const [table, place] of OF_ACCOUNT) {
    // invited by both addresses: once is enough
    await t.all(
      `DELETE FROM ${table} WHERE email = $3 AND user_id IS NULL
         AND ${place} IN (SELECT ${place} FROM ${table} WHERE user_id = $1 AND email = $2)`,
      [account.id, from, to],
    )
    // Reaches beyond `orgId`: the account's rows for files and in other organisations get the new
    // address too.
    await t.all(`UPDATE ${table} SET email = $3 WHERE user_id = $1 AND email = $2`, [account.id, from, to])
  }
  await joinInvited(t, account.id, to)
  await raiseRights(t, `user:${account.id}`)
  return true
}
