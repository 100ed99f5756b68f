import type { OrgProject } from '../../src/shared/cloud/org-routes.ts'
import { canSeatEdit, orgsForbiddingExternalEdits } from '../access/seats.ts'
import type { Caller } from '../accounts/sessions.ts'
import { type Db, firstRow, placeholders } from '../engines/db.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import { findTeams, higherRole, isTeamManager, type Role, roleInTeam, type Team } from './teams.ts'

interface Row {
  id: string
  team_id: string
  parent_id: string | null
  name: string
  access: 'inherited' | 'limited'
  created_at: number
  trashed_at: number | null
  own_role: Role | null
  /** The user's role in the folder through user groups */
  group_role: Role | null
}

/** The beginning of an SQL query for folders with the user's own roles in them */
const FOLDER_COLUMNS = `SELECT f.*, m.role AS own_role, g.role AS group_role`
/**
 * SQL joins for the roles that the email address `$2` has in each folder. If several user groups give it different
 * roles, `MIN` selects the higher one, because "editor" comes before "viewer" in the alphabet.
 */
const JOIN_FOLDER_ROLES = `LEFT JOIN folder_members m ON m.folder_id = f.id AND m.email = $2
  LEFT JOIN (SELECT g.place_id, MIN(g.role) AS role FROM group_people x JOIN group_places g ON g.group_id = x.group_id
             WHERE x.email = $2 GROUP BY g.place_id) g ON g.place_id = f.id`

/** A folder with one user's role in it. If the role is null, the folder is hidden from the user. */
export interface Folder extends Row {
  role: Role | null
  /** Whether the folder or one of its parents is in the trash */
  gone: boolean
  /** Level in the team's tree of folders, beginning with 1 */
  depth: number
}

/** Maximum number of levels in a team's tree of folders */
export const MAX_FOLDER_DEPTH = 12

/**
 * Returns all folders of a team, with the user's role in each. Limited folders are only accessible to people who were
 * invited to them, and to the organisation's admins.
 */
export async function readTeamFolders(db: Db, team: Team): Promise<Map<string, Folder>> {
  const rows = await db.all<Row>(
    `${FOLDER_COLUMNS} FROM folders f ${JOIN_FOLDER_ROLES} WHERE f.team_id = $1 ORDER BY lower(f.name), f.id`,
    [team.id, team.email],
  )
  return resolveFolderRoles(team, rows)
}

/** Returns the folders of several teams by team ID. All teams must belong to the same organisation. */
export async function readFoldersOfTeams(
  db: Db,
  teams: readonly Team[],
): Promise<Map<string, Map<string, Folder>>> {
  const [first] = teams
  if (!first) return new Map()
  const rows = await db.all<Row>(
    `${FOLDER_COLUMNS} FROM teams t JOIN folders f ON f.team_id = t.id ${JOIN_FOLDER_ROLES} WHERE t.org_id = $1 ORDER BY lower(f.name), f.id`,
    [first.org_id, first.email],
  )
  const byTeam = new Map(teams.map(({ id }) => [id, [] as Row[]]))
  for (const row of rows) byTeam.get(row.team_id)?.push(row)
  return new Map(teams.map((team) => [team.id, resolveFolderRoles(team, byTeam.get(team.id) ?? [])]))
}

function resolveFolderRoles(team: Team, rows: readonly Row[]): Map<string, Folder> {
  const byId = new Map(rows.map((row) => [row.id, row]))
  const known = new Map<string, Folder>()
  const judge = (row: Row): Folder => {
    const before = known.get(row.id)
    if (before) return before
    const around = byId.get(row.parent_id ?? '')
    const parent = around && judge(around)
    const given = parent ? parent.role : roleInTeam(team)
    const own = higherRole(row.own_role, row.group_role)
    const open = row.access === 'limited' ? own : given === 'editor' ? given : (own ?? given)
    const folder = {
      ...row,
      role: team.org_role === 'admin' ? 'editor' : open,
      gone: row.trashed_at !== null || parent?.gone === true,
      depth: (parent?.depth ?? 0) + 1,
    } as const
    known.set(row.id, folder)
    return folder
  }
  return new Map(rows.map((row) => [row.id, judge(row)]))
}

export interface FolderContext {
  team: Team
  folders: Map<string, Folder>
  folder: Folder
}

/**
 * Returns a folder and its team, if the user may read or edit the folder. Otherwise throws. A folder in the trash is
 * found only if `allowTrashed` is true.
 */
export async function requireFolder(
  db: Db,
  { user }: Caller,
  folderId: string,
  requiredAccess: 'read' | 'edit',
  allowTrashed = false,
): Promise<FolderContext> {
  const [team] = await findTeams(
    db,
    user.id,
    't.deleted_at IS NULL AND t.id = (SELECT team_id FROM folders WHERE id = $2)',
    [folderId],
  )
  const folders = team && (await readTeamFolders(db, team))
  const folder = folders?.get(folderId)
  if (!folders || !folder?.role || (folder.gone && !allowTrashed)) throw notFound()
  if (requiredAccess === 'edit') {
    if (folder.role !== 'editor') throw forbidden()
    await requireEditingAllowed(db, team)
  }
  return { team, folders, folder }
}

