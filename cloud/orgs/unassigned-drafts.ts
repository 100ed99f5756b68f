/*
 * Lists, hands over and deletes files whose `left_by` is set, which is the mark of a draft without
 * an owner. Listing groups them by the person stored as JSON in that column. The returned files
 * can then be passed to the move or delete function, which use only their keys. Moving either
 * gives the files a new owner and clears the mark, or puts them in a folder.
 */
import type { OrgFile, UnassignedDrafts } from '../../src/shared/cloud/orgs/records.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import type { Caller } from '../accounts/sessions.ts'
import { firstRow } from '../engines/db.ts'
import { notFound, Refusal } from '../refusal.ts'
import { randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'
import { findOrgFiles, moveFileTo, requireWritableLocation } from './org-files.ts'
import { requireTeam } from './teams.ts'

/** Returns the drafts of people who were removed from the organisation, grouped by their former owners. */
export async function listUnassignedDraftsByOwner(
  service: Service,
  caller: Caller,
  orgId: string,
): Promise<UnassignedDrafts[]> {
  const files = await findOrgFiles(
    service,
    caller,
    'f.org_id = $2 AND f.left_by IS NOT NULL',
    [orgId],
    () => ({
      role: 'editor',
      manages: true,
    }),
  )
  // The owner is read separately and joined to the files by key.
  const rows = await service.db.all<{ key: string; left_by: string }>(
    'SELECT key, left_by FROM files WHERE org_id = $1 AND left_by IS NOT NULL',
    [orgId],
  )
  const leftBy = new Map(
    rows.map(({ key, left_by }) => [key, JSON.parse(left_by) as UnassignedDrafts['owner']]),
  )
  const byOwner = new Map<string, UnassignedDrafts>()
  for (const file of files) {
    const owner = leftBy.get(file.key)
    // A file whose mark was cleared between the two queries has no entry here and is left out.
    if (!owner) continue
    const entry = byOwner.get(owner.id) ?? { owner, files: [] }
    byOwner.set(owner.id, entry)
    entry.files.push({ ...file, ownerId: owner.id, ownerName: owner.name })
  }
  // The person removed last comes first: `removedAt` 200 is listed before 100.
  return [...byOwner.values()].sort((a, b) => b.owner.removedAt - a.owner.removedAt)
}

/** Name of the folder that receives the drafts of removed people, if an admin has chosen only a team for them */
const NEW_FOLDER_NAME = 'Drafts'

/**
 * If several targets are given, `userId` wins over `projectId`, and `projectId` over `teamId`.
 */
export async function moveUnassignedDrafts(
  service: Service,
  caller: Caller,
  orgId: string,
  files: readonly OrgFile[],
  target: { teamId?: string | null; projectId?: string | null; userId?: string },
): Promise<void> {
  const { db } = service
  if (target.userId) {
    const person = await firstRow(
      db.all('SELECT email FROM org_people WHERE org_id = $1 AND user_id = $2', [orgId, target.userId]),
    )
    if (!person) throw notFound()
    // Each file has its own transaction, so if one fails, the files before it keep their new
    // owner.
    for (const { key } of files) {
      await db.tx(async (t) => {
        await t.all('UPDATE files SET owner_id = $2, left_by = NULL WHERE key = $1 OR main_key = $1', [
          key,
          target.userId ?? '',
        ])
        await markRightsChanged(t, `file:${key}`)
      })
      // Runs after the transaction has ended, so the recheck can see the new owner.
      recheckRights(service, `file:${key}`)
    }
    return
  }
  let projectId = target.projectId ?? null
  if (!projectId) {
    if (!target.teamId) throw new Refusal('invalid', 'Choose where they go', { field: 'to' })
    const team = await requireTeam(db, caller, target.teamId, 'edit')
    // An untrashed top-level folder of this name is reused, so a second move to the same team adds
    // to it.
    const known = await firstRow(
      db.all<{ id: string }>(
        'SELECT id FROM folders WHERE team_id = $1 AND parent_id IS NULL AND name = $2 AND trashed_at IS NULL',
        [team.id, NEW_FOLDER_NAME],
      ),
    )
    projectId = known?.id ?? randomCharacters(20)
    if (!known)
      await db.all(
        `INSERT INTO folders (id, team_id, name, access, created_at) VALUES ($1, $2, $3, 'inherited', $4)`,
        [projectId, team.id, NEW_FOLDER_NAME, service.now()],
      )
  }
  const place = await requireWritableLocation(db, caller, { orgId, projectId })
  for (const { key } of files) await moveFileTo(db, key, place, service.now())
}

/**
 * Rows stay in the table and only get a deletion time, as do rows whose `main_key` is the file's
 * key.
 */
export async function deleteUnassignedDrafts({ db, now }: Service, files: readonly OrgFile[]): Promise<void> {
  for (const { key } of files) {
    await db.all('UPDATE files SET deleted_at = $2 WHERE key = $1 OR main_key = $1', [key, now()])
    await markRightsChanged(db, `file:${key}`)
  }
}
