import type { OrgProject } from '../../src/shared/cloud/org-routes.ts'
import type { OrgFile } from '../../src/shared/cloud/orgs/records.ts'
import { accessFromRow, type FileAccessRow, type FileRow } from '../access/access.ts'
import { revokeForbiddenSharing } from '../access/forbidden-links.ts'
import { limitBySeat, orgAccessPolicyFor, restrictExternalEditing } from '../access/org-limits.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import { orgMembershipsOf, orgsForbiddingExternalEdits } from '../access/seats.ts'
import type { Caller } from '../accounts/sessions.ts'
import type { Db, Value } from '../engines/db.ts'
import { toCloudFile } from '../files/file-records.ts'
import { deletePreviews } from '../files/previews.ts'
import { forbidden, notFound } from '../refusal.ts'
import type { Service } from '../service.ts'
import {
  type Folder,
  type FolderRole,
  findTrashedContainer,
  readFoldersOfTeams,
  requireFolder,
  toProject,
} from './folders.ts'
import { notifyOrgAndRecheckRights, requireOrg } from './orgs.ts'
import { canSeeTeam, findTeams, isTeamManager, type Team, toOrgTeam } from './teams.ts'

/** The location of a file in an organisation. Without a folder (`projectId`), the file is among its owner's drafts. */
export interface FileLocation {
  orgId: string
  teamId: string | null
  projectId: string | null
}

/** Returns a location if the user may put files there. Otherwise throws. */
export async function requireWritableLocation(
  db: Db,
  caller: Caller,
  { orgId, projectId }: { orgId: string; projectId?: string | null },
): Promise<FileLocation> {
  if (!projectId)
    return { orgId: (await requireOrg(db, caller, orgId, 'member')).id, teamId: null, projectId: null }
  const { team } = await requireFolder(db, caller, projectId, 'edit')
  if (team.org_id !== orgId) throw notFound()
  return { orgId, teamId: team.id, projectId }
}

export async function moveFileTo(t: Db, fileKey: string, location: FileLocation, now: number) {
  const rows = await t.all<{ owner_id: string; org_id: string | null }>(
    'SELECT owner_id, org_id FROM files WHERE key = $1 OR main_key = $1',
    [fileKey],
  )
  if (rows.length === 0) throw notFound()
  if (rows.some(({ org_id }) => org_id !== null && org_id !== location.orgId)) throw forbidden()
  const [old] = await t.all<Pick<FileRow, 'org_id' | 'folder_id'>>(
    'SELECT org_id, folder_id FROM files WHERE key = $1',
    [fileKey],
  )
  const rules = (await orgAccessPolicyFor(t, old, ''))?.settings
  if (rules) await revokeForbiddenSharing(t, rules, now, 'key = $1 OR main_key = $1', [fileKey])
  // From now on, changes to the file must be encrypted like those of the organisation's other files.
  await t.all(
    `UPDATE rooms SET key_name = (SELECT name FROM data_keys WHERE org_id = $2)
     WHERE key IN (SELECT key FROM files WHERE key = $1 OR main_key = $1)`,
    [fileKey, location.orgId],
  )
  const moved = await t.all<{ key: string }>(
    'UPDATE files SET org_id = $2, folder_id = $3, left_by = NULL WHERE key = $1 OR main_key = $1 RETURNING key',
    [fileKey, location.orgId, location.projectId],
  )
  for (const file of moved) await markRightsChanged(t, `file:${file.key}`)
}

/**
 * Turns the files of a deleted organisation into drafts of their owners. Closes their links and previews, because the
 * organisation's rules no longer protect them.
 */
export async function returnFilesToOwners(t: Db, orgId: string) {
  const published = await t.all<{ id: string }>(
    'SELECT id FROM previews WHERE file_key IN (SELECT key FROM files WHERE org_id = $1)',
    [orgId],
  )
  for (const { id } of published) await deletePreviews(t, 'id', id)
  await t.all(
    `UPDATE files SET org_id = NULL, folder_id = NULL, link_access = 'none', org_link_access = 'none',
       proto_link_access = 'none', proto_org_link_access = 'none' WHERE org_id = $1`,
    [orgId],
  )
}