/**
 * Throws if the user may not edit files of this type in the team, whatever their role in the folder is. Either their
 * seat doesn't include editing, or their own organisation forbids them to edit files of other organisations.
 */
export async function requireEditingAllowed(
  db: Db,
  team: Team,
  fileType: 'design' | 'buzz' = 'buzz',
): Promise<void> {
  if (team.org_role !== 'admin' && !canSeatEdit(fileType, team.seat))
    throw new Refusal('seat_required', 'Your seat only lets you look at this')
  const keepers = await orgsForbiddingExternalEdits(db, team.user_id)
  if (keepers.size > 0 && !keepers.has(team.org_id)) throw forbidden()
}

/**
 * Throws if a folder contains design files that the user may not edit. Call this before moving or deleting the folder,
 * because that affects all files in it.
 */
export async function requireSeatForDesignFiles(
  db: Db,
  { team, folders, folder }: FolderContext,
): Promise<void> {
  const ids = folderWithSubfolders(folders, folder.id).map(({ id }) => id)
  const designs = await db.all(
    `SELECT key FROM files WHERE editor_type = 'design' AND deleted_at IS NULL AND folder_id IN ${placeholders(ids.length)} LIMIT 1`,
    ids,
  )
  if (designs.length > 0) await requireEditingAllowed(db, team, 'design')
}

export interface FolderRole {
  role: Role
  /** Whether the user is an admin of the team or the organisation */
  manages: boolean
}

/**
 * Returns what a user may do with the files in a folder. The result is the same while the folder is in the trash. This
 * way, local copies stay linked to files that may be restored.
 */
export async function findFolderRole(db: Db, userId: string, folderId: string): Promise<FolderRole | null> {
  const [team] = await findTeams(db, userId, 't.id = (SELECT team_id FROM folders WHERE id = $2)', [folderId])
  const role = team && (await readTeamFolders(db, team)).get(folderId)?.role
  return role ? { role, manages: role === 'editor' && isTeamManager(team) } : null
}

/**
 * Returns "team" if the folder's team was deleted, or "folder" if the folder or one of its parents is in the trash. No
 * user can then open the files in the folder, not even their owners, until the team or folder is restored. Otherwise
 * returns null.
 */
export async function findTrashedContainer(db: Db, folderId: string): Promise<'team' | 'folder' | null> {
  const found = await firstRow(
    db.all<{ team: number | null; folder: number | null }>(
      `WITH RECURSIVE around (id, parent_id, team_id, trashed_at) AS (
         SELECT id, parent_id, team_id, trashed_at FROM folders WHERE id = $1
         UNION ALL SELECT f.id, f.parent_id, f.team_id, f.trashed_at FROM folders f JOIN around a ON f.id = a.parent_id)
       SELECT MAX(t.deleted_at) AS team, MAX(a.trashed_at) AS folder FROM around a JOIN teams t ON t.id = a.team_id`,
      [folderId],
    ),
  )
  return found?.team != null ? 'team' : found?.folder != null ? 'folder' : null
}

/**
 * Throws if the user may not put a folder into this parent, or if the folders would be nested too deeply. `addedLevels`
 * is the number of levels in the folder to add, including its subfolders.
 */
export function requireValidParent(
  team: Team,
  folders: Map<string, Folder>,
  parentId: string | null,
  addedLevels = 1,
): void {
  const parent = parentId === null ? null : folders.get(parentId)
  if (parentId !== null && (!parent?.role || parent.gone)) throw notFound()
  if ((parent ? parent.role : roleInTeam(team)) !== 'editor') throw forbidden()
  if ((parent?.depth ?? 0) + addedLevels > MAX_FOLDER_DEPTH)
    throw new Refusal('invalid', `Folders can be ${MAX_FOLDER_DEPTH} levels deep`, { field: 'parentId' })
}

export function folderWithSubfolders(folders: Map<string, Folder>, id: string): Folder[] {
  const inside = new Set([id])
  const byDepth = [...folders.values()].sort((a, b) => a.depth - b.depth)
  return byDepth.filter((folder) => {
    if (inside.has(folder.parent_id ?? '')) inside.add(folder.id)
    return inside.has(folder.id)
  })
}

/** Returns the folders that the user sees in a parent, or at the top of the team. */
export const visibleSubfolders = (folders: Map<string, Folder>, parentId: string | null): OrgProject[] =>
  [...folders.values()]
    .filter((folder) => folder.role && !folder.gone && visibleParentId(folders, folder) === parentId)
    .map((folder) => toProject(folders, folder))

/**
 * Returns the parent in which a folder is shown. If the user can't see the parent, the folder appears at the top of the
 * team.
 */
function visibleParentId(folders: Map<string, Folder>, folder: Folder): string | null {
  const parent = folders.get(folder.parent_id ?? '')
  return parent?.role ? parent.id : null
}

export function toProject(folders: Map<string, Folder>, folder: Folder): OrgProject {
  const inside = [...folders.values()].filter(
    ({ parent_id, role, trashed_at }) => parent_id === folder.id && role && trashed_at === null,
  )
  return {
    id: folder.id,
    name: folder.name,
    teamId: folder.team_id,
    parentId: visibleParentId(folders, folder),
    access: folder.access,
    me: folder.role ?? 'viewer',
    folderCount: inside.length,
    trashedAt: folder.trashed_at,
  }
}
