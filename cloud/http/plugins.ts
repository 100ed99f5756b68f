/*
 * Serves the routes with which members publish plugins and the organisation decides which plugins
 * it approves. Publishing takes three calls: the start stores a pending version with the announced
 * parts, an upload fills in each missing part, and the commit makes the version visible. Requests
 * and approvals instead go through `runPluginRules`, which runs the organisation's rules in a
 * transaction and stores the result. After a change that others can see, the organisation's people
 * get an inbox message, and requests and their answers also cause notifications.
 */
import type { OrganisationRules } from '../../src/shared/cloud/orgs/index.ts'
import type { ExtensionKind, PluginRequest } from '../../src/shared/cloud/orgs/library-plugin-records.ts'
import type { Answer } from '../../src/shared/cloud/routes.ts'
import { requireQuota } from '../accounts/quotas.ts'
import type { Caller } from '../accounts/sessions.ts'
import { sendToInbox } from '../comments/inbox-messages.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import { firstRow } from '../engines/db.ts'
import {
  receiveUploadWithQuota,
  respondWithStoredData,
  storePermanently,
  wrongHashError,
} from '../files/stored-data.ts'
import { requireConditionsForRequest } from '../orgs/access-conditions.ts'
import { readStatePart } from '../orgs/org-state.ts'
import { type LoggedInActor, type Org, requireOrg } from '../orgs/orgs.ts'
import {
  createPendingPluginVersion,
  deletePluginVersions,
  findPluginOrgAndVersion,
  findPublishedPlugins,
  publishPluginVersion,
} from '../orgs/published-plugins.ts'
import { runOrgRulesAndStore } from '../orgs/run-org-rules.ts'
import { forbidden, notFound } from '../refusal.ts'
import type { RouteGroup } from './checked-routes.ts'

/**
 * The part of a call that `requirePluginOrg` needs, so that routes with different further
 * parameters can all pass their call to it.
 */
interface PluginRequestContext {
  caller: Caller
  ip: string
  params: { id: string }
}
type Plugins = OrganisationRules['plugins']
/**
 * A caller may leave out the kind. Without this default, the filter for approved plugins would
 * compare with `undefined`.
 */
const kindOrDefault = (kind: ExtensionKind | undefined) => kind ?? 'plugin'

