import { type LibraryRecord, movedOutOf, type OrgLibrary } from '../../src/shared/store/libraries.ts'
import { accessOf } from '../access/access.ts'
import type { Caller } from '../accounts/sessions.ts'
import { type Db, one } from '../engines/db.ts'
import { passGates } from '../orgs/gates.ts'
import { roleIn, teamsWhere } from '../orgs/teams.ts'
import { notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'

/** A library with its file, and the team in whose folders that lies. */
export interface Library {
  key: string
  status: 'published' | 'unpublished'
  scope: 'team' | 'org'
  latest: number
  first_at: number
  last_at: number
  /** JSON, and the next two. */
  counts: string
  moved_in: string
  collections: string
  name: string
  org_id: string
  trashed: number
  team_id: string | null
  team_name: string | null
  workspace_id: string | null
}

const LIBRARIES = `SELECT l.*, f.name, f.org_id, t.id AS team_id, t.name AS team_name, t.workspace_id,
    CASE WHEN f.trashed_at IS NULL AND d.trashed_at IS NULL AND t.deleted_at IS NULL THEN 0 ELSE 1 END AS trashed
  FROM libraries l JOIN files f ON f.key = l.key AND f.deleted_at IS NULL AND f.org_id IS NOT NULL
  LEFT JOIN folders d ON d.id = f.folder_id LEFT JOIN teams t ON t.id = d.team_id`

/** All that an organisation ever published, by name. */
export const librariesIn = (db: Db, orgId: string) =>
  db.all<Library>(`${LIBRARIES} WHERE f.org_id = $1 ORDER BY lower(f.name), l.key`, [orgId])

export const libraryRow = (db: Db, key: string) =>
  one(db.all<Library>(`${LIBRARIES} WHERE l.key = $1`, [key]))

export const isOffered = (library: Library) => library.status === 'published' && library.trashed === 0

export interface Reader {
  caller: Caller
  ip: string
}

/** Whoever may use a library somewhere reads it. For everybody else it isn't there. */
export async function libraryFor(service: Service, reader: Reader, key: string): Promise<Library> {
  const library = await libraryRow(service.db, key)
  if (!library || !(await reads(service, reader, library))) throw notFound()
  return library
}

export async function reads(service: Service, { caller, ip }: Reader, library: Library): Promise<boolean> {
  const { db } = service
  const person = { id: caller.user.id, guest: false, ip }
  if (await isNear(db, person.id, library)) {
    await passGates(service, db, library.org_id, person)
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
  for (const file of files) if (await looksInto(accessOf(service, person, file.key))) return true
  return false
}

/**
 * Of an organisation's libraries, those that somebody may choose for a file. Its members find all that are offered there.
 * Guests and whoever has the file by its link find what they can open anyway: else they could choose, and so read, any.
 */
export async function choosableBy(
  service: Service,
  userId: string,
  orgId: string,
): Promise<(library: Library) => Promise<boolean>> {
  const members = await service.db.all(
    "SELECT email FROM org_people WHERE org_id = $1 AND user_id = $2 AND role <> 'guest'",
    [orgId, userId],
  )
  if (members.length > 0) return async () => true
  return ({ key }) => looksInto(accessOf(service, { id: userId, guest: false }, key))
}

/** What stands before all of an organisation's content is said; a file that isn't theirs counts for nothing. */
const looksInto = (access: ReturnType<typeof accessOf>) =>
  access.then(
    ({ locked, rights }) => !locked && !rights.prototypeOnly,
    (error) => {
      if (error instanceof Refusal && !error.detail.gate) return false
      throw error
    },
  )

/** Offered to the whole organisation, or by a team that they find something in. */
async function isNear(db: Db, userId: string, library: Library): Promise<boolean> {
  const person = await one(
    db.all<{ role: string }>('SELECT role FROM org_people WHERE org_id = $1 AND user_id = $2', [
      library.org_id,
      userId,
    ]),
  )
  if (!person || person.role === 'guest') return false
  if (person.role === 'admin' || library.scope === 'org') return true
  const [team] = await teamsWhere(db, userId, 't.id = $2', [library.team_id])
  return team !== undefined && roleIn(team) !== null
}

export const recordOf = (library: Library, org: Partial<OrgLibrary> = {}): LibraryRecord => ({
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
    ...org,
  },
})

/** Assets that left a library for another one of its organisation, which is still there. */
export async function movedFrom(db: Db, { key, org_id }: Pick<Library, 'key' | 'org_id'>) {
  const others = await db.all<Library>(`${LIBRARIES} WHERE f.org_id = $1 AND l.moved_in <> '[]'`, [org_id])
  return movedOutOf(
    others.filter(isOffered).map((other) => recordOf(other)),
    key,
  )
}
