/*
 * Computes the figures about how a library is used, for its overview, the pages on actions and
 * single assets, and the CSV export. Present use comes from library_usage, while insertions and
 * detachments come from library_actions, which counts them by day. computeAssetStatistics joins
 * both with the assets of the newest version and is the base of most results here. Figures by team
 * first pass through createVisibleTeamLookup and then mergeRowsByTeam, so that teams hidden from
 * the user appear only as one nameless row.
 */
import type {
  LibraryActions,
  LibraryAssetFigures,
  LibraryAssetUsage,
  LibraryMode,
  LibraryOverview,
  LibraryTeam,
  LibraryWeek,
} from '../../src/shared/cloud/analytics-routes.ts'
import type { LibraryCollection } from '../../src/shared/cloud/orgs/library-plugin-records.ts'
import { DAY, firstDayOfWeek, formatUtcDay, nextWeek } from '../../src/shared/library-usage/calendar.ts'
import { formatCsv } from '../../src/shared/library-usage/csv.ts'
import type { AssetType } from '../../src/shared/library-usage/usage.ts'
import type { LibraryAsset } from '../../src/shared/store/libraries.ts'
import { canSeeTeam, findTeams } from '../orgs/teams.ts'
import type { Service } from '../service.ts'
import { canReadLibrary, findLibrary, type Library, type LibraryReader } from './library-access.ts'
import { readManifestOrPrevious } from './library-versions.ts'

/**
 * Component sets are counted as components. A variable collection has no type of its own, and null
 * keeps it out of the lists of assets.
 */
const ASSET_TYPES: Readonly<Record<LibraryAsset['kind'], AssetType | null>> = {
  COMPONENT: 'component',
  COMPONENT_SET: 'component',
  STYLE: 'style',
  VARIABLE: 'variable',
  VARIABLE_COLLECTION: null,
}

/** Number of days that the usage page of a single asset covers */
const ASSET_USAGE_DAYS = 90

/**
 * SQL joins that add the team of each file. Deleted and trashed files are left out, so they don't count as using a
 * library.
 */
const JOIN_TEAMS = `JOIN files f ON f.key = u.file_key AND f.deleted_at IS NULL AND f.trashed_at IS NULL
  LEFT JOIN folders d ON d.id = f.folder_id`

/**
 * What describes an asset in the statistics, before its numbers are added
 */
type NamedAsset = Pick<
  LibraryAssetFigures,
  | 'key'
  | 'name'
  | 'description'
  | 'type'
  | 'componentSetKey'
  | 'componentSetName'
  | 'collectionKey'
  | 'collectionName'
>

/**
 * Today counts as one of the days, so a range of 7 begins six days ago and a range of 1 is today
 * alone.
 */
const firstDayOfRange = (service: Service, days: number) => formatUtcDay(service.now() - (days - 1) * DAY)

const collectionsOf = (library: Library): Map<string, LibraryCollection> => {
  const all: LibraryCollection[] = JSON.parse(library.collections)
  return new Map(all.map((collection) => [collection.collectionKey, collection]))
}

/** Returns the assets in the newest version of a library, and the variants of its component sets. */
async function listAssetsAndVariants(service: Service, library: Library): Promise<NamedAsset[]> {
  const manifest = await readManifestOrPrevious(service, library.key, library.latest)
  const collections = collectionsOf(library)
  return (manifest?.assets ?? []).flatMap((asset): NamedAsset[] => {
    const { key, name, description, kind, collectionKey, dependencyOnly, variants = [] } = asset
    const type = ASSET_TYPES[kind]
    // Dependencies are in the manifest only because published assets need them, so they get no
    // row.
    if (!type || dependencyOnly) return []
    // Without a collection key this stays empty, and spreading it below adds no fields. A
    // collection that the library's record doesn't list gets an empty name.
    const collection = collectionKey && {
      collectionKey,
      collectionName: collections.get(collectionKey)?.name ?? '',
    }
    // Spread after the variant's own fields, so it decides the description and type, and links the
    // variant to its set.
    const inSet = { description: '', type, componentSetKey: key, componentSetName: name }
    return [
      { key, name, description, type, ...collection },
      ...variants.map((variant) => ({ ...variant, ...inSet })),
    ]
  })
}

