import type { OrgProject } from '../../src/shared/cloud/org-routes.ts'
import type { OrgFile } from '../../src/shared/cloud/orgs/records.ts'
import { type FileRow, type JudgedRow, judge } from '../access/access.ts'
import { boundsOf, outside, seated } from '../access/bounds.ts'
import { closeForbidden } from '../access/forbidden.ts'
import { raiseRights, tellRights } from '../access/revs.ts'
import { keepersOf, seatsOf } from '../access/seats.ts'
import type { Caller } from '../accounts/sessions.ts'
import type { Db, Value } from '../engines/db.ts'
import { dropPreviews } from '../files/previews.ts'
import { cloudFile } from '../files/records.ts'
import { forbidden, notFound } from '../refusal.ts'
import type { Service } from '../service.ts'
import { closedBy, type Folder, folderOf, foldersOfAll, type PlaceRole, projectRecord } from './folders.ts'
import { orgOf, tellOrg } from './orgs.ts'
import { manages, sees, type Team, teamRecord, teamsWhere } from './teams.ts'

/** Where a file lies in an organisation; without a folder, among its owner's drafts. */
export interface FilePlace {
  orgId: string
  teamId: string | null
  projectId: string | null
}

/** A place that its caller may put files into. */
export async function placeToFill(
  db: Db,
  caller: Caller,
  { orgId, projectId }: { orgId: string; projectId?: string | null },
): Promise<FilePlace> {
  if (!projectId)
    return { orgId: (await orgOf(db, caller, orgId, 'member')).id, teamId: null, projectId: null }
  const { team } = await folderOf(db, caller, projectId, 'edit')
  if (team.org_id !== orgId) throw notFound()
  return { orgId, teamId: team.id, projectId }
}

export async function putInto(t: Db, key: string, place: FilePlace, now: number) {
  const rows = await t.all<{ owner_id: string; org_id: string | null }>(
    'SELECT owner_id, org_id FROM files WHERE key = $1 OR main_key = $1',
    [key],
  )
  if (rows.length === 0) throw notFound()
  if (rows.some(({ org_id }) => org_id !== null && org_id !== place.orgId)) throw forbidden()
  const [old] = await t.all<Pick<FileRow, 'org_id' | 'folder_id'>>(
    'SELECT org_id, folder_id FROM files WHERE key = $1',
    [key],
  )
  const rules = (await boundsOf(t, old, ''))?.settings
  if (rules) await closeForbidden(t, rules, now, 'key = $1 OR main_key = $1', [key])
  // what people send from now on is encrypted as the organisation's other files are
  await t.all(
    `UPDATE rooms SET key_name = (SELECT name FROM data_keys WHERE org_id = $2)
     WHERE key IN (SELECT key FROM files WHERE key = $1 OR main_key = $1)`,
    [key, place.orgId],
  )
  const moved = await t.all<{ key: string }>(
    'UPDATE files SET org_id = $2, folder_id = $3, left_by = NULL WHERE key = $1 OR main_key = $1 RETURNING key',
    [key, place.orgId, place.projectId],
  )
  for (const file of moved) await raiseRights(t, `file:${file.key}`)
}

/**
 * An organisation ends: nobody's work goes with it, files become their owners' drafts again. Its rules held their links
 * and previews, which are closed rather than left to whoever has the address.
 */
export async function releaseFiles(t: Db, orgId: string) {
  const published = await t.all<{ id: string }>(
    'SELECT id FROM previews WHERE file_key IN (SELECT key FROM files WHERE org_id = $1)',
    [orgId],
  )
  for (const { id } of published) await dropPreviews(t, 'id', id)
  await t.all(
    `UPDATE files SET org_id = NULL, folder_id = NULL, link_access = 'none', org_link_access = 'none',
       proto_link_access = 'none', proto_org_link_access = 'none' WHERE org_id = $1`,
    [orgId],
  )
}

/** After the commit: another place gives other people rights. */
export async function tellPlaced(
  service: Service,
  key: string,
  orgId: string,
  folders: Iterable<string | null>,
) {
  tellRights(service, `file:${key}`)
  for (const projectId of new Set(folders))
    await tellOrg(service, orgId, { what: 'files', ...(projectId && { projectId }) })
}

/** A list shows something else of the file now. */
export async function tellListed(
  service: Service,
  { org_id: orgId, folder_id: projectId }: Pick<FileRow, 'org_id' | 'folder_id'>,
) {
  if (orgId) await tellOrg(service, orgId, { what: 'files', ...(projectId && { projectId }) })
}

type Row = JudgedRow & {
  owner_name: string | null
  team_id: string | null
  pictured_at: number | null
  branch_count: number
}

