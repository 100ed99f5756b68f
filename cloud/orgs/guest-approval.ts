import type { GuestRequest } from '../../src/shared/cloud/orgs/records.ts'
import { setMember } from '../access/members.ts'
import { markRightsChanged } from '../access/rights-changes.ts'
import { userByEmail } from '../accounts/users.ts'
import type { Db } from '../engines/db.ts'
import { activateInvitedGuest } from './org-membership.ts'
import { setFolderMember, setTeamMember } from './team-members.ts'

/**
 * An invitation of a guest that an admin must still approve. `resource` is the team, folder or file to which the guest
 * is invited.
 */
export type PendingGuest = GuestRequest & { resource: GuestRequest['resource'] & { id?: string } }

/** Gives a guest access to the team, folder or file to which they were invited, after an admin has approved them. */
export async function addApprovedGuest(
  t: Db,
  orgId: string,
  { email, role, resource }: PendingGuest,
  now: number,
): Promise<void> {
  const { type, id } = resource
  if (!id) return
  const address = email.toLowerCase()
  await activateInvitedGuest(t, orgId, address)
  // Guests who may edit need a seat that includes editing.
  if (role === 'editor')
    await t.all(
      "UPDATE org_people SET seat = 'full' WHERE org_id = $1 AND email = $2 AND role = 'guest' AND seat = 'view'",
      [orgId, address],
    )
  if (type === 'team') return void (await setTeamMember(t, id, address, { role, admin: false }))
  if (type === 'project') return void (await setFolderMember(t, id, address, role))
  const there = await t.all('SELECT key FROM files WHERE key = $1 AND org_id = $2 AND deleted_at IS NULL', [
    id,
    orgId,
  ])
  // If the file was deleted or has left the organisation, its admins can no longer give access to it.
  if (there.length === 0) return
  const account = await userByEmail(t, address)
  await setMember(t, id, { email: address, userId: account?.confirmed_at ? account.id : null, role, now })
  await markRightsChanged(t, `file:${id}`)
}
