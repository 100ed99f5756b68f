import { claimInvitations } from '../access/members.ts'
import { markRightsChanged } from '../access/rights-changes.ts'
import type { Db } from '../engines/db.ts'
import { readStatePart } from './org-state.ts'

/**
 * The tables that list people of an organisation by email address. `place` is the column with the ID of their
 * organisation, user group, team or folder. `where` selects the rows of one organisation.
 */
const ORG_TABLES_WITH_EMAIL: [table: string, place: string, where: string][] = [
  ['org_people', 'org_id', 'org_id = $1'],
  ['group_people', 'group_id', 'org_id = $1'],
  ['team_members', 'team_id', 'team_id IN (SELECT id FROM teams WHERE org_id = $1)'],
  [
    'folder_members',
    'folder_id',
    'folder_id IN (SELECT f.id FROM folders f JOIN teams t ON t.id = f.team_id WHERE t.org_id = $1)',
  ],
]
/** The tables that contain an account's email address but belong to no organisation */
const ACCOUNT_TABLES_WITH_EMAIL = ['members', 'prototype_members']

/** Changes a member's email address. Returns false if the new address is in use, or if the person is a guest. */
export async function changeEmailIfFree(
  t: Db,
  orgId: string,
  oldEmail: string,
  newEmail: string,
  now: number,
): Promise<boolean> {
  const taken = [
    // Refuse the change if the old address belongs to a guest. Such changes come from the identity provider, but only
    // admins may change guests.
    ...(await t.all("SELECT email FROM org_people WHERE org_id = $1 AND email = $2 AND role = 'guest'", [
      orgId,
      oldEmail,
    ])),
    ...(await t.all('SELECT email FROM org_people WHERE org_id = $1 AND email = $2', [orgId, newEmail])),
    ...(await t.all('SELECT id FROM users WHERE lower(email) = $1', [newEmail])),
  ]
  if (taken.length > 0) return false
  await changeEmailInOrg(t, orgId, oldEmail, newEmail)
  const [account] = await t.all<{ id: string }>(
    `UPDATE users SET email = $3 WHERE lower(email) = $2
       AND id IN (SELECT user_id FROM org_people WHERE org_id = $1 AND email = $3) RETURNING id`,
    [orgId, oldEmail, newEmail],
  )
  if (!account) return true
  // The user's other organisations contain this email address too.
  const others = await t.all<{ org_id: string }>(
    'SELECT org_id FROM org_people WHERE user_id = $1 AND email = $2',
    [account.id, oldEmail],
  )
  for (const { org_id } of others) await changeEmailInOrg(t, org_id, oldEmail, newEmail)
  for (const table of ACCOUNT_TABLES_WITH_EMAIL) {
    // If the new address was invited to the same file, delete that invitation. The row of the account is kept.
    await t.all(
      `DELETE FROM ${table} WHERE email = $3 AND user_id IS NULL
         AND file_key IN (SELECT file_key FROM ${table} WHERE user_id = $1 AND email = $2)`,
      [account.id, oldEmail, newEmail],
    )
    await t.all(`UPDATE ${table} SET email = $3 WHERE user_id = $1 AND email = $2`, [
      account.id,
      oldEmail,
      newEmail,
    ])
  }
  await claimInvitations(t, account.id, newEmail, now)
  await markRightsChanged(t, `user:${account.id}`)
  return true
}

async function changeEmailInOrg(t: Db, orgId: string, oldEmail: string, newEmail: string): Promise<void> {
  for (const [table, place, where] of ORG_TABLES_WITH_EMAIL) {
    // If the new address is in the same team, folder or group, delete that row. The person keeps the role of the old
    // address.
    await t.all(
      `DELETE FROM ${table} WHERE ${where} AND email = $3
         AND ${place} IN (SELECT ${place} FROM ${table} WHERE ${where} AND email = $2)`,
      [orgId, oldEmail, newEmail],
    )
    await t.all(`UPDATE ${table} SET email = $3 WHERE ${where} AND email = $2`, [orgId, oldEmail, newEmail])
  }
  const groups = await readStatePart(t, orgId, 'groups')
  const theirs = groups.flatMap(({ members }) =>
    members.filter(({ email }) => email.toLowerCase() === oldEmail),
  )
  if (theirs.length === 0) return
  for (const member of theirs) member.email = newEmail
  await t.all("UPDATE org_parts SET value = $2 WHERE org_id = $1 AND part = 'groups'", [
    orgId,
    JSON.stringify(groups),
  ])
}
