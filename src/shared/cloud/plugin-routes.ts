import { Type } from 'typebox'
import { MAX_PART_BYTES } from '../plugins/published.ts'
import { Extension, OfKind } from './admin-routes.ts'
import type { ExtensionManifest, PluginApproval, PluginRequest } from './orgs/shelf-records.ts'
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
  /** From 1. */
  version: Count,
  /** What the current version is made of. */
  parts: Type.Array(Part),
  publishedBy: Type.Object({ id: Type.String(), name: OrNull(Type.String()) }),
  createdAt: Time,
  updatedAt: Time,
  canManage: Type.Boolean(),
})
const Wish = Type.Unsafe<PluginRequest>(Type.Any())

const account = { who: 'account' } as const

/** Plugins that people publish to their organisation, and which others may run there. */
export const pluginRoutes = {
  'GET /orgs/:org/plugins': { ...account, answer: Type.Object({ plugins: Type.Array(PublishedPlugin) }) },
  /** Starts a version: the first of a new plugin, or the next one of `pluginId`. Nobody sees it before its commit. */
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
      /** Parts to be sent; the others are here. */
      missing: Type.Array(Type.String()),
    }),
  },
  'GET /plugins/:id': { ...account, answer: Type.Object({ plugin: PublishedPlugin }) },
  'DELETE /plugins/:id': { ...account, answer: Nothing },
  'GET /plugins/:id/parts/:version/:part': { ...account, rate: 'blobs', answer: 'bytes' },
  'PUT /plugins/:id/parts/:version/:part': {
    ...account,
    rate: 'blobs',
    body: { bytes: MAX_PART_BYTES },
    answer: Nothing,
  },
  'POST /plugins/:id/versions/:version/commit': {
    ...account,
    answer: Type.Object({ plugin: PublishedPlugin }),
  },

  /** Guests too: they work in files where this counts. */
  'GET /orgs/:org/plugins/approved': {
    ...account,
    query: OfKind,
    answer: Type.Object({ approved: Type.Array(Type.Unsafe<PluginApproval>(Type.Any())) }),
  },
  /** The caller's own. */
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
