import { QUOTAS, type QuotaKind } from '../../src/shared/cloud/limits.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import { incrementCounter } from '../counters.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { storageUseOf } from './server-settings.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/**
 * Returns an account's limit. This is the default limit, unless an operator has set a different one for the account.
 */
export async function limitOf(service: Service, db: Db, userId: string, kind: QuotaKind): Promise<number> {
  const own = await firstRow(
    db.all<{ most: number }>('SELECT most FROM quotas WHERE user_id = $1 AND kind = $2', [userId, kind]),
  )
  return service.faults.quota[kind] ?? own?.most ?? QUOTAS[kind]
}

/** Returns how much of its quotas an account uses. Identical data counts for each file that contains it. */
export async function usageOf(db: Db, userId: string) {
  const own = 'SELECT key FROM files WHERE owner_id = $1 AND deleted_at IS NULL'
  const [usage] = await db.all<{
    files: number
    blobs: number
    documents: number
    changes: number
    versions: number
    bases: number
    previews: number
    shown: number
    plugins: number
    fonts: number
    libraries: number
    arriving: number
  }>(
    `SELECT (SELECT COUNT(*) FROM files WHERE owner_id = $1 AND deleted_at IS NULL) AS files,
       ${sumOfColumn('file_blobs', `file_key IN (${own})`)} AS blobs,
       ${sumOfColumn('snapshots', `room IN (${own})`)}
         + ${sumOfColumn('thumbnails', `file_key IN (${own})`, 'octet_length(bytes)')} AS documents,
       ${sumOfColumn('rooms', `key IN (${own})`, 'bytes')} AS changes,
       ${sumOfColumn('versions', `room IN (${own})`)} AS versions,
       ${sumOfColumn('branch_bases', `branch IN (${own})`)} AS bases,
       ${sumOfColumn('library_parts', `library_key IN (${own})`)}
         + ${sumOfColumn('library_versions', `library_key IN (${own})`)} AS libraries,
       (SELECT COUNT(*) FROM previews WHERE user_id = $1) AS previews,
       ${sumOfColumn('preview_files', 'preview_id IN (SELECT id FROM previews WHERE user_id = $1)')} AS shown,
       ${sumOfColumn('uploads', 'file_key IN (SELECT key FROM files WHERE owner_id = $1)')}
         + ${sumOfColumn('objects', 'arriving_for = $1')} AS arriving,
       ${sumOfColumn('plugin_versions', 'user_id = $1', 'octet_length(record)')}
         + ${sumOfColumn('plugin_parts', `(plugin_id, version) IN (${PLUGIN_VERSIONS_OF_USER})`)} AS plugins,
       ${sumOfColumn('fonts', `uploaded_by = $1 AND org_id IN (${ORGS_OF_USER})`)} AS fonts`,
    [userId],
  )
  const { blobs, documents, changes, versions, bases, libraries, shown, plugins, fonts, arriving } = usage
  return {
    storageBytes:
      blobs + documents + changes + versions + bases + libraries + shown + plugins + fonts + arriving,
    sharedFiles: usage.files,
    previews: usage.previews,
  }
}

/**
 * SQL query for the organisations to which a user belongs. Only fonts that are shared in these organisations count for
 * the user's storage. The user couldn't remove fonts from any other organisation.
 */
const ORGS_OF_USER = 'SELECT org_id FROM org_people WHERE user_id = $1'

const PLUGIN_VERSIONS_OF_USER = 'SELECT plugin_id, version FROM plugin_versions WHERE user_id = $1'

const sumOfColumn = (table: string, condition: string, column = 'size') =>
  `(SELECT CAST(COALESCE(SUM(${column}), 0) AS BIGINT) FROM ${table} WHERE ${condition})`

export async function countOrgsCreatedBy(db: Db, userId: string): Promise<number> {
  const [{ made }] = await db.all<{ made: number }>(
    'SELECT COUNT(*) AS made FROM orgs WHERE created_by = $1 AND deleted_at IS NULL',
    [userId],
  )
  return made
}

/**
 * Throws if an account would exceed its limit for files, previews or storage. `added` is the number of files, previews
 * or bytes to add.
 */
