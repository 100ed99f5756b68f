/*
 * Answers requests for a file's report, with its people, place, storage and quota, and for its
 * history, one page at a time. Both replies depend on the reader: email addresses, the location,
 * the quota and other people's views are left out according to the reader's rights and settings.
 * The handlers receive `access` already worked out and use it only to decide what to show, not
 * whether the file may be opened.
 */
import { ACTIVITY_KINDS, type FileAction } from '../../src/shared/cloud/activity.ts'
import { COUNTS } from '../../src/shared/cloud/limits.ts'
import type { FileReport } from '../../src/shared/cloud/records.ts'
import type { FileRow } from '../access/access.ts'
import { canSeeEmails } from '../access/team-people.ts'
import { limitOf, usageOf } from '../accounts/quotas.ts'
import { userById } from '../accounts/users.ts'
import { type Db, placeholders } from '../engines/db.ts'
import { findFolderRole } from '../orgs/folders.ts'
import type { Service } from '../service.ts'
import type { RouteGroup } from './checked-routes.ts'

/**
 * `actor` is the name of the user, and is null if no account matches the event's `actor_id`.
 */
interface EventRow {
  id: number
  at: number
  kind: (typeof ACTIVITY_KINDS)[number]
  action: string
  actor: string | null
  detail: string | null
}

/** Registers the routes for a file's details, such as its size, and for its history. */
export const registerReports: RouteGroup = (serve, service) => {
  const { db } = service

  serve('GET /files/:key/report', async ({ access, caller }) => {
    const { file, rights } = access
    // These reads don't depend on each other, so they run together. The results must stay in the
    // order of the names on the left.
    const [owner, editor, sizes, comments, place] = await Promise.all([
      userById(db, file.owner_id),
      file.updated_by === null ? undefined : userById(db, file.updated_by),
      measureFileStorage(service, file.key),
      countCommentThreads(db, file.key),
      visibleLocationOf(db, file, caller.user.id),
    ])
    // A hidden email is an empty string, while `place` and `quota` are missing altogether when
    // they don't apply. The quota is shown only to the owner, because it describes their whole
    // account.
    return {
      key: file.key,
      role: rights.role,
      owner: owner
        ? { name: owner.name, email: canSeeEmails(access) ? owner.email : '', picture: owner.picture }
        : null,
      ...(place && { place }),
      createdAt: file.created_at,
      updatedAt: file.updated_at,
      lastEditedBy: editor?.name ?? null,
      ...sizes,
      comments,
      ...(rights.role === 'owner' ? { quota: await readOwnerQuota(service, file.owner_id) } : {}),
    }
  })

  serve('GET /files/:key/activity', async ({ params: { key }, query, caller, access }) => {
    // Without a limit the reader gets a full page. A limit of 0 or -3 becomes 1, and one above
    // `COUNTS.page` is cut to it.
    const limit = Math.min(Math.max(Number(query.limit ?? COUNTS.page), 1), COUNTS.page)
    const asked = query.kinds?.split(',')
    const reader = await userById(db, caller.user.id)
    // Filtering the known kinds, instead of using the list from the query, drops names that don't
    // exist.
    const kinds = ACTIVITY_KINDS.filter(
      // Users who don't share when they view files can't see the views of others.
      (kind) => (!asked || asked.includes(kind)) && (kind !== 'viewed' || reader?.view_history === 1),
    )
    const now = service.now()
    // This happens, for example, if only 'viewed' is asked for by a reader who doesn't share their
    // own views. The IN list below would be empty.
    if (kinds.length === 0) return { events: [], next: null, now }
    // Reads one row more than the limit, to learn whether another page follows. Views by users who
    // don't share theirs are left out here, and so are views without an account, because their
    // `view_history` is NULL. The kinds start at $4, after the three fixed parameters.
    const rows = await db.all<EventRow>(
      `SELECT e.id, e.at, e.kind, e.action, u.name AS actor, e.detail
       FROM file_activity e LEFT JOIN users u ON u.id = e.actor_id
       WHERE e.file_key = $1 AND e.id < $2 AND (e.kind <> 'viewed' OR u.view_history = 1)
         AND e.kind IN ${placeholders(kinds.length, 4)}
       ORDER BY e.id DESC LIMIT $3`,
      [key, Number(query.cursor ?? 0) || Number.MAX_SAFE_INTEGER, limit + 1, ...kinds],
    )
    // The event itself stays visible and only its detail is removed. This goes by the action, so
    // the detail of a transfer is hidden even if it holds a name.
    const isHidden = ({ action }: EventRow) => !canSeeEmails(access) && ACTIONS_WITH_EMAILS.has(action)
    const events = rows.slice(0, limit).map((row) => ({
      ...row,
      id: String(row.id),
      detail: isHidden(row) ? null : row.detail,
    }))
    // The cursor is the last event returned, not the extra row. With a limit of 2 and the ids 9, 7
    // and 4, the page holds 9 and 7 and `next` is 7. The next page asks for ids below 7 and starts
    // with 4.
    return { events, next: rows.length > limit ? rows[limit - 1].id : null, now }
  })
}