/**
 * Returns how often each asset of a library is used now, and how often it was inserted and detached since `firstDay`.
 */
async function computeAssetStatistics(
  service: Service,
  library: Library,
  firstDay: string,
  isIncluded: (asset: NamedAsset) => boolean = () => true,
): Promise<LibraryAssetFigures[]> {
  const { db } = service
  // The queries don't depend on each other, so they run at the same time. Uses of variable modes
  // are left out here, because countVariableModeUses counts them by collection.
  const [assets, used, done] = await Promise.all([
    listAssetsAndVariants(service, library),
    db.all<{ asset: string; n: number; files: number; teams: number }>(
      `SELECT u.asset, SUM(u.n) AS n, COUNT(DISTINCT u.file_key) AS files, COUNT(DISTINCT d.team_id) AS teams
       FROM library_usage u ${JOIN_TEAMS} WHERE u.library_key = $1 AND u.type <> 'mode' GROUP BY u.asset`,
      [library.key],
    ),
    db.all<{ asset: string; action: string; n: number }>(
      `SELECT asset, action, SUM(n) AS n FROM library_actions WHERE library_key = $1 AND day >= $2
       GROUP BY asset, action`,
      [library.key, firstDay],
    ),
  ])
  const uses = new Map(used.map((row) => [row.asset, row]))
  const setOf = new Map(assets.map(({ key, componentSetKey }) => [key, componentSetKey]))
  // Keyed by action and asset, such as `insert KEY`. With 3 insertions of variant V and 2 recorded
  // for its set S itself, V gets 3 and S gets 5. The inner set of keys prevents an asset without a
  // component set from being counted twice.
  const counts = new Map<string, number>()
  // Inserting or detaching a variant also counts for its component set.
  for (const { asset, action, n } of done)
    for (const key of new Set([asset, setOf.get(asset) ?? asset])) {
      const row = `${action} ${key}`
      counts.set(row, (counts.get(row) ?? 0) + n)
    }
  // The filter comes after the counting, so a component set keeps the insertions of variants that
  // the filter drops. Present uses aren't added up in this way: `instances` of a set holds only
  // the rows under its own key. Assets without any rows get zeros, and rows of assets no longer in
  // the library are ignored.
  return assets.filter(isIncluded).map((asset) => {
    const use = uses.get(asset.key)
    return {
      ...asset,
      instances: use?.n ?? 0,
      insertions: counts.get(`insert ${asset.key}`) ?? 0,
      detachments: counts.get(`detach ${asset.key}`) ?? 0,
      teamsUsing: use?.teams ?? 0,
      filesUsing: use?.files ?? 0,
    }
  })
}

export async function loadLibraryOverview(service: Service, library: Library): Promise<LibraryOverview> {
  const { db } = service
  const throughDay = formatUtcDay(service.now())
  const week = firstDayOfWeek(throughDay)
  // The number of teams needs its own query, since adding up `teamsUsing` would count a team once
  // for each asset it uses. COUNT without GROUP BY returns exactly one row, so the destructuring
  // holds even for an unused library. Files outside a team add nothing, as COUNT(DISTINCT) skips
  // null.
  const [rows, [{ teams }], done] = await Promise.all([
    computeAssetStatistics(service, library, week),
    db.all<{ teams: number }>(
      `SELECT COUNT(DISTINCT d.team_id) AS teams FROM library_usage u ${JOIN_TEAMS} WHERE u.library_key = $1`,
      [library.key],
    ),
    db.all<{ action: string; n: number }>(
      'SELECT action, SUM(n) AS n FROM library_actions WHERE library_key = $1 AND day >= $2 GROUP BY action',
      [library.key, week],
    ),
  ])
  // These totals come straight from the actions. Adding up the rows instead would count a variant
  // twice, once for itself and once for its set, and would miss assets that have left the library.
  const did = (action: string) => done.find((row) => row.action === action)?.n ?? 0
  return {
    rows,
    teamsUsing: teams,
    counts: JSON.parse(library.counts),
    thisWeek: { insertions: did('insert'), detachments: did('detach') },
    throughDay,
  }
}

