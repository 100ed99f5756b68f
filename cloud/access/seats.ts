import type { OrgRole, Seat } from '../../src/shared/cloud/orgs/records.ts'
import type { Db } from '../engines/db.ts'

/** Whether a seat (the type of licence in an organisation) allows editing a type of file. */
export const canSeatEdit = (type: 'design' | 'buzz', seat: Seat): boolean =>
  seat === 'full' || (type === 'buzz' && seat === 'collab')

/** Returns a function that says whether a user's seat allows editing a certain file of their organisation. */
export async function createSeatEditCheck(
  db: Db,
  { org_id: orgId, editor_type: type }: { org_id: string | null; editor_type: 'design' | 'buzz' },
): Promise<(userId: string) => boolean> {
  const people = await db.all<{ id: string; seat: Seat }>(
    'SELECT user_id AS id, seat FROM org_people WHERE org_id = $1 AND user_id IS NOT NULL',
    [orgId],
  )
  const lookers = new Set(people.flatMap(({ id, seat }) => (canSeatEdit(type, seat) ? [] : [id])))
  return (userId) => !lookers.has(userId)
}

/** Returns a user's role and seat in each of their organisations, by the organisation's ID. */
export async function orgMembershipsOf(
  db: Db,
  userId: string,
): Promise<Map<string, { role: OrgRole; seat: Seat }>> {
  const rows = await db.all<{ id: string; role: OrgRole; seat: Seat }>(
    'SELECT org_id AS id, role, seat FROM org_people WHERE user_id = $1',
    [userId],
  )
  return new Map(rows.map(({ id, ...place }) => [id, place]))
}

/**
 * Returns the organisations that don't allow this user to edit files elsewhere. The query searches the JSON of their
 * settings as text. That is safe because settings contain no text from users.
 */
export async function orgsForbiddingExternalEdits(db: Db, userId: string): Promise<Set<string>> {
  const rows = await db.all<{ id: string }>(
    `SELECT o.id FROM org_people p JOIN orgs o ON o.id = p.org_id AND o.deleted_at IS NULL
     WHERE p.user_id = $1 AND p.role <> 'guest' AND o.settings LIKE '%"externalContent":"restricted"%'`,
    [userId],
  )
  return new Set(rows.map(({ id }) => id))
}
