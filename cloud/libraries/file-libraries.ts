import { createOrgOperations, type OrganisationRules } from '../../src/shared/cloud/orgs/index.ts'
import type { LibrarySetting } from '../../src/shared/cloud/orgs/library-plugin-records.ts'
import type { OrgContext } from '../../src/shared/cloud/orgs/org-context.ts'
import type { LibraryEditorType } from '../../src/shared/cloud/orgs/records.ts'
import type { LibraryRecord } from '../../src/shared/store/libraries.ts'
import { type Access, type FileRow, mainFileKeyOf } from '../access/access.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { readOrgContext, readStatePart } from '../orgs/org-state.ts'
import type { LoggedInActor, Org } from '../orgs/orgs.ts'
import { readOrgPeople, runOrgRulesAndStore } from '../orgs/run-org-rules.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import {
  createLibraryAccessCheck,
  isLibraryAvailable,
  type Library,
  librariesIn,
  toLibraryRecord,
} from './library-access.ts'
import { countRecentInsertionsByLibrary } from './usage-statistics.ts'

/**
 * Returns a function that adds the organisation's libraries to an `OrgContext`, which contains the data for operations
 * on the organisation.
 */
async function createLibraryLoader(service: Service, db: Db, orgId: string, visibleLibraryKey = '') {
  const inserts = await countRecentInsertionsByLibrary({ db, now: () => service.now() }, orgId)
  const rows = (await librariesIn(db, orgId)).filter(isLibraryAvailable)
  return (orgContext: OrgContext) => {
    orgContext.org.libraries = rows.map((row) => ({
      key: row.key,
      name: row.name,
      teamId: row.team_id ?? '',
      scope: row.key === visibleLibraryKey ? 'org' : row.scope,
      status: row.status,
      latestVersion: row.latest,
      lastPublishedAt: row.last_at,
      counts: JSON.parse(row.counts),
      collections: JSON.parse(row.collections),
      insertsLastWeek: inserts.get(row.key) ?? 0,
    }))
  }
}

/** Runs an operation that only reads an organisation's libraries. Nothing is stored afterwards. */
export async function runReadOnlyLibraryRules<T>(
  service: Service,
  org: Org,
  actor: LoggedInActor,
  run: (rules: OrganisationRules['orgLibraries']) => T,
  /** Key of a library that the user can edit. They can read it even if the rules would hide it. */
  editableLibraryKey?: string,
): Promise<T> {
  const { db } = service
  const orgContext = await readOrgContext(service, db, org, actor, await readOrgPeople(db, org.id))
  const add = await createLibraryLoader(service, db, org.id, editableLibraryKey)
  add(orgContext)
  return run(createOrgOperations(orgContext).orgLibraries)
}

export async function runLibraryRules<T>(
  service: Service,
  org: Org,
  actor: LoggedInActor,
  run: (rules: OrganisationRules['orgLibraries']) => T,
): Promise<T> {
  return service.db.tx(async (t) => {
    const add = await createLibraryLoader(service, t, org.id)
    let state: OrgContext['org'] | undefined
    const answer = await runOrgRulesAndStore(
      service,
      t,
      org,
      actor,
      ({ orgLibraries }) => run(orgLibraries),
      (orgContext) => {
        add(orgContext)
        state = orgContext.org
      },
    )
    for (const { key, scope } of state?.libraries ?? [])
      await t.all('UPDATE libraries SET scope = $2 WHERE key = $1 AND scope <> $2', [key, scope])
    return answer
  })
}

/** The organisation, team and workspace that contain a file. A library can have different settings in each of them. */
interface LibraryLocation {
  orgId: string
  teamId: string | null
  workspaceId: string | null
}

async function libraryLocationOf(
  db: Db,
  file: Pick<FileRow, 'org_id' | 'folder_id'>,
): Promise<LibraryLocation | null> {
  if (!file.org_id) return null
  const team = await firstRow(
    db.all<{ id: string; workspace_id: string | null }>(
      'SELECT t.id, t.workspace_id FROM folders d JOIN teams t ON t.id = d.team_id WHERE d.id = $1',
      [file.folder_id],
    ),
  )
  return { orgId: file.org_id, teamId: team?.id ?? null, workspaceId: team?.workspace_id ?? null }
}

/** Returns a library's settings for a location: those of the organisation, the workspace and the team. */
function settingsForLocation(
  settings: Record<string, LibrarySetting>,
  libraryKey: string,
  location: LibraryLocation,
) {
  const row = (type: string, id: string | null) => settings[`${libraryKey}|${type}|${id}`]
  return {
    org: row('org', location.orgId),
    workspace: row('workspace', location.workspaceId),
    team: row('team', location.teamId),
  }
}

const isOfferedAt = (library: Library, location: LibraryLocation) =>
  isLibraryAvailable(library) && (library.scope === 'org' || library.team_id === location.teamId)

interface EnabledLibrary {
  library_key: string
  added_by: string | null
}

const enabledLibraryRows = (db: Db, key: string) =>
  db.all<EnabledLibrary>(
    'SELECT library_key, added_by FROM enabled_libraries WHERE file_key = $1 ORDER BY at, library_key',
    [key],
  )

