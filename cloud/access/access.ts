import { LIFETIMES } from '../../src/shared/cloud/limits.ts'
import type { FileAccess } from '../../src/shared/cloud/records.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { requireAccessConditions } from '../orgs/access-conditions.ts'
import { type FolderRole, findFolderRole, findTrashedContainer } from '../orgs/folders.ts'
import { notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import {
  applyOrgPolicy,
  orgAccessPolicyFor,
  READ_ONLY,
  restrictExternalEditing,
  withEffectiveLinkAccess,
} from './org-limits.ts'
import { type AccessFacts, combineRights, toFileAccess } from './rights.ts'
import { orgsForbiddingExternalEdits } from './seats.ts'

export interface FileRow {
  key: string
  owner_id: string
  family: string
  main_key: string | null
  name: string
  editor_type: 'design' | 'buzz'
  link_access: 'none' | 'viewer' | 'editor'
  org_link_access: 'none' | 'viewer' | 'editor'
  proto_link_access: 'none' | 'viewer'
  proto_org_link_access: 'none' | 'viewer'
  link_expires_at: number | null
  link_password: string | null
  pass_version: number
  viewers_can_copy: number
  upload_installation: string | null
  created_at: number
  updated_at: number
  updated_by: string | null
  trashed_at: number | null
  deleted_at: number | null
  org_id: string | null
  folder_id: string | null
}

export interface UserOrGuest {
  id: string
  guest: boolean
  /** The IP address of the request. Some organisations allow access only from their own networks. */
  ip?: string
}

/**
 * What a user may do with a file at this moment. Don't keep this object, because rights can change at any time: see
 * rights-changes.ts.
 */
export interface Access {
  file: FileRow
  rights: FileAccess
  /**
   * Whether the password of the file's link is still missing. Until then, the user only learns that the file exists.
   */
  locked: boolean
  /** For a branch: what the user may do with its main file */
  main?: FileAccess
  /** For a branch: when its main file was moved to the trash */
  mainTrashedAt?: number
}

/**
 * Determines what a user may do with a file. All requests, WebSockets and pages check access with this function. Throws
 * `fileDeletedError`, `link_expired` or `not_found`. A user without access also gets `not_found`, so that they don't
 * learn that the file exists.
 */
export async function accessOf(
  service: Service,
  user: UserOrGuest,
  fileKey: string,
  linkPass?: string,
  db: Db = service.db,
): Promise<Access> {
  const row = await firstRow(
    db.all<FileAccessRow>(
      `SELECT f.*, m.role AS member_role, o.suspended_at AS owner_suspended_at, p.email AS plays_as FROM files f
       LEFT JOIN users o ON o.id = f.owner_id
       LEFT JOIN members m ON m.file_key = f.key AND m.user_id = $2
       LEFT JOIN prototype_members p ON p.file_key = f.key AND p.user_id = $2 WHERE f.key = $1`,
      [fileKey, user.id],
    ),
  )
  // Deleted files keep their rows. If there is no row at all, the service may have been restored from an older backup,
  // and clients may still have the file. `unknown` tells them that.
  if (!row) throw notFound({ unknown: true })
  if (row.main_key !== null)
    return accessOfBranch(service, user, { ...row, main_key: row.main_key }, linkPass, db)
  const isInTeam = row.folder_id && !user.guest && !(await isExcluded(db, fileKey, user.id))
  const place = isInTeam ? await findFolderRole(db, user.id, row.folder_id!) : null
  const bounds = await orgAccessPolicyFor(db, row, user.id)
  const keepers = user.guest ? new Set<string>() : await orgsForbiddingExternalEdits(db, user.id)
  if (!bounds)
    return restrictExternalEditing(accessFromRow(service, user, { ...row, place }, linkPass), keepers)
  const access = accessFromRow(
    service,
    user,
    { ...withEffectiveLinkAccess(row, bounds, service.now()), place },
    linkPass,
  )
  if (bounds.role !== null) await requireAccessConditions(service, db, row.org_id ?? '', user)
  await requireFolderNotDeleted(db, row)
  const { link_access, proto_link_access } = row
  const judged = { ...access, file: { ...access.file, link_access, proto_link_access } }
  return restrictExternalEditing(applyOrgPolicy(judged, bounds), keepers)
}

/**
 * Determines a user's access to many files whose rows were already read. Files that the user can't access are left out.
 * More queries are needed only for branches and for files of organisations.
 */
export async function accessByFileKey(
  service: Service,
  user: UserOrGuest,
  files: readonly FileAccessRow[],
): Promise<Map<string, Access>> {
  const keepers = user.guest ? new Set<string>() : await orgsForbiddingExternalEdits(service.db, user.id)
  const found = new Map<string, Access>()
  for (const row of files)
    try {
      const isPlain = row.org_id === null && row.main_key === null
      const access = isPlain
        ? restrictExternalEditing(accessFromRow(service, user, row), keepers)
        : await accessOf(service, user, row.key)
      found.set(row.key, access)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
    }
  return found
}

/**
 * Throws if the file's team was deleted or its folder is in the trash. The error `place_closed` lets clients keep their
 * local copies linked to the file until it is restored.
 */
async function requireFolderNotDeleted(db: Db, { folder_id }: FileRow): Promise<void> {
  const closed = folder_id && (await findTrashedContainer(db, folder_id))
  if (closed === 'team')
    throw new Refusal('place_closed', 'This file’s team was deleted. An admin can restore it.')
  if (closed === 'folder')
    throw new Refusal('place_closed', 'This file’s folder is in the trash. Restore it to open the file.')
}

/** Whether a user has access to a file in another way than by its link, for example because they were invited. */
export const hasAccessBeyondLink = (service: Service, user: UserOrGuest, fileKey: string): Promise<boolean> =>
  accessOf(service, user, fileKey).then(
    ({ rights, main = rights }) => !main.via.includes('link'),
    (error) => {
      if (error instanceof Refusal) return false
      throw error
    },
  )

/**
 * Throws if a user can edit the file only because of its link. Such users may invite others, but they may not take the
 * file away from invited people or the team. They may not invite themselves either, because they would then keep their
 * access after the link is closed.
 */
export function requireAccessBeyondLink({ rights }: Access): void {
  if (rights.via.includes('link'))
    throw new Refusal('forbidden', 'Only people who were invited to this file can do that')
}

async function isExcluded(db: Db, fileKey: string, userId: string): Promise<boolean> {
  const found = await db.all('SELECT 1 AS one FROM exclusions WHERE file_key = $1 AND user_id = $2', [
    fileKey,
    userId,
  ])
  return found.length > 0
}

/**
 * Determines the access to a branch. A branch has the same people and the same link as its main file. After it was
 * merged or archived, it is read-only.
 */
async function accessOfBranch(
  service: Service,
  user: UserOrGuest,
  row: FileRow & { main_key: string },
  linkPass: string | undefined,
  db: Db,
): Promise<Access> {
  if (row.deleted_at !== null) throw fileDeletedError()
  const main = await accessOf(service, user, row.main_key, linkPass, db)
  // Users who may only play the prototype have no access to branches.
  if (main.rights.prototypeOnly) throw notFound()
  const branch = await firstRow(
    db.all<{ status: string }>('SELECT status FROM branches WHERE key = $1', [row.key]),
  )
  const { key, family, main_key, name, editor_type, upload_installation, created_at, updated_at } = row
  const own = { key, family, main_key, name, editor_type, upload_installation, created_at, updated_at }
  const file = { ...main.file, ...own, updated_by: row.updated_by, trashed_at: row.trashed_at }
  const { rights, locked } = main
  const isOpen = branch?.status === 'active'
  return {
    file,
    locked,
    main: rights,
    ...(main.file.trashed_at !== null && { mainTrashedAt: main.file.trashed_at }),
    rights: isOpen ? rights : { ...rights, ...READ_ONLY },
  }
}

const fileDeletedError = () => new Refusal('gone', 'This file was deleted')

/** Returns the key of the file whose list of people applies: for a branch its main file, otherwise the file itself. */
export async function mainFileKeyOf(db: Db, fileKey: string): Promise<string> {
  const row = await firstRow(
    db.all<{ main_key: string | null }>('SELECT main_key FROM files WHERE key = $1', [fileKey]),
  )
  return row?.main_key ?? fileKey
}

/** A file's row together with the user's role as a member, and when the owner was suspended. */
export type FileAccessRow = FileRow & {
  member_role: 'editor' | 'viewer' | null
  owner_suspended_at: number | null
  /** The user's role through the file's folder; omitted where it doesn't matter */
  place?: FolderRole | null
  /** Email address with which the user was invited to play the prototype; omitted where it doesn't matter */
  plays_as?: string | null
}

/** Determines the access to a file whose row was read already, without further queries. */
export function accessFromRow(
  service: Service,
  user: UserOrGuest,
  row: FileAccessRow,
  linkPass?: string,
): Access {
  if (row.deleted_at !== null) throw fileDeletedError()
  const { member_role, owner_suspended_at, place = null, plays_as, ...file } = row
  const now = service.now()
  const facts: AccessFacts = {
    owner: file.owner_id === user.id,
    member: member_role,
    place,
    plays: Boolean(plays_as),
    link: file.link_access,
    protoLink: file.proto_link_access,
    linkExpired: file.link_expires_at !== null && file.link_expires_at <= now,
    passMissing: file.link_password !== null && !isLinkPassValid(service, user, file, linkPass),
    guest: user.guest,
    viewersCanCopy: file.viewers_can_copy === 1,
  }
  const rights = combineRights(facts)
  if (rights === null) throw notFound()
  if (rights === 'expired') throw new Refusal('link_expired', 'This link has expired')
  // The owner's account is suspended. With the error "forbidden", local copies stay linked until the file is available
  // again. Files in an organisation's folder belong to the team and stay available.
  if (owner_suspended_at !== null && file.folder_id === null)
    throw new Refusal('forbidden', 'This file isn’t available at the moment')
  return { file, rights: toFileAccess(rights, facts), locked: rights.locked }
}

/**
 * Creates a pass for a user who has entered the password of a file's link. It is valid for this user, for the file with
 * its branches, and until the password changes.
 */
export const createLinkPass = (service: Service, user: UserOrGuest, file: FileRow): string =>
  service.vault.sign('pass', [user.id, file.family, file.pass_version], service.now() + LIFETIMES.linkPass)

export function isLinkPassValid(
  service: Service,
  user: UserOrGuest,
  file: FileRow,
  linkPass?: string,
): boolean {
  const data = linkPass && service.vault.check<unknown[]>('pass', linkPass, service.now())
  return Boolean(data) && JSON.stringify(data) === JSON.stringify([user.id, file.family, file.pass_version])
}
