import { type Static, type TAny, Type } from 'typebox'
import type { LibraryDiff, LibraryRecord, LibraryVersion } from '../store/libraries.ts'
import { Key } from './file-routes.ts'
import { COUNTS, SIZES } from './limits.ts'
import type { LibraryInfo, LibrarySetting, LibrarySummary } from './orgs/library-plugin-records.ts'
import { Count, Nothing, OneOf, OrNull, Sha1, Text } from './records.ts'
import type { Route } from './route.ts'

/**
 * Creates a schema for a record of the TypeScript type `T`. At runtime, only the presence of the listed fields is
 * checked.
 */
const recordWithFields = <T>(...fields: (keyof T & string)[]) =>
  Type.Unsafe<T>(Type.Object(Object.fromEntries(fields.map((field) => [field, Type.Unknown()]))))

const Library = recordWithFields<LibraryRecord>(
  'libraryFileKey',
  'status',
  'latestVersion',
  'counts',
  'movedIn',
  'org',
)
const Version = recordWithFields<LibraryVersion>(
  'libraryFileKey',
  'version',
  'publishedAt',
  'changes',
  'assets',
)
const Diff = recordWithFields<LibraryDiff>('latestVersion', 'updated', 'removed', 'moved')
const Summary = recordWithFields<LibrarySummary>('key', 'name', 'scope', 'approved', 'defaultIn')
const TeamLibrary = recordWithFields<LibrarySummary & { setting: LibrarySetting }>(
  'key',
  'name',
  'scope',
  'setting',
)
const Info = recordWithFields<LibraryInfo>('key', 'name', 'scope', 'collections', 'settings', 'canManage')

const Id = Text(64, 1)
const Pair = Type.Object({ key: Sha1, versionHash: Sha1 })
const Pairs = Type.Array(Pair, { maxItems: COUNTS.libraryAssets })
const Scope = OneOf('team', 'org')
const Unknown: TAny = Type.Any()

const Asset = Type.Object({
  key: Sha1,
  versionHash: Sha1,
  kind: OneOf('COMPONENT', 'COMPONENT_SET', 'STYLE', 'VARIABLE', 'VARIABLE_COLLECTION'),
  name: Type.String(),
  description: Type.String(),
  guid: Text(64),
  styleType: Type.Optional(Text(64)),
  resolvedType: Type.Optional(Text(64)),
  dependencies: Type.Array(Type.String()),
  dependencyOnly: Type.Optional(Type.Boolean()),
  containingFrame: Type.Optional(
    Type.Object({ pageName: Type.String(), frameName: Type.Optional(Type.String()) }),
  ),
  collectionKey: Type.Optional(Text(64)),
  componentSetKey: Type.Optional(Text(64)),
  variants: Type.Optional(
    Type.Array(Type.Object({ key: Sha1, name: Type.String() }), { maxItems: COUNTS.libraryAssets }),
  ),
  social: Type.Optional(Type.Partial(Type.Object({ template: Unknown, slots: Unknown }))),
  thumbnail: OrNull(Type.Object({ sha1: Sha1, width: Count, height: Count })),
})

export const LibraryCommit = Type.Object({
  /**
   * The library's newest version when the publisher started, or 0 for a new library. Publishing fails if there is a
   * newer version by now.
   */
  baseVersion: Count,
  description: Text(10_000),
  scope: Scope,
  assets: Type.Array(Asset, { maxItems: COUNTS.libraryAssets }),
  moves: Type.Optional(
    Type.Array(
      Type.Object({ key: Sha1, fromLibraryFileKey: Id, fromKey: Sha1, mode: OneOf('move', 'copy') }),
      { maxItems: COUNTS.libraryAssets },
    ),
  ),
  collections: Type.Array(
    Type.Object({
      collectionKey: Sha1,
      name: Type.String(),
      modes: Type.Array(Type.Object({ id: Text(64), name: Type.String() })),
    }),
    { maxItems: COUNTS.libraryAssets },
  ),
})
export type LibraryCommit = Static<typeof LibraryCommit>

const Filters = Type.Partial(
  Type.Object({
    text: Text(256),
    workspace: Id,
    team: Id,
    approved: Text(1),
    default: Text(1),
  }),
)

const account = { who: 'account' } as const
/**
 * Requires an account that may publish the file as a library. In paths, `:key` is the file that is published, and
 * `:library` a library that others use.
 */
