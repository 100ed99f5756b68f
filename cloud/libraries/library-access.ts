import {
  type LibraryRecord,
  type OrgLibrary,
  redirectsFromLibrary,
} from '../../src/shared/store/libraries.ts'
import { accessOf } from '../access/access.ts'
import type { Caller } from '../accounts/sessions.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { requireAccessConditions } from '../orgs/access-conditions.ts'
import { findTeams, roleInTeam } from '../orgs/teams.ts'
import { notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'

/** A library together with its file, and the team whose folder contains the file */
export interface Library {
  key: string
  status: 'published' | 'unpublished'
  scope: 'team' | 'org'
  latest: number
  first_at: number
  last_at: number
  /** JSON: how many components, styles and variables the library has */
  counts: string
  /** JSON: assets that have moved here from other libraries */
  moved_in: string
  /** JSON: the library's variable collections with their modes */
  collections: string
  name: string
  org_id: string
  trashed: number
  team_id: string | null
  team_name: string | null
  workspace_id: string | null
}

const LIBRARY_QUERY = `SELECT l.*, f.name, f.org_id, t.id AS team_id, t.name AS team_name, t.workspace_id,
    CASE WHEN f.trashed_at IS NULL AND d.trashed_at IS NULL AND t.deleted_at IS NULL THEN 0 ELSE 1 END AS trashed
  FROM libraries l JOIN files f ON f.key = l.key AND f.deleted_at IS NULL AND f.org_id IS NOT NULL
  LEFT JOIN folders d ON d.id = f.folder_id LEFT JOIN teams t ON t.id = d.team_id`

/** Returns all libraries that an organisation has ever published, sorted by name. */
export const librariesIn = (db: Db, orgId: string) =>
  db.all<Library>(`${LIBRARY_QUERY} WHERE f.org_id = $1 ORDER BY lower(f.name), l.key`, [orgId])

export const findLibrary = (db: Db, key: string) =>
  firstRow(db.all<Library>(`${LIBRARY_QUERY} WHERE l.key = $1`, [key]))

/** Whether files can use the library: it is published, and neither it nor its folder or team was deleted. */
export const isLibraryAvailable = (library: Library) =>
  library.status === 'published' && library.trashed === 0

export interface LibraryReader {
  caller: Caller
  ip: string
}

/** Returns a library if the user can read it. Otherwise throws `not_found`, as if there were no such library. */
export async function requireReadableLibrary(
  service: Service,
  reader: LibraryReader,
  libraryKey: string,
): Promise<Library> {
  const library = await findLibrary(service.db, libraryKey)
  if (!library || !(await canReadLibrary(service, reader, library))) throw notFound()
  return library
}

export async function canReadLibrary(
  service: Service,
  { caller, ip }: LibraryReader,
  library: Library,
): Promise<boolean> {
  const { db } = service
  const person = { id: caller.user.id, guest: false, ip }
  if (await hasOrgAccessToLibrary(db, person.id, library)) {
    await requireAccessConditions(service, db, library.org_id, person)
    return true
  }
  const files = await db.all<{ key: string }>(
    `SELECT f.key FROM files f LEFT JOIN opened o ON o.file_key = f.key AND o.user_id = $2
     WHERE f.key = $1 OR (f.key IN (SELECT file_key FROM enabled_libraries WHERE library_key = $1)
       AND (f.owner_id = $2 OR o.at IS NOT NULL
         OR EXISTS (SELECT 1 FROM members m WHERE m.file_key = f.key AND m.user_id = $2)))
     ORDER BY COALESCE(o.at, 0) DESC LIMIT 50`,
    [library.key, person.id],
  )
  for (const file of files) if (await canViewFile(accessOf(service, person, file.key))) return true
  return false
}

/**
 * Returns a function that checks whether a user may add a library of the organisation to a file. Members may add all
 * libraries that are offered to the file. Guests, and users who only have the file's link, may add only libraries that
 * they can open anyway. Otherwise, they could read any library by adding it.
 */
export async function createLibraryAccessCheck(
  service: Service,
  userId: string,
  orgId: string,
): Promise<(library: Library) => Promise<boolean>> {
  const members = await service.db.all(
    "SELECT email FROM org_people WHERE org_id = $1 AND user_id = $2 AND role <> 'guest'",
    [orgId, userId],
  )
  if (members.length > 0) return async () => true
  return ({ key }) => canViewFile(accessOf(service, { id: userId, guest: false }, key))
}

/**
 * Whether the user can view a file. Throws if they must first meet a condition of the organisation, such as two-factor
 * login, so that they learn about it.
 */
const canViewFile = (access: ReturnType<typeof accessOf>) =>
  access.then(
    ({ locked, rights }) => !locked && !rights.prototypeOnly,
    (error) => {
      if (error instanceof Refusal && !error.detail.gate) return false
      throw error
    },
  )

/** Whether a library is offered to a user: by the whole organisation, or by a team in which they have access. */
async function hasOrgAccessToLibrary(db: Db, userId: string, library: Library): Promise<boolean> {
  const person = await firstRow(
    db.all<{ role: string }>('SELECT role FROM org_people WHERE org_id = $1 AND user_id = $2', [
      library.org_id,
      userId,
    ]),
  )
  if (!person || person.role === 'guest') return false
  if (person.role === 'admin' || library.scope === 'org') return true
  const [team] = await findTeams(db, userId, 't.id = $2', [library.team_id])
  return team !== undefined && roleInTeam(team) !== null
}

export const toLibraryRecord = (library: Library, orgDetails: Partial<OrgLibrary> = {}): LibraryRecord => ({
  libraryFileKey: library.key,
  status: library.trashed ? 'trashed' : library.status,
  latestVersion: library.latest,
  firstPublishedAt: library.first_at,
  lastPublishedAt: library.last_at,
  counts: JSON.parse(library.counts),
  movedIn: JSON.parse(library.moved_in),
  _clk: {},
  org: {
    name: library.name,
    ...(library.team_name && { teamName: library.team_name }),
    scope: library.scope,
    via: [],
    defaultModes: [],
    ...orgDetails,
  },
})

/**
 * Returns the assets that have moved from this library to other libraries. Libraries that are no longer available are
 * ignored.
 */
export async function findMovedAssetRedirects(db: Db, { key, org_id }: Pick<Library, 'key' | 'org_id'>) {
  const others = await db.all<Library>(`${LIBRARY_QUERY} WHERE f.org_id = $1 AND l.moved_in <> '[]'`, [
    org_id,
  ])
  return redirectsFromLibrary(
    others.filter(isLibraryAvailable).map((other) => toLibraryRecord(other)),
    key,
  )
}
