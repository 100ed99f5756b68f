/*
 * Stores what clients report about the use of libraries and serves the figures calculated from it.
 * Reports come in two forms: events, whose counts are added up per day in "library_actions", and a
 * file's current state, which replaces that file's rows in "library_usage". Both are accepted only
 * if the file and the library belong to the same organisation; other entries are dropped without
 * an error. The routes for a single library first check that the caller may publish it and then
 * leave the calculation to the statistics functions, while the organisation's list is open to its
 * members.
 */
import type { LibraryQuery } from '../../src/shared/cloud/orgs/library-plugin-records.ts'
import { DAY, formatUtcDay } from '../../src/shared/library-usage/calendar.ts'
import { firstUsageDay, type UsageRow } from '../../src/shared/library-usage/usage.ts'
import { accessOf } from '../access/access.ts'
import type { Db } from '../engines/db.ts'
import { placeholders } from '../engines/db.ts'
import { runReadOnlyLibraryRules } from '../libraries/file-libraries.ts'
import { findLibrary } from '../libraries/library-access.ts'
import { requirePublishPermission } from '../libraries/publish.ts'
import {
  countVariableModeUses,
  exportAssetStatisticsCsv,
  loadActionStatistics,
  loadAssetUsage,
  loadLibraryOverview,
} from '../libraries/usage-statistics.ts'
import { requireOrg } from '../orgs/orgs.ts'
import { canSeeTeam, findTeams } from '../orgs/teams.ts'
import { notFound } from '../refusal.ts'
import type { CheckedRequest, RouteGroup } from './checked-routes.ts'

/**
 * Returns the organisation of each file or library. Files without an organisation, branches and deleted files are left
 * out, and their usage isn't counted.
 */
async function findOrgsOfFiles(db: Db, fileKeys: readonly string[]): Promise<Map<string, string>> {
  // Without keys, there is no IN list to build. This happens when all events of a report are too
  // old.
  if (fileKeys.length === 0) return new Map()
  const rows = await db.all<{ key: string; org_id: string }>(
    `SELECT key, org_id FROM files WHERE org_id IS NOT NULL AND main_key IS NULL AND deleted_at IS NULL
       AND key IN ${placeholders(fileKeys.length)}`,
    [...fileKeys],
  )
  return new Map(rows.map(({ key, org_id }) => [key, org_id]))
}