/** Files of an organisation as their caller sees them, the last changed first. `where` may use `$2` and on. */
export async function filesWhere(
  service: Service,
  { user }: Caller,
  where: string,
  args: Value[],
  placeIn: (folderId: string) => PlaceRole | null = () => null,
  shows: (file: FileRow) => boolean = () => true,
  /** Looks at no more than these. */
  most?: number,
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
       AND ${where} ORDER BY f.updated_at DESC, f.key ${most === undefined ? '' : `LIMIT ${Math.trunc(most)}`}`,
    [user.id, ...args],
  )
  const shown = rows.filter(shows)
  const [keepers, seats] = await Promise.all([keepersOf(service.db, user.id), seatsOf(service.db, user.id)])
  const accessTo = (row: JudgedRow) => {
    const access = judge(service, { id: user.id, guest: false }, row)
    return outside(seated(access, seats.get(row.org_id ?? '') ?? { role: null, seat: null }), keepers)
  }
  return shown.map(({ owner_name, team_id, pictured_at, branch_count, ...row }) => ({
    // the owner of a suspended account keeps nobody from the list
    ...cloudFile(
      accessTo({ ...row, place: placeIn(row.folder_id ?? ''), owner_suspended_at: null }),
      owner_name,
    ),
    orgId: row.org_id ?? '',
    teamId: team_id,
    projectId: row.folder_id,
    thumbnailUrl: pictured_at === null ? null : `/files/${row.key}/thumbnail?v=${pictured_at}`,
    // PostgreSQL counts in numbers too large for a number
    branchCount: Number(branch_count),
    fileKey: null,
  }))
}

export const filesIn = (service: Service, caller: Caller, team: Team, folder: Folder) =>
  filesWhere(service, caller, 'f.trashed_at IS NULL AND f.folder_id = $2', [folder.id], () => ({
    role: folder.role ?? 'viewer',
    manages: manages(team),
  }))

/** What a team's editors may restore. `where` says which files, by `arg`. */
export async function trashIn(
  service: Service,
  caller: Caller,
  teams: readonly { team: Team; folders: Map<string, Folder> }[],
  where: string,
  arg: string,
) {
  const places = new Map<string, PlaceRole>()
  const projects: OrgProject[] = []
  for (const { team, folders } of teams)
    for (const folder of folders.values()) {
      if (folder.role !== 'editor') continue
      places.set(folder.id, { role: 'editor', manages: manages(team) })
      if (folder.trashed_at !== null) projects.push(projectRecord(folders, folder))
    }
  const files = await filesWhere(
    service,
    caller,
    `f.trashed_at IS NOT NULL AND ${where}`,
    [arg],
    (folderId) => places.get(folderId) ?? null,
    ({ folder_id }) => folder_id !== null && places.has(folder_id),
  )
  return { projects, files }
}

interface Browse {
  isWanted?: (name: string) => boolean
  /** So many files are enough: the last changed. */
  limit?: number
}

/** Of so many times the files that are wanted, somebody usually sees enough. */
const SPARE = 4

/** Everything of these names that somebody finds in an organisation, but for the trash. */
export async function browse(
  service: Service,
  caller: Caller,
  orgId: string,
  { isWanted = () => true, limit }: Browse = {},
) {
  const { db } = service
  const { id } = caller.user
  const all = await teamsWhere(db, id, 't.org_id = $2 AND t.deleted_at IS NULL', [orgId])
  const teams = all.filter(sees)
  const places = new Map<string, PlaceRole>()
  const projects: OrgProject[] = []
  const byTeam = await foldersOfAll(db, teams)
  for (const team of teams) {
    const own = byTeam.get(team.id) ?? new Map<string, Folder>()
    for (const folder of own.values()) {
      if (!folder.role || folder.gone) continue
      places.set(folder.id, { role: folder.role, manages: manages(team) })
      if (isWanted(folder.name)) projects.push(projectRecord(own, folder))
    }
  }
  // somebody put them where their owner has no place: they stay the owner's, who finds them nowhere else
  const away = await db.all<{ folder_id: string }>(
    `SELECT DISTINCT folder_id FROM files WHERE owner_id = $1 AND org_id = $2 AND folder_id IS NOT NULL
       AND deleted_at IS NULL AND trashed_at IS NULL`,
    [id, orgId],
  )
  const own = new Set<string>()
  for (const { folder_id } of away)
    if (!places.has(folder_id) && (await closedBy(db, folder_id)) === null) own.add(folder_id)
  const read = (most?: number) =>
    filesWhere(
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
  const some = limit === undefined ? [] : await read(limit * SPARE)
  const files = limit !== undefined && some.length >= limit ? some.slice(0, limit) : await read()
  return {
    teams: teams.filter(({ name }) => isWanted(name)).map((team) => teamRecord(team, id)),
    projects,
    files,
  }
}