export async function requireQuota(
  service: Service,
  db: Db,
  userId: string,
  kind: 'shared_files' | 'storage_bytes' | 'previews',
  added: number,
) {
  if (kind === 'storage_bytes' && added > 0 && db === service.db) await requireServerStorage(service, added)
  const limit = await limitOf(service, db, userId, kind)
  const usage = await usageOf(db, userId)
  const used = {
    shared_files: usage.sharedFiles,
    storage_bytes: usage.storageBytes,
    previews: usage.previews,
  }
  if (used[kind] + added > limit) throw quotaErrorOfOwner(userId, kind, limit)
  if (kind === 'storage_bytes' && db === service.db && used[kind] + added > limit * NEARLY_FULL)
    await warnStorageNearlyFull(service, userId, Math.floor(((used[kind] + added) / limit) * 100))
}

/** Share of the storage limit above which users are warned, once a week. */
const NEARLY_FULL = 0.9

async function warnStorageNearlyFull(service: Service, userId: string, percent: number) {
  const { n } = await incrementCounter(service, `user:${userId}`, 'capacity_warning', 7 * DAY_MS)
  if (n === 1)
    await sendNotifications(service, [
      { userId, kind: 'capacity_warning', actorId: null, text: `${percent} %` },
    ])
}

/**
 * Throws if an upload would exceed the storage of the whole service. Changes to documents are still stored after that,
 * as long as the disk has space.
 */
async function requireServerStorage(service: Service, addedBytes: number) {
  const { used, limit } = await storageUseOf(service)
  if (limit !== null && used + addedBytes > limit) throw quotaError('server_storage_bytes', limit)
}

/**
 * Changes to documents may exceed the storage limit by a tenth. Otherwise, an image that uses up the storage would
 * interrupt users while they work.
 */
const CHANGES_TOLERANCE = 1.1

/** Returns how many more bytes of changes can be stored in an account's files. */
export async function bytesLeftForChanges(service: Service, db: Db, userId: string): Promise<number> {
  const limit = await limitOf(service, db, userId, 'storage_bytes')
  return limit * CHANGES_TOLERANCE - (await usageOf(db, userId)).storageBytes
}

/**
 * Counts actions whose number per day is limited. If the limit is exceeded, throws and doesn't count them. A negative
 * `amount` takes back actions that have failed. Don't call this inside a transaction.
 */
export async function consumeDailyQuota(service: Service, userId: string, kind: QuotaKind, amount = 1) {
  if (!service.faults.limits && service.faults.quota[kind] === undefined) return
  const limit = await limitOf(service, service.db, userId, kind)
  const add = (more: number) => incrementCounter(service, `user:${userId}`, kind, DAY_MS, more)
  const { n } = await add(amount)
  if (n <= limit || amount < 0) return
  await add(-amount)
  throw quotaError(kind, limit, Math.max(0, limit - (n - amount)))
}

type ExceededQuota = QuotaKind | 'server_storage_bytes'
const QUOTA_MESSAGES: Partial<Record<ExceededQuota, string>> = {
  server_storage_bytes: 'The server is out of storage. Whoever runs it can make room.',
  previews: 'This account has as many previews as it may. Unpublish some first.',
  shared_files: 'This account holds as many files as it may. Delete some first.',
  storage_bytes: 'This account’s storage is full. Delete files or versions first.',
}

/**
 * Creates the error for an exceeded limit of a file's owner. All users who change the file receive this error, so it
 * contains the ID of the owner's account.
 */
export const quotaErrorOfOwner = (userId: string, kind: QuotaKind, limit: number) =>
  Object.assign(quotaError(kind, limit), { account: userId })

/**
 * Creates the error for an exceeded limit. `left` is the number of actions that are still possible today, for requests
 * that contained more than that.
 */
export const quotaError = (kind: ExceededQuota, limit: number, left?: number) =>
  new Refusal('quota_exceeded', QUOTA_MESSAGES[kind] ?? 'That was enough for today. Go on tomorrow.', {
    kind,
    limit,
    left,
  })