/** Registers the routes that record how libraries are used and return the usage figures. */
export const registerAnalytics: RouteGroup = (serve, service) => {
  const { db } = service

  serve('POST /analytics/library-events', async ({ body, caller, ip }) => {
    const { id } = caller.user
    const now = service.now()
    // Days are compared as text, which works because the year comes first and the parts have a
    // fixed width. One day ahead is accepted: on 9 May, events dated 10 May still count.
    const days = { first: firstUsageDay(now), last: formatUtcDay(now + DAY) }
    const recent = body.events.filter(({ day }) => day >= days.first && day <= days.last)
    const orgs = await findOrgsOfFiles(db, [
      ...new Set(recent.flatMap(({ file, library }) => [file, library])),
    ])
    const editable = new Set<string>()
    // Each file is checked once, however many events name it. An error while checking counts as no
    // access, so it costs only this file's events and not the whole report.
    for (const file of new Set(recent.map((event) => event.file))) {
      // Don't count the use of a library if the user has lost access to the file since.
      const access =
        orgs.has(file) && (await accessOf(service, { id, guest: false, ip }, file).catch(() => null))
      if (access && access.rights.canEdit) editable.add(file)
    }
    // An editable file is always in "orgs", so a library that wasn't found has no organisation
    // here and can't match.
    const rows = recent.filter(
      ({ file, library }: UsageRow) => editable.has(file) && orgs.get(library) === orgs.get(file),
    )
    // The batch ID and the counts must be saved together. If the ID were kept after the counts
    // failed, a repeated request would be ignored and its events lost.
    await db.tx(async (t) => {
      // A known ID hits the conflict, so no row is returned and the batch isn't new. IDs apply per
      // user, so two users may send the same one. Reports without an ID are counted each time.
      const isNew =
        body.id === undefined ||
        (
          await t.all(
            `INSERT INTO library_batches (user_id, id, at) VALUES ($1, $2, $3)
             ON CONFLICT (user_id, id) DO NOTHING RETURNING id`,
            [id, body.id, now],
          )
        ).length > 0
      if (!isNew) return
      // Adds to the stored number: 5 insertions followed by 2 on the same day, in the same file,
      // give 7.
      await Promise.all(
        rows.map(({ library, day, asset, type, action, file, count }) =>
          t.all(
            `INSERT INTO library_actions (library_key, day, asset, type, action, file_key, n)
             VALUES ($1, $2, $3, $4, $5, $6, $7)
             ON CONFLICT (library_key, day, asset, type, action, file_key)
             DO UPDATE SET n = library_actions.n + excluded.n`,
            [library, day, asset, type, action, file, count],
          ),
        ),
      )
    })
    return {}
  })

  serve('PUT /files/:key/library-usage', async ({ params: { key }, body }) => {
    const libraries = [...new Set([...body.assets, ...body.modes].map(({ library }) => library))]
    // The file's own key comes first, so the limit can't cut it off. Libraries beyond the limit
    // aren't in the map, and their rows are dropped.
    const orgs = await findOrgsOfFiles(db, [key, ...libraries.slice(0, MAX_REPORTED_LIBRARIES)])
    // The check with "has" is needed: for a file without an organisation, both lookups could
    // return undefined and be equal, which would let unknown libraries through.
    const isOwn = ({ library }: { library: string }) => orgs.has(key) && orgs.get(library) === orgs.get(key)
    // The values must stay in the order of $2 to $6 below. Variable modes share the table with
    // assets: the collection takes the place of the asset, and the type is "mode". Assets have an
    // empty mode.
    const rows = [
      ...body.assets.filter(isOwn).map((row) => [row.library, row.asset, row.type, '', row.instances]),
      ...body.modes
        .filter(isOwn)
        .map((row) => [row.library, row.collection, 'mode', row.mode, row.instances]),
    ]
    // Deleting and inserting in one transaction keeps the old rows if an insertion fails. An empty
    // report simply clears the file's usage.
    await db.tx(async (t) => {
      await t.all('DELETE FROM library_usage WHERE file_key = $1', [key])
      // Duplicate entries in a report aren't added up, unlike events: two rows for the same asset
      // leave one.
      await Promise.all(
        rows.map((row) =>
          t.all(
            `INSERT INTO library_usage (file_key, library_key, asset, type, mode, n)
             VALUES ($1, $2, $3, $4, $5, $6) ON CONFLICT (file_key, library_key, type, asset, mode) DO NOTHING`,
            [key, ...row],
          ),
        ),
      )
    })
    return {}
  })

  serve('GET /orgs/:org/libraries/analytics', async (call) => {
    const { caller, params, query } = call
    const org = await requireOrg(db, caller, params.org, 'member')
    const asked: LibraryQuery = { text: query.text, workspaceId: query.workspace }
    const libraries = await runReadOnlyLibraryRules(service, org, call, (rules) => rules.list(org.id, asked))
    // The condition starts at $2 although only one value is passed, because $1 is left to
    // "findTeams". The text search narrows the libraries but not these teams.
    const teams = (
      await findTeams(db, caller.user.id, 't.org_id = $2 AND t.deleted_at IS NULL', [org.id])
    ).filter((team) => canSeeTeam(team) && (!query.workspace || team.workspace_id === query.workspace))
    const sum = (count: (library: (typeof libraries)[number]) => number) =>
      libraries.reduce((all, library) => all + count(library), 0)
    return {
      libraries: libraries.map(({ key, name, teamName, counts, insertsLastWeek }) => ({
        key,
        name,
        teamName,
        components: counts.components,
        styles: counts.styles,
        insertsLastWeek,
      })),
      totals: {
        teams: teams.length,
        teamsWithLibraries: new Set(libraries.map(({ teamId }) => teamId)).size,
        libraries: libraries.length,
        components: sum(({ counts }) => counts.components),
        styles: sum(({ counts }) => counts.styles),
      },
    }
  })

  /**
   * Returns the library of a request. Throws if the user can't publish it, because only publishers may see its usage.
   */
  const requirePublishedLibrary = async ({
    access,
    caller,
  }: Pick<CheckedRequest<'GET /libraries/:key/analytics/overview'>, 'access' | 'caller'>) => {
    // The permission is checked before the lookup, so callers without it get the same refusal
    // whether or not the file has a library record.
    await requirePublishPermission(service, access, caller)
    const library = await findLibrary(db, access.file.key)
    if (!library) throw notFound()
    return library
  }

  serve('GET /libraries/:key/analytics/overview', async (call) =>
    loadLibraryOverview(service, await requirePublishedLibrary(call)),
  )

  serve('GET /libraries/:key/analytics/actions', async (call) => {
    const { type, range, compare } = call.query
    // The range arrives as text, such as "30", and is needed as a number of days.
    const period = { type, range: Number(range) }
    return loadActionStatistics(service, await requirePublishedLibrary(call), call, period, compare)
  })

  serve('GET /libraries/:key/analytics/usage/:asset', async (call) => {
    const usage = await loadAssetUsage(
      service,
      await requirePublishedLibrary(call),
      call.caller.user.id,
      call.params.asset,
    )
    if (!usage) throw notFound()
    return usage
  })

  serve('GET /libraries/:key/analytics/modes', async (call) => ({
    modes: await countVariableModeUses(service, await requirePublishedLibrary(call), call.query.collection),
  }))

  serve('GET /libraries/:key/analytics/csv', async (call) => {
    const { type, range } = call.query
    // The size must be that of the encoded bytes, not the number of characters: "é" takes two
    // bytes in UTF-8.
    const bytes = Buffer.from(
      await exportAssetStatisticsCsv(service, await requirePublishedLibrary(call), {
        type,
        range: Number(range),
      }),
    )
    return { bytes, size: bytes.length, headers: { 'content-type': 'text/csv; charset=utf-8' } }
  })
}

/**
 * Maximum number of libraries that are looked up for one usage report. A client could send any number of invented keys.
 */
const MAX_REPORTED_LIBRARIES = 1000