export const enabledLibraryKeys = async (db: Db, key: string): Promise<string[]> =>
  (await enabledLibraryRows(db, key)).map((row) => row.library_key)

/** Returns the libraries that a file uses or could use, with the settings of its organisation, workspace and team. */
export async function librariesForFile(
  service: Service,
  { file }: Access,
  userId: string,
): Promise<LibraryRecord[]> {
  const { db } = service
  const place = await libraryLocationOf(db, file)
  if (!place) return []
  const key = await mainFileKeyOf(db, file.key)
  const added = new Map((await enabledLibraryRows(db, key)).map((row) => [row.library_key, row]))
  const settings = await readStatePart(db, place.orgId, 'librarySettings')
  const own = await db.all<{ team_id: string }>(
    `SELECT m.team_id FROM team_members m JOIN org_people p ON p.email = m.email
     WHERE p.org_id = $1 AND p.user_id = $2`,
    [place.orgId, userId],
  )
  const teams = new Set([place.teamId, ...own.map(({ team_id }) => team_id)])
  const isChoosable = await createLibraryAccessCheck(service, userId, place.orgId)
  const shown: Library[] = []
  for (const library of await librariesIn(db, place.orgId)) {
    if (library.key === key || !isLibraryAvailable(library)) continue
    if (added.has(library.key) || (isOfferedAt(library, place) && (await isChoosable(library))))
      shown.push(library)
  }
  return shown.map((library) => {
    const { org, workspace, team } = settingsForLocation(settings, library.key, place)
    const row = added.get(library.key)
    const offers = [
      ...(library.scope === 'org' ? (['org'] as const) : []),
      ...(teams.has(library.team_id) ? (['team'] as const) : []),
    ]
    const approved = org?.approved ? 'org' : workspace?.approved ? 'workspace' : null
    const modes = [...(workspace?.defaultModes ?? []), ...(team?.defaultModes ?? [])]
    return toLibraryRecord(library, {
      ...(approved && { approved }),
      // `via` says how the file gets the library. If an editor has added the library to the file, only this is
      // returned, even if the organisation or team also offers it.
      via: row?.added_by ? ['file'] : offers,
      defaultModes: [...new Map(modes.map((mode) => [mode.collectionKey, mode])).values()],
    })
  })
}

/** Adds a library to a file, or removes it. Returns the keys of all libraries that the file now uses. */
export async function setLibraryEnabled(
  service: Service,
  file: FileRow,
  libraryKey: string,
  isEnabled: boolean,
  userId: string,
): Promise<string[]> {
  const { db } = service
  if (!isEnabled)
    await db.all('DELETE FROM enabled_libraries WHERE file_key = $1 AND library_key = $2', [
      file.key,
      libraryKey,
    ])
  else {
    const place = await libraryLocationOf(db, file)
    if (!place) throw forbidden()
    if (libraryKey === file.key) throw new Refusal('invalid', 'A file can’t use itself as a library')
    const found = (await librariesIn(db, place.orgId)).find(({ key }) => key === libraryKey)
    const isChoosable = await createLibraryAccessCheck(service, userId, place.orgId)
    if (!found || !isOfferedAt(found, place) || !(await isChoosable(found))) throw notFound()
    await db.all(
      `INSERT INTO enabled_libraries (file_key, library_key, at, added_by) VALUES ($1, $2, $3, $4)
       ON CONFLICT (file_key, library_key) DO NOTHING`,
      [file.key, libraryKey, service.now(), userId],
    )
  }
  return enabledLibraryKeys(db, file.key)
}

/**
 * Adds libraries to a new file. A duplicate gets the libraries of the original. Any other file gets the libraries that
 * are on by default for its type. A team's setting overrides the workspace's setting, which overrides the
 * organisation's.
 */
export async function enableInitialLibraries(
  t: Db,
  file: Pick<FileRow, 'key' | 'org_id' | 'folder_id'> & { editor_type: LibraryEditorType },
  sourceFileKey: string | null,
  now: number,
): Promise<void> {
  const place = await libraryLocationOf(t, file)
  if (!place) return
  const libraries = (await librariesIn(t, place.orgId)).filter((library) => isOfferedAt(library, place))
  if (libraries.length === 0) return
  const copied = new Map(
    sourceFileKey ? (await enabledLibraryRows(t, sourceFileKey)).map((row) => [row.library_key, row]) : [],
  )
  const settings = await readStatePart(t, place.orgId, 'librarySettings')
  for (const { key } of libraries) {
    const { org, workspace, team } = settingsForLocation(settings, key, place)
    const [own, near, all] = [team, workspace, org].map((row) => row?.defaults[file.editor_type])
    const isOn = sourceFileKey ? copied.has(key) : (own ?? near ?? all ?? false)
    if (isOn)
      await t.all(
        'INSERT INTO enabled_libraries (file_key, library_key, at, added_by) VALUES ($1, $2, $3, $4)',
        [file.key, key, now, copied.get(key)?.added_by ?? null],
      )
  }
}