/** Returns the number of insertions in each week since `sinceDay`, including weeks without any. */
async function countWeeklyInsertions(
  service: Service,
  library: Library,
  sinceDay: string,
  filter: { type: AssetType } | { assets: ReadonlySet<string> },
): Promise<LibraryWeek[]> {
  const today = formatUtcDay(service.now())
  // Goes back to the start of the week, so the first week is whole. The series can therefore
  // contain a few more insertions than the figures that begin at `sinceDay`.
  const first = firstDayOfWeek(sinceDay)
  const rows = await service.db.all<{ day: string; asset: string; type: AssetType; n: number }>(
    `SELECT day, asset, type, SUM(n) AS n FROM library_actions
     WHERE library_key = $1 AND day >= $2 AND day <= $3 AND action = 'insert' GROUP BY day, asset, type`,
    [library.key, first, today],
  )
  const weeks = new Map<string, number>()
  // Filling in zeros first gives weeks without insertions an entry and puts the weeks in order,
  // since a Map keeps the order of insertion. Days are compared as text, so their format must sort
  // like the dates.
  for (let week = first; week <= today; week = nextWeek(week)) weeks.set(week, 0)
  for (const { day, asset, type, n } of rows) {
    // By type, assets that have since left the library still count. By keys, only the given assets
    // do.
    if ('type' in filter ? type !== filter.type : !filter.assets.has(asset)) continue
    const week = firstDayOfWeek(day)
    weeks.set(week, (weeks.get(week) ?? 0) + n)
  }
  return [...weeks].map(([week, insertions]) => ({ week, insertions }))
}

/** Returns a function that returns a team's ID and name, or an empty name if the user can't see the team. */
async function createVisibleTeamLookup(service: Service, orgId: string, userId: string) {
  const teams = await findTeams(service.db, userId, 't.org_id = $2', [orgId])
  // Hidden teams are left out of the map, so they look the same as a file without a team or a team
  // that wasn't found.
  const names = new Map(teams.filter(canSeeTeam).map(({ id, name }) => [id, name]))
  return (id: string | null) => {
    const teamName = id === null ? undefined : names.get(id)
    return teamName === undefined ? { teamId: null, teamName: '' } : { teamId: id, teamName }
  }
}

/** Combines rows of the same team. This also combines all teams that the user can't see into one row. */
function mergeRowsByTeam<Row extends { teamId: string | null }>(
  rows: readonly Row[],
  addRow: (into: Row, row: Row) => void,
) {
  const found = new Map<string | null, Row>()
  for (const row of rows) {
    const known = found.get(row.teamId)
    // The first row of a team is copied, so that `addRow` can change it without touching the
    // caller's rows.
    if (known) addRow(known, row)
    else found.set(row.teamId, { ...row })
  }
  return [...found.values()]
}

interface StatisticsFilter {
  type: AssetType
  /**
   * Number of days, including today
   */
  range: number
}

