import type { GuestRequest } from '../../src/shared/cloud/orgs/records.ts'
import type { Db } from '../engines/db.ts'
import { setFolderMember, setTeamMember } from './members.ts'

/** An invitation of somebody from outside that waits for an admin, with what they are to join. */
export type AskedGuest = GuestRequest & { resource: GuestRequest['resource'] & { id?: string } }

/** Lets in whom an admin just approved, to what they were invited to. */
export async function joinAsked(t: Db, { email, role, resource }: AskedGuest): Promise<void> {
  if (!resource.id) return
  const address = email.toLowerCase()
  if (resource.type === 'team') await setTeamMember(t, resource.id, address, { role, admin: false })
  else if (resource.type === 'project') await setFolderMember(t, resource.id, address, role)
}
