import { Type } from 'typebox'
import { MAX_PLUGIN_PART_BYTES } from '../plugins/published-plugin.ts'
import { Extension, OfKind } from './admin-routes.ts'
import type { ExtensionManifest, PluginApproval, PluginRequest } from './orgs/library-plugin-records.ts'
import { Count, Nothing, OrNull, Sha1, Text, Time } from './records.ts'
import type { Route } from './route.ts'

const Manifest = Type.Record(Type.String(), Type.Any())
const Part = Type.Object({ name: Text(100, 1), sha1: Sha1, size: Type.Integer({ minimum: 0 }) })
const PublishedPlugin = Type.Object({
  id: Type.String(),
  orgId: Type.String(),
  kind: Extension,
  name: Type.String(),
  description: Type.String(),
  manifest: Type.Unsafe<ExtensionManifest>(Manifest),
  /** Number of the current version, starting at 1. */
  version: Count,
  /** The files of the current version. */
  parts: Type.Array(Part),
  publishedBy: Type.Object({ id: Type.String(), name: OrNull(Type.String()) }),
  createdAt: Time,
  updatedAt: Time,
  canManage: Type.Boolean(),
})
const Wish = Type.Unsafe<PluginRequest>(Type.Any())

const account = { who: 'account' } as const

/** Routes for publishing plugins within an organisation, and for requesting the approval of plugins. */
export const pluginRoutes = {
  'GET /orgs/:org/plugins': { ...account, answer: Type.Object({ plugins: Type.Array(PublishedPlugin) }) },
  /**
   * Starts a new version of the plugin `pluginId` or, without it, a new plugin. Users don't see the version until it is
   * committed.
   */
  'POST /orgs/:org/plugins': {
    ...account,
    body: Type.Object({
      manifest: Manifest,
      parts: Type.Array(Part, { minItems: 1, maxItems: 50 }),
      name: Type.Optional(Text(100, 1)),
      description: Type.Optional(Text(2000)),
      pluginId: Type.Optional(Text(64, 1)),
    }),
    answer: Type.Object({
      plugin: Type.Object({ id: Type.String() }),
      version: Count,
      /** Parts that still have to be uploaded. The service already has the others. */
      missing: Type.Array(Type.String()),
    }),
  },
  'GET /plugins/:id': { ...account, answer: Type.Object({ plugin: PublishedPlugin }) },
  'DELETE /plugins/:id': { ...account, answer: Nothing },
  'GET /plugins/:id/parts/:version/:part': { ...account, rate: 'blobs', answer: 'bytes' },
  'PUT /plugins/:id/parts/:version/:part': {
    ...account,
    rate: 'blobs',
    body: { bytes: MAX_PLUGIN_PART_BYTES },
    answer: Nothing,
  },
  'POST /plugins/:id/versions/:version/commit': {
    ...account,
    answer: Type.Object({ plugin: PublishedPlugin }),
  },

  /**
   * Lists the approved plugins. Guests may request the list too, because the rules for plugins also apply to them in
   * the organisation's files.
   */
  'GET /orgs/:org/plugins/approved': {
    ...account,
    query: OfKind,
    answer: Type.Object({ approved: Type.Array(Type.Unsafe<PluginApproval>(Type.Any())) }),
  },
  /** Lists the caller's own requests for plugins. */
  'GET /orgs/:org/plugins/requests': { ...account, answer: Type.Object({ requests: Type.Array(Wish) }) },
  'POST /orgs/:org/plugins/requests': {
    ...account,
    body: Type.Object({
      pluginId: Text(200, 1),
      kind: Extension,
      name: Text(200, 1),
      manifest: OrNull(Manifest),
      reason: Text(1000),
      workspaceId: Type.Optional(Text(64, 1)),
    }),
    answer: Type.Object({ request: Wish }),
  },
} satisfies Record<string, Route>