async function rankTeamsByInsertions(
  service: Service,
  library: Library,
  userId: string,
  { type, range }: StatisticsFilter,
): Promise<LibraryTeam[]> {
  const nameOf = await createVisibleTeamLookup(service, library.org_id, userId)
  // Insertions are credited to the team in whose folder the file lies now, not where it lay at the
  // time. Unlike present use, they still count when the file has been trashed since.
  const rows = await service.db.all<{ team: string | null; n: number }>(
    `SELECT d.team_id AS team, SUM(a.n) AS n FROM library_actions a JOIN files f ON f.key = a.file_key
     LEFT JOIN folders d ON d.id = f.folder_id
     WHERE a.library_key = $1 AND a.day >= $2 AND a.type = $3 AND a.action = 'insert' GROUP BY d.team_id`,
    [library.key, firstDayOfRange(service, range), type],
  )
  // The total is taken before merging, and the shares after it. With 6 insertions by a visible
  // team and 3 and 1 by two hidden ones, the result is two rows with shares of 0.6 and 0.4.
  // Without rows there is nothing to divide.
  const all = rows.reduce((sum, { n }) => sum + n, 0)
  const teams = rows.map(({ team, n }) => ({ ...nameOf(team), insertions: n, share: 0 }))
  return mergeRowsByTeam(teams, (into, { insertions }) => {
    into.insertions += insertions
  })
    .map((team) => ({ ...team, share: team.insertions / all }))
    .sort((a, b) => b.insertions - a.insertions)
}

export async function loadActionStatistics(
  service: Service,
  library: Library,
  reader: LibraryReader,
  filter: StatisticsFilter,
  /**
   * Another library to compare with. It is ignored unless it belongs to the same organisation and the user can read it.
   */
  comparedLibraryKey: string | undefined,
): Promise<LibraryActions> {
  const { type, range } = filter
  const since = firstDayOfRange(service, range)
  const other = comparedLibraryKey ? await findLibrary(service.db, comparedLibraryKey) : undefined
  // An unknown key gives no library and fails the first comparison, so the right to read is asked
  // only for a library of the same organisation. If this is false, the result simply has no
  // `compare`, and no error tells the user why.
  const isShown = other?.org_id === library.org_id && (await canReadLibrary(service, reader, other))
  // Both series use the same first day, so their weeks match one to one.
  const [rows, topTeams, series, compare] = await Promise.all([
    computeAssetStatistics(service, library, since, (asset) => asset.type === type),
    rankTeamsByInsertions(service, library, reader.caller.user.id, filter),
    countWeeklyInsertions(service, library, since, { type }),
    isShown ? countWeeklyInsertions(service, other, since, { type }) : undefined,
  ])
  return { rows, topTeams, series, ...(compare && { compare }), throughDay: formatUtcDay(service.now()) }
}

/** Returns how an asset is used, or null if the library doesn't contain it. */
export async function loadAssetUsage(
  service: Service,
  library: Library,
  userId: string,
  assetKey: string,
): Promise<LibraryAssetUsage | null> {
  const since = firstDayOfRange(service, ASSET_USAGE_DAYS)
  // For a component set this finds the set and its variants, for a variant only the variant
  // itself.
  const own = await computeAssetStatistics(
    service,
    library,
    since,
    (each) => assetKey === (each.componentSetKey ?? each.key) || assetKey === each.key,
  )
  const asset = own.find((each) => each.key === assetKey)
  if (!asset) return null
  const nameOf = await createVisibleTeamLookup(service, library.org_id, userId)
  // Counts only uses recorded under this very key, in line with `instances` of the asset.
  const teams = await service.db.all<{ team: string | null; n: number; files: number }>(
    `SELECT d.team_id AS team, SUM(u.n) AS n, COUNT(*) AS files FROM library_usage u ${JOIN_TEAMS}
     WHERE u.library_key = $1 AND u.type = $2 AND u.asset = $3 GROUP BY d.team_id`,
    [library.key, asset.type, assetKey],
  )
  const named = teams.map(({ team, n, files }) => ({ ...nameOf(team), instances: n, files }))
  // The series adds up the raw actions of the set and its variants, each under its own key. It
  // doesn't start from the figures in `own`, where the set already includes its variants.
  return {
    asset,
    series: await countWeeklyInsertions(service, library, since, {
      assets: new Set(own.map((each) => each.key)),
    }),
    teams: mergeRowsByTeam(named, (into, { instances, files }) => {
      into.instances += instances
      // Adding is right here, because a file lies in one folder and so belongs to one team at
      // most: no file is in two of the merged rows.
      into.files += files
    }).sort((a, b) => b.instances - a.instances),
    throughDay: formatUtcDay(service.now()),
  }
}

