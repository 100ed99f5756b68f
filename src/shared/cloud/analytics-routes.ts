import { type Static, Type } from 'typebox'
import {
  ASSET_TYPES,
  MAX_REPORTED_ROWS,
  MAX_ROW_COUNT,
  RANGES,
  USAGE_ACTIONS,
  USAGE_BATCH_ROWS,
} from '../library-usage/usage.ts'
import { Count, Nothing, OneOf, OrNull, Sha1, Text } from './records.ts'
import type { Route } from './route.ts'

const Day = Type.String({ pattern: '^\\d{4}-\\d{2}-\\d{2}$' })
const Key = Text(64, 1)
const AssetType = OneOf(...ASSET_TYPES)
const Times = Type.Integer({ minimum: 1, maximum: MAX_ROW_COUNT })
const Layers = Type.Integer({ minimum: 1, maximum: 10_000_000 })

export const LibraryWeek = Type.Object({
  /** First day of the week, a Sunday. */
  week: Day,
  insertions: Count,
})
export type LibraryWeek = Static<typeof LibraryWeek>

export const LibraryAssetFigures = Type.Object({
  key: Type.String(),
  name: Type.String(),
  description: Type.String(),
  type: AssetType,
  /** The component set, if the asset is a variant. */
  componentSetKey: Type.Optional(Type.String()),
  componentSetName: Type.Optional(Type.String()),
  /** The collection, if the asset is a variable. */
  collectionKey: Type.Optional(Type.String()),
  collectionName: Type.Optional(Type.String()),
  /** Number of layers that use the asset now. */
  instances: Count,
  insertions: Count,
  detachments: Count,
  teamsUsing: Count,
  filesUsing: Count,
})
export type LibraryAssetFigures = Static<typeof LibraryAssetFigures>

const Used = {
  /** Id of the team. Null for the combined figures of files without a team and of teams that the reader may not see. */
  teamId: OrNull(Type.String()),
  teamName: Type.String(),
}
export const LibraryTeam = Type.Object({
  ...Used,
  insertions: Count,
  /** The team's share of all insertions in the requested period, from 0 to 1. */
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
  /** Weekly figures of the library chosen for comparison. */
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

/** Requires an account that may see the library. The handlers also check whether the account may publish it. */
const publisher = { who: 'viewer', account: true } as const

/** Statistics about the use of an organisation's libraries, for people who may publish them. */
export const analyticsRoutes = {
  'POST /analytics/library-events': {
    who: 'account',
    body: Type.Object({
      /**
       * Id of this list of events. If the client sends the list again because the response was lost, the
       * events are counted only once.
       */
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
        maxItems: MAX_REPORTED_ROWS.assets,
      }),
      modes: Type.Array(Type.Object({ library: Key, collection: Key, mode: Key, instances: Layers }), {
        maxItems: MAX_REPORTED_ROWS.modes,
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