/**
 * Notifies the organisation that a file was moved. Also checks the rights of all users who have the file open, because
 * rights depend on the folder. Call this after the commit.
 */
export async function notifyFileMoved(
  service: Service,
  fileKey: string,
  orgId: string,
  folderIds: Iterable<string | null>,
) {
  recheckRights(service, `file:${fileKey}`)
  for (const projectId of new Set(folderIds))
    await notifyOrgAndRecheckRights(service, orgId, { what: 'files', ...(projectId && { projectId }) })
}

/** Notifies the organisation that a file looks different in lists, for example because it was renamed. */
export async function notifyFileListChanged(
  service: Service,
  { org_id: orgId, folder_id: projectId }: Pick<FileRow, 'org_id' | 'folder_id'>,
) {
  if (orgId)
    await notifyOrgAndRecheckRights(service, orgId, { what: 'files', ...(projectId && { projectId }) })
}

type Row = FileAccessRow & {
  owner_name: string | null
  team_id: string | null
  pictured_at: number | null
  branch_count: number
}

/**
 * Returns files of an organisation with the user's rights, the most recently changed first. `sqlCondition` is an SQL
 * condition that may use the parameters `$2` and following.
 */
export async function findOrgFiles(
  service: Service,
  { user }: Caller,
  sqlCondition: string,
  sqlArgs: Value[],
  roleInFolder: (folderId: string) => FolderRole | null = () => null,
  isShown: (file: FileRow) => boolean = () => true,
  /** Maximum number of files to read from the database */
  maxFiles?: number,
): Promise<OrgFile[]> {
  const rows = await service.db.all<Row>(
    `SELECT f.*, m.role AS member_role, o.suspended_at AS owner_suspended_at, o.name AS owner_name, d.team_id,
       p.at AS pictured_at, (SELECT count(*) FROM files b JOIN branches r ON r.key = b.key
         WHERE b.main_key = f.key AND b.deleted_at IS NULL AND r.status = 'active'
           AND EXISTS (SELECT 1 FROM branch_bases base WHERE base.branch = b.key)) AS branch_count
     FROM files f LEFT JOIN users o ON o.id = f.owner_id
     LEFT JOIN members m ON m.file_key = f.key AND m.user_id = $1
     LEFT JOIN folders d ON d.id = f.folder_id LEFT JOIN thumbnails p ON p.file_key = f.key
     WHERE f.main_key IS NULL AND f.deleted_at IS NULL AND (f.owner_id = $1 OR m.role IS NOT NULL
       OR NOT EXISTS (SELECT 1 FROM exclusions e WHERE e.file_key = f.key AND e.user_id = $1))
       AND ${sqlCondition} ORDER BY f.updated_at DESC, f.key ${maxFiles === undefined ? '' : `LIMIT ${Math.trunc(maxFiles)}`}`,
    [user.id, ...sqlArgs],
  )
  const shown = rows.filter(isShown)
  const [keepers, seats] = await Promise.all([
    orgsForbiddingExternalEdits(service.db, user.id),
    orgMembershipsOf(service.db, user.id),
  ])
  const accessTo = (row: FileAccessRow) => {
    const access = accessFromRow(service, { id: user.id, guest: false }, row)
    return restrictExternalEditing(
      limitBySeat(access, seats.get(row.org_id ?? '') ?? { role: null, seat: null }),
      keepers,
    )
  }
  return shown.map(({ owner_name, team_id, pictured_at, branch_count, ...row }) => ({
    // Ignore whether the owner's account is suspended, so that their files stay in the list.
    ...toCloudFile(
      accessTo({ ...row, place: roleInFolder(row.folder_id ?? ''), owner_suspended_at: null }),
      owner_name,
    ),
    orgId: row.org_id ?? '',
    teamId: team_id,
    projectId: row.folder_id,
    thumbnailUrl: pictured_at === null ? null : `/files/${row.key}/thumbnail?v=${pictured_at}`,
    branchCount: Number(branch_count),
    fileKey: null,
  }))
}

