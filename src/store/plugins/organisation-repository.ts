/*
 * Turns untyped arguments into well-formed requests and hands them to `OrgPlugins`, which talks to
 * the service and holds the caches. Requests, approvals and their answers go through `write`,
 * which announces a change only once the service has accepted it. Required ids of the wrong form
 * are refused with an invalid-input error, while optional fields of the wrong type get a default
 * or are left out.
 */
import type { ExtensionKind } from '../../shared/cloud/orgs/library-plugin-records.ts'
import type { Answer, RouteName } from '../../shared/cloud/routes.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import { PUBLISHED_PLUGIN_ID_PATTERN } from '../../shared/plugins/published-plugin.ts'
import { type OrgPluginsRepository, StoreError } from '../../shared/store/index.ts'
import type { Sent } from '../cloud/client.ts'
import { toStringList } from '../orgs/check-arguments.ts'
import { invalidInputError } from '../workspace/rules.ts'
import type { OrgPlugins } from './organisation.ts'

const objectOrEmpty = (value: unknown): Record<string, unknown> => (isObject(value) ? value : {})
const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const textOr = (value: unknown, other: string) => (typeof value === 'string' ? value : other)
/**
 * Everything except exactly 'widget' counts as a plugin, so a missing kind becomes 'plugin' rather
 * than an error.
 */
const kindOf = (value: unknown): ExtensionKind => (value === 'widget' ? 'widget' : 'plugin')

function checkPluginId(value: unknown): string {
  if (!isText(value) || !PUBLISHED_PLUGIN_ID_PATTERN.test(value)) throw invalidInputError('bad plugin id')
  return value
}

/** Creates the interface for organisations' plugins. It checks all arguments, since they come from pages. */
export function createOrgPluginsRepository(plugins: OrgPlugins): OrgPluginsRepository {
  /** Sends a change to the service and then notifies all pages on this device. */
  async function write<R extends RouteName>(org: string, route: R, sent: Sent<R>): Promise<Answer<R>> {
    // The order matters: if the service refuses, this throws and no page is told. Afterwards
    // `handleOrgChange` drops the remembered approvals, which could otherwise be served for up to
    // a minute more.
    const answer = await plugins.ask(route, sent)
    plugins.handleOrgChange(org)
    return answer
  }

  return {
    listPrivate: (org) => plugins.listPrivate(String(org)),
    async bundle(pluginId, version) {
      const id = checkPluginId(pluginId)
      // Refuses 0, 1.5 and the string '2'. The number becomes a folder name in the cache and is
      // compared strictly with the current version.
      if (!Number.isSafeInteger(version) || version < 1) throw invalidInputError('bad version')
      return plugins.loadBundle(id, version)
    },
    publish: async (org, bundle, meta) => plugins.publish(String(org), bundle, meta),
    // Being async turns a throw from `checkPluginId` into a rejected promise. `removePrivate`
    // announces the change itself, so `write` isn't needed.
    removePrivate: async (pluginId) => plugins.removePrivate(checkPluginId(pluginId)),
    async approved(org, kind) {
      const approved = await plugins.loadApprovedPlugins(String(org), kindOf(kind))
      // Null means offline with nothing cached. An empty list is a real answer and is returned.
      if (!approved) throw new StoreError('offline', t('Not known without a connection'))
      return approved
    },
    allowed: async (fileKey, ref) => plugins.checkRunPermission(fileKey, ref),

    async request(given, wish) {
      const org = String(given)
      const { pluginId, kind, name, manifest, reason, workspaceId } = objectOrEmpty(wish)
      // The kind must be exact here, because `kindOf` would quietly turn a misspelt one into a
      // request for a plugin.
      if (!isText(pluginId) || (kind !== 'plugin' && kind !== 'widget'))
        throw invalidInputError('a request is {pluginId, kind, name, manifest, reason}')
      const body = {
        pluginId,
        kind: kindOf(kind),
        name: textOr(name, pluginId),
        manifest: isObject(manifest) ? manifest : null,
        reason: textOr(reason, ''),
        ...(isText(workspaceId) && { workspaceId }),
      }
      return (await write(org, 'POST /orgs/:org/plugins/requests', { params: { org }, body })).request
    },

    async admin(org, kind) {
      const sent = { params: { org: String(org) }, query: { kind: kindOf(kind) } }
      const lists: Partial<Answer<'GET /orgs/:org/admin/plugins'>> = await plugins.ask(
        'GET /orgs/:org/admin/plugins',
        sent,
      )
      // Lists absent from the answer become empty; those present replace the defaults because they
      // are spread last.
      return { approved: [], requests: [], private: [], ...lists }
    },
    async approve(given, input) {
      const org = String(given)
      const { pluginId, kind, name, scope } = objectOrEmpty(input)
      if (!isText(pluginId)) throw invalidInputError('an approval is {pluginId, kind, name, scope}')
      const { type, ids } = objectOrEmpty(scope)
      const body = {
        pluginId,
        kind: kindOf(kind),
        name: textOr(name, pluginId),
        scope:
          type === 'workspace'
            ? { type: 'workspace' as const, ids: toStringList(ids) }
            : { type: 'org' as const },
      }
      await write(org, 'POST /orgs/:org/admin/plugins/approvals', { params: { org }, body })
    },
    async unapprove(given, pluginId, workspaceId, kind) {
      const org = String(given)
      if (!isText(pluginId) || pluginId.length > 200) throw invalidInputError('bad plugin id')
      // The cached approvals are needed only to work out a kind that the caller left out.
      const { approved = {} } = kind ? {} : await plugins.readOrgCache(org)
      const has = (list: readonly { pluginId: string }[] = []) =>
        list.some((one) => one.pluginId === pluginId)
      // An id found only among the widgets gives 'widget'; one found in both lists, or in neither,
      // gives 'plugin'.
      const known = has(approved.widget) && !has(approved.plugin) ? 'widget' : 'plugin'
      const query = { kind: kindOf(kind ?? known), ...(isText(workspaceId) && { workspace: workspaceId }) }
      const params = { org, id: pluginId }
      await write(org, 'DELETE /orgs/:org/admin/plugins/approvals/:id', { params, query })
    },
    async answer(given, requestId, answer) {
      const { approve, reason, workspaceIds } = objectOrEmpty(answer)
      // Only a literal true approves; 1 or 'true' is sent as false. An empty reason is still sent,
      // a missing one isn't.
      const body = {
        approve: approve === true,
        ...(typeof reason === 'string' && { reason }),
        ...(Array.isArray(workspaceIds) && { workspaceIds: toStringList(workspaceIds) }),
      }
      const params = { org: String(given), id: String(requestId) }
      const sent = { params, body }
      return (await write(params.org, 'POST /orgs/:org/admin/plugins/requests/:id', sent)).request
    },
  }
}
