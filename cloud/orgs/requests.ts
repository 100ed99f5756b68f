import type { GuestRequest } from '../../src/shared/cloud/orgs/records.ts'
import { setMember } from '../access/members.ts'
import { raiseRights } from '../access/revs.ts'
import { userByEmail } from '../accounts/users.ts'
import type { Db } from '../engines/db.ts'
import { enterAsGuest } from './joining.ts'
import { setFolderMember, setTeamMember } from './members.ts'

/** An invitation of somebody from outside that waits for an admin, with what they are to join. */
export type AskedGuest = GuestRequest & { resource: GuestRequest['resource'] & { id?: string } }

/** Lets in whom an admin just approved, to what they were invited to. */
export async function joinAsked(
  t: Db,
  orgId: string,
  { email, role, resource }: AskedGuest,
  now: number,
): Promise<void> {
  const { type, id } = resource
  if (!id) return
  const address = email.toLowerCase()
  await enterAsGuest(t, orgId, address)
  // a smaller seat would make "can edit" a promise that nothing keeps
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
  // it went where this organisation's admins decide nothing
  if (there.length === 0) return
  const account = await userByEmail(t, address)
  await setMember(t, id, { email: address, userId: account?.confirmed_at ? account.id : null, role, now })
  await raiseRights(t, `file:${id}`)
}