export const filesInFolder = (service: Service, caller: Caller, team: Team, folder: Folder) =>
  findOrgFiles(service, caller, 'f.trashed_at IS NULL AND f.folder_id = $2', [folder.id], () => ({
    role: folder.role ?? 'viewer',
    manages: isTeamManager(team),
  }))

/**
 * Returns the trashed folders and files of these teams that the user may restore. `sqlCondition` is an SQL condition
 * that selects the files, with the parameter `sqlArg`.
 */
export async function listTrashOfTeams(
  service: Service,
  caller: Caller,
  teams: readonly { team: Team; folders: Map<string, Folder> }[],
  sqlCondition: string,
  sqlArg: string,
) {
  const places = new Map<string, FolderRole>()
  const projects: OrgProject[] = []
  for (const { team, folders } of teams)
    for (const folder of folders.values()) {
      if (folder.role !== 'editor') continue
      places.set(folder.id, { role: 'editor', manages: isTeamManager(team) })
      if (folder.trashed_at !== null) projects.push(toProject(folders, folder))
    }
  const files = await findOrgFiles(
    service,
    caller,
    `f.trashed_at IS NOT NULL AND ${sqlCondition}`,
    [sqlArg],
    (folderId) => places.get(folderId) ?? null,
    ({ folder_id }) => folder_id !== null && places.has(folder_id),
  )
  return { projects, files }
}

interface BrowseOptions {
  isWanted?: (name: string) => boolean
  /** Maximum number of files to return, the most recently changed first */
  limit?: number
}

/** How many times more files are read than returned, because the user can't see all of them */
const READ_FACTOR = 4

/**
 * Returns the teams, folders and files of an organisation that the user can see and whose names match `isWanted`.
 * Leaves out the trash.
 */
export async function listVisibleContent(
  service: Service,
  caller: Caller,
  orgId: string,
  { isWanted = () => true, limit }: BrowseOptions = {},
) {
  const { db } = service
  const { id } = caller.user
  const all = await findTeams(db, id, 't.org_id = $2 AND t.deleted_at IS NULL', [orgId])
  const teams = all.filter(canSeeTeam)
  const places = new Map<string, FolderRole>()
  const projects: OrgProject[] = []
  const byTeam = await readFoldersOfTeams(db, teams)
  for (const team of teams) {
    const own = byTeam.get(team.id) ?? new Map<string, Folder>()
    for (const folder of own.values()) {
      if (!folder.role || folder.gone) continue
      places.set(folder.id, { role: folder.role, manages: isTeamManager(team) })
      if (isWanted(folder.name)) projects.push(toProject(own, folder))
    }
  }
  // Another member may have moved a user's own files to a folder that the user can't see. Keep these files in the list,
  // because the user wouldn't find them anywhere else.
  const away = await db.all<{ folder_id: string }>(
    `SELECT DISTINCT folder_id FROM files WHERE owner_id = $1 AND org_id = $2 AND folder_id IS NOT NULL
       AND deleted_at IS NULL AND trashed_at IS NULL`,
    [id, orgId],
  )
  const own = new Set<string>()
  for (const { folder_id } of away)
    if (!places.has(folder_id) && (await findTrashedContainer(db, folder_id)) === null) own.add(folder_id)
  const read = (most?: number) =>
    findOrgFiles(
      service,
      caller,
      `f.org_id = $2 AND f.trashed_at IS NULL
         AND (f.folder_id IS NOT NULL OR (f.owner_id = $1 AND f.left_by IS NULL))`,
      [orgId],
      (folderId) => places.get(folderId) ?? null,
      ({ folder_id: at, owner_id, name }) =>
        (at === null || places.has(at) || (owner_id === id && own.has(at))) && isWanted(name),
      most,
    )
  const some = limit === undefined ? [] : await read(limit * READ_FACTOR)
  const files = limit !== undefined && some.length >= limit ? some.slice(0, limit) : await read()
  return {
    teams: teams.filter(({ name }) => isWanted(name)).map((team) => toOrgTeam(team, id)),
    projects,
    files,
  }
}