const publisher = { who: 'viewer', account: true } as const
const large = { json: SIZES.manifest } as const

/** Routes for an organisation's libraries. A library has the same key as the file it is published from. */
export const libraryRoutes = {
  /** Lists the libraries that a file may use. */
  'GET /libraries': {
    ...account,
    query: Type.Object({ file: Key }),
    answer: Type.Object({ libraries: Type.Array(Library) }),
  },
  'GET /libraries/:library': { ...account, answer: Type.Object({ library: Library }) },
  /** Returns a version of a library. `:version` is a number or "latest". */
  'GET /libraries/:library/versions/:version': { ...account, answer: Version },
  'POST /libraries/:library/diff': {
    ...account,
    ...large,
    body: Type.Object({ have: Pairs }),
    answer: Diff,
  },
  /**
   * Returns the content of assets as frames. Each frame's head has the `key` and `versionHash` of its asset.
   */
  'POST /libraries/:library/payloads': {
    ...account,
    ...large,
    rate: 'blobs',
    body: Type.Object({ wants: Pairs, withDependencies: Type.Optional(Type.Boolean()) }),
    answer: 'bytes',
  },
  'GET /libraries/:library/blobs/:sha1': { ...account, rate: 'blobs', answer: 'bytes' },

  'POST /libraries/:key/missing': {
    ...publisher,
    ...large,
    body: Type.Object({
      payloads: Pairs,
      blobs: Type.Array(Sha1, { maxItems: COUNTS.libraryAssets }),
    }),
    answer: Type.Object({ payloads: Type.Array(Pair), blobs: Type.Array(Type.String()) }),
  },
  /** Uploads many small assets and images as frames in one request. */
  'POST /libraries/:key/bundle': {
    ...publisher,
    rate: 'blobs',
    body: { bytes: SIZES.bundle },
    held: true,
    answer: Nothing,
  },
  'PUT /libraries/:key/payloads/:asset/:hash': {
    ...publisher,
    rate: 'blobs',
    body: { bytes: SIZES.blob },
    answer: Nothing,
  },
  'PUT /libraries/:key/blobs/:sha1': {
    ...publisher,
    rate: 'blobs',
    body: { bytes: SIZES.blob },
    answer: Nothing,
  },
  'POST /libraries/:key/versions': {
    ...publisher,
    ...large,
    values: COUNTS.manifestValues,
    body: LibraryCommit,
    answer: Type.Object({ version: Version, library: Library }),
  },
  'POST /libraries/:key/unpublish': { ...publisher, answer: Nothing },
  'PATCH /libraries/:key': {
    ...publisher,
    body: Type.Object({ scope: Scope }),
    answer: Type.Object({ library: Info }),
  },

  'GET /files/:key/libraries': {
    who: 'viewer',
    ofMain: true,
    answer: Type.Object({ enabled: Type.Array(Type.String()) }),
  },
  'PUT /files/:key/libraries/:library': {
    who: 'editor',
    ofMain: true,
    body: Type.Object({ enabled: Type.Boolean() }),
    answer: Type.Object({ enabled: Type.Array(Type.String()) }),
  },

  'GET /orgs/:org/libraries': {
    ...account,
    query: Filters,
    answer: Type.Object({ libraries: Type.Array(Summary) }),
  },
  'GET /orgs/:org/libraries/:library': { ...account, answer: Type.Object({ library: Info }) },
  'PUT /orgs/:org/libraries/:library/settings': {
    ...account,
    body: Type.Object({
      scope: Type.Object({ type: OneOf('org', 'workspace', 'team'), id: Id }),
      approved: Type.Optional(Type.Boolean()),
      defaults: Type.Optional(
        Type.Partial(
          Type.Object({
            design: OrNull(Type.Boolean()),
            vidudo: OrNull(Type.Boolean()),
            slides: OrNull(Type.Boolean()),
            buzz: OrNull(Type.Boolean()),
          }),
        ),
      ),
      defaultModes: Type.Optional(
        Type.Array(Type.Object({ collectionKey: Text(64), modeId: OrNull(Text(64)) }), { maxItems: 1000 }),
      ),
    }),
    answer: Type.Object({ library: Info }),
  },
  'GET /teams/:team/libraries': {
    ...account,
    answer: Type.Object({ libraries: Type.Array(TeamLibrary) }),
  },
} satisfies Record<string, Route>