/** Actions whose details contain an email address */
const ACTIONS_WITH_EMAILS: ReadonlySet<string> = new Set<FileAction>(['invited', 'removed', 'transferred'])

/**
 * The first comment of a thread has the thread's id, so replies aren't counted.
 * `COUNT(resolved_at)` skips NULL: with 5 threads of which 2 are resolved, `open` is 3.
 */
async function countCommentThreads(db: Db, fileKey: string): Promise<FileReport['comments']> {
  const [counts] = await db.all<FileReport['comments']>(
    `SELECT COUNT(*) AS threads, COUNT(*) - COUNT(resolved_at) AS open
     FROM comments WHERE file_key = $1 AND id = thread_id`,
    [fileKey],
  )
  return counts
}

/**
 * Returns the names of a file's organisation, team and folder. Returns null for users who have the file only by a link
 * or invitation, because the team and folder may be hidden from them.
 */
async function visibleLocationOf(db: Db, file: FileRow, userId: string): Promise<FileReport['place'] | null> {
  if (!file.org_id || (file.folder_id && !(await findFolderRole(db, userId, file.folder_id)))) return null
  // A file of an organisation that lies in no folder has no folder role to check, so only its
  // owner sees the location.
  if (!file.folder_id && file.owner_id !== userId) return null
  // The joins keep the organisation's row if there is no folder. The team and folder names are
  // then null.
  const [names] = await db.all<{ org: string; team: string | null; project: string | null }>(
    `SELECT o.name AS org, t.name AS team, d.name AS project FROM orgs o
     LEFT JOIN folders d ON d.id = $2 LEFT JOIN teams t ON t.id = d.team_id WHERE o.id = $1`,
    [file.org_id, file.folder_id],
  )
  return names ? { kind: 'org', orgName: names.org, teamName: names.team, projectName: names.project } : null
}

/**
 * The table and column become part of the SQL text, so pass only fixed names from the code, never
 * input. `SUM` over no rows is NULL, which `COALESCE` turns into 0.
 */
const countAndSizeQuery = (table: string, column: string) =>
  `SELECT COUNT(*) AS count, CAST(COALESCE(SUM(size), 0) AS BIGINT) AS bytes FROM ${table} WHERE ${column} = $1`

async function measureFileStorage({ db }: Service, fileKey: string) {
  const measure = async (sql: string) => (await db.all<{ count: number; bytes: number }>(sql, [fileKey]))[0]
  const [documents, changes, images, versions, thumbnail, branches] = await Promise.all([
    measure(countAndSizeQuery('snapshots', 'room')),
    db.all<{ bytes: number }>('SELECT bytes FROM rooms WHERE key = $1', [fileKey]),
    measure(countAndSizeQuery('file_blobs', 'file_key')),
    measure(countAndSizeQuery('versions', 'room')),
    measure(
      'SELECT COUNT(*) AS count, COALESCE(SUM(length(bytes)), 0) AS bytes FROM thumbnails WHERE file_key = $1',
    ),
    measure('SELECT COUNT(*) AS count, 0 AS bytes FROM files WHERE main_key = $1 AND deleted_at IS NULL'),
  ])
  // The document's size is that of its snapshots plus the `bytes` of its room, which count as 0 if
  // there is no such row. Snapshots of 1000 and a room of 200 give 1200.
  const storage: FileReport['storage'] = [
    { kind: 'document', bytes: documents.bytes + (changes[0]?.bytes ?? 0) },
    { kind: 'images', ...images },
    { kind: 'versions', ...versions },
    { kind: 'thumbnail', bytes: thumbnail.bytes },
  ]
  // Branches are only counted, without deleted ones. Their bytes aren't part of the total.
  return {
    totalBytes: storage.reduce((sum, { bytes }) => sum + bytes, 0),
    storage,
    versions: versions.count,
    branches: branches.count,
  }
}

/**
 * Sets the use of the owner's whole account against its limits, so the numbers cover more than
 * this one file.
 */
async function readOwnerQuota(service: Service, userId: string): Promise<FileReport['quota']> {
  const { db } = service
  const [usage, storageLimit, filesLimit, previewsLimit] = await Promise.all([
    usageOf(db, userId),
    limitOf(service, db, userId, 'storage_bytes'),
    limitOf(service, db, userId, 'shared_files'),
    limitOf(service, db, userId, 'previews'),
  ])
  return {
    storageBytes: usage.storageBytes,
    storageLimit,
    files: usage.sharedFiles,
    filesLimit,
    previews: usage.previews,
    previewsLimit,
  }
}