/** Registers the routes to publish plugins within an organisation, and to approve plugins for its files. */
export const registerPlugins: RouteGroup = (serve, service) => {
  const { db } = service

  // Tells everybody in the organisation who has a user ID that its plugins changed. The message
  // names only the organisation, not the change. Call this after the transaction has ended, so
  // that a client that loads the plugins at once gets the new state.
  async function notifyPluginsChanged(orgId: string) {
    const people = await db.all<{ user_id: string }>(
      'SELECT user_id FROM org_people WHERE org_id = $1 AND user_id IS NOT NULL',
      [orgId],
    )
    for (const { user_id: userId } of people)
      sendToInbox(service, { userId, message: { t: 'plugins', orgId } })
  }

  /** Returns the organisation of a plugin. Throws if the user isn't a member of it. */
  async function requirePluginOrg({ caller, ip, params: { id } }: PluginRequestContext) {
    // The addresses of these routes contain no organisation, so it has to be found through the
    // plugin. This also finds a plugin whose first version isn't committed yet, otherwise its
    // parts couldn't be uploaded.
    const plugin = await findPluginOrgAndVersion(db, id)
    if (!plugin) throw notFound()
    const org = await requireOrg(db, caller, plugin.org_id, 'member')
    await requireConditionsForRequest(service, { org: org.id }, { id: caller.user.id, ip })
    return { org, version: plugin.version }
  }
  // Returns the plugin as this caller sees it, including `canManage`. A plugin without a published
  // version counts as not found here, although `requirePluginOrg` accepts it.
  async function requirePublishedPlugin(caller: Caller, org: Org, id: string) {
    const [plugin] = await findPublishedPlugins(db, org, caller.user.id, id)
    if (!plugin) throw notFound()
    return plugin
  }

  serve('GET /orgs/:org/plugins', async ({ caller, params }) => ({
    plugins: await findPublishedPlugins(
      db,
      await requireOrg(db, caller, params.org, 'member'),
      caller.user.id,
    ),
  }))
  serve('POST /orgs/:org/plugins', ({ caller, params, body }) =>
    db.tx(async (t) => {
      // All steps use the transaction `t`. The quota check must do so too, because other
      // connections can't see the new version before the transaction ends. If the check throws,
      // the version that was just created must not remain.
      const { id } = caller.user
      const started = await createPendingPluginVersion(
        t,
        await requireOrg(t, caller, params.org, 'member'),
        id,
        service.now(),
        body,
      )
      // The used storage already includes the new version, with the announced sizes of its parts. So check the limit
      // without additional bytes.
      await requireQuota(service, t, id, 'storage_bytes', 0)
      return started
    }),
  )
  serve('GET /plugins/:id', async (call) => {
    const { org } = await requirePluginOrg(call)
    return { plugin: await requirePublishedPlugin(call.caller, org, call.params.id) }
  })
  serve('DELETE /plugins/:id', async (call) => {
    // The organisation is read first, because after the deletion the plugin no longer leads to it,
    // and its people still have to be told.
    const { org } = await requirePluginOrg(call)
    const { caller } = call
    const { id } = call.params
    // Being a member is enough to see the plugin, but not to delete it. So the viewer gets 403,
    // while a plugin that doesn't exist gives 404.
    if (!(await requirePublishedPlugin(caller, org, id)).canManage) throw forbidden()
    await db.tx((t) => deletePluginVersions(t, 'id', id))
    await notifyPluginsChanged(org.id)
    return {}
  })

  serve('PUT /plugins/:id/parts/:version/:part', async (call) => {
    const { caller, params, bytes } = call
    const { id, part: name } = params
    // Text that isn't a number becomes NaN. The query below replaces it with 0, so that the
    // database doesn't get NaN.
    const version = Number(params.version)
    await requirePluginOrg(call)
    // Finds a part only if the caller started this version and it is newer than the published one.
    // When version 2 is published, 2 < 2 is false, so its parts can't be replaced any more, while
    // those of a pending version 3 can.
    const part = await firstRow(
      db.all<{ sha1: string; size: number }>(
        `SELECT q.sha1, q.size FROM plugin_parts q
         JOIN plugin_versions v ON v.plugin_id = q.plugin_id AND v.version = q.version
         JOIN plugins p ON p.id = q.plugin_id
         WHERE q.plugin_id = $1 AND q.version = $2 AND q.name = $3 AND v.user_id = $4 AND p.version < q.version`,
        [id, version || 0, name, caller.user.id],
      ),
    )
    if (!part) throw notFound()
    // The upload counts towards the storage of the user who sends it, not of the organisation.
    await receiveUploadWithQuota(
      service,
      bytes,
      { owner_id: caller.user.id, org_id: null },
      async (received) => {
        // The data must be exactly what was announced. The quota was checked with the announced
        // size, and later versions skip the upload of a part on the strength of its hash.
        if (received.sha1 !== part.sha1 || received.size !== part.size) throw wrongHashError()
        // Links the stored object to its part. Until then `object` is null, and the part can't be
        // read.
        await storePermanently(service, received, (t, object) =>
          t.all('UPDATE plugin_parts SET object = $4 WHERE plugin_id = $1 AND version = $2 AND name = $3', [
            id,
            version,
            name,
            object,
          ]),
        )
      },
    )
    return {}
  })
  serve('GET /plugins/:id/parts/:version/:part', async (call) => {
    const { version } = await requirePluginOrg(call)
    const { params } = call
    // Like in the upload, text that isn't a number becomes 0.
    const asked = Number(params.version) || 0
    // A part that was announced but not yet uploaded has no object and is treated as if it didn't
    // exist.
    const part = await firstRow(
      db.all<{ object: string; size: number }>(
        `SELECT object, size FROM plugin_parts
         WHERE plugin_id = $1 AND version = $2 AND name = $3 AND object IS NOT NULL`,
        [params.id, asked, params.part],
      ),
    )
    // Older versions stay readable, pending ones don't, not even for the user who uploads them.
    // With version 1 published, a request for version 2 gives 404; with version 2 published,
    // version 1 is still served.
    if (!part || asked > version) throw notFound()
    return respondWithStoredData(service, part)
  })
  serve('POST /plugins/:id/versions/:version/commit', async (call) => {
    const { org } = await requirePluginOrg(call)
    const { caller } = call
    const { id, version } = call.params
    // The plugin is read again after this transaction, so the answer shows the published state.
    await db.tx((t) => publishPluginVersion(t, id, Number(version) || 0, caller.user.id, service.now()))
    await notifyPluginsChanged(org.id)
    return { plugin: await requirePublishedPlugin(caller, org, id) }
  })

  serve('GET /orgs/:org/plugins/approved', async ({ caller, params, query }) => {
    // No role is demanded here, so guests can also see which plugins are approved.
    const org = await requireOrg(db, caller, params.org)
    const approvals = await readStatePart(db, org.id, 'approvals')
    return { approved: approvals.filter(({ kind }) => kind === kindOrDefault(query.kind)) }
  })
  serve('GET /orgs/:org/plugins/requests', async ({ caller, params }) => {
    const org = await requireOrg(db, caller, params.org)
    const requests = await readStatePart(db, org.id, 'pluginRequests')
    // The stored list holds the requests of the whole organisation, but a caller gets only their
    // own.
    return { requests: requests.filter(({ requestedBy }) => requestedBy.id === caller.user.id) }
  })

  /** Runs an operation on the organisation's plugins on behalf of a member, and stores the changes. */
  async function runPluginRules<T>(
    call: LoggedInActor & { params: { org: string } },
    run: (plugins: Plugins) => T,
  ): Promise<T> {
    const { caller, params } = call
    // This checks only that the caller is a member. Whether they may approve or answer is decided
    // by the rules that `run` calls, which is why a plain member gets 403 from the admin routes.
    const org = await requireOrg(db, caller, params.org, 'member')
    // The published plugins are loaded before the transaction begins and handed to the rules
    // through the context below. The detour through `unknown` bridges the two types and checks
    // nothing at runtime.
    const privatePlugins = (await findPublishedPlugins(db, org, caller.user.id)) as unknown[]
    return db.tx((t) =>
      runOrgRulesAndStore(
        service,
        t,
        org,
        call,
        ({ plugins }) => run(plugins),
        (orgContext) => {
          orgContext.org.privatePlugins = privatePlugins as typeof orgContext.org.privatePlugins
        },
      ),
    )
  }

  serve('POST /orgs/:org/plugins/requests', async (call) => {
    const { params, body, caller } = call
    // The requests from before the operation are needed further down to tell a new request from a
    // repeated one.
    const before = await readStatePart(db, params.org, 'pluginRequests')
    const request = await runPluginRules(call, (plugins) =>
      plugins.request(params.org, body as Parameters<Plugins['request']>[1]),
    )
    await notifyPluginsChanged(params.org)
    // Only admins of the organisation are notified. Somebody who administers just a workspace has
    // another role here and isn't found.
    const admins = await db.all<{ user_id: string }>(
      `SELECT user_id FROM org_people WHERE org_id = $1 AND role = 'admin' AND user_id IS NOT NULL`,
      [params.org],
    )
    // A repeated request comes back with the ID of the open one. If this ID existed before, the
    // admins already know about it and aren't notified again.
    if (!before.some(({ id }) => id === request.id))
      await sendNotifications(
        service,
        admins.map(({ user_id: userId }) => ({
          userId,
          kind: 'plugin_request',
          actorId: caller.user.id,
          text: request.name,
        })),
      )
    return { request }
  })

  // Uses the same path as the changes, so that the rules check the caller's rights, but sends no
  // message to the organisation.
  serve(
    'GET /orgs/:org/admin/plugins',
    (call) =>
      runPluginRules(call, (plugins) =>
        plugins.admin(call.params.org, kindOrDefault(call.query.kind)),
      ) as Promise<Answer<'GET /orgs/:org/admin/plugins'>>,
  )
  serve('POST /orgs/:org/admin/plugins/approvals', async (call) => {
    // If the rules refuse the approval, this throws, and nobody gets a message about a change that
    // didn't happen.
    await runPluginRules(call, (plugins) => plugins.approve(call.params.org, call.body))
    await notifyPluginsChanged(call.params.org)
    return {}
  })
  serve('DELETE /orgs/:org/admin/plugins/approvals/:id', async (call) => {
    const { params, query } = call
    await runPluginRules(call, (plugins) =>
      plugins.unapprove(params.org, params.id, query.workspace, query.kind),
    )
    await notifyPluginsChanged(params.org)
    return {}
  })
  serve('POST /orgs/:org/admin/plugins/requests/:id', async (call) => {
    const { params, body, caller } = call
    // The rules return the answered request, which still names the user who made it. That user
    // gets the notification, while the admin who answers is its actor.
    const request: PluginRequest = await runPluginRules(call, (plugins) =>
      plugins.answer(params.org, params.id, body),
    )
    await notifyPluginsChanged(params.org)
    const { requestedBy, name: text, state } = request
    await sendNotifications(service, [
      {
        userId: requestedBy.id,
        kind: 'plugin_request_answer',
        actorId: caller.user.id,
        text,
        state: state === 'declined' ? 'denied' : 'approved',
      },
    ])
    return { request }
  })
}
