import { type Static, Type } from 'typebox'
import {
  ASSET_TYPES,
  MOST_OF_A_ROW,
  MOST_USED,
  RANGES,
  USAGE_ACTIONS,
  USAGE_BATCH_ROWS,
} from '../library-usage/usage.ts'
import { Count, Nothing, OneOf, OrNull, Sha1, Text } from './records.ts'
import type { Route } from './route.ts'

const Day = Type.String({ pattern: '^\\d{4}-\\d{2}-\\d{2}$' })
const Key = Text(64, 1)
const AssetType = OneOf(...ASSET_TYPES)
const Times = Type.Integer({ minimum: 1, maximum: MOST_OF_A_ROW })
const Layers = Type.Integer({ minimum: 1, maximum: 10_000_000 })

export const LibraryWeek = Type.Object({
  /** Its first day, a Sunday. */
  week: Day,
  insertions: Count,
})
export type LibraryWeek = Static<typeof LibraryWeek>

export const LibraryAssetFigures = Type.Object({
  key: Type.String(),
  name: Type.String(),
  description: Type.String(),
  type: AssetType,
  /** Of a variant. */
  componentSetKey: Type.Optional(Type.String()),
  componentSetName: Type.Optional(Type.String()),
  /** Of a variable. */
  collectionKey: Type.Optional(Type.String()),
  collectionName: Type.Optional(Type.String()),
  /** Layers that use it now. */
  instances: Count,
  insertions: Count,
  detachments: Count,
  teamsUsing: Count,
  filesUsing: Count,
})
export type LibraryAssetFigures = Static<typeof LibraryAssetFigures>

const Used = {
  /** Null for all that belongs to no team which the reader may see. */
  teamId: OrNull(Type.String()),
  teamName: Type.String(),
}
export const LibraryTeam = Type.Object({
  ...Used,
  insertions: Count,
  /** Of all insertions in the time asked for: 0 to 1. */
  share: Type.Number({ minimum: 0, maximum: 1 }),
})
export type LibraryTeam = Static<typeof LibraryTeam>

export const LibraryOverview = Type.Object({
  rows: Type.Array(LibraryAssetFigures),
  teamsUsing: Count,
  counts: Type.Object({ components: Count, styles: Count, variables: Count }),
  thisWeek: Type.Object({ insertions: Count, detachments: Count }),
  /** The last day that the figures include. */
  throughDay: Day,
})
export type LibraryOverview = Static<typeof LibraryOverview>

export const LibraryActions = Type.Object({
  rows: Type.Array(LibraryAssetFigures),
  topTeams: Type.Array(LibraryTeam),
  series: Type.Array(LibraryWeek),
  /** The same of the library that it is compared with. */
  compare: Type.Optional(Type.Array(LibraryWeek)),
  throughDay: Day,
})
export type LibraryActions = Static<typeof LibraryActions>

export const LibraryAssetUsage = Type.Object({
  asset: LibraryAssetFigures,
  series: Type.Array(LibraryWeek),
  teams: Type.Array(Type.Object({ ...Used, instances: Count, files: Count })),
  throughDay: Day,
})
export type LibraryAssetUsage = Static<typeof LibraryAssetUsage>

export const LibraryMode = Type.Object({
  collectionKey: Type.String(),
  collectionName: Type.String(),
  modeId: Type.String(),
  modeName: Type.String(),
  instances: Count,
  files: Count,
})
export type LibraryMode = Static<typeof LibraryMode>

export const OrgLibraryFigures = Type.Object({
  libraries: Type.Array(
    Type.Object({
      key: Type.String(),
      name: Type.String(),
      teamName: OrNull(Type.String()),
      components: Count,
      styles: Count,
      insertsLastWeek: Count,
    }),
  ),
  totals: Type.Object({
    teams: Count,
    teamsWithLibraries: Count,
    libraries: Count,
    components: Count,
    styles: Count,
  }),
})
export type OrgLibraryFigures = Static<typeof OrgLibraryFigures>

const Period = { type: AssetType, range: OneOf(...RANGES.map(String)) }

/** As for whoever publishes it. */
const publisher = { who: 'viewer', account: true } as const

/** How people use an organisation's libraries. Whoever may publish one reads its figures. */
export const analyticsRoutes = {
  'POST /analytics/library-events': {
    who: 'account',
    body: Type.Object({
      /** Of this very list: sent again after an answer was lost, it counts once. */
      id: Type.Optional(Key),
      events: Type.Array(
        Type.Object({
          day: Day,
          file: Key,
          library: Key,
          asset: Key,
          type: AssetType,
          action: OneOf(...USAGE_ACTIONS),
          count: Times,
        }),
        { maxItems: USAGE_BATCH_ROWS },
      ),
    }),
    answer: Nothing,
  },
  'PUT /files/:key/library-usage': {
    who: 'editor',
    body: Type.Object({
      assets: Type.Array(Type.Object({ library: Key, asset: Key, type: AssetType, instances: Layers }), {
        maxItems: MOST_USED.assets,
      }),
      modes: Type.Array(Type.Object({ library: Key, collection: Key, mode: Key, instances: Layers }), {
        maxItems: MOST_USED.modes,
      }),
      hash: Sha1,
    }),
    answer: Nothing,
  },
  'GET /orgs/:org/libraries/analytics': {
    who: 'account',
    query: Type.Object({ workspace: Type.Optional(Key), text: Type.Optional(Text(256)) }),
    answer: OrgLibraryFigures,
  },
  'GET /libraries/:key/analytics/overview': { ...publisher, answer: LibraryOverview },
  'GET /libraries/:key/analytics/actions': {
    ...publisher,
    query: Type.Object({ ...Period, compare: Type.Optional(Key) }),
    answer: LibraryActions,
  },
  'GET /libraries/:key/analytics/usage/:asset': { ...publisher, answer: LibraryAssetUsage },
  'GET /libraries/:key/analytics/modes': {
    ...publisher,
    query: Type.Object({ collection: Type.Optional(Key) }),
    answer: Type.Object({ modes: Type.Array(LibraryMode) }),
  },
  'GET /libraries/:key/analytics/csv': { ...publisher, query: Type.Object(Period), answer: 'bytes' },
} satisfies Record<string, Route>
