/*
 * Reads branches from the database and creates them. A branch is a file of its own whose
 * `main_key` names its main file, plus a row in `branches` with its status, base and review. Reads
 * go through one shared query, whose rows `toBranch` turns into the records that clients get.
 * Creation runs in a single transaction that checks the request, adds the file, its image entries
 * and the branch, and marks the starting point in the main file's history.
 */
import type { Branch } from '../../src/shared/cloud/records.ts'
import type { BranchReview } from '../../src/shared/store/branches.ts'
import type { FileRow } from '../access/access.ts'
import { requireQuota } from '../accounts/quotas.ts'
import type { Caller } from '../accounts/sessions.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { addVersion, lastSeqOf } from '../files/versions.ts'
import { notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'

export interface BranchRow {
  key: string
  created_by: string
  created_at: number
  status: 'active' | 'archived' | 'merged'
  /**
   * The number of the main file's change on which the branch is based. Updating the branch from
   * its main file moves it forward.
   */
  base_seq: number
  archived_at: number | null
  merged_at: number | null
  merged_by: string | null
  merge_version: string | null
  review: string | null
  /**
   * The last three fields aren't columns of `branches`: they are joined from the branch's file and
   * its creator.
   */
  main_key: string
  name: string
  creator: string | null
}

/**
 * The left join keeps branches whose creator has no user row, with `creator` as null. Callers
 * append their own WHERE clause.
 */
const BRANCH_QUERY = `SELECT b.*, f.main_key, f.name, u.name AS creator FROM branches b JOIN files f ON f.key = b.key
  LEFT JOIN users u ON u.id = b.created_by`

/**
 * The review is stored as JSON text, and null means that none was requested.
 */
export const reviewOf = ({ review }: Pick<BranchRow, 'review'>): BranchReview | null =>
  review === null ? null : JSON.parse(review)

/**
 * `baseSeq` and `mainSeenSeq` both come from `base_seq`, the one number that is stored.
 */
export const toBranch = (row: BranchRow): Branch => ({
  mainKey: row.main_key,
  branchKey: row.key,
  name: row.name,
  createdBy: { id: row.created_by, name: row.creator },
  createdAt: row.created_at,
  status: row.status,
  baseSeq: row.base_seq,
  mainSeenSeq: row.base_seq,
  archivedAt: row.archived_at,
  mergedAt: row.merged_at,
  mergedBy: row.merged_by,
  mergeVersionId: row.merge_version,
  review: reviewOf(row),
})

/**
 * Also finds branches whose file is deleted, unlike `branchesOf`. Within a transaction, pass its
 * `t`, so that rows it has just written are found.
 */
export async function requireBranch(db: Db, branchKey: string): Promise<BranchRow> {
  const row = await firstRow(db.all<BranchRow>(`${BRANCH_QUERY} WHERE b.key = $1`, [branchKey]))
  if (!row) throw notFound()
  return row
}

/**
 * Returns a file's branches for one tab of the list, the newest first. Branches whose creation was interrupted are left
 * out.
 */
export async function branchesOf(
  db: Db,
  mainFileKey: string,
  tab: 'active' | 'archived' | 'yours',
  userId: string,
): Promise<Branch[]> {
  const rows = await db.all<BranchRow>(
    `${BRANCH_QUERY} WHERE f.main_key = $1 AND f.deleted_at IS NULL
       AND EXISTS (SELECT 1 FROM branch_bases base WHERE base.branch = b.key) ORDER BY b.created_at DESC, b.key`,
    [mainFileKey],
  )
  // "Yours" shows the user's branches in every status. The other two tabs split the rest by
  // whether the status is active, so a merged branch appears under "archived": both comparisons
  // are false, and therefore equal.
  const isShown = ({ status, created_by }: BranchRow) =>
    tab === 'yours' ? created_by === userId : (status === 'active') === (tab === 'active')
  return rows.filter(isShown).map(toBranch)
}

/** Creates a branch. Repeating the request, for example after its response got lost, changes nothing. */
export const registerBranch = (
  service: Service,
  { user, session }: Caller,
  main: FileRow,
  { branchKey, name, baseSeq }: { branchKey: string; name: string; baseSeq: number },
): Promise<{ branch: Branch; mainVersionId: string }> =>
  service.db.tx(async (t) => {
    if (main.main_key !== null) throw new Refusal('invalid', "A branch can't have branches of its own")
    const known = await firstRow(t.all<FileRow>('SELECT * FROM files WHERE key = $1', [branchKey]))
    if (known) {
      // A repeated request is accepted only if the key belongs to a branch of the same main file,
      // made by the same user and not deleted. For a file elsewhere, `branch` is null, so the
      // comparison below fails and the key counts as taken.
      const branch = known.main_key === main.key ? await requireBranch(t, branchKey) : null
      if (branch?.created_by !== user.id || known.deleted_at !== null)
        throw new Refusal('taken', 'Another file has this key')
      // Looks for the version that the first request added at the end of this function, by the
      // same number and title.
      const [version] = await t.all<{ id: string }>(
        "SELECT id FROM versions WHERE room = $1 AND kind = 'branch' AND seq = $2 AND title = $3 ORDER BY at DESC",
        [main.key, branch.base_seq, branch.name],
      )
      return { branch: toBranch(branch), mainVersionId: version?.id ?? '' }
    }
    // A branch can start at the main file's last stored change or an earlier one. If the last is
    // 7, then 7 is accepted and 8 is refused.
    if (baseSeq > (await lastSeqOf(t, main.key)))
      throw new Refusal('invalid', 'The main file isn’t there yet', { field: 'baseSeq' })
    // The branch belongs to the main file's owner, so it counts towards that owner's quota even if
    // someone else creates it.
    await requireQuota(service, t, main.owner_id, 'shared_files', 1)
    const now = service.now()
    await t.all(
      `INSERT INTO files (key, owner_id, family, main_key, name, editor_type, upload_installation, created_at,
         updated_at, org_id, folder_id) VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $8, $9, $10)`,
      [
        branchKey,
        main.owner_id,
        main.family,
        main.key,
        name,
        main.editor_type,
        session.installation,
        now,
        main.org_id,
        main.folder_id,
      ],
    )
    // The new rows point to the same stored objects, so the images themselves aren't copied.
    await t.all(
      `INSERT INTO file_blobs (file_key, sha1, object, size)
       SELECT $1, sha1, object, size FROM file_blobs WHERE file_key = $2`,
      [branchKey, main.key],
    )
    // Checked with 0 because the rows above are already in the transaction. Exceeding the quota
    // throws, which undoes them.
    await requireQuota(service, t, main.owner_id, 'storage_bytes', 0)
    await t.all(
      "INSERT INTO branches (key, created_by, created_at, status, base_seq) VALUES ($1, $2, $3, 'active', $4)",
      [branchKey, user.id, now, baseSeq],
    )
    const version = await addVersion(service, t, main.key, baseSeq, user, { kind: 'branch', title: name })
    return { branch: toBranch(await requireBranch(t, branchKey)), mainVersionId: version.id }
  })