export async function countVariableModeUses(
  service: Service,
  library: Library,
  wantedCollectionKey: string | undefined,
): Promise<LibraryMode[]> {
  const collections = collectionsOf(library)
  // In rows of type 'mode', the asset column holds the key of the variable collection.
  const rows = await service.db.all<{ asset: string; mode: string; n: number; files: number }>(
    `SELECT u.asset, u.mode, SUM(u.n) AS n, COUNT(*) AS files FROM library_usage u ${JOIN_TEAMS}
     WHERE u.library_key = $1 AND u.type = 'mode' GROUP BY u.asset, u.mode`,
    [library.key],
  )
  return rows.flatMap(({ asset, mode, n, files }): LibraryMode[] => {
    const collection = collections.get(asset)
    const known = collection?.modes.find(({ id }) => id === mode)
    // Uses of a collection or mode that the library no longer lists are left out, as there is no
    // name to show for them. Without a wanted collection, the modes of all listed collections are
    // returned.
    if (!collection || !known || (wantedCollectionKey && wantedCollectionKey !== asset)) return []
    return [
      {
        collectionKey: asset,
        collectionName: collection.name,
        modeId: mode,
        modeName: known.name,
        instances: n,
        files,
      },
    ]
  })
}

export async function exportAssetStatisticsCsv(
  service: Service,
  library: Library,
  { type, range }: StatisticsFilter,
): Promise<string> {
  const rows = await computeAssetStatistics(
    service,
    library,
    firstDayOfRange(service, range),
    (asset) => asset.type === type,
  )
  // Extra columns for each type of asset. Each function must return the same keys for every row,
  // with empty text for missing values, or the cells would shift against the header.
  const places: Record<AssetType, (row: LibraryAssetFigures) => Record<string, string>> = {
    component: (row) => ({
      component_set_key: row.componentSetKey ?? '',
      component_set_name: row.componentSetName ?? '',
    }),
    style: () => ({}),
    variable: (row) => ({
      collection_key: row.collectionKey ?? '',
      collection_name: row.collectionName ?? '',
    }),
  }
  // The order of these fields is the order of the columns, in the header as well as in the rows.
  // For type 'style' the first two are style_key and style_name.
  const columnsOf = (row: LibraryAssetFigures): Record<string, string | number> => ({
    [`${type}_key`]: row.key,
    [`${type}_name`]: row.name,
    ...places[type](row),
    instances: row.instances,
    insertions: row.insertions,
    detachments: row.detachments,
    teams_using: row.teamsUsing,
    files_using: row.filesUsing,
  })
  // Taking the names from an empty row gives the file its header even when there are no assets to
  // export.
  const columns = Object.keys(columnsOf({} as LibraryAssetFigures))
  return formatCsv(
    columns,
    rows.map((row) => Object.values(columnsOf(row))),
  )
}

/** Returns how often each library's assets were inserted in the last seven days, by library key. */
export async function countRecentInsertionsByLibrary(service: Pick<Service, 'db' | 'now'>, orgId: string) {
  // The joined file is the library itself, not the file into which an asset was inserted, so the
  // organisation is the one that owns the library. Going back six days makes seven with today.
  // Libraries without insertions in that time have no entry in the map.
  const rows = await service.db.all<{ library_key: string; n: number }>(
    `SELECT a.library_key, SUM(a.n) AS n FROM library_actions a JOIN files f ON f.key = a.library_key
     WHERE f.org_id = $1 AND a.day >= $2 AND a.action = 'insert' GROUP BY a.library_key`,
    [orgId, formatUtcDay(service.now() - 6 * DAY)],
  )
  return new Map(rows.map(({ library_key, n }) => [library_key, n]))
}
